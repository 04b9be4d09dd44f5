#include "SonveraShared/Transcription/RecordingEdit.h"

#include <algorithm>

SVTranscription transcriptionByReplacing(
    const SVTranscription &transcription, const RecordingEdit &edit, const SVTranscription &replacement) {
    const double removedEnd = edit.position + edit.removedLength;
    QList<SVTranscriptionSegment> words = transcription.segments(), typed;
    std::ranges::copy_if(words, std::back_inserter(typed), isWithoutTimes);
    words.removeIf(isWithoutTimes);
    for (SVTranscriptionSegment &text : typed)
        text.timestamp = text.timestamp < removedEnd
                             ? std::min(text.timestamp, edit.position)
                             : text.timestamp - edit.removedLength + edit.insertedLength;
    const SVTranscription former = SVTranscription(words)
                                       .transcriptionBySplittingAtTimestamp(edit.position)
                                       .transcriptionBySplittingAtTimestamp(removedEnd);
    const SVTranscription edited =
        former.subtranscriptionToTimestamp(edit.position)
            .transcriptionByAppendingTranscription(
                replacement.subtranscriptionToTimestamp(edit.insertedLength))
            .transcriptionByAppendingTranscription(former.subtranscriptionFromTimestamp(removedEnd));
    return typed.isEmpty() ? edited : SVTranscription(typed).transcriptionByMergingTranscription(edited);
}

SVTranscription transcriptionAfterEdits(
    const SVTranscription &transcription, const QList<RecordingEdit> &edits) {
    SVTranscription edited = transcription;
    for (const RecordingEdit &edit : edits)
        if (!edited.isEmpty() && edit.position < edited.duration())
            edited = transcriptionByReplacing(edited, edit, {});
    return edited;
}
