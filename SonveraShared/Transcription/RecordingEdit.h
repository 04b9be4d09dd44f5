#pragma once

#include "SonveraShared/Transcription/SVTranscription.h"

/// What a change of a memo's sound did to its time: a stretch went, and another one came. In seconds.
struct RecordingEdit {
    double position = 0, removedLength = 0, insertedLength = 0;

    bool operator==(const RecordingEdit &) const = default;
};

/// The transcript with other words for the stretch that came: what went is cut out, and what follows moves.
SVTranscription transcriptionByReplacing(
    const SVTranscription &transcription, const RecordingEdit &edit, const SVTranscription &replacement);
/// The same without words for it. What is appended leaves the transcript as it is.
SVTranscription transcriptionAfterEdits(
    const SVTranscription &transcription, const QList<RecordingEdit> &edits);
