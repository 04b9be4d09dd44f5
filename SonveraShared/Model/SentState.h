#pragma once

#include "SonveraShared/Model/Recording.h"

// What counts of a memo when it's sent. Not for the main thread.

/// Recording::stateOfNotes() without what a recognizer can write again, and without the words' times, which
/// not all files keep. With stateOfNames() and stateOfSound() behind it, this is what Recording::setSent()
/// gets.
QByteArray stateOfOwnNotes(Recording &memo, Error *error = nullptr);
/// Of its title and tags. Copies of a memo that differ only there are alike.
QByteArray stateOfNames(const Recording &memo);
/// Whether the first part of a sent state still holds.
bool hasNotesOf(Recording &memo, const QByteArray &sentState, Error *error = nullptr);
/// Whether the second one does. Former versions have noted none, which always holds.
bool hasNamesOf(const Recording &memo, const QByteArray &sentState);
/// Whether the last one holds for a file.
bool hasSoundOf(const Url &file, const QByteArray &sentState, Error *error = nullptr);

/// Whether a memo's file holds all its bookmarks and words.
bool holdsNotesOf(const Url &file, Recording &memo);
/// Whether both have the same sound, bookmarks and words. The rest of what memos' files say may differ.
bool areAlikeToListeners(const Url &file, const Url &other);
