#pragma once

#include <QStringView>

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
