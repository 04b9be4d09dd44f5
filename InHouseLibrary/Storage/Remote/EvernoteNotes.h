#pragma once

#include "Platform/Optional/EDAMNoteStore.h"

#include <QStringList>

/// A user's notes, as one operation of their store works with them: what takes more than one call of the
/// service. Errors are the service's, and the pointers to them never null.
class EvernoteNotes {
public:
    using Record = EDAMNoteStore::Record;
    using Records = QList<Record>;

    EvernoteNotes(const std::shared_ptr<EDAMNoteStore> &service, const EDAMNoteStore::Progress &progress,
        int maxNotesPerDirectory)
        : service(*service)
        , progress(progress)
        , m_service(service)
        , m_maxNotesPerDirectory(maxNotesPerDirectory) {}

    EDAMNoteStore &service;
    const EDAMNoteStore::Progress progress;

    /// False, with EDAMError::NotFound, for a name: the service would call it a malformed one.
    static bool isGuid(const QString &component, Error *error);
    /// The GUID of what the components lead to. One that ends them is it, and isn't asked for; names are
    /// looked up. Null, with EDAMError::NotFound, where there is nothing.
    QString guidOfItem(QStringList components, Error *error);
    /// Fails with EDAMError::NotFound when findNotebook() finds none.
    QString existingNotebook(const QString &component, Error *error);

    // By GUID or by name, whatever its case where no other fits. Null when there is none; also, then with an
    // error, when the service can't tell.

    /// Also "~", or nothing, for the one that the service puts notes into by itself.
    QString findNotebook(const QString &component, Error *error);
    QString findNote(const QString &notebookGuid, const QString &component, Error *error);
    /// The last of those with the name.
    static QString findResource(const Record &note, const QString &component);
    /// Turns what can be found into GUIDs. Answers how many components from the first on are there.
    qsizetype findGuids(QStringList *components, Error *error);

    /// The first ones of those with all the words, if there are any. The trash isn't looked through.
    std::optional<Records> notesInNotebook(const QString &guid, const QString &words, Error *error);
    /// Fails with EDAMError::NotFound for one in the trash.
    std::optional<Record> noteWithGuid(
        const QString &guid, Error *error, const EDAMNoteStore::NoteParts &parts = {});
    /// With its attributes.
    std::optional<Record> resourceWithGuid(const QString &guid, Error *error);

    // What is made counts as made also when only the service's answer to it was lost: who tries again would
    // have it twice.

    std::optional<Record> createNotebook(const Record &notebook, Error *error);
    /// Makes it where there is none of the name. Answers its GUID.
    QString notebookForNewNote(const QString &component, Error *error);
    /// Needs a title and "created".
    std::optional<Record> createNote(const Record &note, Error *error);
    /// Puts a resource, if there is one, in the place of another, if there is one: both at once. Answers the
    /// new one's GUID, or null. Nobody else must change the note's resources meanwhile.
    QString changeResources(
        const Record &note, const Record &added, const QString &removedGuid, Error *error);

private:
    /// Whether the service may have done what it was asked for.
    bool mayBeDone(const Error &error) const;

    const std::shared_ptr<EDAMNoteStore> m_service;
    const int m_maxNotesPerDirectory;
};

QString guidOf(const EvernoteNotes::Record &record);
EvernoteNotes::Records resourcesOf(const EvernoteNotes::Record &note);
EvernoteNotes::Record attributesOf(const EvernoteNotes::Record &record);
