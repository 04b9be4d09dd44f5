#include "InHouseLibrary/Accounts/KTNSFileManagerCompound.h"

#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "Platform/Kernel/Format.h"

namespace {
using Item = KTNSFileManagerCompoundItem;

/// What stands after the first name of a path, with its "/"; empty for that name alone.
QString pathBelowMount(const Url &url) {
    const QString path = url.encodedPath();
    const qsizetype end = path.indexOf(u'/', 1);
    return end < 0 || end == path.size() - 1 ? QString() : path.mid(end);
}

Url appendingEncodedPath(const Url &base, const QString &path) {
    const QString text = base.toString();
    return path.isEmpty() ? base
                          : Url::fromString(text.endsWith(u'/') ? text.chopped(1) + path : text + path);
}

bool isRoot(const Url &url) {
    return url.pathComponents().size() < 2;
}

bool isMount(const Url &url) {
    return pathBelowMount(url).isEmpty();
}

QVariantMap attributesOf(const Item &item) {
    return {{FileAttribute::type, FileAttribute::typeDirectory}, {KTNSFileName, item.name},
        {KTNSFileDisplayName, item.displayName.isNull() ? item.name : item.displayName}};
}

/// Whoever removes a folder doesn't mean the whole account.
Error refusal(const Url &url) {
    return Error::cocoa(CocoaError::FileWriteNoPermission, url.path());
}
} // namespace

void KTNSFileManagerCompound::addFileManagersForAccountList(const QList<KTACAccount::Pointer> &accounts) {
    for (const auto &account : accounts) {
        const auto type = account->accountType();
        const auto store = type ? type->fileManagerForAccount(account) : nullptr;
        if (!store)
            continue;
        const QString title = sanitizeFileName(account->title());
        QString name = m_usesDisplayNames ? title : account->identifier();
        const auto isTaken = [&](const Item &item) { return item.name == name; };
        for (int number = 2; m_usesDisplayNames && std::any_of(m_items.begin(), m_items.end(), isTaken);
             ++number)
            name = format("%@ %ld", title, number);
        addFileManager({store, account->serviceURL(), name, account->title(), account});
    }
}

void KTNSFileManagerCompound::removeFileManagerWithName(const QString &name) {
    m_items.removeIf([&](const Item &item) { return item.name == name; });
}

const Item *KTNSFileManagerCompound::fileManagerItemForURL(const Url &url) const {
    const QString name = url.pathComponents().value(1);
    const auto found =
        std::find_if(m_items.rbegin(), m_items.rend(), [&](const Item &item) { return item.name == name; });
    return found == m_items.rend() ? nullptr : &*found;
}

KTACAccount::Pointer KTNSFileManagerCompound::accountForURL(const Url &url) const {
    const Item *item = fileManagerItemForURL(url);
    return item ? item->account : nullptr;
}

Url KTNSFileManagerCompound::fileManagerURLForURL(const Url &url) const {
    return placeOf(url, nullptr).url;
}

KTNSFileManagerCompound::Place KTNSFileManagerCompound::placeOf(const Url &url, Error *error) const {
    const Item *item = fileManagerItemForURL(url);
    if (!item) {
        fail(error, Error(KTNSFileManagerCompoundErrorDomain, 1, u"Invalid path"_s));
        return {};
    }
    const Url place = appendingEncodedPath(item->baseURL, pathBelowMount(url));
    return {item, m_usesDisplayNames && !isMount(url)
                      ? item->fileManager->URLForURLWithDisplayNames(place, true)
                      : place};
}

Url KTNSFileManagerCompound::URLForFileManagerURL(
    const Url &url, const Place &place, const Url &creatingURL) const {
    if (!url)
        return {};
    const auto shownPathOf = [&](const Url &item) {
        return (m_usesDisplayNames ? place->URLWithDisplayNamesForURL(item) : item).encodedPath();
    };
    QString base = shownPathOf(place.item->baseURL);
    if (base.endsWith(u'/'))
        base.chop(1);
    return appendingEncodedPath(
        KT_URLReplacingPath(creatingURL, place.item->name), shownPathOf(url).mid(base.size()));
}

// What a store does

Url KTNSFileManagerCompound::doCreateDirectory(const Url &url, bool withIntermediateDirectories,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    const Place place = placeOf(url, error);
    if (!place)
        return {};
    return URLForFileManagerURL(place->urlForCreatingDirectoryAtURL(
                                    place.url, withIntermediateDirectories, attributes, error, progress),
        place, url);
}

