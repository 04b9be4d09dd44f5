/*
 * Counts the readers of each memo and puts off calls until its last reader has gone. A memo has an
 * entry exactly while it has readers: readMemo() makes or raises it, and the deleter of its answer
 * runs end(), which lowers it. One mutex guards all entries.
 */
#include "SonveraShared/Model/Files/MemoReaders.h"

#include "Platform/Kernel/DispatchQueue.h"

#include <QHash>

#include <mutex>
#include <vector>

namespace {
struct Readers {
    int count = 0;
    std::vector<std::function<void()>> waitingCalls;
};

struct All {
    std::mutex mutex;
    /// By the memos' identifiers.
    QHash<QString, Readers> readers;
};

All &all() {
    // Never destroyed: downloads may still run while the program ends.
    static auto &all = *new All;
    return all;
}

void end(const QString &uid) {
    std::vector<std::function<void()>> calls;
    {
        const std::lock_guard lock(all().mutex);
        const auto readers = all().readers.find(uid);
        // With two readers, the first to go leaves 1 and changes nothing else; the second leaves
        // 0, so the entry goes and the calls are queued.
        if (--readers->count > 0)
            return;
        calls.swap(readers->waitingCalls);
        all().readers.erase(readers);
    }
    for (const auto &call : calls)
        DispatchQueue::global()->async(call);
}
} // namespace

std::shared_ptr<const void> readMemo(const QString &uid) {
    const std::lock_guard lock(all().mutex);
    ++all().readers[uid].count;
    // The address only makes the answer non-null; nothing is destroyed at it.
    return {&all(), [uid](const void *) { end(uid); }};
}

bool hasMemoReaders(const QString &uid) {
    const std::lock_guard lock(all().mutex);
    return all().readers.contains(uid);
}

void whenMemoIsUnread(const QString &uid, const std::function<void()> &call) {
    const std::lock_guard lock(all().mutex);
    if (const auto readers = all().readers.find(uid); readers != all().readers.end())
        readers->waitingCalls.push_back(call);
    else
        DispatchQueue::global()->async(call);
}
