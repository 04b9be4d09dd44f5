#pragma once

#include <QVariantMap>

class Recording;

// What was recognised goes when another program has made a memo's sound longer or shorter, and perhaps cut
// out a name: it can be recognised again. Texts that somebody has typed or corrected stay.

/// Whether the words, all of them recognised, can't be those of a file of that length.
bool hasWordsOfOtherSound(const Recording &memo, double duration);
/// Takes them away if the memo's file, which says this now, was changed so. Before the memo takes that over.
void dropWordsOfOtherSound(Recording &memo, const QVariantMap &fileSays);