Url KTNSFileManagerCompound::doCreateFileWithContents(const Url &url, const MappedFile &contents,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    const Place place = placeOf(url, error);
    if (!place)
        return {};
    return URLForFileManagerURL(
        place->urlForCreatingFileAtURL(place.url, contents, attributes, error, progress), place, url);
}

Url KTNSFileManagerCompound::doCreateFileFromURL(const Url &url, const Url &contentsFromURL,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    const Place place = placeOf(url, error);
    if (!place)
        return {};
    return URLForFileManagerURL(
        place->urlForCreatingFileAtURL(place.url, contentsFromURL, attributes, error, progress), place, url);
}

Url KTNSFileManagerCompound::doCopyItem(
    const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    const Place from = placeOf(url, error), to = placeOf(toURL, error);
    if (!from || !to)
        return {};
    if (areInOneStore(from, to))
        return URLForFileManagerURL(
            from->urlForCopyingItemAtURL(from.url, to.url, error, progress), to, toURL);
    // Reads and creates through this tree.
    return urlForCopyingItemAtURLCreatingItemAtURL(url, toURL, error, progress);
}

Url KTNSFileManagerCompound::doMoveItem(
    const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    const Place from = placeOf(url, error), to = placeOf(toURL, error);
    if (!from || !to)
        return {};
    if (isMount(url)) {
        fail(error, refusal(url));
        return {};
    }
    if (areInOneStore(from, to))
        return URLForFileManagerURL(
            from->urlForMovingItemAtURL(from.url, to.url, error, progress), to, toURL);
    // Keeps the progress from ending with the copy.
    const Progress whole = progress->addSyncSubprogress();
    const Url created = urlForCopyingItemAtURLCreatingItemAtURL(url, toURL, error, progress);
    return created && from->removeItemAtURL(from.url, error) ? created : Url();
}

bool KTNSFileManagerCompound::areInOneStore(const Place &one, const Place &other) {
    // One object may serve many servers.
    return one.item->fileManager == other.item->fileManager &&
           KT_URLReplacingPath(one.url, {}) == KT_URLReplacingPath(other.url, {});
}

bool KTNSFileManagerCompound::doRemoveItem(const Url &url, Error *error, const Progress &progress) {
    const Place place = placeOf(url, error);
    if (!place)
        return false;
    return isMount(url) ? fail(error, refusal(url)) : place->removeItemAtURL(place.url, error, progress);
}

std::optional<QStringList> KTNSFileManagerCompound::doContentsOfDirectory(
    const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) {
    if (isRoot(url)) {
        QStringList names;
        for (const Item &item : m_items) {
            names << item.name;
            if (contentsAttributes)
                *contentsAttributes << attributesOf(item);
        }
        return names;
    }
    const Place place = placeOf(url, error);
    if (!place)
        return std::nullopt;
    AttributesList attributes;
    auto names = place->contentsOfDirectoryAtURL(place.url, error, &attributes, progress);
    if (names && m_usesDisplayNames)
        for (qsizetype index = 0; index < names->size(); ++index)
            (*names)[index] = attributes.value(index).value(KTNSFileDisplayName, names->at(index)).toString();
    if (contentsAttributes)
        *contentsAttributes = attributes;
    return names;
}

QVariantMap KTNSFileManagerCompound::doAttributesOfItem(
    const Url &url, Error *error, const Progress &progress) {
    if (isRoot(url))
        return {{FileAttribute::type, FileAttribute::typeDirectory}};
    const Place place = placeOf(url, error);
    if (!place)
        return {};
    return isMount(url) ? attributesOf(*place.item)
                        : place->attributesOfItemAtURL(place.url, error, progress);
}

MappedFile KTNSFileManagerCompound::doContents(
    const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &progress) {
    const Place place = placeOf(url, error);
    return place ? place->contentsAtURL(place.url, error, cacheAbsolutePath, progress) : MappedFile();
}

bool KTNSFileManagerCompound::doSetAttributes(
    const QVariantMap &attributes, const Url &ofItemAtURL, Error *error, const Progress &progress) {
    const Place place = placeOf(ofItemAtURL, error);
    return place && place->setAttributes(attributes, place.url, error, progress);
}

bool KTNSFileManagerCompound::doFileExists(const Url &url, Error *error, const Progress &progress) {
    const Place place = placeOf(url, error);
    return place && place->fileExistsAtURL(place.url, error, progress);
}

QVariantMap KTNSFileManagerCompound::doAttributesOfFileSystem(
    const Url &url, Error *error, const Progress &progress) {
    // The root lies on none.
    if (isRoot(url))
        return {};
    const Place place = placeOf(url, error);
    return place ? place->attributesOfFileSystemForURL(place.url, error, progress) : QVariantMap();
}
