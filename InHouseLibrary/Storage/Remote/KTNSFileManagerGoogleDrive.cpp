/*
 * Carries out store operations on Google Drive by taking identifiers out of an address and handing
 * them to a client inside run(), which supplies the client, a place for its error and the step.
 * The service answers with maps, from which attributes and the addresses handed back are built.
 * Folders that are made, moved or removed are also entered in the account's known tree, which
 * searches read and the monitor guards. Several methods look at the error to choose their next
 * step, so callers must pass one that isn't null.
 */
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerGoogleDrive.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Storage/KTACAccountTypeIdentifiers.h"
#include "Platform/Kernel/Values.h"

#include <algorithm>

namespace {
// The service takes this alias in place of the root folder's real identifier, so an address
// without a path needs no lookup.
const QString rootIdentifier = u"root"_s;

QString identifierOf(const QVariantMap &file) {
    return file["id"].toString();
}

bool isFolder(const QVariantMap &file) {
    return file["mimeType"] == "application/vnd.google-apps.folder";
}

// The leading "/" counts as a component: "/A/B" has three, and gives "B"; "/" has one, and gives
// the root.
QString itemAt(const Url &url) {
    return url.pathComponents().size() < 2 ? rootIdentifier : url.lastPathComponent();
}

// For "/A/B" this is "A". "/B" has two components and so lies in the root.
QString folderOf(const Url &url) {
    const QStringList components = url.pathComponents();
    return components.size() < 3 ? rootIdentifier : components.at(components.size() - 2);
}

// Null for a missing or unreadable date, so that attributesFromFile leaves the key out instead of
// giving a wrong date.
QVariant dateIn(const QVariant &text) {
    const QDateTime date = QDateTime::fromString(text.toString(), Qt::ISODateWithMs);
    return date.isValid() ? QVariant::fromValue(Date::fromDateTime(date)) : QVariant();
}

/// Name and dates.
CloudItem itemFromAttributes(const QVariantMap &attributes) {
    const QVariant name = attributes.value(KTNSFileDisplayName);
    return {.name = isText(name) ? name.toString() : QString(),
        .creationDate = dateOf(attributes.value(FileAttribute::creationDate)),
        .modificationDate = dateOf(attributes.value(FileAttribute::modificationDate))};
}

/// The place of what was made for an address that ends in its name.
Url urlOfItem(const QVariantMap &file, const Url &place) {
    const QString identifier = identifierOf(file);
    // A failed operation hands in an empty map and so gets a null address. Otherwise the name at
    // the end gives way to the identifier: "/A/Report" becomes "/A/" and the new item's
    // identifier.
    return identifier.isEmpty()
               ? Url()
               : place.deletingLastPathComponent().appendingPathComponent(identifier, isFolder(file));
}

/// What the service's own documents are read as; null for files.
QString exportTypeOf(const QVariantMap &file) {
    // The service's own documents have no bytes to download, so they must be converted on the way.
    // A type that isn't listed gives a null string, by which doContents asks for the file as it
    // is.
    static const QHash<QString, QString> types = {
        {"application/vnd.google-apps.document",
            "application/vnd.openxmlformats-officedocument.wordprocessingml.document"},
        {"application/vnd.google-apps.drawing", "application/pdf"},
        {"application/vnd.google-apps.presentation",
            "application/vnd.openxmlformats-officedocument.presentationml.presentation"},
        {"application/vnd.google-apps.spreadsheet",
            "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet"}};
    return types.value(file["mimeType"].toString());
}

/// Whether the URL names an item, and not only the root.
bool hasName(const Url &url, Error *error, const QString &description) {
    // fail() stores the error and gives false, so that callers can return at once, before a
    // request is made.
    return url.pathComponents().size() >= 2 ||
           fail(error, Error(KTNSFileManagerGoogleDriveErrorDomain, KTNSFileManagerGoogleDriveNameRequired,
                           description));
}

/// Whether the service lets the program see only what it has made itself.
bool seesOwnFilesOnly() {
    const auto accounts = CloudAccounts::shared();
    const QStringList scopes =
        accounts ? accounts->keysForAccountType(KTACAccountTypeIdentifierGoogleDrive).scopes : QStringList();
    // Scopes are URLs, of which only the path is compared, and in full: "/auth/drive" doesn't
    // match "/auth/drive.file".
    const auto has = [&](const char *path) {
        return std::any_of(scopes.begin(), scopes.end(),
            [&](const QString &scope) { return Url::fromString(scope).path() == QLatin1StringView(path); });
    };
    // The wider scope outweighs the narrow one where both were granted.
    return has("/auth/drive.file") && !has("/auth/drive");
}
} // namespace

