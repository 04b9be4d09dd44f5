/*
 * Maps a path of notebook, note and resource to calls on the Evernote note store, with the number
 * of components choosing the kind of item. An operation puts its service calls in a lambda for
 * run(), which finds the account by URL, connects, and translates what the lambda leaves in its
 * reason; results come back through captured locals. An optional extra entry in a note stands for
 * its text, and componentsOf() reduces it to the note. Removing a resource takes two runs, with a
 * claim on the note in between.
 */
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerEvernote.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Storage/Remote/CloudAccounts.h"
#include "InHouseLibrary/Storage/Remote/EvernoteContent.h"
#include "InHouseLibrary/Storage/Remote/EvernoteRecords.h"
#include "InHouseLibrary/Storage/Remote/OperationStep.h"

namespace {
using Record = EvernoteNotes::Record;

bool isRefusedLogin(const Error &refusal) {
    return refusal.is(EDAMErrorDomain, EDAMError::InvalidAuth) ||
           refusal.is(EDAMErrorDomain, EDAMError::AuthExpired);
}

/// What a service's error means to the store's callers.
Error errorFromRefusal(const Error &refusal, const Url &url) {
    if (refusal.domain() != EDAMErrorDomain)
        return refusal;
    if (isRefusedLogin(refusal))
        return accountNotLinkedError().withUnderlying(refusal);
    if (refusal.code() == EDAMError::NotFound)
        return Error::cocoa(CocoaError::FileNoSuchFile, url.path()).withUnderlying(refusal);
    // A cancellation is handed on bare, so callers can recognise it with isCancelled() instead of
    // meeting a refusal.
    if (refusal.underlying().isCancelled())
        return refusal.underlying();
    return Error(KTNSFileManagerEvernoteErrorDomain, KTNSFileManagerEvernoteError::Refused,
        refusal.localizedDescription())
        .withUnderlying(refusal);
}

void insertDates(
    QVariantMap &attributes, const Record &record, const QString &created, const QString &updated) {
    // Notebooks and notes name their date fields differently, hence the parameters. A missing
    // field is skipped, since toLongLong() would turn it into 0 and so into a real but wrong date.
    for (const auto &[key, field] : {std::pair(FileAttribute::creationDate, created),
             std::pair(FileAttribute::modificationDate, updated)})
        if (record.contains(field))
            attributes[key] = QVariant::fromValue(dateFromServiceTime(record[field].toLongLong()));
}

QVariantMap attributesForItem(const Record &record, const QString &type, const QVariant &name) {
    // The GUID is the file name, so names from a listing can be put into URLs and still tell apart
    // notes that share a title. The readable name goes into the display name, and is left out if
    // there is none.
    QVariantMap attributes = {{FileAttribute::type, type}, {KTNSFileName, guidOf(record)}};
    if (name.isValid())
        attributes[KTNSFileDisplayName] = name;
    return attributes;
}

QVariantMap attributesForNotebook(const Record &notebook) {
    QVariantMap attributes = attributesForItem(notebook, FileAttribute::typeDirectory, notebook["name"]);
    insertDates(attributes, notebook, "serviceCreated", "serviceUpdated");
    return attributes;
}

QVariantMap attributesForNote(const Record &note) {
    QVariantMap attributes = attributesForItem(note, FileAttribute::typeDirectory, note["title"]);
    attributes[FileAttribute::size] = note["contentLength"].toLongLong();
    if (note.contains("tagGuids"))
        attributes[KTNSFileTags] = note["tagGuids"];
    insertDates(attributes, note, "created", "updated");
    return attributes;
}

QVariantMap attributesForResource(const Record &resource, const Record &note) {
    QVariantMap attributes =
        attributesForItem(resource, FileAttribute::typeRegular, attributesOf(resource)["fileName"]);
    insertDates(attributes, note, "created", "updated");
    return attributes;
}
} // namespace

std::shared_ptr<KTNSFileManagerEvernote> KTNSFileManagerEvernote::defaultManager() {
    // Never destroyed: transfers may run until the program has ended.
    static auto *const manager =
        new std::shared_ptr<KTNSFileManagerEvernote>(make<KTNSFileManagerEvernote>());
    return *manager;
}

bool KTNSFileManagerEvernote::run(
    const Url &url, Error *error, const Progress &progress, const Request &request) const {
    const auto accounts = CloudAccounts::shared();
    const CloudAccount account = accounts ? accounts->accountWithServiceURL(url) : CloudAccount();
    const QString address = account.addresses.value(CloudAccountNoteStoreAddress).toString();
    // Fails before connecting if the login or the note store's address is missing. The account's
    // own error goes first, as it says more than that nothing is linked.
    if (!account.login || address.isEmpty())
        return fail(error, account.error ? account.error : accountNotLinkedError());
    const auto service = EDAMNoteStore::create({Url::fromString(address), account.login->accessToken});
    if (!service)
        return fail(error, Error::cocoa(CocoaError::FeatureUnsupported));
    // Declared before notes, which works with step.progress, so that it is destroyed after it.
    const ClientStep step(progress);
    progress->setBackgroundTask(true);
    EvernoteNotes notes(service, step.progress, m_options.maxNotesPerDirectory);
    Error refusal;
    // The lambda reports failure through refusal alone; an empty result without it counts as
    // success.
    request(notes, &refusal);
    if (!refusal)
        return true;
    if (isRefusedLogin(refusal))
        accounts->replaceLogin(*account.login, std::nullopt);
    return fail(error, errorFromRefusal(refusal, url));
}

