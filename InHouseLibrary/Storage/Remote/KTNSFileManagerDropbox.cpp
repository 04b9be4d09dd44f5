/*
 * Carries out store operations on URLs as Dropbox requests and turns the answers into attributes,
 * names and errors. Most operations hand a lambda to run(), directly or through runForItem(); the
 * lambda talks to the client and leaves its result in a captured local, or its failure in the
 * reason. Versions make a round trip: attributesFromMetadata() reads them, and revisionToReplace()
 * decides from them what an upload replaces. Searches go through start() instead, page by page.
 */
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerDropbox.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Storage/KTACAccountTypeIdentifiers.h"
#include "InHouseLibrary/Storage/Remote/SharedManagers.h"
#include "Platform/Files/TypeRegistry.h"
#include "Platform/Kernel/Predicate.h"
#include "Platform/Kernel/Values.h"

#include <QRegularExpression>

namespace {
/// As the service names it; the root is empty.
QString pathOf(const Url &url) {
    const QString path = url.path();
    return path == u"/" ? QString() : path;
}

// Splits at the last slash: "/a/b.txt" gives the folder "/a" and the name "b.txt", while "/b.txt"
// has its slash at 0 and gives an empty folder, which is how pathOf() writes the root.
CloudItem placeOf(const Url &url) {
    const QString path = pathOf(url);
    const qsizetype slash = path.lastIndexOf(u'/');
    return {path.left(slash), path.mid(slash + 1)};
}

QString tagOf(const QVariantMap &value) {
    return value[".tag"].toString();
}

QVariant dateIn(const QString &text) {
    const QDateTime date = QDateTime::fromString(text, Qt::ISODate);
    return date.isValid() ? QVariant::fromValue(Date::fromDateTime(date)) : QVariant();
}

/// One of the categories that the service sorts files into; null for other types.
QString categoryOf(const QString &type) {
    // The lookup is by equality, so a narrower type than those listed gets null, and doSearch()
    // then filters by file extensions instead.
    static const QHash<QString, QString> categories = {{TypeIdentifier::image, "image"},
        {TypeIdentifier::text, "document"}, {TypeIdentifier::pdf, "pdf"},
        {TypeIdentifier::spreadsheet, "spreadsheet"}, {TypeIdentifier::presentation, "presentation"},
        {TypeIdentifier::audio, "audio"}, {TypeIdentifier::movie, "video"}};
    return categories.value(type);
}
} // namespace

KTNSFileManagerDropbox::KTNSFileManagerDropbox()
    : CloudStore(cloudServiceOf(KTACAccountTypeIdentifierDropbox)) {}

std::shared_ptr<KTNSFileManagerDropbox> KTNSFileManagerDropbox::defaultManagerForUserId(
    const QString &userId) {
    static auto *const managers = new SharedManagers<KTNSFileManagerDropbox>;
    return managers->get(userId, [] { return make<KTNSFileManagerDropbox>(); });
}

// The tag decides how much is filled in: a folder gets its name and type, a file also its size,
// version and dates, and an accepted deleted item or an unknown tag just the name, without a type.
QVariantMap KTNSFileManagerDropbox::attributesFromMetadata(const QVariantMap &metadata, bool acceptDeleted) {
    const QString tag = tagOf(metadata);
    if (metadata.isEmpty() || (tag == u"deleted" && !acceptDeleted))
        return {};
    QVariantMap attributes = {{KTNSFileName, metadata["name"].toString().section(u'/', -1)}};
    if (tag == u"folder")
        attributes[FileAttribute::type] = FileAttribute::typeDirectory;
    if (tag != u"file")
        return attributes;
    attributes[FileAttribute::type] = FileAttribute::typeRegular;
    attributes[FileAttribute::size] = metadata["size"].toLongLong();
    if (const QString revision = metadata["rev"].toString(); !revision.isEmpty())
        attributes[KTNSFileVersion] = revision;
    // The date that a program gave may lie in the future.
    const QVariant given = dateIn(metadata["client_modified"].toString());
    const QVariant received = dateIn(metadata["server_modified"].toString());
    // A given date later than the server's is passed over: given 2031 and received 2024 yields
    // 2024. Without a received date there is nothing to compare with, and the given one stands.
    const bool isGivenUsable =
        given.isValid() && (!received.isValid() || given.value<Date>() <= received.value<Date>());
    if (const QVariant date = isGivenUsable ? given : received; date.isValid()) {
        attributes[FileAttribute::creationDate] = date;
        attributes[FileAttribute::modificationDate] = date;
    }
    return attributes;
}

