/*
 * Carries out file operations at Box for URLs whose paths are made of item numbers. Most
 * operations check the form of the address first, then let itemForURL fetch the service's record,
 * which tells whether the number is a file or a folder, and only then send the request under the
 * name that nameOf makes. Requests go through run, which hands a client to the block and reports
 * refusals. What is made, copied or moved is answered with an address that ends in the new number
 * instead of the name. Failures come back as an empty value with the error set.
 */
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerBox.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Storage/KTACAccountTypeIdentifiers.h"
#include "InHouseLibrary/Storage/Remote/SharedManagers.h"
#include "Platform/Files/TypeRegistry.h"
#include "Platform/Kernel/Predicate.h"
#include "Platform/Kernel/Values.h"

#include <algorithm>

namespace {
const QString rootNumber = u"0"_s;

// A path without a part of its own means the root folder.
QString numberAt(const Url &url) {
    return url.pathComponents().size() < 2 ? rootNumber : url.lastPathComponent();
}

// The folder is the last part but one: "/12/34" gives 12, and "/34" gives the root.
QString folderOf(const Url &url) {
    const QStringList components = url.pathComponents();
    return components.size() < 3 ? rootNumber : components.at(components.size() - 2);
}

/// Texts that are no number are readable names, which the service refuses in many ways.
bool isNumber(const QString &text) {
    // An empty text has to be excluded here, as all_of is true for it. Only the digits 0 to 9
    // count, not those of other scripts, which QChar::isDigit would accept.
    return !text.isEmpty() &&
           std::ranges::all_of(text, [](QChar character) { return character >= u'0' && character <= u'9'; });
}

bool isFolder(const QVariantMap &item) {
    return item["type"] == "folder";
}

/// As the client names it.
QString nameOf(const QVariantMap &item) {
    // Gives "folders/12" or "files/34". Because the two kinds are numbered apart, the item has to
    // come from the service; the number of a URL isn't enough.
    return (isFolder(item) ? u"folders/"_s : u"files/"_s) + item["id"].toString();
}

// Keeps the root out of operations that need an item or a name to work on.
bool hasName(const Url &url, Error *error, const QString &description) {
    return url.pathComponents().size() >= 2 ||
           fail(error, Error(KTNSFileManagerBoxErrorDomain, KTNSFileManagerBoxNameRequired, description));
}

/// Whether something can be made there.
bool hasFolder(const Url &url, Error *error) {
    // Looks only at the form of the address and asks no one. A readable name in the folder's place
    // is reported as a missing folder.
    return isNumber(folderOf(url)) ||
           fail(error, Error::cocoa(CocoaError::FileNoSuchFile, url.deletingLastPathComponent().path()));
}

/// The place of what was made for an address that ends in its name.
Url urlOfItem(const QVariantMap &item, const Url &place) {
    // For "/12/Report.pdf" and a new file with the number 34 this gives "/12/34". An empty item,
    // as a failed request leaves it, gives a null URL.
    return item.isEmpty() ? Url()
                          : place.deletingLastPathComponent().appendingPathComponent(
                                item["id"].toString(), isFolder(item));
}

Url urlOfFoundItem(const QVariantMap &item, const Url &account) {
    const QVariantMap attributes = KTNSFileManagerBox::attributesFromItem(item);
    Url found = account;
    // The numbers of the enclosing folders become the path, so the last part but one is the folder
    // that itemForURL later compares with the item's parent.
    for (const QVariant &folder : item["path_collection"].toMap().value("entries").toList())
        found = found.appendingPathComponent(folder.toMap().value("id").toString(), true);
    found = found.appendingPathComponent(item["id"].toString(), isFolder(item));
    KT_setTemporaryResourceValuesFromAttributes(found, attributes);
    return found;
}

bool isOfType(const QVariantMap &item, const QString &type) {
    const QString own = isFolder(item) ? TypeIdentifier::folder
                                       : KTNSFileManager::UTIForFileExtensionAtPath(item["name"].toString());
    // Without a wanted type, or with an extension of unknown type, the item passes: a search
    // rather shows too much than hides something.
    return type.isEmpty() || own.isEmpty() || TypeRegistry::conforms(own, type);
}
} // namespace

KTNSFileManagerBox::KTNSFileManagerBox()
    : CloudStore(cloudServiceOf(KTACAccountTypeIdentifierBox), true) {}

std::shared_ptr<KTNSFileManagerBox> KTNSFileManagerBox::defaultManagerForUserId(const QString &userId) {
    // Made at the first call, which C++ guards against other threads, and never deleted, so the
    // managers outlive the static objects that are destroyed at exit.
    static auto *const managers = new SharedManagers<KTNSFileManagerBox>;
    return managers->get(userId, [] { return make<KTNSFileManagerBox>(); });
}