KTNSFileManagerGoogleDrive::KTNSFileManagerGoogleDrive()
    : CloudStore(cloudServiceOf(KTACAccountTypeIdentifierGoogleDrive)) {}

std::shared_ptr<KTNSFileManagerGoogleDrive> KTNSFileManagerGoogleDrive::defaultManager() {
    // Never destroyed: transfers may run until the program has ended.
    static auto *const manager =
        new std::shared_ptr<KTNSFileManagerGoogleDrive>(make<KTNSFileManagerGoogleDrive>());
    return *manager;
}

// Keys that the service's answer lacks stay out of the result, so a partial file from fileForURL
// gives few attributes but no invented ones.
QVariantMap KTNSFileManagerGoogleDrive::attributesFromFile(const QVariantMap &file) {
    QVariantMap attributes = {
        {FileAttribute::type, isFolder(file) ? FileAttribute::typeDirectory : FileAttribute::typeRegular}};
    // toLongLong() reads digits in text as well as a number.
    if (file.contains("size"))
        attributes[FileAttribute::size] = file["size"].toLongLong();
    // The identifier serves as the file name and the readable name as the display name, since
    // paths are made of identifiers.
    for (const auto &[key, name] : {std::pair(KTNSFileName, "id"), std::pair(KTNSFileDisplayName, "name"),
             std::pair(KTNSFileVersion, "version")})
        if (file.contains(name))
            attributes[key] = file[name].toString();
    for (const auto &[key, name] : {std::pair(FileAttribute::creationDate, "createdTime"),
             std::pair(FileAttribute::modificationDate, "modifiedTime")})
        if (const QVariant date = dateIn(file[name]); date.isValid())
            attributes[key] = date;
    return attributes;
}

// Adds the service's own reason to the text but keeps domain and code, on which callers decide.
// "Access denied" with the reason "invalid_grant" becomes "Access denied (invalid_grant)"; a
// reason that equals the description isn't repeated.
Error KTNSFileManagerGoogleDrive::errorFromRefusal(const Error &refusal, const Url &url) const {
    const Error error = CloudStore::errorFromRefusal(refusal, url);
    const QVariant reason = refusal.userInfo().value(CloudClientAnswerKey).toMap().value("error");
    // What refuses a login names its reason so; all others have an object there.
    if (error.domain() != CloudClientErrorDomain || !isText(reason) ||
        reason.toString() == error.localizedDescription())
        return error;
    return Error(
        error.domain(), error.code(), u"%1 (%2)"_s.arg(error.localizedDescription(), reason.toString()));
}

// Asks for the item itself first. Where the service denies that it exists though the program may
// merely not see it, a listing of its contents that succeeds proves that it is there.
std::optional<QVariantMap> KTNSFileManagerGoogleDrive::fileForURL(
    const Url &url, bool isPartial, Error *error, const Progress &progress) {
    QVariantMap file;
    const bool isFound = run(url, error, progress, [&](CloudClient &client, Error *reason, const Step &step) {
        file = client.information(itemAt(url), reason, step);
    });
    // What follows is reached after a failure. The tests that need no request come first, so that
    // the second request is made just where it can help.
    if (isFound)
        return file;
    if (!isPartial || !error->isNoSuchFile() || !seesOwnFilesOnly() ||
        !doContentsOfDirectory(url, error, nullptr, progress))
        return std::nullopt;
    *error = {};
    if (url.hasFolderPath())
        file["mimeType"] = u"application/vnd.google-apps.folder"_s;
    if (url.pathComponents().size() < 2)
        file["id"] = rootIdentifier;
    // May be an empty map, which still means that the item exists; the null optional means that it
    // wasn't found.
    return file;
}

// Tries the folder first and makes parents when the service reports none there. For "/A/B/C"
// without B, the first try fails, "/A/B" is made, and C is then made below B's new identifier.
Url KTNSFileManagerGoogleDrive::doCreateDirectory(const Url &url, bool withIntermediateDirectories,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    if (!hasName(url, error, localizedText("Folder name required")))
        return {};
    QVariantMap folder;
    const bool isMade = run(url, error, progress, [&](CloudClient &client, Error *reason, const Step &step) {
        folder = client.createFolder({folderOf(url), url.lastPathComponent()}, reason, step);
    });
    if (isMade) {
        // Searches would otherwise miss the folder until the tree is scanned anew.
        addKnownFolder(accountOf(url), folder);
        return urlOfItem(folder, url);
    }
    // After any other failure, parents that are there would be made again, named by their identifiers.
    if (!withIntermediateDirectories || !error->isNoSuchFile() || url.pathComponents().size() < 3)
        return {};
    *error = {};
    // The address handed back ends in the parent's identifier, so the second try must build on it
    // and not on the old path, which still has the name. That try passes false: the parent is
    // there now, and a further failure must not start the recursion again.
    const Url parent = doCreateDirectory(url.deletingLastPathComponent(), true, {}, error, progress);
    return parent ? doCreateDirectory(parent.appendingPathComponent(url.lastPathComponent(), true), false,
                        attributes, error, progress)
                  : Url();
}

