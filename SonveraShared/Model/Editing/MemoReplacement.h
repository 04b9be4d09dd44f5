#pragma once

#include "SonveraShared/Model/Recording.h"

/// Gives a memo a new file, rendered from ranges of memos, in place of the one that it has. Until its row
/// names that file, everything stays what it was; a crash leaves the one or the other.
///
/// Runs once, not on the main thread.
class MemoReplacement {
public:
    MemoReplacement(const Recording::Pointer &memo, const QList<MemoRange> &ranges,
        const RecordingMergeOptions &options, const KTNSProgress::Pointer &progress);
    /// Removes what was made on the way.
    ~MemoReplacement();
    bool run(Error *error);

private:
    // The steps, in their order. False, with an error, where one fails.
    /// From here on, nobody else writes the memo's file.
    bool holdFile(Error *error);
    bool copySources(Error *error);
    /// Tells where the file will be, and notes a new memo, which has nothing else.
    bool announceFile(Error *error);
    bool renderFile(Error *error);
    /// Finds out what the sources really had.
    bool compareLengths(Error *error);
    /// What the file takes the place of; a new memo gets its sources' bookmarks and words instead.
    bool findReplacedFiles(Error *error);
    bool takeNotesOfSources(Error *error);
    bool replace(Error *error);

    // The steps of the last one
    bool readNotes(Error *error);
    bool writeNotes(Error *error);
    bool moveIntoPlace(Error *error);
    bool nameInRow(Error *error);
    /// Instead of what follows, when one of them fails.
    bool keepFormerFile(bool isMoved, const Error &reason, Error *error);
    void takeFile();
    void moveNotes();
    /// Pictures of bookmarks that went with their sound.
    void removeCutPictures(const QString &formerName);
    void moveToCloud();

    /// Together with the sound: rendering leaves time to cut one of them.
    void readNotesOfSources(const QList<MemoRange> &ranges);
    /// For sources whose bookmarks or words can't be read.
    bool findUnreadableNotes(Error *error);
    /// Others have changed the sound under way.
    bool refuseChangedSound(Error *error);
    /// The memo's notes, as they belong to the new file.
    MemoNotes moved(const MemoNotes &notes) const;
    void nameFile(RecordingRow &row) const;
    bool isNewMemo() const { return !m_options.recordingOwnsFiles; }
    bool isWholeMemo() const;
    FileRemoval itself() const;
    /// The memo's boost, none where the sound has it inside by now. What others have added to, or an earlier
    /// conversion has boosted, plays as loud as it is: the boost begins behind that.
    QVariantMap boostBesideSound() const;

    const Recording::Pointer m_memo;
    const QList<MemoRange> m_ranges;
    RecordingMergeOptions m_options;
    const KTNSProgress::Pointer m_progress;
    MemoFileLock::Hold m_hold;

    QList<MemoPart> m_copies;
    QVariantMap m_boost;
    /// Sources of which something is missing.
    QSet<Url> m_incomplete;
    ReservedFileName m_name;
    Url m_destination, m_rendered;
    /// As a new memo is to get them.
    struct {
        BookmarkList::Pointer bookmarks;
        SVTranscription words;
        qint64 origin = 0;
    } m_notesOfSources;
    /// The folder of the rendered file.
    QString m_folder;
    bool m_isNewMemoNoted = false;
    /// What the new file plays of this memo and others.
    QList<MemoRange> m_played;
    /// Whether bookmarks and words have to follow the sound.
    bool m_movesNotes = false;
    QList<FileRemoval> m_replaced;

    RecordingDatabase::Pointer m_database;
    MemoNotes m_former;
    Recording::Unsaved m_written;
    QVariantMap m_properties;
};
