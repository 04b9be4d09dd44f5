#pragma once

#include "Sonvera/Coordinator/RecordingAudioManager.h"
#include "Sonvera/Navigation/RootScreens.h"

// A popover at its origin where there is room for two columns; else modal, with a play bar of its own.

/// The bookmarks of what the coordinator has loaded.
void presentBookmarks(const RecordingAudioManager::Pointer &coordinator, const ScreenOrigin &origin);

/// One bookmark of a memo, ready to be edited.
void presentBookmark(const RecordingAudioManager::Pointer &coordinator, const Bookmark::Pointer &bookmark,
    const Recording::Pointer &recording, const ScreenOrigin &origin);
