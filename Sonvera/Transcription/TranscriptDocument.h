#pragma once

#include "SonveraShared/Transcription/SVTranscription.h"

class QTextDocument;

// A transcript as a text that can be edited, in which every word still knows its segment.
//
// Speech comes without paragraphs. A long run of it is broken where the speaker pauses or a sentence ends, to
// be read, and to be laid out in portions: an hour in one paragraph would hold up every key. These breaks are
// none of the transcript's.

/// Adds the segments from `firstSegment` on; those before it are there. Can't be undone.
void appendTranscription(
    QTextDocument &document, const SVTranscription &transcription, qsizetype firstSegment = 0);
/// Where the words begin that are said then; 0 behind the last ones.
int placeOfWords(const QTextDocument &document, const SVTranscription &transcription, double seconds);
/// The text as the transcript has it that it was made of.
SegmentedText textOfTranscription(const QTextDocument &document, const SVTranscription &transcription);
