#pragma once

#include "Platform/Audio/AudioAsset.h"
#include "SonveraShared/Model/Recording.h"

#include <mutex>

// What it takes to play a memo, or to record into it. What finds or loads waits for files: not for the main
// thread.

/// What the sound of a memo is made of.
struct MemoSource {
    Url url;
    EditList editList;
    double duration = 0;
    bool operator==(const MemoSource &) const = default;
};
MemoSource sourceOf(const Recording &recording);

/// For the next take that gets a file of its own.
struct FreeNames {
    /// Null for the memo's own file.
    ReservedFileName segment;
    Url backup;
};
FreeNames findNames(const Recording &recording, bool isOwnFile);

struct LoadedMemo {
    MemoSource source;
    /// For playing.
    std::optional<AudioAsset> asset;
    /// The memo's own: to read while it may be played, or to write for its first take.
    MemoFileAccess file;
    /// The memo's own file isn't there yet.
    bool isFileNew = false;
    /// The note of the first take into a file that is.
    std::shared_ptr<const void> expectation;
    std::optional<FreeNames> names;
    Error error;
};
LoadedMemo loadForPlaying(const Recording::Pointer &recording, bool isNormalizing);
LoadedMemo loadForRecording(const Recording::Pointer &recording);

/// Brings a loaded memo to the main thread. It can hold the memo's file, so it's let go at once when it isn't
/// wanted any more, without the main loop.
class MemoLoading {
public:
    void finish(LoadedMemo loaded);
    /// Nothing when it isn't there or was taken before; what comes later is dropped.
    std::optional<LoadedMemo> take();

private:
    std::mutex m_mutex;
    bool m_isWanted = true;
    std::optional<LoadedMemo> m_result;
};
