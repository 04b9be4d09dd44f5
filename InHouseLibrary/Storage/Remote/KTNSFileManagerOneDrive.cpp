/*
 * Carries out file operations on OneDrive and SharePoint. An address helper first turns the URL
 * into what the client knows it by, run() then lends a CloudClient for the request, and the JSON
 * that comes back becomes attributes or a new URL. A null address, or a place without a name,
 * means that the helper has already stored the error, so no request is made. New items are asked
 * for by name, but the returned URL carries the identifier that the service gave. The upper levels
 * are partly made up here, and doAttributesOfItem describes them from the same listings.
 */
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerOneDrive.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Storage/KTACAccountTypeIdentifiers.h"
#include "InHouseLibrary/Storage/Remote/SharedManagers.h"
#include "InHouseLibrary/Storage/Transfers/KTNSURLSessionRestorationManager.h"
#include "Platform/Kernel/Predicate.h"
#include "Platform/Kernel/Values.h"

namespace {
/// The dates that programs gave; else those of the service, which tell when it was told of a change.
void addDates(QVariantMap &attributes, const QVariantMap &item) {
    const QVariantMap given = item["fileSystemInfo"].toMap();
    const auto add = [&](const QString &key, const char *name) {
        // The choice is made for each date by itself: with a given createdDateTime but no given
        // lastModifiedDateTime, the second comes from the item. A text that can't be read as a
        // date leaves the attribute out.
        const QString text = given.value(name, item.value(name)).toString();
        if (const QDateTime date = QDateTime::fromString(text, Qt::ISODateWithMs); date.isValid())
            attributes[key] = QVariant::fromValue(Date::fromDateTime(date));
    };
    add(FileAttribute::creationDate, "createdDateTime");
    add(FileAttribute::modificationDate, "lastModifiedDateTime");
}

// Leaves the key out rather than storing an empty text. doContentsOfDirectory later drops entries
// that lack a KTNSFileName.
void addName(QVariantMap &attributes, const QString &key, const QVariant &name) {
    if (!name.toString().isEmpty())
        attributes[key] = name.toString();
}

// An empty answer stays an empty map, which callers such as existingItem take for failure. The
// identifier becomes KTNSFileName and the readable name just the display name, because URLs are
// built from identifiers.
QVariantMap attributesOfFile(const QVariantMap &item) {
    if (item.isEmpty())
        return {};
    // The key's presence decides, not its value: an item with an empty "folder" object is still a
    // folder, of size 0. A folder's size is the number of its children.
    const bool isFolder = item.contains("folder");
    QVariantMap attributes = {
        {FileAttribute::type, isFolder ? FileAttribute::typeDirectory : FileAttribute::typeRegular},
        {FileAttribute::size,
            (isFolder ? item["folder"].toMap().value("childCount") : item["size"]).toLongLong()}};
    addDates(attributes, item);
    addName(attributes, KTNSFileName, item["id"]);
    addName(attributes, KTNSFileDisplayName, item["name"]);
    return attributes;
}

/// Of a drive, user, site or group.
QVariantMap attributesOfEntity(const QVariantMap &entity) {
    // Without an identifier there is nothing to build a URL from, so not even the type is given.
    if (entity["id"].toString().isEmpty())
        return {};
    QVariantMap attributes = {
        {FileAttribute::type, FileAttribute::typeDirectory}, {KTNSFileName, entity["id"].toString()}};
    // An answer without a quota gets no file system sizes, instead of zeros that would read as a
    // full drive.
    if (const QVariantMap quota = entity["quota"].toMap(); !quota.isEmpty()) {
        attributes[KTNSFileSystemSize] = quota["total"].toLongLong();
        attributes[KTNSFileSystemFreeSize] = quota["remaining"].toLongLong();
    }
    addDates(attributes, entity);
    // The name stands in where the key displayName is missing. A displayName that is there but
    // empty leaves the attribute out.
    addName(attributes, KTNSFileDisplayName, entity.value("displayName", entity["name"]));
    return attributes;
}

// The name is what the URL carries in place of an identifier, as in /users/me. No size is given,
// since nothing has been counted.
QVariantMap virtualFolder(const QString &name) {
    return {{KTNSFileName, name}, {FileAttribute::type, FileAttribute::typeDirectory}};
}

/// Where a user has one only, it is the one that "drive" stands for.
bool isOwnPersonalDrive(const QVariantMap &drive) {
    // Both identifiers come from the listing itself, so no further request is needed.
    // doContentsOfDirectory drops such a drive to keep it from showing twice, by its identifier
    // and as "drive".
    return drive["driveType"] == "personal" &&
           drive["id"] == drive["owner"].toMap().value("user").toMap().value("id");
}

// Even for a count of 0 the map has two entries, so an empty folder differs from the empty map
// that stands for failure.
QVariantMap folderOf(qsizetype count) {
    return {{FileAttribute::type, FileAttribute::typeDirectory}, {FileAttribute::size, qint64(count)}};
}

/// Whether the service has understood the request and won't ever do it.
bool isRefusal(const Error &error) {
    // A lost connection or a cancelled request isn't among these, so callers pass such errors on
    // instead of reading them as an answer.
    return error.is(CloudClientErrorDomain, 400) || error.is(CloudClientErrorDomain, 403) ||
           error.isNoSuchFile();
}
} // namespace