// Network errors other than a cancellation are decided first. Then the base class has its say, and
// its answer stands if it has left the client's domain. What remains is read by status: 400, then
// 409, whose body names the cause. Where a new error is made here, the refusal is kept below it.
Error KTNSFileManagerDropbox::errorFromRefusal(const Error &refusal, const Url &url) const {
    const QVariant answer = refusal.userInfo().value(CloudClientAnswerKey);
    const Error error = CloudStore::errorFromRefusal(refusal, url);
    const auto own = [&](int code, const QString &description) {
        return Error(KTNSFileManagerDropboxErrorDomain, code, description).withUnderlying(refusal);
    };
    if (refusal.domain() == UrlErrorDomain && !refusal.isCancelled())
        return refusal.is(UrlErrorDomain, UrlError::UserAuthenticationRequired)
                   ? refusal
                   : own(0, refusal.localizedDescription());
    if (refusal.domain() != CloudClientErrorDomain || error.domain() != CloudClientErrorDomain)
        return error;
    // A 400 whose text mentions OAuth is a failed sign-in, and doAttributesOfItem() relies on
    // telling it from other 400s.
    if (refusal.code() == 400 && answer.toString().contains(u"OAuth"))
        return Error::url(UrlError::UserAuthenticationRequired, refusal.localizedDescription())
            .withUnderlying(refusal);
    if (refusal.code() != 409)
        return own(0, refusal.localizedDescription());
    // What is wrong lies below the name of the argument that it concerns, and for uploads one deeper.
    const QVariantMap reason = answer.toMap()["error"].toMap();
    const QString tag = tagOf(reason);
    // For {".tag": "path", "path": {".tag": "not_found"}} the value below "path" is taken. An
    // upload's {".tag": "path", "reason": {".tag": "conflict"}} has no such key, so "reason" is
    // taken. The value may also be a plain text, which then is the tag itself.
    QVariant detail = reason.value(tag, reason.value("reason"));
    const QString detailTag = isText(detail) ? detail.toString() : tagOf(detail.toMap());
    if (detailTag == u"conflict")
        return Error::cocoa(CocoaError::FileWriteFileExists, url.path()).withUnderlying(refusal);
    if (detailTag == u"not_found")
        return Error::cocoa(CocoaError::FileNoSuchFile, url.path()).withUnderlying(refusal);
    static const QHash<QString, QString> texts = {{u"insufficient_space"_s, u"Account-ServerFull"_s},
        {u"no_write_permission"_s, u"Account-NoPermission"_s},
        {u"disallowed_name"_s, u"Account-NameNotAllowed"_s},
        {u"malformed_path"_s, u"Account-NameNotAllowed"_s}};
    // An unlisted tag gives a null text and falls through to the outer tag as the description, or
    // to the refusal's own words if the body had no tag.
    if (const QString text = texts.value(detailTag); !text.isNull())
        return own(1, localizedText(text));
    return own(1, tag.isEmpty() ? refusal.localizedDescription() : tag);
}

// Used for places where something is to be made: the error is an invalid name, whereas
// runForItem() reports a missing file for the same slash.
bool KTNSFileManagerDropbox::isNamed(const Url &url, Error *error) {
    return !hasSlashInName(url) ||
           fail(error, Error::cocoa(CocoaError::FileWriteInvalidFileName, url.path()));
}

bool KTNSFileManagerDropbox::runForItem(
    const Url &url, Error *error, const Progress &progress, const Request &request) {
    if (hasSlashInName(url))
        return fail(error, Error::cocoa(CocoaError::FileNoSuchFile, url.path()));
    return run(url, error, progress, request);
}

