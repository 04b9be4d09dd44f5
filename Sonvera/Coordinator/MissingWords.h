#pragma once

#include "Sonvera/Coordinator/RecordingTake.h"
#include "SonveraShared/Transcription/SVSpeechRecognizer.h"

#include <QSet>

#include <cmath>

/// A stretch of what a recogniser hears, and where it is in the memo now. In seconds.
struct HeardStretch {
    double heardFrom = 0, position = 0, length = 0;
    double end() const { return position + length; }
    bool operator==(const HeardStretch &) const = default;
};
/// What follows the edit moves, what it removed goes, and a stretch around it falls into two.
QList<HeardStretch> stretchesAfter(const RecordingEdit &edit, const QList<HeardStretch> &stretches);

/// What was recognised of a sound so far, and how many seconds of it that covers.
struct HeardWords {
    SVTranscription words;
    double until = 0;
    /// With what came of the rest, which was heard alone.
    HeardWords followedBy(const SVSpeechRecognitionResult &rest) const;
};
/// Whether all that was heard is still there: notes don't say when each stretch was.
bool isWithoutGaps(const QList<HeardStretch> &stretches);
/// What a recogniser hasn't heard yet.
QList<HeardStretch> stretchesBehind(double heardUntil, const QList<HeardStretch> &stretches);

/// Notes on disk for which sound words are still to come, so that the next start can see to it when the
/// program ends before them. Not for the main thread.
namespace MissingWords {

struct Note {
    QString identifier;
    QString recordingUid;
    QString serviceIdentifier;
    /// The user has asked for all of the memo's words. Otherwise those of `stretches` are missing.
    bool isWholeMemo = false;
    /// One after the other in what is heard.
    QList<HeardStretch> stretches;
    /// What hears them was still being downloaded.
    bool isDownloading = false;
    /// The next start goes on behind it.
    HeardWords heard = {};
    /// By the main loop's uptime, with words.
    double writtenAt = -INFINITY;

    /// Takes over what was heard so far. Answers whether to write it now: not with each sentence, as the
    /// words of a night are many.
    bool hear(const HeardWords &soFar);
};

/// By how much a memo's length may differ, in seconds, without having been cut.
inline constexpr double Inaccuracy = 0.5;

void write(const Note &note);
void remove(const QString &identifier);
/// Those of memos that aren't there any more. Any thread.
void dropUnknown(const RecordingList::Pointer &list);
QList<Note> all();
/// Whether nothing else would come of another try. Sound that can't be reached may come back.
bool isLasting(const Error &failure);
/// The notes of the memo follow its sound, but for those whose listeners see to it.
void soundDidChange(
    const QString &recordingUid, const RecordingEdit &edit, const QSet<QString> &notesOfListeners);
/// Notes what a take holds that a crash has cut off.
void takeWasPlaced(const RecordingTake &take, const RecordingEdit &edit);

} // namespace MissingWords