// Values that are missing or null are left out, so a key in the answer has a value from the
// service.
QVariantMap KTNSFileManagerBox::attributesFromItem(const QVariantMap &item) {
    QVariantMap attributes;
    const auto add = [&](const QString &key, const char *name) {
        if (const QVariant value = item[name]; value.isValid() && !isNullValue(value))
            attributes[key] = value;
    };
    // A file has the dates of its contents, a folder those of the item. Anything else gets neither
    // type nor dates.
    if (const bool isFile = item["type"] == "file"; isFile || isFolder(item)) {
        attributes[FileAttribute::type] = isFile ? FileAttribute::typeRegular : FileAttribute::typeDirectory;
        add(FileAttribute::creationDate, isFile ? "content_created_at" : "created_at");
        add(FileAttribute::modificationDate, isFile ? "content_modified_at" : "modified_at");
    }
    add(FileAttribute::size, "size");
    // The number serves as the file name and the readable name is only for display.
    // doCreateFileFromURL relies on this when it takes the number of the file to replace from
    // KTNSFileName.
    add(KTNSFileName, "id");
    add(KTNSFileDisplayName, "name");
    return attributes;
}

Error KTNSFileManagerBox::errorFromRefusal(const Error &refusal, const Url &url) const {
    const QVariantMap answer = refusal.userInfo().value(CloudClientAnswerKey).toMap();
    // Other conflicts with the status 409 don't mean a name in use, so the code in the answer has
    // to be checked as well.
    if (refusal.is(CloudClientErrorDomain, 409) && answer["code"] == "item_name_in_use")
        return Error::cocoa(CocoaError::FileWriteFileExists, url.path()).withUnderlying(refusal);
    return CloudStore::errorFromRefusal(refusal, url);
}

// `error` must not be null and should be clear at the start, as it is read below to see whether a
// reason has been given already.
QVariantMap KTNSFileManagerBox::itemForURL(
    const Url &url, Error *error, const Progress &progress, Kind preferred) {
    const QString number = numberAt(url);
    QVariantMap item;
    const bool isAsked = isNumber(number) &&
                         run(url, error, progress, [&](CloudClient &client, Error *reason, const Step &step) {
                             // For "/12/34" both kinds are asked, the preferred one first. The
                             // root, or a URL with "/" at its end, can only be a folder.
                             QStringList names = {"folders/" + number};
                             if (number != rootNumber && !url.hasFolderPath())
                                 names.insert(preferred == Kind::File ? 0 : 1, "files/" + number);
                             for (const QString &name : std::as_const(names)) {
                                 Error refusal;
                                 const QVariantMap found = client.information(name, &refusal, step);
                                 // A 404 only means that there is no item of this kind, so the
                                 // other one gets its turn. Any other refusal ends the search,
                                 // since it leaves open whether the item exists.
                                 if (refusal && !refusal.is(CloudClientErrorDomain, 404)) {
                                     fail(reason, refusal);
                                     return;
                                 }
                                 // An item without a parent counts as lying in the root. If file
                                 // 34 lies in folder 99 but folder 34 in 12, "/12/34" passes over
                                 // the file and finds the folder.
                                 const QString parent =
                                     found["parent"].toMap().value("id", rootNumber).toString();
                                 if (!found.isEmpty() && (number == rootNumber || parent == folderOf(url))) {
                                     item = found;
                                     return;
                                 }
                             }
                         });
    // Requests that went well but found nothing set no error, nor does a text that is no number.
    // Both become a missing file here, while the reason of a failed request is kept.
    if (item.isEmpty() && (isAsked || !*error))
        fail(error, Error::cocoa(CocoaError::FileNoSuchFile, url.path()));
    return item;
}

Url KTNSFileManagerBox::doCreateDirectory(const Url &url, bool withIntermediateDirectories,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    if (withIntermediateDirectories)
        return CloudStore::doCreateDirectory(url, true, attributes, error, progress);
    if (!hasName(url, error, localizedText("Folder name required")) || !hasFolder(url, error))
        return {};
    QVariantMap folder;
    run(url, error, progress, [&](CloudClient &client, Error *reason, const Step &step) {
        folder = client.createFolder({folderOf(url), url.lastPathComponent()}, reason, step);
    });
    return urlOfItem(folder, url);
}

