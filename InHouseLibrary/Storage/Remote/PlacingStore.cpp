#include "InHouseLibrary/Storage/Remote/PlacingStore.h"

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "Platform/Kernel/Paths.h"

#include <QUuid>

namespace {
QString newName() {
    return QUuid::createUuid().toString(QUuid::WithoutBraces).toUpper();
}

/// For a file that must be found again if the connection breaks just then.
Url visiblePlaceBeside(const Url &url) {
    const QString name = url.lastPathComponent();
    return url.deletingLastPathComponent().appendingPathComponent(
        fittingFileName(Paths::deletingPathExtension(name), u'-' + newName(), Paths::pathExtension(name)));
}

/// For tidying up, which the operation's end doesn't cancel.
KTNSFileManager::Progress ownProgress() {
    return std::make_shared<KTNSProgress>();
}
} // namespace

Url PlacingStore::hiddenPlaceBeside(const Url &url) {
    return url.deletingLastPathComponent().appendingPathComponent(u'.' + newName() + u".archive"_s);
}

bool PlacingStore::sendWhole(
    const Url &url, qint64 size, const Sender &send, Error *error, const Progress &progress) {
    Error reason;
    if (send(url, &reason)) {
        const QVariantMap attributes = doAttributesOfItem(url, &reason, progress);
        if (!attributes.isEmpty() && attributes.value(FileAttribute::size).toLongLong() == size)
            return true;
        if (!attributes.isEmpty())
            reason = Error::url(UrlError::NetworkConnectionLost);
    }
    removeFile(url, nullptr, ownProgress());
    return fail(error, reasonOfRefusedFile(url, reason, progress));
}

bool PlacingStore::replaceByRenaming(
    const Url &url, const Url &with, Error *error, const Progress &progress) {
    // Many servers rename onto no other file.
    const Url old = visiblePlaceBeside(url);
    if (!renameItem(url, old, error, progress))
        return false;
    Error reason;
    // What stands there now can only be the new one: the server has done it, and its answer was lost.
    if (renameItem(with, url, &reason, ownProgress()) ||
        placeAt(url, nullptr, ownProgress()) == Place::File) {
        removeFile(old, nullptr, ownProgress());
        return true;
    }
    fail(error, reason);
    renameItem(old, url, nullptr, ownProgress());
    return false;
}

Url PlacingStore::placeFile(
    const Url &url, bool replaces, qint64 size, const Sender &send, Error *error, const Progress &progress) {
    const Claim claim(url, progress);
    const auto place = placeAt(url, error, progress);
    if (!place)
        return {};
    if (*place == Place::Folder || (*place == Place::File && !replaces)) {
        fail(error, Error::cocoa(CocoaError::FileWriteFileExists, url.path()));
        return {};
    }
    const Url beside = hiddenPlaceBeside(url);
    if (!sendWhole(beside, size, send, error, progress))
        return {};
    Error reason;
    if (renameItem(beside, url, &reason, progress))
        return url;
    if (!reason.isCancelled() && *place == Place::File && replaceByRenaming(url, beside, &reason, progress))
        return url;
    removeFile(beside, nullptr, ownProgress());
    // Some servers let nobody rename.
    if (!reason.isCancelled() && *place == Place::Free && sendWhole(url, size, send, &reason, progress))
        return url;
    fail(error, reason);
    return {};
}

Url PlacingStore::doMoveItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    const Claim claim(toURL, progress);
    if (!hasUsableName(toURL, error) || !isFree(toURL, error, progress))
        return {};
    Error reason;
    if (renameItem(url, toURL, &reason, progress))
        return toURL;
    const Error missing = reasonOfRefusedAccess(url, reason, progress);
    fail(error, missing.isNoSuchFile() ? missing : reasonOfRefusedCreation(toURL, reason, progress));
    return {};
}

bool PlacingStore::doRemoveItem(const Url &url, Error *error, const Progress &progress) {
    if (removeFile(url, error, progress))
        return true;
    // Only its folder tells a link, which can't be removed then, from what it leads to.
    const Url item = withoutEndSlash(url);
    for (const QVariantMap &attributes :
        itemsIn(item.deletingLastPathComponent(), nullptr, progress).value_or(AttributesList()))
        if (addressedName(attributes) == item.lastPathComponent())
            return FileAttribute::isFolder(attributes) && removeFolder(item, error, progress);
    return fail(error, reasonOfRefusedAccess(item, *error, progress));
}

bool PlacingStore::removeItems(
    const Url &folder, const AttributesList &items, Error *error, const Progress &progress) {
    for (const QVariantMap &attributes : items) {
        const Url item = folder.appendingPathComponent(addressedName(attributes));
        if (!(FileAttribute::isFolder(attributes) ? removeFolder(item, error, progress)
                                                  : removeFile(item, error, progress)))
            return false;
    }
    return true;
}

bool PlacingStore::removeFolder(const Url &url, Error *error, const Progress &progress) {
    const auto items = itemsIn(url, error, progress);
    if (!items || !removeItems(url, *items, error, progress))
        return false;
    if (removeEmptyFolder(url, error, progress))
        return true;
    const AttributesList hidden = hiddenItemsIn(url, progress);
    return !hidden.isEmpty() && removeItems(url, hidden, error, progress) &&
           removeEmptyFolder(url, error, progress);
}
