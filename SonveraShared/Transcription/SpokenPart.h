#pragma once

#include "SonveraShared/Transcription/SVTranscription.h"

/// What an edited text still has of what was said.
struct SpokenPart {
    /// Where it stands in the text. What the user has changed inside counts as said.
    qsizetype start = 0, end = 0;
    /// How many letters before and behind it have gone.
    qsizetype lostBefore = 0, lostBehind = 0;

    bool isEmpty() const { return end <= start; }
    qsizetype size() const { return end - start; }
};

/// Of words that stand there repeatedly.
enum class Occurrence { First, Last };

/// By the letters, as not every language puts blanks between words. Empty when something else was written.
SpokenPart spokenPartOf(QStringView text, QStringView said, Occurrence occurrence = Occurrence::First);

/// Whole words that stand in an edited text, one after the other, and weren't among those that were said.
struct TypedPart {
    qsizetype start = 0, end = 0;
    /// How many letters were said before them, and in their place.
    qsizetype saidBefore = 0, lost = 0;
};
/// In their order. The blanks behind them belong to them.
QList<TypedPart> typedPartsOf(QStringView text, QStringView said);

/// For text that can't have been said with the words beside it: it has a place in time, but none of theirs.
constexpr double AsideSeconds = 0.01;
bool isAside(const SVTranscriptionSegment &segment);