KTNSFileManagerOneDrive::KTNSFileManagerOneDrive()
    : CloudStore(cloudServiceOf(KTACAccountTypeIdentifierOneDrive)) {}

std::shared_ptr<KTNSFileManagerOneDrive> KTNSFileManagerOneDrive::defaultManagerForUserId(
    const QString &userId) {
    // Made on first use and not deleted, so threads still at work when the program ends don't find
    // it destroyed.
    static auto *const managers = new SharedManagers<KTNSFileManagerOneDrive>;
    return managers->get(userId, [] { return make<KTNSFileManagerOneDrive>(); });
}

void KTNSFileManagerOneDrive::registerTransferService() {
    // Needs nothing but the request and the account's URL, since an upload may begin anew in a run
    // of the program that did not start it.
    const auto authorize = [](HttpRequest *request, const Url &account) {
        const auto manager = defaultManagerForUserId(account.user());
        Error error;
        const auto client = manager->clientForURL(account, &error);
        if (!client)
            return error;
        // The request's URL is still the address to be authorized here and is replaced below by
        // the one to send to, so this must come first.
        const auto authorization =
            client->authorizationForUpload(request->url.toString(), &error, make<PlatformProgress>(-1));
        if (!authorization)
            return manager->errorFromRefusal(error, account);
        // From here on nothing can fail. An error above gives the request back as it came.
        request->url = Url::fromString(authorization->address);
        request->headers.set(u"Authorization"_s, u"Bearer "_s + authorization->accessToken);
        request->headers.set(u"Content-Type"_s, u"application/octet-stream"_s);
        return Error();
    };
    const CloudService &service = cloudServiceOf(KTACAccountTypeIdentifierOneDrive);
    KTNSURLSessionRestorationManager::registerService(
        {service.transferClass, service.accountTypes, authorize, service.keysOfCreatedItem});
}

// The code inside the JSON answer is looked at, not the status. A taken name is then reported by
// the same error as one on disk, with the service's refusal kept underneath.
Error KTNSFileManagerOneDrive::errorFromRefusal(const Error &refusal, const Url &url) const {
    const QVariantMap answer = refusal.userInfo().value(CloudClientAnswerKey).toMap();
    if (refusal.domain() == CloudClientErrorDomain &&
        answer["error"].toMap().value("code") == "nameAlreadyExists")
        return Error::cocoa(CocoaError::FileWriteFileExists, url.path()).withUnderlying(refusal);
    return CloudStore::errorFromRefusal(refusal, url);
}