Url KTNSFileManagerDropbox::doCreateDirectory(const Url &url, bool withIntermediateDirectories,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    if (url.pathComponents().size() <= 1) {
        fail(error, Error(KTNSFileManagerDropboxErrorDomain, -1));
        return {};
    }
    if (withIntermediateDirectories)
        return CloudStore::doCreateDirectory(url, true, attributes, error, progress);
    const bool isMade = isNamed(url, error) &&
                        run(url, error, progress, [&](CloudClient &client, Error *reason, const Step &step) {
                            client.createFolder(placeOf(url), reason, step);
                        });
    if (!isMade)
        return {};
    // The answer is marked as a folder: "/a/b" comes back as "/a/b/", whichever form the caller
    // used.
    return url.hasFolderPath()
               ? url
               : url.deletingLastPathComponent().appendingPathComponent(url.lastPathComponent(), true);
}

// A version that looks like a revision is passed on without asking the service; one of another
// form has the present file's revision looked up. error must not be null, and the caller has to
// look at it to tell a failed lookup from a new file.
QString KTNSFileManagerDropbox::revisionToReplace(
    const Url &url, const QVariantMap &attributes, Error *error, const Progress &progress) {
    // At least nine lowercase hexadecimal digits, so "0123456789ab" passes and "12ab" or "latest"
    // doesn't.
    static const QRegularExpression revision(u"^[0-9a-f]{9,}$"_s);
    const QString version = attributes.value(KTNSFileVersion).toString();
    if (version.isEmpty() || revision.match(version).hasMatch())
        return version;
    // A version of another form only says that the file is to be replaced, whichever is there.
    const QVariantMap present = doAttributesOfItem(url, error, progress);
    // Nothing to replace is no failure: the error is cleared and the upload makes a new file.
    // Other errors stay. A folder has no version, so it gives null without an error.
    if (present.isEmpty() && error->isNoSuchFile())
        *error = {};
    return present.value(KTNSFileVersion).toString();
}

Url KTNSFileManagerDropbox::doCreateFileFromURL(const Url &url, const Url &contentsFromURL,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    if (!isNamed(url, error))
        return {};
    CloudUpload upload = {.item = placeOf(url)};
    upload.item.creationDate = dateOf(attributes.value(FileAttribute::creationDate));
    upload.item.modificationDate = dateOf(attributes.value(FileAttribute::modificationDate));
    upload.replacing = revisionToReplace(url, attributes, error, progress);
    // The error has to be read before sending, because a null revision from a failed lookup would
    // look like a new file.
    if (*error || send(url, contentsFromURL, upload, error, progress).isEmpty())
        return {};
    return url;
}

Url KTNSFileManagerDropbox::doCopyItem(
    const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    const bool isCopied =
        isNamed(toURL, error) &&
        runForItem(url, error, progress, [&](CloudClient &client, Error *reason, const Step &step) {
            client.copy(pathOf(url), placeOf(toURL), reason, step);
        });
    return isCopied ? toURL : Url();
}

Url KTNSFileManagerDropbox::doMoveItem(
    const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    const bool isMoved =
        isNamed(toURL, error) &&
        runForItem(url, error, progress, [&](CloudClient &client, Error *reason, const Step &step) {
            // placeOf() carries folder and name together, so one change both moves and renames.
            client.change(pathOf(url), placeOf(toURL), reason, step);
        });
    return isMoved ? toURL : Url();
}

bool KTNSFileManagerDropbox::doRemoveItem(const Url &url, Error *error, const Progress &progress) {
    return runForItem(url, error, progress, [&](CloudClient &client, Error *reason, const Step &step) {
        client.remove(pathOf(url), reason, step);
    });
}

std::optional<QStringList> KTNSFileManagerDropbox::doContentsOfDirectory(
    const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) {
    std::optional<CloudClient::Items> items;
    // items is filled inside the lambda and dereferenced after success, which relies on children()
    // giving a list whenever it sets no reason.
    if (!runForItem(url, error, progress, [&](CloudClient &client, Error *reason, const Step &step) {
            items = client.children(pathOf(url), reason, step);
        }))
        return std::nullopt;
    QStringList names;
    for (const QVariantMap &item : *items) {
        const QVariantMap attributes = attributesFromMetadata(item, false);
        // Deleted and nameless entries are skipped before either list grows, so the names and the
        // attributes added here run in step. What the caller's list held before stays in front of
        // them.
        if (attributes.isEmpty() || item["name"].toString().isEmpty())
            continue;
        names.append(item["name"].toString());
        if (contentsAttributes)
            contentsAttributes->append(attributes);
    }
    return names;
}