Url KTNSFileManagerGoogleDrive::doCreateFileFromURL(const Url &url, const Url &contentsFromURL,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    if (!hasName(url, error, localizedText("File name required")))
        return {};
    // The service would take a second one of that name.
    const Claim claim(url, progress);
    // Looks for an item of that name in the folder. The claim above has to be held from here until
    // the upload has ended, or two uploads could both find the name free.
    const Url existing = URLForURLWithDisplayNameAsLastComponent(url, error);
    // A lookup that failed says nothing about whether the name is free, so going on might make a
    // second file of it.
    if (*error)
        return {};
    CloudUpload upload = {.item = itemFromAttributes(attributes),
        .mimeType = mimeTypeForFileExtensionAtPath(url.lastPathComponent())};
    upload.item.name = url.lastPathComponent();
    if (existing) {
        // A version among the attributes is what permits replacing. Without one, `present` stays
        // empty and the test below reports that the file exists; a folder is refused in either
        // case.
        const QVariantMap present = attributes.contains(KTNSFileVersion)
                                        ? doAttributesOfItem(existing, error, progress)
                                        : QVariantMap();
        if (*error)
            return {};
        if (present.isEmpty() || FileAttribute::isFolder(present)) {
            fail(error, Error::cocoa(CocoaError::FileWriteFileExists, url.path()));
            return {};
        }
        // Replacing goes by identifier, so no folder is given; a new file needs one.
        upload.replacing = existing.lastPathComponent();
    } else {
        upload.item.folder = folderOf(url);
    }
    return urlOfItem(send(url, contentsFromURL, upload, error, progress), url);
}

QVariantMap KTNSFileManagerGoogleDrive::copyItem(CloudClient &client, const QVariantMap &source,
    const CloudItem &to, const QString &account, QString *made, Error *error, const Step &step) {
    // The service copies single files by itself, but not folders, which are rebuilt here child by
    // child.
    if (!isFolder(source))
        return client.copy(identifierOf(source), to, error, step);
    // Listed before the new folder is made, so that a failed listing leaves no empty folder
    // behind, and a copy placed right inside its source isn't among the children.
    const auto children = client.children(identifierOf(source), error, step);
    const QVariantMap folder = children ? client.createFolder(to, error, step) : QVariantMap();
    if (folder.isEmpty())
        return {};
    addKnownFolder(account, folder);
    // Set once, by the outermost folder, and passed down unchanged. When A is copied into its own
    // subfolder B, the copy of A shows up while B's children are read; without this identifier to
    // skip, it would be copied into itself again and again.
    if (made->isNull())
        *made = identifierOf(folder);
    // A child that fails doesn't stop the others.
    for (const QVariantMap &child : *children)
        if (!step->isCancelled() && !child["trashed"].toBool() && identifierOf(child) != *made)
            copyItem(
                client, child, {identifierOf(folder), child["name"].toString()}, account, made, error, step);
    // The loop just passes over what is left once cancelled, so without this error a copy that is
    // cut short could look complete.
    if (step->isCancelled())
        fail(error, Error::url(UrlError::Cancelled));
    return folder;
}

Url KTNSFileManagerGoogleDrive::doCopyItem(
    const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    const QString missing = localizedText("Missing file or folder source or destination name");
    if (!hasName(url, error, missing) || !hasName(toURL, error, missing))
        return {};
    QVariantMap copy;
    const bool isCopied =
        run(url, error, progress, [&](CloudClient &client, Error *reason, const Step &step) {
            QString made;
            // Only the item itself tells whether it is a file or a folder, which decides how
            // copyItem goes about it.
            const QVariantMap source = client.information(itemAt(url), reason, step);
            // Without a folder, the copy would lie beside its source.
            if (!source.isEmpty())
                copy = copyItem(client, source, {folderOf(toURL), toURL.lastPathComponent()}, accountOf(url),
                    &made, reason, step);
        });
    return isCopied ? urlOfItem(copy, toURL) : Url();
}

