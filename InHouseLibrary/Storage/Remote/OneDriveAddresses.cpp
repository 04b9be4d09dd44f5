/*
 * Turns a file manager's URL into the relative addresses that the service's requests use. How many
 * path components lead to the drive depends on the URL's host: four where the end point is the
 * root of Graph, so that the path must name an owner, otherwise two. The kind of resource and the
 * addresses rest on that count, and the addresses build on each other: owner, drive, item, list. A
 * null string means failure, while an empty one from ownerAddress is a valid answer.
 */
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerOneDrive.h"

// Where a URL leads, and how the service's requests name that.

namespace {
/// With the root "/", up to and including the drive.
qsizetype countUpToDrive(const Url &url) {
    // In /users/ID/drive, these are "/", "users", the ID and the drive. Where the end point names
    // the owner already, "/" and the drive are enough.
    return KTNSFileManagerOneDrive::isEndPointInFileManagerURLGraphRoot(url) ? 4 : 2;
}

QString encoded(const QString &name) {
    // A slash within an ID becomes %2F, so that it can't split the address.
    return percentEncoded(name, UrlCharacters::unreserved);
}

bool failWithMissing(Error *error, const char *message) {
    return fail(error, Error(KTNSFileManagerOneDriveErrorDomain, KTNSFileManagerOneDriveMissingComponent,
                           localizedText(QString::fromLatin1(message))));
}
} // namespace

bool KTNSFileManagerOneDrive::isEndPointURLGraphRoot(const Url &endPoint) {
    const QString host = endPoint.host().toLower();
    const bool isGraph =
        host.isEmpty() || (!host.endsWith(u"sharepoint.com") &&
                              (host.contains(u"graph.microsoft.") || host.contains(u"microsoftgraph.")));
    // A version such as /v1.0 makes two components with the "/" and still is the root; /v1.0/me
    // makes three and names an owner.
    return isGraph && endPoint.pathComponents().size() < 3;
}

bool KTNSFileManagerOneDrive::isEndPointInFileManagerURLGraphRoot(const Url &url) {
    // The host of such a URL holds the end point's address, so it is parsed as a URL itself.
    return url.host().isEmpty() || isEndPointURLGraphRoot(Url::fromString(url.host()));
}

KTNSFileManagerOneDrive::ResourceType KTNSFileManagerOneDrive::URLResourceType(const Url &url) {
    const QStringList components = url.pathComponents();
    const qsizetype count = std::max<qsizetype>(components.size(), 1);
    const qsizetype upToDrive = countUpToDrive(url);
    if (upToDrive == 4 && count == 1)
        return Root;
    if (upToDrive == 4) {
        // Needs Users, Sites and Groups to follow each other in this order in ResourceType.
        // Another name has the index -1, which gives Users - 1 and so Unknown.
        const auto collection =
            static_cast<ResourceType>(QStringList{"users", "sites", "groups"}.indexOf(components[1]) + Users);
        if (collection < Users || count == 2)
            return collection < Users ? Unknown : collection;
    }
    return count < upToDrive ? Owner : count == upToDrive ? Drive : Item;
}

QString KTNSFileManagerOneDrive::ownerAddress(const Url &url, Error *error) {
    if (countUpToDrive(url) == 2)
        return u""_s;
    const QStringList components = url.pathComponents();
    if (components.size() <= 2) {
        failWithMissing(error, "URL missing path component: group/site/user ID not found");
        return {};
    }
    return components[1] == u"users" && components[2] == u"me"
               ? u"me"_s
               : components[1] + u'/' + encoded(components[2]);
}

QString KTNSFileManagerOneDrive::driveAddress(const Url &url, Error *error) {
    const QString drive = url.pathComponents().value(countUpToDrive(url) - 1);
    if (drive.isEmpty()) {
        failWithMissing(error, "URL missing path component: drive name not found");
        return {};
    }
    // This can't fail here: where an owner is needed, a drive was found as the fourth component,
    // so the owner's two are there. Empty means only that nothing goes before the drive.
    QString owner = ownerAddress(url, error);
    if (!owner.isEmpty())
        owner += u'/';
    // /groups/7/drive gives groups/7/drive, but /groups/7/a!b gives groups/7/drives/a%21b.
    return owner + (drive.toLower() == u"drive" ? u"drive"_s : "drives/" + encoded(drive));
}

QString KTNSFileManagerOneDrive::itemAddress(const Url &url, Error *error) {
    const QString drive = driveAddress(url, error);
    if (drive.isNull())
        return {};
    const bool isRoot = url.pathComponents().size() == countUpToDrive(url);
    // Folders between the drive and the item are left out: /users/me/drive/A/B gives
    // me/drive/items/B.
    return drive + "/items/" + (isRoot ? u"root"_s : encoded(url.lastPathComponent()));
}

QString KTNSFileManagerOneDrive::innerItemAddress(const Url &url, Error *error) {
    if (url.pathComponents().size() > countUpToDrive(url))
        return itemAddress(url, error);
    failWithMissing(error, "URL missing path component: item name not found");
    return {};
}

CloudItem KTNSFileManagerOneDrive::placeOfNewItem(const Url &url, Error *error) {
    // The address itself isn't used: this only refuses a URL that ends at the drive or before it.
    if (innerItemAddress(url, error).isNull() || !hasUsableName(url, error))
        return {};
    // The service refuses names with these two.
    const QString name = url.lastPathComponent().replace(u'"', u'_').replace(u'|', u'_');
    return {.folder = itemAddress(url.deletingLastPathComponent(), error), .name = name};
}

QString KTNSFileManagerOneDrive::listAddress(const Url &url, Error *error) {
    const auto below = [](const QString &address, const QString &list) {
        return address.isEmpty() ? list : address + u'/' + list;
    };
    switch (URLResourceType(url)) {
    case Users:
    case Groups:
        return url.lastPathComponent();
    case Sites:
        // All of them.
        return u"sites?search=*"_s;
    case Owner:
        return below(ownerAddress(url, error), u"drives"_s);
    case Drive:
    case Item:
        return below(itemAddress(url, error), u"children"_s);
    default:
        fail(error, Error::cocoa(CocoaError::FileNoSuchFile, url.path()));
        return {};
    }
}
