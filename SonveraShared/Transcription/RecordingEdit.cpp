#include "SonveraShared/Transcription/RecordingEdit.h"

#include <algorithm>

SVTranscription transcriptionByReplacing(
    const SVTranscription &transcription, const RecordingEdit &edit, const SVTranscription &replacement) {
    const double removedEnd = edit.position + edit.removedLength;
    QList<SVTranscriptionSegment> words = transcription.segments(), typed;
    std::ranges::copy_if(words, std::back_inserter(typed), isWithoutTimes);
    words.removeIf(isWithoutTimes);
    const auto lastWord = std::find_if(
        words.crbegin(), words.crend(), [](const auto &word) { return !word.substring.isEmpty(); });
    // In files, each time is rounded.
    constexpr double margin = 0.002;
    const double wordsEnd = lastWord == words.crend() ? 0 : lastWord->timestamp + lastWord->duration - margin;
    SVTranscriptionSegment *lastAbove = nullptr;
    for (SVTranscriptionSegment &text : typed) {
        // Notes below all words stay there, also when the last ones are replaced.
        const bool isBelow = wordsEnd > 0 && text.timestamp >= wordsEnd && text.timestamp > edit.position;
        // A heading stays above what is inserted at the beginning. Files have long ones in pieces.
        constexpr double pieces = 0.01;
        const bool isAbove = text.timestamp < edit.position + pieces;
        text.timestamp =
            isAbove || (text.timestamp < removedEnd && !isBelow)
                ? std::min(text.timestamp, edit.position)
                : std::max(text.timestamp - edit.removedLength, edit.position) + edit.insertedLength;
        if (text.timestamp >= wordsEnd && text.timestamp <= edit.position)
            lastAbove = &text;
    }
    // What is said later begins a line of its own.
    if (lastAbove && !replacement.isEmpty() && !lastAbove->substring.endsWith(u'\n'))
        lastAbove->substring += u'\n';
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
