/*
 * Stores, moves and removes files on FTP and SFTP servers by combining single requests such as
 * renameItem, removeFile and placeAt. A file goes to a hidden name beside its place, has its size
 * checked and is then renamed, while a mark folder holds the name against others. Where a server
 * refuses this, the file is sent straight to its place if that is free, and the folder is
 * remembered. What couldn't be tidied up stays noted for a later placement. Steps that must run
 * even after a cancellation get a progress of their own.
 */
#include "InHouseLibrary/Storage/Remote/PlacingStore.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Storage/Remote/SshSession.h"
#include "InHouseLibrary/Storage/Remote/UnfinishedFile.h"
#include "InHouseLibrary/Storage/Transfers/KnownPlaces.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Paths.h"
#include "Platform/Network/FtpTransfer.h"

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

/// Folders whose files can't be renamed, or not be hidden.
KnownPlaces &directFolders() {
    // Never deleted, so threads that still run while the program ends don't meet a destroyed
    // object.
    static auto &folders = *new KnownPlaces(KnownPlaces::Kind::Folders);
    return folders;
}

/// Folders in which nobody may make others.
KnownPlaces &unmarkedFolders() {
    static auto &folders = *new KnownPlaces(KnownPlaces::Kind::Folders);
    return folders;
}

// In bytes: a new file of 262144 is sent without a look at its place first, one of 262145 isn't.
constexpr qint64 largestUnasked = 256 << 10;

/// Whether the server has said no, and will say it again.
bool isRefusal(const Error &error) {
    // A lost connection or a timeout is in another domain and doesn't count: there, the same
    // request may work later.
    return error.domain() == FtpErrorDomain || error.domain() == SftpErrorDomain;
}

/// Maybe for the dot at its beginning.
bool isRefusedName(const Error &error) {
    return error.is(FtpErrorDomain, 550) || error.is(FtpErrorDomain, 553) ||
           error.is(SftpErrorDomain, SftpPermissionDenied);
}

/// For tidying up, which the operation's end doesn't cancel.
KTNSFileManager::Progress ownProgress() {
    return std::make_shared<KTNSProgress>();
}
} // namespace

Url PlacingStore::hiddenPlaceBeside(const Url &url) {
    return url.deletingLastPathComponent().appendingPathComponent(u'.' + newName() + u".archive"_s);
}

// Succeeds only if the server then lists the file with exactly the given size. A file of another
// size counts as a lost connection, even though the sender reported success.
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
    return fail(error, reasonOfRefusedFile(url, reason, progress));
}

// A rename may have been done although its answer got lost. If the old name is free and the new
// one has a file, it counts as done. While the source is still there, a file at the target proves
// nothing.
bool PlacingStore::moveOwnFile(const Url &from, const Url &to, Error *error, const Progress &progress) {
    Error reason;
    return renameItem(from, to, &reason, progress) ||
           (placeAt(from, nullptr, ownProgress()) == Place::Free &&
               placeAt(to, nullptr, ownProgress()) == Place::File) ||
           fail(error, reason);
}

bool PlacingStore::replaceByRenaming(
    const Url &url, const Url &with, Error *error, const Progress &progress) {
    // Many servers rename onto no other file.
    const Url old = visiblePlaceBeside(url);
    // Only this step can be cancelled. After it, the place is empty until the new file or the old
    // one is there, so the rest runs with its own progress.
    if (!renameItem(url, old, error, progress))
        return false;
    if (moveOwnFile(with, url, error, ownProgress())) {
        removeFile(old, nullptr, ownProgress());
        return true;
    }
    // Puts the old file back; the error still tells why the new one couldn't take its place.
    renameItem(old, url, nullptr, ownProgress());
    return false;
}

// Gives no value both if the look failed and if the place is taken. A file is acceptable only when
// replacing, a folder never.
std::optional<PlacingStore::Place> PlacingStore::placeForFile(
    const Url &url, bool replaces, Error *error, const Progress &progress) {
    const auto place = placeAt(url, error, progress);
    if (!place || *place == Place::Free || (*place == Place::File && replaces))
        return place;
    fail(error, Error::cocoa(CocoaError::FileWriteFileExists, url.path()));
    return std::nullopt;
}

// Tries both kinds, since the marks of holdName are folders. After a broken connection the note
// stays, so that placeFile can try again later.
void PlacingStore::removeUnfinished(const Url &url) {
    Error reason;
    // What the server refuses now, it refuses later, too.
    if (removeFile(url, &reason, ownProgress()) || removeEmptyFolder(url, nullptr, ownProgress()) ||
        isRefusal(reason) || reason.isNoSuchFile())
        UnfinishedFile::forget(url);
}

