#pragma once

#include "Platform/Interface/BarButtonItem.h"
#include "SonveraShared/Bookmarks/Bookmark.h"

class ViewController;

// The pictures of bookmarks, on screen and in files of the user's. Main thread only; reading, writing and
// scaling happen elsewhere, and the handlers come on the main thread, later.

/// At most so large, in pixels; an empty size stands for all of it. Null when there is none, or it can't be
/// read.
void loadBookmarkPicture(
    const Bookmark::Pointer &bookmark, const QSize &within, std::function<void(const QImage &)> handler);

/// Full screen, from a screen that is shown. It has a button to save the picture if `canSave`.
void showBookmarkPicture(ViewController &screen, const Bookmark::Pointer &bookmark, bool canSave);

/// Asks for a file and hands over what a bookmark keeps of it. When it is no picture, the user is told and
/// the handler isn't called.
void choosePictureFile(ViewController &screen, std::function<void(const QByteArray &imageData)> handler);