Url KTNSFileManagerBox::doCreateFileFromURL(const Url &url, const Url &contentsFromURL,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    if (!hasName(url, error, localizedText("File name required")) || !hasFolder(url, error))
        return {};
    // The last part is a readable name here, so the item is looked up by its display name. An
    // empty answer can also come from a failure; without the check of the error, that would pass
    // for a free name.
    const QVariantMap existing = attributesForDisplayNameAsLastComponent(url, error);
    if (*error)
        return {};
    // An existing file is replaced only if the caller gives a KTNSFileVersion, whatever its value.
    // A folder of that name is refused even then.
    if (!existing.isEmpty() && (!attributes.contains(KTNSFileVersion) ||
                                   existing.value(FileAttribute::type) != FileAttribute::typeRegular)) {
        fail(error, Error::cocoa(CocoaError::FileWriteFileExists, url.path()));
        return {};
    }
    // `replacing` is the number of the existing file, and empty when the file is new.
    const CloudUpload upload = {.item = {folderOf(url), url.lastPathComponent(),
                                    dateOf(attributes.value(FileAttribute::creationDate)),
                                    dateOf(attributes.value(FileAttribute::modificationDate))},
        .replacing = existing.value(KTNSFileName).toString(),
        .mimeType = mimeTypeForFileExtensionAtPath(url.lastPathComponent())};
    return urlOfItem(send(url, contentsFromURL, upload, error, progress), url);
}

QVariantMap KTNSFileManagerBox::itemToPlace(
    const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    const QString missing = localizedText("Missing file or folder source or destination name");
    if (!hasName(url, error, missing) || !hasName(toURL, error, missing) || !hasFolder(toURL, error))
        return {};
    const QVariantMap item = itemForURL(url, error, progress);
    // The URL may lack the "/" of a folder, and then the override of errorOfPlaces finds nothing
    // to check. Now that the item is known to be a folder, the base class is asked directly. An
    // empty item passes through with the error from itemForURL.
    if (const Error reason = isFolder(item) ? CloudStore::errorOfPlaces(url, toURL) : Error()) {
        fail(error, reason);
        return {};
    }
    return item;
}

Url KTNSFileManagerBox::doCopyItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    const QVariantMap item = itemToPlace(url, toURL, error, progress);
    QVariantMap copy;
    if (!item.isEmpty())
        run(url, error, progress, [&](CloudClient &client, Error *reason, const Step &step) {
            copy = client.copy(nameOf(item), {folderOf(toURL), toURL.lastPathComponent()}, reason, step);
        });
    return urlOfItem(copy, toURL);
}

Url KTNSFileManagerBox::doMoveItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    const QVariantMap item = itemToPlace(url, toURL, error, progress);
    if (item.isEmpty())
        return {};
    // Only what differs is sent. Moving "/12/34" to "/56/34" changes the folder and keeps the
    // readable name, as the last part is still the number; moving it to "/12/Report" only renames
    // it.
    CloudItem changes;
    if (toURL.lastPathComponent() != url.lastPathComponent())
        changes.name = toURL.lastPathComponent();
    if (folderOf(toURL) != folderOf(url))
        changes.folder = folderOf(toURL);
    QVariantMap moved;
    run(url, error, progress, [&](CloudClient &client, Error *reason, const Step &step) {
        moved = client.change(nameOf(item), changes, reason, step);
    });
    return urlOfItem(moved, toURL);
}

bool KTNSFileManagerBox::doRemoveItem(const Url &url, Error *error, const Progress &progress) {
    // The item is fetched first because the request needs its kind. When there is none, the error
    // has been set already and nothing is sent.
    const QVariantMap item = hasName(url, error, localizedText("Missing file or folder name"))
                                 ? itemForURL(url, error, progress)
                                 : QVariantMap();
    return !item.isEmpty() &&
           run(url, error, progress, [&](CloudClient &client, Error *reason, const Step &step) {
               client.remove(nameOf(item), reason, step);
           });
}

std::optional<QStringList> KTNSFileManagerBox::doContentsOfDirectory(
    const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) {
    // A file may have the number of another folder.
    if (!url.hasFolderPath() && url.pathComponents().size() > 1) {
        // Without "/" at the end, the number may belong to a file, too. The folder is preferred;
        // if there is only a file, it can't be listed.
        const QVariantMap item = itemForURL(url, error, progress, Kind::Folder);
        if (!item.isEmpty() && !isFolder(item))
            fail(error, Error::cocoa(CocoaError::FileReadUnknown, url.path()));
        if (*error)
            return std::nullopt;
    } else if (!isNumber(numberAt(url))) {
        fail(error, Error::cocoa(CocoaError::FileNoSuchFile, url.path()));
        return std::nullopt;
    }
    std::optional<CloudClient::Items> items;
    if (!run(url, error, progress, [&](CloudClient &client, Error *reason, const Step &step) {
            items = client.children(numberAt(url), reason, step);
        }))
        return std::nullopt;
    QStringList names;
    for (const QVariantMap &item : *items) {
        // The names and the attributes are appended in the same pass and skip the same items, so
        // their order agrees.
        if (item.contains("trashed_at") || item["id"].toString().isEmpty())
            continue;
        names.append(item["id"].toString());
        if (contentsAttributes)
            contentsAttributes->append(attributesFromItem(item));
    }
    return names;
}

