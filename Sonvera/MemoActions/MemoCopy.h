#pragma once

#include "SonveraShared/Model/Recording.h"

class QWidget;

/// Gives other programs a copy of a memo's file, so that whatever they do with it, the memo stays as it is.
/// Main thread only, which doesn't wait for the copy.
namespace MemoCopy {
void toClipboard(const Recording::Pointer &recording);
/// While the mouse button is held, with a picture below the mouse. Nothing for a memo that can't be copied.
void drag(const Recording::Pointer &recording, QWidget *source, const QPixmap &picture);
} // namespace MemoCopy