// Four components are "/", notebook, note and the entry, as in "/N/T/Content.html". The name
// follows the chosen form, so with HTML on, "Content.xml" is an ordinary name.
bool KTNSFileManagerEvernote::isContentEntry(const Url &url) const {
    return m_options.showResourceForNoteContent && url.pathComponents().size() == 4 &&
           url.lastPathComponent() == m_options.resourceNameForNoteContent();
}

QStringList KTNSFileManagerEvernote::componentsOf(const Url &url) const {
    // For the entry "/N/T/Content.html" this gives N and T, the same as for the note itself, so
    // callers that treat the two differently have to ask isContentEntry() as well. A count of -1
    // takes the rest.
    return url.pathComponents().mid(1, isContentEntry(url) ? 2 : -1);
}

QVariantMap KTNSFileManagerEvernote::attributesForContentEntry(const Record &note) const {
    const QString name = m_options.resourceNameForNoteContent();
    QVariantMap attributes = {{FileAttribute::type, FileAttribute::typeRegular}, {KTNSFileName, name},
        {KTNSFileDisplayName, name}, {FileAttribute::size, note["contentLength"].toLongLong()}};
    insertDates(attributes, note, "created", "updated");
    return attributes;
}

bool KTNSFileManagerEvernote::failForLevel(const char *message, Error *error) {
    return fail(error, Error(KTNSFileManagerEvernoteErrorDomain, KTNSFileManagerEvernoteError::WrongLevel,
                           localizedText(message)));
}

std::optional<QStringList> KTNSFileManagerEvernote::doContentsOfDirectory(
    const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) {
    // Taken straight from the URL and not from componentsOf(): the text's entry then counts as a
    // third level and is refused below, rather than listed as if it were its note.
    const QStringList components = url.pathComponents().mid(1);
    AttributesList items;
    const auto list = [&](EvernoteNotes &notes, Error *reason) {
        if (components.isEmpty()) {
            for (const Record &notebook :
                notes.service.listNotebooks(reason, notes.progress).value_or(EvernoteNotes::Records()))
                items.append(attributesForNotebook(notebook));
            return;
        }
        const QString guid = notes.guidOfItem(components, reason);
        if (guid.isEmpty())
            return;
        if (components.size() == 1) {
            for (const Record &note :
                notes.notesInNotebook(guid, {}, reason).value_or(EvernoteNotes::Records()))
                items.append(attributesForNote(note));
        } else if (const auto note = notes.noteWithGuid(guid, reason)) {
            for (const Record &resource : resourcesOf(*note))
                items.append(attributesForResource(resource, *note));
            if (m_options.showResourceForNoteContent)
                items.append(attributesForContentEntry(*note));
        }
    };
    if (components.size() > 2) {
        failForLevel("Can only list notebooks, notes or resources (max 3 path components)", error);
        return std::nullopt;
    }
    if (!run(url, error, progress, list))
        return std::nullopt;
    QStringList names;
    // Both results come from items in the same order, so an index means the same item in each. The
    // caller's list is replaced, not extended, and stays untouched on failure.
    for (const QVariantMap &item : std::as_const(items))
        names.append(item[KTNSFileName].toString());
    if (contentsAttributes)
        *contentsAttributes = items;
    return names;
}

QVariantMap KTNSFileManagerEvernote::doAttributesOfItem(
    const Url &url, Error *error, const Progress &progress) {
    const QStringList components = componentsOf(url);
    QVariantMap attributes;
    const auto ask = [&](EvernoteNotes &notes, Error *reason) {
        if (components.isEmpty()) {
            // The list itself is thrown away: getting it shows that the account can be used, which
            // is what makes the root exist.
            if (notes.service.listNotebooks(reason, notes.progress))
                attributes = {{FileAttribute::type, FileAttribute::typeDirectory}};
            return;
        }
        const QString guid = notes.guidOfItem(components, reason);
        if (guid.isEmpty())
            return;
        if (components.size() == 1) {
            if (const auto notebook = notes.service.getNotebook(guid, reason, notes.progress))
                attributes = attributesForNotebook(*notebook);
        } else if (components.size() == 2) {
            if (const auto note = notes.noteWithGuid(guid, reason))
                attributes =
                    isContentEntry(url) ? attributesForContentEntry(*note) : attributesForNote(*note);
        } else if (const auto resource = notes.resourceWithGuid(guid, reason)) {
            // The resource's dates are taken from its note, which costs a second request; if that
            // fails, attributes stays empty.
            if (const auto note = notes.noteWithGuid((*resource)["noteGuid"].toString(), reason))
                attributes = attributesForResource(*resource, *note);
        }
    };
    if (components.size() > 3)
        failForLevel("Can only get attributes of notebooks, notes or resources (min 1 and max 3 path "
                     "components)",
            error);
    else if (!run(url, error, progress, ask))
        return {};
    return attributes;
}