QVariantMap KTNSFileManagerBox::doAttributesOfItem(const Url &url, Error *error, const Progress &progress) {
    const QVariantMap item = itemForURL(url, error, progress);
    return item.isEmpty() ? QVariantMap() : attributesFromItem(item);
}

bool KTNSFileManagerBox::doSetAttributes(
    const QVariantMap &attributes, const Url &ofItemAtURL, Error *error, const Progress &progress) {
    if (!hasName(ofItemAtURL, error, localizedText("Missing file or folder name")))
        return false;
    const QVariant name = attributes.value(KTNSFileDisplayName);
    // Checked before any request. Other attributes that come along with a name are passed over
    // without an error.
    if (!isText(name))
        return fail(error, Error(KTNSFileManagerBoxErrorDomain, KTNSFileManagerBoxUnsupported,
                               localizedText("Unsupported")));
    const QVariantMap item = itemForURL(ofItemAtURL, error, progress);
    return !item.isEmpty() &&
           run(ofItemAtURL, error, progress, [&](CloudClient &client, Error *reason, const Step &step) {
               client.change(nameOf(item), {.name = name.toString()}, reason, step);
           });
}

// Tries the parts as numbers first and as readable names after that. For "/12/Reports/May.pdf" it
// goes back to "/12", finds "Reports" there, say as "/12/77", and then looks for "May.pdf" in that
// folder. A folder called "2024" is found as well, since a number that doesn't lie in the right
// folder counts as missing.
Url KTNSFileManagerBox::existingItem(const Url &url, Error *error, const Progress &progress) {
    const QVariantMap item = itemForURL(url, error, progress);
    if (!item.isEmpty())
        return item.contains("trashed_at") ? Url() : url;
    // Only a missing item is worth a second try by name; after other failures the error stays. The
    // root ends the recursion.
    if (!error->isNoSuchFile() || url.pathComponents().size() < 2)
        return {};
    *error = {};
    const Url folder = existingItem(url.deletingLastPathComponent(), error, progress);
    return folder ? URLForURLWithDisplayNameAsLastComponent(
                        folder.appendingPathComponent(url.lastPathComponent()), error)
                  : Url();
}

bool KTNSFileManagerBox::doFileExists(const Url &url, Error *error, const Progress &progress) {
    return bool(existingItem(url, error, progress));
}

MappedFile KTNSFileManagerBox::doContents(
    const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &progress) {
    const QVariantMap item = itemForURL(url, error, progress);
    // Where a file and a folder share number and place, itemForURL has preferred the file, so this
    // refuses only what has no contents.
    if (!item.isEmpty() && item["type"] != "file")
        fail(error, Error::cocoa(CocoaError::FileReadUnknown, url.path()));
    return *error ? MappedFile() : receive(url, nameOf(item), {}, cacheAbsolutePath, error, progress);
}

std::shared_ptr<PlatformProgress> KTNSFileManagerBox::doSearch(const Url &url,
    const QString &itemsMatchingName, const QString &type, const QString &contains,
    const EnumerationBlock &enumerationBlock, const CompletionHandler &completionHandler) {
    // The service wants a text.
    if (itemsMatchingName.isEmpty() && contains.isEmpty())
        return CloudStore::doSearch(
            url, itemsMatchingName, type, contains, enumerationBlock, completionHandler);
    constexpr unsigned loosely = IgnoreCase | IgnoreDiacritics;
    // The service gets a single text. What the file should contain goes before the name; with a
    // name alone, only names are searched.
    const QVariantMap query = {{"text", contains.isEmpty() ? itemsMatchingName : contains},
        {"onlyNames", contains.isEmpty()}, {"extensions", TypeRegistry::extensionsForType(type)},
        {"folder", url.pathComponents().size() < 2 ? QString() : url.lastPathComponent()}};
    // Holds the name only if the service wasn't sent it. With the name "Résumé" and the contents
    // "budget", the service looks for "budget" and the block below keeps items whose folded name
    // contains "resume". An empty name keeps all.
    const QString name = contains.isEmpty() || contains == itemsMatchingName
                             ? QString()
                             : foldedText(itemsMatchingName, loosely);
    // Hides the function of the same name. It captures by value because the search may go on after
    // this method has returned.
    const auto urlOfItem = [name, type, account = KT_URLReplacingPath(url, {})](const QVariantMap &item) {
        const bool isWanted = !item.contains("trashed_at") && isOfType(item, type) &&
                              foldedText(item["name"].toString(), loosely).contains(name);
        return isWanted ? urlOfFoundItem(item, account) : Url();
    };
    return start({.fetchPage = [query](CloudClient &client, const QString &next, Error *error,
                                   const Step &step) { return client.search(query, next, error, step); },
                     .urlOfItem = urlOfItem},
        url, enumerationBlock, completionHandler);
}