Url KTNSFileManagerGoogleDrive::doMoveItem(
    const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    const QString missing = localizedText("Missing file or folder source or destination name");
    if (!hasName(url, error, missing) || !hasName(toURL, error, missing))
        return {};
    // Takes up just what differs. From "/A/X" to "/B/X" the folder alone changes, as the last
    // component is still the identifier; from "/A/X" to "/A/Plan" the name alone does.
    CloudItem changes;
    if (toURL.lastPathComponent() != itemAt(url))
        changes.name = toURL.lastPathComponent();
    if (folderOf(toURL) != folderOf(url))
        changes.folder = folderOf(toURL);
    QVariantMap file;
    if (!run(url, error, progress, [&](CloudClient &client, Error *reason, const Step &step) {
            file = client.change(itemAt(url), changes, reason, step);
        }))
        return {};
    // Locked after the request, so that other threads don't wait for the network. knownFolders()
    // locks the monitor again, so it has to be one that its holder may lock twice.
    const std::lock_guard lock(monitor());
    const FolderTree folders = knownFolders(accountOf(url));
    // Files aren't in the tree, nor are folders that it hasn't met; both give null here. The
    // parent is taken from the service's answer and not from the address.
    if (const auto folder = folders ? folders->value(identifierOf(file)) : nullptr)
        folder->moveToParentIdentifier(file["parents"].toStringList().value(0));
    return urlOfItem(file, toURL);
}

bool KTNSFileManagerGoogleDrive::doRemoveItem(const Url &url, Error *error, const Progress &progress) {
    if (!hasName(url, error, localizedText("Missing file or folder name")) ||
        !run(url, error, progress, [&](CloudClient &client, Error *reason, const Step &step) {
            client.remove(itemAt(url), reason, step);
        }))
        return false;
    // Taking out the one entry is enough: its parent and children look each other up by identifier
    // and skip what is gone. For a file this does nothing.
    const std::lock_guard lock(monitor());
    if (const FolderTree folders = knownFolders(accountOf(url)))
        folders->remove(itemAt(url));
    return true;
}

std::optional<QStringList> KTNSFileManagerGoogleDrive::doContentsOfDirectory(
    const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) {
    std::optional<CloudClient::Items> files;
    if (!run(url, error, progress, [&](CloudClient &client, Error *reason, const Step &step) {
            files = client.children(itemAt(url), reason, step);
        }))
        return std::nullopt;
    QStringList names;
    // Skipped items are left out of both lists, so a name and its attributes keep the same index.
    for (const QVariantMap &file : *files) {
        if (file["trashed"].toBool() || identifierOf(file).isEmpty())
            continue;
        names.append(identifierOf(file));
        if (contentsAttributes)
            contentsAttributes->append(attributesFromFile(file));
    }
    return names;
}

QVariantMap KTNSFileManagerGoogleDrive::doAttributesOfItem(
    const Url &url, Error *error, const Progress &progress) {
    // Partial knowledge will do here, so that folders which the service merely lists still have
    // attributes.
    const auto file = fileForURL(url, true, error, progress);
    return file ? attributesFromFile(*file) : QVariantMap();
}

bool KTNSFileManagerGoogleDrive::doSetAttributes(
    const QVariantMap &attributes, const Url &ofItemAtURL, Error *error, const Progress &progress) {
    return hasName(ofItemAtURL, error, localizedText("Missing file or folder name")) &&
           run(ofItemAtURL, error, progress, [&](CloudClient &client, Error *reason, const Step &step) {
               // Name and dates are all that itemFromAttributes picks out; other attributes are
               // ignored.
               client.change(itemAt(ofItemAtURL), itemFromAttributes(attributes), reason, step);
           });
}

// Takes the last component for an identifier, and if there is no such item, for a readable name
// below its parent, which is resolved in the same way. "/Work/Plan" goes up to the root, finds
// Work there by name, then Plan in Work.
Url KTNSFileManagerGoogleDrive::existingItem(const Url &url, Error *error, const Progress &progress) {
    const auto file = fileForURL(url, true, error, progress);
    if (file && !file->value("trashed").toBool())
        return url;
    // A trashed item ends the search, as does a failure other than a missing item, and so does the
    // root, which has no parent to go on with.
    if (file || !error->isNoSuchFile() || url.pathComponents().size() < 2)
        return {};
    *error = {};
    const Url folder = existingItem(url.deletingLastPathComponent(), error, progress);
    return folder ? URLForURLWithDisplayNameAsLastComponent(
                        folder.appendingPathComponent(url.lastPathComponent()), error)
                  : Url();
}

bool KTNSFileManagerGoogleDrive::doFileExists(const Url &url, Error *error, const Progress &progress) {
    return bool(existingItem(url, error, progress));
}

MappedFile KTNSFileManagerGoogleDrive::doContents(
    const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &progress) {
    if (!hasName(url, error, localizedText("File name required")))
        return {};
    // Full knowledge is required, as the type decides whether the contents must be converted.
    const auto file = fileForURL(url, false, error, progress);
    return file ? receive(url, itemAt(url), exportTypeOf(*file), cacheAbsolutePath, error, progress)
                : MappedFile();
}