QVariantMap KTNSFileManagerDropbox::doAttributesOfItem(
    const Url &url, Error *error, const Progress &progress) {
    const QString path = pathOf(url);
    QVariantMap attributes;
    runForItem(url, error, progress, [&](CloudClient &client, Error *reason, const Step &step) {
        attributes = attributesFromMetadata(client.information(path, reason, step), false);
        // The service tells nothing of the root, but that it doesn't only to who may see it.
        const bool isRefused =
            reason->is(CloudClientErrorDomain, 400) &&
            !errorFromRefusal(*reason, url).is(UrlErrorDomain, UrlError::UserAuthenticationRequired);
        // Clearing the reason turns the refusal into an answer. A 400 that errorFromRefusal()
        // reads as a failed sign-in isn't counted as refused, so it survives, as do network errors
        // and 409s. Below the root nothing is overridden.
        if (path.isEmpty() && (!*reason || isRefused)) {
            *reason = {};
            attributes = {{FileAttribute::type, FileAttribute::typeDirectory}};
        }
    });
    return attributes;
}

MappedFile KTNSFileManagerDropbox::doContents(
    const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &progress) {
    // receive() is called directly, so the test that runForItem() would make has to be made here.
    if (hasSlashInName(url)) {
        fail(error, Error::cocoa(CocoaError::FileNoSuchFile, url.path()));
        return {};
    }
    return receive(url, pathOf(url), {}, cacheAbsolutePath, error, progress);
}

std::shared_ptr<PlatformProgress> KTNSFileManagerDropbox::doSearch(const Url &url,
    const QString &itemsMatchingName, const QString &type, const QString &contains,
    const EnumerationBlock &enumerationBlock, const CompletionHandler &completionHandler) {
    // The service finds nothing without a text.
    if (itemsMatchingName.isEmpty() && contains.isEmpty())
        return CloudStore::doSearch(url, {}, type, {}, enumerationBlock, completionHandler);
    QVariantMap options = {{"max_results", 100}};
    if (const QString path = pathOf(url); !path.isEmpty())
        options["path"] = path;
    if (contains.isEmpty())
        options["filename_only"] = true;
    // A category is preferred, extensions are the fallback for other types, and an empty type sets
    // no filter.
    if (const QString category = categoryOf(type); !category.isEmpty())
        options["file_categories"] = QVariantList{category};
    else if (!type.isEmpty())
        options["file_extensions"] = TypeRegistry::extensionsForType(type);
    const QVariantMap query = {
        {"query", contains.isEmpty() ? itemsMatchingName : contains}, {"options", options}};

    // The service looks for the text only; the name is left to be looked for.
    constexpr unsigned loosely = IgnoreCase | IgnoreDiacritics;
    // Looking for "budget" in files named "Café" sends "budget" and keeps "cafe", to be matched
    // against names folded the same way. If this is null, the test below lets each name pass, as a
    // string contains the empty one.
    const QString name = contains.isEmpty() || contains == itemsMatchingName
                             ? QString()
                             : foldedText(itemsMatchingName, loosely);
    // path_display starts at the account's root and not at the searched folder, so found addresses
    // are built on the URL without its path.
    const Url root = KT_URLReplacingPath(url, {});
    return start({.fetchPage = [query](CloudClient &client, const QString &next, Error *error,
                                   const Step &step) { return client.search(query, next, error, step); },
                     .urlOfItem =
                         [root, name](const QVariantMap &item) {
                             const QVariantMap attributes = attributesFromMetadata(item, false);
                             const QString path = item["path_display"].toString();
                             if (attributes.isEmpty() || path.isEmpty() ||
                                 !foldedText(item["name"].toString(), loosely).contains(name))
                                 return Url();
                             // mid(1) drops the leading slash: "/Docs/a.pdf" is appended as
                             // "Docs/a.pdf".
                             Url found = root.appendingPathComponent(
                                 path.mid(1), FileAttribute::isFolder(attributes));
                             KT_setTemporaryResourceValuesFromAttributes(found, attributes);
                             return found;
                         }},
        url, enumerationBlock, completionHandler);
}