void PlacingStore::holdName(const Url &url, const std::function<void()> &block) {
    constexpr int mostTries = 30;
    constexpr double secondsBetweenTries = 0.1;
    const Url folder = url.deletingLastPathComponent();
    const auto make = markMaker();
    if (!make || unmarkedFolders().contains(folder))
        return block();
    // The name comes from the file's name, not from chance, so that all who want to place the same
    // file meet at the same mark. Making a folder that exists is refused, which is what keeps the
    // second one waiting.
    const UnfinishedFile mark(
        folder.appendingPathComponent(u'.' + KT_md5HexString(url.lastPathComponent()) + u".archive"_s));
    const auto remove = [&] { removeEmptyFolder(mark.url, nullptr, ownProgress()); };
    Error reason = make(mark.url);
    // With the first try above, that makes 30 tries and 29 waits, about 3 seconds besides the
    // requests. Another error than a refusal ends the waiting at once.
    for (int tries = 1; isRefusal(reason) && tries < mostTries; ++tries) {
        Semaphore().wait(secondsBetweenTries);
        reason = make(mark.url);
    }
    // Who holds it for so long has gone; or nobody may make folders there.
    if (isRefusal(reason)) {
        // Tells the two cases apart: if the mark can be made after its removal, it was a left one;
        // if not, this folder takes no marks and later calls don't wait.
        remove();
        if (isRefusal(make(mark.url)))
            unmarkedFolders().add(folder);
    }
    // Runs once in any case, with or without the mark, so the block must look at the place itself.
    block();
    remove();
    UnfinishedFile::forget(mark.url);
}

// The place must have been found free just before, since a failed transfer removes what is there.
bool PlacingStore::sendToPlace(
    const Url &url, qint64 size, const Sender &send, Error *error, const Progress &progress) {
    Error reason;
    if (sendWhole(url, size, send, &reason, progress))
        return true;
    // What a server doesn't take may be another's by now.
    if (!isRefusedName(reason))
        removeFile(url, nullptr, ownProgress());
    return fail(error, reason);
}

Url PlacingStore::placeFile(const Url &givenUrl, bool replaces, qint64 size, const Sender &send, Error *error,
    const Progress &progress) {
    Url url = givenUrl;
    // So much of it is there, then.
    KT_setTemporaryResourceValuesFromAttributes(url, {{FileAttribute::size, size}});
    const Claim claim(url, progress);
    for (const Url &left : UnfinishedFile::leftOn(url))
        removeUnfinished(left);
    const Url folder = url.deletingLastPathComponent();
    const bool isDirect = directFolders().contains(folder);
    // To look may take longer than to send a small file, whose place is looked at anyway before it gets
    // there.
    const bool looksFirst = replaces || isDirect || size > largestUnasked;
    auto place = looksFirst ? placeForFile(url, replaces, error, progress) : Place::Free;
    if (!place)
        return {};
    // A file to be replaced takes the longer way even in such a folder: a transfer that broke off
    // here would have cost the old one.
    if (*place == Place::Free && isDirect)
        return sendToPlace(url, size, send, error, progress) ? url : Url();

    const UnfinishedFile beside(hiddenPlaceBeside(url));
    Error reason;
    bool isRefused = false;
    if (sendWhole(beside.url, size, send, &reason, progress)) {
        // That may have taken long, and others send, too.
        bool isPlaced = false;
        // Look and rename belong together under the mark. Otherwise two senders could both find
        // the place free, and the second would replace the first one's file.
        holdName(url, [&] {
            place = placeForFile(url, replaces, &reason, progress);
            // Some servers replace a file by a plain rename, so that comes first. Moving the old
            // file aside is left for those that don't, and isn't begun after a cancellation.
            isPlaced = place && (moveOwnFile(beside.url, url, &reason, progress) ||
                                    (!reason.isCancelled() && *place == Place::File &&
                                        replaceByRenaming(url, beside.url, &reason, progress)));
        });
        if (isPlaced) {
            UnfinishedFile::forget(beside.url);
            return url;
        }
        // Without a place, the look failed or the name is taken, and sending directly wouldn't
        // help.
        isRefused = place && isRefusal(reason);
    } else {
        isRefused = isRefusedName(reason);
        // Nobody has looked yet, so a file that is already there may be the better reason to
        // report.
        if (!looksFirst && !isRefused)
            placeForFile(url, replaces, &reason, progress);
    }
    removeUnfinished(beside.url);
    if (isRefused && *place == Place::Free) {
        reason = {};
        // Looks again, and never accepts a file, since sendToPlace would write over it. The folder
        // is remembered only once this has worked; the next file then skips the hidden name.
        if (placeForFile(url, false, &reason, progress) && sendToPlace(url, size, send, &reason, progress)) {
            directFolders().add(folder);
            return url;
        }
    }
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
    // A refused rename doesn't tell which of the two addresses is at fault. A missing source is
    // reported first, anything else as a problem of the target.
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

// Stops at the first failure; what was removed until then stays removed.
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
    // The usual list may lack hidden items, which keep the folder from being empty. They are asked
    // for only after the server has refused; if there are none, that refusal stands.
    const AttributesList hidden = hiddenItemsIn(url, progress);
    return !hidden.isEmpty() && removeItems(url, hidden, error, progress) &&
           removeEmptyFolder(url, error, progress);
}