// The last component, often a readable name that was asked for, gives way to the identifier:
// /users/me/drive/F1/Plan with the id A7 becomes /users/me/drive/F1/A7. An empty item, as a failed
// request leaves it, gives a null URL, so callers don't look at the result of run().
Url KTNSFileManagerOneDrive::urlOfItem(const QVariantMap &item, const Url &place, bool isFolder) {
    const QString identifier = item["id"].toString();
    return identifier.isEmpty()
               ? Url()
               : place.deletingLastPathComponent().appendingPathComponent(identifier, isFolder);
}

QVariantMap KTNSFileManagerOneDrive::information(
    const QString &address, const Url &url, Error *error, const Progress &progress) {
    QVariantMap information;
    // A null address comes from a helper that has already set the error. The empty map then tells
    // the caller the same as a failed request would.
    if (!address.isNull())
        run(url, error, progress, [&](CloudClient &client, Error *reason, const Step &step) {
            information = client.information(address, reason, step);
        });
    return information;
}

Url KTNSFileManagerOneDrive::doCreateDirectory(const Url &url, bool withIntermediateDirectories,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    // Checked before the choice below, so a URL with no place for a new item fails alike with and
    // without intermediate directories.
    const CloudItem place = placeOfNewItem(url, error);
    if (place.name.isEmpty())
        return {};
    if (withIntermediateDirectories)
        return CloudStore::doCreateDirectory(url, true, attributes, error, progress);
    QVariantMap item;
    run(url, error, progress, [&](CloudClient &client, Error *reason, const Step &step) {
        item = client.createFolder(place, reason, step);
    });
    if (error->is(CloudClientErrorDomain, 400)) {
        // A name in the folder's place may be refused as no identifier at all.
        Error reason;
        // The probe has an error of its own to keep the first one intact. If the parent can be
        // read, or the probe fails for another reason such as a lost connection, the 400 itself is
        // reported. Else the parent is reported as missing, with the 400 underneath.
        information(place.folder, url, &reason, progress);
        if (reason.is(CloudClientErrorDomain, 400) || reason.isNoSuchFile())
            *error = Error::cocoa(CocoaError::FileNoSuchFile, url.deletingLastPathComponent().path())
                         .withUnderlying(*error);
    }
    return urlOfItem(item, url, true);
}

Url KTNSFileManagerOneDrive::doCreateFileFromURL(const Url &url, const Url &contentsFromURL,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    CloudUpload upload = {.item = placeOfNewItem(url, error)};
    if (upload.item.name.isEmpty())
        return {};
    // With a version given, the last component is the identifier of the file to replace; else it
    // is just the name of a new one.
    if (attributes.contains(KTNSFileVersion))
        upload.replacing = upload.item.name;
    const Url created =
        urlOfItem(send(url, contentsFromURL, upload, error, progress), url, /*isFolder=*/false);
    // The dates alone are passed on, so a display name among the attributes doesn't rename the new
    // file.
    QVariantMap dates;
    for (const QString &key : {FileAttribute::creationDate, FileAttribute::modificationDate})
        if (attributes.contains(key))
            dates[key] = attributes[key];
    // The file is there whether or not it takes them.
    if (created && !dates.isEmpty())
        setAttributes(dates, created);
    return created;
}

Url KTNSFileManagerOneDrive::doCopyItem(
    const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    const QString source = itemAddress(url, error);
    // A null source skips the second helper, which could otherwise replace the error. The empty
    // CloudItem has no name, so the one check below covers both failures.
    const CloudItem place = source.isNull() ? CloudItem() : placeOfNewItem(toURL, error);
    if (place.name.isEmpty())
        return {};
    QVariantMap item;
    run(url, error, progress, [&](CloudClient &client, Error *reason, const Step &step) {
        item = client.copy(source, place, reason, step);
    });
    // Whether it is a folder is taken from the form of the target URL, not from the answer.
    return urlOfItem(item, toURL, toURL.hasFolderPath());
}

