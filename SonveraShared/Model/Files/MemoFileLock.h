#pragma once

#include "Platform/Kernel/Error.h"

#include <functional>
#include <memory>
#include <vector>

/// Lets one at a time write a memo's file: a save, a rename, a merge, or a take for as long as it runs.
///
/// Any thread may use it. It belongs to whoever holds it, not to a thread, and outlives its memo while held.
/// Taken before a file coordination begins and given back after it has ended; nobody waits for it under
/// another lock.
class MemoFileLock : public std::enable_shared_from_this<MemoFileLock> {
public:
    /// The file is free again when the last copy goes, on whatever thread.
    using Hold = std::shared_ptr<const void>;

    /// Waits until the file is free. Null, with an error, only when the program is ending.
    Hold take(Error *error = nullptr);
    /// Null when somebody holds it.
    Hold takeIfFree();
    /// Calls once, on a thread of the pool, when the file is free; somebody else may have taken it by then.
    void whenFree(const std::function<void()> &call);

    /// The program is ending, and whoever records has stopped: nobody waits longer than this from now on.
    static void limitWaits(double seconds = 10);

private:
    Hold hold();
    void release();

    bool m_isHeld = false;
    std::vector<std::function<void()>> m_waitingCalls;
};
