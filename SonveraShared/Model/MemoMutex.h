#pragma once

#include <mutex>

/// The locks around memos, in the order in which a thread takes them. It may leave out any, but has only one
/// of a kind, whichever memo that belongs to.
enum class MemoLock {
    /// What other devices have made of the memo is being looked at.
    Conflicts,
    /// MemoFileLock. Its holder may be on any thread; this is for whoever waits for it.
    File,
    /// Values, bookmarks or transcript are being read from the memo's file.
    Loading,
    /// A row is being saved, so that those of one memo arrive in the order of their changes.
    Row,
    /// What lies beside the memo's file is being read, written or moved.
    Extras,
    /// Who has which uid and files.
    Index,
    Values,
    /// Bookmarks or transcript.
    Notes,
    Database,
};

/// In debug builds, these end the program where a thread takes a lock that comes before one that it has: two
/// threads could wait for each other for ever.
#ifdef NDEBUG
inline void willTake(MemoLock) {}
inline void noteTaken(MemoLock) {}
inline void noteReleased(MemoLock) {}
#else
void willTake(MemoLock lock);
void noteTaken(MemoLock lock);
void noteReleased(MemoLock lock);
#endif

/// To be held for a moment, but for the first ones. No observer is called meanwhile.
template <MemoLock place>
class MemoMutex {
public:
    void lock() {
        willTake(place);
        m_mutex.lock();
        noteTaken(place);
    }
    void unlock() {
        noteReleased(place);
        m_mutex.unlock();
    }

private:
    std::mutex m_mutex;
};
