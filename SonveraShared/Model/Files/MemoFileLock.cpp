/*
 * Gives a memo's file to one holder at a time. Each lock has its own mark and its own list of
 * calls, but one mutex guards those of all locks, and one condition wakes all waiters. hold() sets
 * the mark and expects that mutex to be locked; release(), which runs when the last copy of a Hold
 * goes, clears it, wakes the waiters and queues the calls.
 */
#include "SonveraShared/Model/Files/MemoFileLock.h"

#include "Platform/Files/DiskFile.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "SonveraShared/Model/MemoMutex.h"

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>

namespace {

using Clock = std::chrono::steady_clock;

/// Shared by all locks: few threads ever wait, and limitWaits() has to reach each of them.
struct Waiting {
    std::mutex mutex;
    std::condition_variable changed;
    std::optional<Clock::time_point> end;
};

Waiting &waiting() {
    // Never destroyed, since files may still be held while the program ends.
    static auto &waiting = *new Waiting;
    return waiting;
}

} // namespace

MemoFileLock::Hold MemoFileLock::hold() {
    m_isHeld = true;
    // The deleter's own reference keeps the lock alive as long as the Hold, so the lock has to be
    // owned by a shared_ptr.
    return Hold(this, [lock = shared_from_this()](const void *) { lock->release(); });
}

MemoFileLock::Hold MemoFileLock::take(Error *error) {
    willTake(MemoLock::File);
    Waiting &all = waiting();
    std::unique_lock guard(all.mutex);
    while (m_isHeld) {
        if (!all.end) {
            // limitWaits() sets an end and wakes this wait; the next round then waits with that
            // end.
            all.changed.wait(guard);
        } else if (all.changed.wait_until(guard, *all.end) == std::cv_status::timeout && m_isHeld) {
            // A timeout counts only while the file is still held, so a release at the last moment
            // still gives it.
            fail(error, Error::cocoa(CocoaError::FileLocking));
            return nullptr;
        }
    }
    return hold();
}

MemoFileLock::Hold MemoFileLock::takeIfFree() {
    const std::lock_guard guard(waiting().mutex);
    return m_isHeld ? nullptr : hold();
}

void MemoFileLock::whenFree(const std::function<void()> &call) {
    {
        const std::lock_guard guard(waiting().mutex);
        if (m_isHeld) {
            m_waitingCalls.push_back(call);
            return;
        }
    }
    DispatchQueue::global()->async(call);
}

void MemoFileLock::release() {
    std::vector<std::function<void()>> calls;
    {
        const std::lock_guard guard(waiting().mutex);
        m_isHeld = false;
        // Taken out under the mutex, so that each call is queued once.
        calls.swap(m_waitingCalls);
    }
    waiting().changed.notify_all();
    for (const auto &call : calls)
        DispatchQueue::global()->async(call);
}

void MemoFileLock::limitWaits(double seconds) {
    // Other programs may have locked it.
    DiskFile::limitWaits(seconds);
    {
        const std::lock_guard guard(waiting().mutex);
        waiting().end = Clock::now() +
                        std::chrono::duration_cast<Clock::duration>(std::chrono::duration<double>(seconds));
    }
    waiting().changed.notify_all();
}
