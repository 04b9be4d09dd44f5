#include "SonveraShared/Transcription/RecordingEdit.h"

SVTranscription transcriptionByReplacing(
    const SVTranscription &transcription, const RecordingEdit &edit, const SVTranscription &replacement) {
    const double removedEnd = edit.position + edit.removedLength;
    const SVTranscription former = transcription.transcriptionBySplittingAtTimestamp(edit.position)
                                       .transcriptionBySplittingAtTimestamp(removedEnd);
    return former.subtranscriptionToTimestamp(edit.position)
        .transcriptionByAppendingTranscription(replacement.subtranscriptionToTimestamp(edit.insertedLength))
        .transcriptionByAppendingTranscription(former.subtranscriptionFromTimestamp(removedEnd));
}

SVTranscription transcriptionAfterEdits(
    const SVTranscription &transcription, const QList<RecordingEdit> &edits) {
    SVTranscription edited = transcription;
    for (const RecordingEdit &edit : edits)
        if (!edited.isEmpty() && edit.position < edited.duration())
            edited = transcriptionByReplacing(edited, edit, {});
    return edited;
}
