#pragma once

#include "SonveraShared/Model/MemoMutex.h"
#include "SonveraShared/Model/RecordingRow.h"
#include "SonveraShared/Model/UnsavedChanges.h"

/// A memo's transcript: the one that its file lacks, or else what the sound went through since the file got
/// its words. Those are the memo's to read, and nobody keeps them here.
///
/// For any thread. Its lock is its own, and nothing is called under it.
class MemoTranscript {
public:
    /// What is known at one moment.
    struct State {
        /// The transcription that the file lacks; null where the file is to have none any more.
        std::optional<SVTranscription> unsaved;
        /// What the file had before, as far as that's known: others may have written another one since.
        std::optional<SVTranscription> former = {};
        /// The file has none either.
        bool isKnownEmpty = false;
        /// The file's words have still to follow the sound.
        bool isBehindSound = false;
        /// To be given back with what was read or saved.
        quint64 changes = 0;
    };
    State state() const;
    bool isUnsaved() const { return state().unsaved.has_value(); }

    // The row keeps what a crash must not cost.

    /// Takes it over, so that it's noted here alone.
    void takeNotes(RecordingRow &row);
    /// Writes it into the row that is saved next. Answers the text to be searched; null where the row has it.
    QString note(RecordingRow &row) const;
    void wasNoted(const RecordingRow &row, const QString &text);
    /// Whether the row, as it is, must not outlast a save into the file: after a crash it would be taken for
    /// newer.
    bool isRowBehind() const;

    /// The file, which has the former one if that's known, is to get this one. With a number of changes: only
    /// if there were no more; nothing otherwise. Answers how many there are now.
    std::optional<quint64> set(const SVTranscription &transcription,
        const std::optional<SVTranscription> &former = {}, std::optional<quint64> changes = {});
    /// The file is to get once more what it has.
    void saveAgain(const SVTranscription &transcription);
    /// The sound has changed. False where there are no words to follow it.
    bool edit(const RecordingEdit &edit);
    /// The file's words as they belong to the sound now.
    SVTranscription following(const SVTranscription &saved) const;
    /// Takes what was read from the file; no words that can't be read now. Nothing when another transcript
    /// has been saved meanwhile: then it's to be read again.
    struct Loaded {
        SVTranscription transcription;
        quint64 changes = 0;
        /// The words have followed the sound, which the row has to know.
        bool isRowBehind = false;
    };
    std::optional<Loaded> load(const std::optional<SVTranscription> &saved, quint64 changes);
    /// The file's, for the row, which doesn't have it yet.
    void setRead(const SVTranscription &transcription);
    // As RecordingRow::keptWords has them. Null where there are none.
    static QByteArray wordsToKeep(const SVTranscription &transcription);
    static SVTranscription keptIn(const QByteArray &words);
    void wasSaved(const SVTranscription &transcription, quint64 changes);

    // Another file for the memo

    /// The new one gets it beforehand; until the memo has that, the row goes on keeping it.
    void beginTakingFile();
    /// Whether it has succeeded or not.
    void endTakingFile();
    void tookFile();
    /// As it belongs to the new file. False when it isn't that of that time any more.
    bool moveToFile(const SVTranscription &moved, quint64 changes);

private:
    mutable MemoMutex<MemoLock::Notes> m_mutex;
    /// Null while the file has the latest one.
    SVTranscription m_unsaved;
    std::optional<SVTranscription> m_former;
    UnsavedChanges m_changes;
    bool m_isKnownEmpty = false;
    /// As RecordingRow has them.
    QList<RecordingEdit> m_edits;
    /// Whether the row has a transcript that the file hasn't, or edits of what is in the file.
    bool m_hasRowNotes = false;
    std::optional<SVTranscription> m_ofFormerFile;
    /// The file's, and its text to be searched; null when the row has them.
    SVTranscription m_read;
    QString m_text;
};