Url KTNSFileManagerOneDrive::doMoveItem(
    const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    // A drive itself can't be moved or removed, hence the stricter helper here and in
    // doRemoveItem. Copying and setting attributes take a drive as well.
    const QString source = innerItemAddress(url, error);
    CloudItem place = source.isNull() ? CloudItem() : placeOfNewItem(toURL, error);
    if (place.name.isEmpty())
        return {};
    // Within one folder this is a mere renaming, and the change goes out without a folder, as it
    // does in doSetAttributes. From F1/A7 to F1/Plan the folder stays null; to F2/Plan it is that
    // of F2.
    if (url.deletingLastPathComponent().path() == toURL.deletingLastPathComponent().path())
        place.folder = QString();
    QVariantMap item;
    run(url, error, progress, [&](CloudClient &client, Error *reason, const Step &step) {
        item = client.change(source, place, reason, step);
    });
    return urlOfItem(item, toURL, toURL.hasFolderPath());
}

bool KTNSFileManagerOneDrive::doRemoveItem(const Url &url, Error *error, const Progress &progress) {
    const QString address = innerItemAddress(url, error);
    // Without an address the helper's error stands, and run() isn't reached.
    return !address.isNull() &&
           run(url, error, progress, [&](CloudClient &client, Error *reason, const Step &step) {
               client.remove(address, reason, step);
           });
}

bool KTNSFileManagerOneDrive::doSetAttributes(
    const QVariantMap &attributes, const Url &ofItemAtURL, Error *error, const Progress &progress) {
    const QString address = itemAddress(ofItemAtURL, error);
    // Just the display name and the two dates are read; other attributes are passed over in
    // silence. The display name goes out as the item's name, so setting it asks for a renaming.
    const CloudItem changes = {.name = attributes.value(KTNSFileDisplayName).toString(),
        .creationDate = dateOf(attributes.value(FileAttribute::creationDate)),
        .modificationDate = dateOf(attributes.value(FileAttribute::modificationDate))};
    return !address.isNull() &&
           run(ofItemAtURL, error, progress, [&](CloudClient &client, Error *reason, const Step &step) {
               client.change(address, changes, reason, step);
           });
}

std::optional<QStringList> KTNSFileManagerOneDrive::doContentsOfDirectory(
    const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) {
    const ResourceType type = URLResourceType(url);
    AttributesList list;
    // The root's three children are made up without a request. Their display names are localized,
    // while KTNSFileName keeps the fixed words that URLs are built from.
    if (type == Root) {
        for (const auto &[name, text] : {std::pair("groups", "SharePointGroups"),
                 std::pair("sites", "SharePointSites"), std::pair("users", "SharePointUsers")}) {
            list.append(virtualFolder(name));
            list.last()[KTNSFileDisplayName] = localizedText(text);
        }
    } else {
        const QString address = listAddress(url, error);
        std::optional<CloudClient::Items> items;
        const bool isListed =
            !address.isNull() &&
            run(url, error, progress, [&](CloudClient &client, Error *reason, const Step &step) {
                items = client.children(address, reason, step);
            });
        // Few may see all users, but everybody their own files.
        if (!isListed && !(type == Users && isRefusal(*error)))
            return std::nullopt;
        *error = {};
        // For an owner the listing has succeeded by now, since just Users gets past a failure. The
        // single personal drive is left out because "drive" is added below and stands for it; two
        // or more drives all stay.
        if (type == Owner && items->size() == 1 && isOwnPersonalDrive(items->first()))
            items->clear();
        // The order of the enum counts here: from Drive on, the children are files and folders,
        // before it they are entities. A refused listing of the users goes on with an empty list.
        for (const QVariantMap &item : items.value_or(CloudClient::Items()))
            list.append(type >= Drive ? attributesOfFile(item) : attributesOfEntity(item));
        if (type == Owner)
            list.append(virtualFolder(u"drive"_s));
        if (type == Users)
            list.append(virtualFolder(u"me"_s));
    }
    // Entries without an identifier can't be addressed by a URL. They must go before the names are
    // taken, because names and contentsAttributes are to match index by index.
    list.removeIf([](const QVariantMap &item) { return item.value(KTNSFileName).toString().isEmpty(); });
    QStringList names;
    for (const QVariantMap &item : std::as_const(list))
        names.append(item.value(KTNSFileName).toString());
    if (contentsAttributes)
        *contentsAttributes = list;
    return names;
}

