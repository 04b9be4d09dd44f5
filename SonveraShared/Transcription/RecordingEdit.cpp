#include "SonveraShared/Transcription/RecordingEdit.h"

SVTranscription transcriptionByReplacing(
    const SVTranscription &transcription, const RecordingEdit &edit, const SVTranscription &replacement) {
    return transcription.subtranscriptionToTimestamp(edit.position)
        .transcriptionByAppendingTranscription(replacement.subtranscriptionToTimestamp(edit.insertedLength))
        .transcriptionByAppendingTranscription(
            transcription.subtranscriptionFromTimestamp(edit.position + edit.removedLength));
}

SVTranscription transcriptionAfterEdits(
    const SVTranscription &transcription, const QList<RecordingEdit> &edits) {
    SVTranscription edited = transcription;
    for (const RecordingEdit &edit : edits)
        if (!edited.isEmpty() && edit.position < edited.duration())
            edited = transcriptionByReplacing(edited, edit, {});
    return edited;
}
