#pragma once

#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/PlatformProgress.h"
#include "Platform/Kernel/Url.h"

#include <optional>

/// All errors of EDAMNoteStore. Their descriptions are for the user; their user info holds the fields of the
/// service's exception ("parameter", "message", "rateLimitDuration", "identifier", "key", …), where it sent
/// one.
inline const QString EDAMErrorDomain = u"EDAMErrorDomain"_s;

/// Positive codes are the service's own; it may send others than these.
namespace EDAMError {
enum Code : qint64 {
    /// The service knows no such item.
    NotFound = -1,
    /// Nothing came back, or no answer to the call. The underlying error tells why; its isCancelled() is true
    /// where the progress was cancelled.
    NoAnswer = -2,

    BadDataFormat = 2,
    PermissionDenied = 3,
    InternalError = 4,
    DataRequired = 5,
    LimitReached = 6,
    QuotaReached = 7,
    InvalidAuth = 8,
    AuthExpired = 9,
    DataConflict = 10,
    EnmlValidation = 11,
    ShardUnavailable = 12,
    /// "rateLimitDuration" in the user info: the seconds to wait.
    RateLimitReached = 19,
};
}

/// A user's notes at the service, call by call as the service's published interface has them. The class
/// registry knows the one of this program as "EDAMNoteStoreClient". Not to be confused with NoteStore, which
/// is what sending asks of a store, and is made of these calls.
///
/// Records (notebooks, notes, resources, tags, filters) are maps with the interface's own field names. What
/// is absent is not sent, and was not sent. Texts are QString, "binary" is QByteArray, whole numbers and
/// times (milliseconds since 1970) are qint64, lists and sets QVariantList, records QVariantMap. Fields that
/// the interface doesn't have are an error in a record to be sent, and left out of one that came. Byte arrays
/// aren't copied on their way out.
///
/// Calls block until the service has answered, and may come from any thread, several at a time. They answer
/// nothing and fill the error when they fail, whatever the reason; they throw nothing. The progress may be
/// null: it counts bytes, and cancelling it ends the call.
class EDAMNoteStore : public Object {
public:
    using Record = QVariantMap;
    using Progress = std::shared_ptr<PlatformProgress>;
    struct Access {
        /// Differs from user to user.
        Url noteStoreUrl;
        QString authenticationToken;
    };
    /// What comes with a note beyond its fields and the list of its resources.
    struct NoteParts {
        bool content = false;
        bool resourcesData = false, resourcesRecognition = false, resourcesAlternateData = false;
    };
    struct ResourceParts {
        bool data = false, recognition = false, attributes = false, alternateData = false;
    };
    struct Stretch {
        int offset = 0;
        /// The service may bring fewer, and never more than 250.
        int maxNotes = 250;
    };

    /// Null when this program has none.
    static std::shared_ptr<EDAMNoteStore> create(const Access &access) {
        const auto store = ClassRegistry::shared().make<EDAMNoteStore>(u"EDAMNoteStoreClient"_s);
        if (store)
            store->open(access);
        return store;
    }

    // Numbers that are answered are the item's new update sequence number.

    virtual std::optional<QList<Record>> listNotebooks(Error *error, const Progress &progress = {}) = 0;
    virtual std::optional<Record> getNotebook(
        const QString &guid, Error *error, const Progress &progress = {}) = 0;
    virtual std::optional<Record> getDefaultNotebook(Error *error, const Progress &progress = {}) = 0;
    /// Needs the name.
    virtual std::optional<Record> createNotebook(
        const Record &notebook, Error *error, const Progress &progress = {}) = 0;
    /// Needs the GUID.
    virtual std::optional<int> updateNotebook(
        const Record &notebook, Error *error, const Progress &progress = {}) = 0;
    /// The service refuses it to most programs.
    virtual std::optional<int> expungeNotebook(
        const QString &guid, Error *error, const Progress &progress = {}) = 0;

    virtual std::optional<QList<Record>> listTags(Error *error, const Progress &progress = {}) = 0;
    virtual std::optional<Record> getTag(
        const QString &guid, Error *error, const Progress &progress = {}) = 0;
    /// Needs the name.
    virtual std::optional<Record> createTag(
        const Record &tag, Error *error, const Progress &progress = {}) = 0;

    /// A "NotesMetadataList". "totalNotes" tells whether more follow.
    virtual std::optional<Record> findNotesMetadata(const Record &filter, const Stretch &stretch,
        const Record &resultSpec, Error *error, const Progress &progress = {}) = 0;
    virtual std::optional<Record> getNote(
        const QString &guid, const NoteParts &parts, Error *error, const Progress &progress = {}) = 0;
    /// The note's markup; null on failure only.
    virtual QString getNoteContent(const QString &guid, Error *error, const Progress &progress = {}) = 0;
    virtual std::optional<Record> createNote(
        const Record &note, Error *error, const Progress &progress = {}) = 0;
    /// Needs the GUID and the title. Fields that are absent stay; "resources" is the note's whole list, in
    /// which only new ones need their bytes. The answer has no content.
    virtual std::optional<Record> updateNote(
        const Record &note, Error *error, const Progress &progress = {}) = 0;
    /// Moves it to the trash.
    virtual std::optional<int> deleteNote(
        const QString &guid, Error *error, const Progress &progress = {}) = 0;
    virtual std::optional<Record> copyNote(const QString &noteGuid, const QString &toNotebookGuid,
        Error *error, const Progress &progress = {}) = 0;

    virtual std::optional<Record> getResource(
        const QString &guid, const ResourceParts &parts, Error *error, const Progress &progress = {}) = 0;
    /// Needs the GUID. "attributes" replaces them all; the bytes can't be changed.
    virtual std::optional<int> updateResource(
        const Record &resource, Error *error, const Progress &progress = {}) = 0;
    /// Null on failure only.
    virtual QByteArray getResourceData(const QString &guid, Error *error, const Progress &progress = {}) = 0;
    /// The hash is the 16 bytes of "bodyHash". The attributes never come.
    virtual std::optional<Record> getResourceByHash(const QString &noteGuid, const QByteArray &contentHash,
        const ResourceParts &parts, Error *error, const Progress &progress = {}) = 0;

protected:
    virtual void open(const Access &access) = 0;
};