QVariantMap KTNSFileManagerOneDrive::doAttributesOfItem(
    const Url &url, Error *error, const Progress &progress) {
    // Lists a folder just to count it. For the root this gives a size of 3.
    const auto attributesOfList = [&](const Url &folder) {
        const auto names = doContentsOfDirectory(folder, error, nullptr, progress);
        return names ? folderOf(names->size()) : QVariantMap();
    };
    // "me" and "drive" are listed so, and must be found again by what they are called.
    const auto attributesOfShortName = [&](const QString &address, const char *shortName) {
        QVariantMap attributes = attributesOfEntity(information(address, url, error, progress));
        // virtualFolder gives these entries no display name, so it is taken out here, too. A user
        // or drive reached by its identifier keeps it.
        if (url.lastPathComponent() == QLatin1StringView(shortName))
            attributes.remove(KTNSFileDisplayName);
        return attributes;
    };
    switch (URLResourceType(url)) {
    // Listing the sites is the test: success gives a map that isn't empty, even with no sites at
    // all, and the root is counted next. On failure the caller gets the error of that listing.
    case Root:
        // The root has no request of its own that would tell whether the account may see it.
        return attributesOfList(url.appendingPathComponent(u"sites"_s)).isEmpty() ? QVariantMap()
                                                                                  : attributesOfList(url);
    // The root's listing describes these three, localized names included, so an item looks the
    // same whether it was listed or asked for.
    case Users:
    case Sites:
    case Groups: {
        AttributesList items;
        doContentsOfDirectory(url.deletingLastPathComponent(), error, &items, progress);
        for (const QVariantMap &item : std::as_const(items))
            if (item.value(KTNSFileName) == url.lastPathComponent())
                return item;
        return {};
    }
    // A URL with no path below the root is an owner where the host names a site's own service, and
    // its drives are counted. Any other owner is asked for by its address.
    case Owner:
        return url.pathComponents().size() <= 1 ? attributesOfList(url)
                                                : attributesOfShortName(ownerAddress(url, error), "me");
    case Drive:
        return attributesOfShortName(driveAddress(url, error), "drive");
    case Item:
        return attributesOfFile(information(itemAddress(url, error), url, error, progress));
    default:
        fail(error, Error::cocoa(CocoaError::FileNoSuchFile, url.path()));
        return {};
    }
}

// Climbs until a URL is accepted as it stands, then turns the names below it into identifiers on
// the way back. For /users/me/drive/Reports/Plan, Plan and then Reports are refused, the drive is
// found, Reports is looked up in it, and Plan in the folder that gives. A failure above the items
// ends the climb. Other errors than refusals are kept, so that "not there" differs from "not
// known".
Url KTNSFileManagerOneDrive::existingItem(const Url &url, Error *error, const Progress &progress) {
    if (!doAttributesOfItem(url, error, progress).isEmpty())
        return url;
    // A name may be refused as no identifier at all.
    if (!isRefusal(*error) || URLResourceType(url) != Item)
        return {};
    *error = {};
    const Url folder = existingItem(url.deletingLastPathComponent(), error, progress);
    return folder ? URLForURLWithDisplayNameAsLastComponent(
                        folder.appendingPathComponent(url.lastPathComponent()), error)
                  : Url();
}

bool KTNSFileManagerOneDrive::doFileExists(const Url &url, Error *error, const Progress &progress) {
    return bool(existingItem(url, error, progress));
}

