#pragma once

#include "InHouseLibrary/Storage/NoteStore.h"
#include "InHouseLibrary/Storage/Remote/EvernoteNotes.h"
#include "InHouseLibrary/Storage/Remote/RemoteStore.h"

inline const QString KTNSFileManagerEvernoteErrorDomain = u"Evernote Error"_s;
namespace KTNSFileManagerEvernoteError {
enum Code : qint64 {
    /// The address has too few names, or too many.
    WrongLevel = 100,
    /// What the service has refused, in its words.
    Refused = 101,
};
}

struct KTNSFileManagerEvernoteOptions {
    /// How many notes of a notebook are listed at most: those first whose last change is the oldest.
    int maxNotesPerDirectory = 1000;
    /// Lists in each note a file that has its text.
    bool showResourceForNoteContent = false;
    /// In which form: as a page with its media, or as the service's markup.
    bool HTMLResourceForNoteContent = true;

    QString resourceNameForNoteContent() const {
        return HTMLResourceForNoteContent ? u"Content.html"_s : u"Content.xml"_s;
    }
};

/// Evernote as a store; evernote URLs of at most three identifiers: notebooks are folders of notes, and notes
/// are folders of files. Where something is made, the last component is its name, and the answer has its
/// identifier instead. Components before it may be names, too, and what they name is made where it is
/// missing. What is read may be named as well; what is changed, moved or removed has its identifier.
///
/// Notebooks can't be removed: the service doesn't let programs do that. Files have no size, and no dates but
/// their note's. Calls on the main thread block it.
class KTNSFileManagerEvernote : public RemoteStore, public NoteStore {
public:
    static std::shared_ptr<KTNSFileManagerEvernote> defaultManager();

    void init(const KTNSFileManagerEvernoteOptions &options = {}) { m_options = options; }

    Url URLFindingGuidsInURL(const Url &url, Error *error) override;
    QString guidForCreatingDirectoryAtURL(const Url &url, Error *error) override;
    QString guidForCreatingFileAtURL(
        const Url &url, const MappedFile &contents, Error *error, const Progress &progress) override;

protected:
    Url doCreateDirectory(const Url &url, bool withIntermediateDirectories, const QVariantMap &attributes,
        Error *error, const Progress &progress) override;
    Url doCreateFileWithContents(const Url &url, const MappedFile &contents, const QVariantMap &attributes,
        Error *error, const Progress &progress) override;
    Url doCreateFileFromURL(const Url &url, const Url &contentsFromURL, const QVariantMap &attributes,
        Error *error, const Progress &progress) override;
    Url doCopyItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) override;
    Url doMoveItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) override;
    bool doRemoveItem(const Url &url, Error *error, const Progress &progress) override;
    std::optional<QStringList> doContentsOfDirectory(
        const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) override;
    QVariantMap doAttributesOfItem(const Url &url, Error *error, const Progress &progress) override;
    MappedFile doContents(
        const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &progress) override;
    bool doSetAttributes(const QVariantMap &attributes, const Url &ofItemAtURL, Error *error,
        const Progress &progress) override;
    /// The path may be made of readable names, too.
    bool doFileExists(const Url &url, Error *error, const Progress &progress) override;

private:
    using Record = EvernoteNotes::Record;
    using Request = std::function<void(EvernoteNotes &notes, Error *error)>;
    /// Has the service of the URL's account do something; true if that sets no error. It ends when the
    /// operation is cancelled, and its progress shows the bytes that move.
    bool run(const Url &url, Error *error, const Progress &progress, const Request &request) const;

    static bool failForLevel(const char *message, Error *error);

    /// What the address names; the note itself for its text's entry.
    QStringList componentsOf(const Url &url) const;
    bool isContentEntry(const Url &url) const;
    QVariantMap attributesForContentEntry(const Record &note) const;

    /// The address of what was made, whose GUID the progress has then, too.
    static Url made(const Url &url, const QStringList &components, bool isFolder, const Progress &progress);
    /// The service lets notes share a title.
    enum class Title { IsItsOwn, MayBeTaken };
    /// Without contents, an empty one.
    Url createNote(const Url &url, const MappedFile &contents, const QVariantMap &attributes, Title use,
        Error *error, const Progress &progress);
    Url createResource(const Url &url, const MappedFile &contents, const QVariantMap &attributes,
        Error *error, const Progress &progress);
    /// Answers its GUID.
    QString addResource(const Url &url, const QString &noteGuid, const QString &name,
        const MappedFile &contents, const QVariantMap &attributes, Error *error, const Progress &progress);
    bool removeResource(const Url &url, const QString &guid, Error *error, const Progress &progress);
    /// Whoever changes a note's list of resources sends all of it.
    static Claim claimOfNote(const Url &url, const QString &noteGuid, const Progress &progress);

    KTNSFileManagerEvernoteOptions m_options;
};
