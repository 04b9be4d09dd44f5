#pragma once

#include "SonveraShared/Bookmarks/BookmarkList.h"

// The bookmarks of a memo as one value, for the database and for what lies beside files.

/// Sorted.
BookmarkList::Pointer bookmarkListOf(const QVariantList &elements);

/// With all pictures in memory, to be stored in a file. Null when one can't be read, which isn't none.
BookmarkList::Pointer withPictures(const BookmarkList &bookmarks, Error *error);

/// Gives each picture that is in memory alone a file, unless the disk refuses. One that many bookmarks show
/// gets a single one.
void writePicturesOf(const BookmarkList &bookmarks);
/// Without the pictures that have files, for what is stored again with each word that is typed.
BookmarkList::Pointer withoutWrittenPictures(const BookmarkList &bookmarks);

QByteArray archiveOf(const BookmarkList &bookmarks);
/// Null when it can't be read.
BookmarkList::Pointer bookmarksInArchive(const QByteArray &archive);

/// The same as a map, which other values may stand beside.
QVariantMap dictionaryOf(const BookmarkList &bookmarks);
/// Null without bookmarks.
BookmarkList::Pointer bookmarksInDictionary(const QVariantMap &dictionary);