MappedFile KTNSFileManagerOneDrive::doContents(
    const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &progress) {
    // The stricter helper refuses a drive, which has no contents to receive. The empty MappedFile
    // then comes with its error.
    const QString address = innerItemAddress(url, error);
    return address.isNull() ? MappedFile() : receive(url, address, {}, cacheAbsolutePath, error, progress);
}

// Builds the URL from the drive down, since a search may find things several folders deep. The
// item and its nearest folder get their identifiers, folders further up their readable names.
Url KTNSFileManagerOneDrive::urlOfFoundItem(const QVariantMap &item, const Url &drive) {
    const QVariantMap attributes = attributesOfFile(item);
    const QString identifier = item["id"].toString();
    if (identifier.isEmpty())
        return {};
    // The folders above the item's own are known by their names only.
    const QVariantMap parent = item["parentReference"].toMap();
    const QString path = parent["path"].toString();
    const qsizetype colon = path.indexOf(u':');
    // A path such as /drive/root:/Reports/2020 gives Reports and 2020, and 2020 then gives way to
    // the parent's identifier. With nothing after the colon the item lies in the drive itself, and
    // no folder is added. Without a colon, one empty entry makes room for the parent's identifier.
    QStringList folders =
        colon < 0 ? QStringList{QString()} : path.mid(colon + 1).split(u'/', Qt::SkipEmptyParts);
    if (!folders.isEmpty())
        folders.last() = parent["id"].toString();
    Url found = drive;
    // Names above the last are decoded from the path. The last entry is an identifier by now and
    // is taken as it is.
    for (qsizetype index = 0; index < folders.size(); ++index)
        found = found.appendingPathComponent(
            index + 1 < folders.size() ? percentDecodedPath(folders[index]) : folders[index], true);
    found = found.appendingPathComponent(identifier, FileAttribute::isFolder(attributes));
    KT_setTemporaryResourceValuesFromAttributes(found, attributes);
    return found;
}

std::shared_ptr<PlatformProgress> KTNSFileManagerOneDrive::doSearch(const Url &url,
    const QString &itemsMatchingName, const QString &type, const QString &contains,
    const EnumerationBlock &enumerationBlock, const CompletionHandler &completionHandler) {
    // The service knows no types, and searches one drive only.
    if (!type.isEmpty() || URLResourceType(url) < Drive)
        return CloudStore::doSearch(
            url, itemsMatchingName, type, contains, enumerationBlock, completionHandler);
    constexpr unsigned loosely = IgnoreCase | IgnoreDiacritics;
    // The request carries one text, and the one for the contents wins over the name. No error is
    // asked for, because the URL is known to lead at least to a drive.
    const QVariantMap query = {
        {"folder", itemAddress(url, nullptr)}, {"text", contains.isEmpty() ? itemsMatchingName : contains}};
    // The service's search looks into the files, too.
    const QString name = contains == itemsMatchingName ? QString() : foldedText(itemsMatchingName, loosely);
    // Paths in the answers start at the drive, so the URLs of what is found are built from there,
    // even if the search began in a folder below.
    Url drive = url;
    while (URLResourceType(drive) == Item)
        drive = drive.deletingLastPathComponent();
    // With the name "Plan" and the contents "budget", the service is asked for budget, and of its
    // answers those stay whose folded name holds "plan". If both texts are the same, name is
    // empty, which any text contains, so items found by their contents alone stay, too. Query,
    // drive and name are captured by value, so the lambdas don't depend on this call's variables.
    return start({.fetchPage = [query](CloudClient &client, const QString &next, Error *error,
                                   const Step &step) { return client.search(query, next, error, step); },
                     .urlOfItem =
                         [drive, name](const QVariantMap &item) {
                             return foldedText(item["name"].toString(), loosely).contains(name)
                                        ? urlOfFoundItem(item, drive)
                                        : Url();
                         }},
        url, enumerationBlock, completionHandler);
}