bool KTNSFileManagerEvernote::doFileExists(const Url &url, Error *error, const Progress &progress) {
    QStringList components = componentsOf(url);
    if (!components.isEmpty() && isEvernoteGuid(components.last()))
        return KTNSFileManager::doFileExists(url, error, progress);
    qsizetype count = 0;
    return components.size() <= 3 && run(url, error, progress, [&](EvernoteNotes &notes, Error *reason) {
        // findGuids() gets the list by pointer and may change it. The item exists if the count
        // reaches the number of components: with three names and two found, 2 == 3 is false. A
        // path of more than three names is false without an error.
        count = notes.findGuids(&components, reason);
    }) && count == components.size();
}

MappedFile KTNSFileManagerEvernote::doContents(
    const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &progress) {
    const QStringList components = componentsOf(url);
    if (components.size() < 2 || components.size() > 3) {
        failForLevel("Can only get content of notes or resources (min 2 and max 3 path components)", error);
        return {};
    }
    QByteArray contents;
    const auto read = [&](EvernoteNotes &notes, Error *reason) {
        const QString guid = notes.guidOfItem(components, reason);
        if (guid.isEmpty())
            return;
        // Three components are a resource. A note gives its markup, unless it is addressed through
        // its text's entry and the HTML option is on; then a page is built.
        if (components.size() == 3)
            contents = notes.service.getResourceData(guid, reason, notes.progress);
        else if (isContentEntry(url) && m_options.HTMLResourceForNoteContent)
            contents = HTMLForNote(notes.service, guid, reason).toUtf8();
        else
            contents = notes.service.getNoteContent(guid, reason, notes.progress).toUtf8();
        // Null marks a failed read, while an empty array that isn't null passes as an empty file.
        // Without a reason, run() would report success.
        if (contents.isNull() && !*reason)
            *reason = Error::cocoa(CocoaError::FileReadCorruptFile, url.path());
    };
    if (!run(url, error, progress, read))
        return {};
    if (!cacheAbsolutePath)
        return MappedFile(contents);
    return fetch(url, cacheAbsolutePath, error,
        [&](const QString &file) { return FileManager::defaultManager().writeFile(contents, file, error); });
}

bool KTNSFileManagerEvernote::doRemoveItem(const Url &url, Error *error, const Progress &progress) {
    const QStringList components = url.pathComponents().mid(1);
    if (components.size() > 3)
        return failForLevel(
            "Can only delete notebooks, notes or resources (min 1 and max 3 path components)", error);
    const QString guid = components.last();
    if (components.size() == 3)
        return removeResource(url, guid, error, progress);
    return run(url, error, progress, [&](EvernoteNotes &notes, Error *reason) {
        // Names aren't looked up here, so a title can't remove the wrong one of two notes that
        // share it.
        if (!EvernoteNotes::isGuid(guid, reason))
            return;
        // A note refused with DataConflict becomes NotFound, which errorFromRefusal() turns into a
        // missing file, so removing a note twice ends like removing one that isn't there.
        if (components.size() == 1)
            notes.service.expungeNotebook(guid, reason, notes.progress);
        else if (!notes.service.deleteNote(guid, reason, notes.progress) &&
                 reason->is(EDAMErrorDomain, EDAMError::DataConflict))
            // The note is in the trash already.
            *reason = Error(EDAMErrorDomain, EDAMError::NotFound);
    });
}

// Asks the service which note owns the resource, claims that note, then loads it and takes the
// resource out of its list. The note's GUID comes from the resource's record and not from the
// path, whose middle component isn't used.
bool KTNSFileManagerEvernote::removeResource(
    const Url &url, const QString &guid, Error *error, const Progress &progress) {
    QString noteGuid;
    if (!run(url, error, progress, [&](EvernoteNotes &notes, Error *reason) {
            if (const auto resource = notes.resourceWithGuid(guid, reason))
                noteGuid = (*resource)["noteGuid"].toString();
        }))
        return false;
    // Held to the end of the method, so it covers both loading and changing the note. The list of
    // resources is sent back whole, and one loaded before the claim could undo what another holder
    // has changed.
    const Claim claim = claimOfNote(url, noteGuid, progress);
    return run(url, error, progress, [&](EvernoteNotes &notes, Error *reason) {
        const auto note = notes.noteWithGuid(noteGuid, reason);
        // The resource may have gone between the runs; then nothing is sent and the caller gets a
        // missing file. If the note couldn't be loaded, the reason from noteWithGuid() stands.
        if (note && EvernoteNotes::findResource(*note, guid) != guid)
            *reason = Error(EDAMErrorDomain, EDAMError::NotFound);
        else if (note)
            notes.changeResources(*note, {}, guid, reason);
    });
}
