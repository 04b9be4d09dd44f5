#include "SonveraShared/Model/Editing/RunningMerge.h"

#include <condition_variable>
#include <mutex>

namespace {

/// Shared by all: few threads ever wait.
struct Running {
    std::mutex mutex;
    std::condition_variable changed;
    QList<RunningMerge::Pointer> merges;
    int conversions = 0;
};

Running &running() {
    // Never destroyed, since memos may still be merged while the program ends.
    static auto &running = *new Running;
    return running;
}

void wakeWhenCancelled(KTNSProgress &progress) {
    progress.setProgressProcessorBlock([](const auto &) {
        const std::lock_guard lock(running().mutex);
        running().changed.notify_all();
    });
}

} // namespace

RunningMerge::Pointer RunningMerge::begin(const QList<MemoRange> &ranges) {
    const auto merge = std::make_shared<RunningMerge>();
    for (const MemoRange &range : ranges)
        merge->m_sources.insert(range.memo.get());
    const std::lock_guard lock(running().mutex);
    running().merges.append(merge);
    return merge;
}

void RunningMerge::end(const Error &reason) {
    const std::lock_guard lock(running().mutex);
    m_reason = reason;
    running().merges.removeOne(shared_from_this());
    running().changed.notify_all();
}

QList<RunningMerge::Pointer> RunningMerge::runningWith(const Recording &memo) {
    const std::lock_guard lock(running().mutex);
    QList<Pointer> merges = running().merges;
    merges.removeIf([&](const Pointer &merge) { return !merge->m_sources.contains(&memo); });
    return merges;
}

Error RunningMerge::wait(const QList<Pointer> &merges, const KTNSProgress::Pointer &progress) {
    if (progress && !merges.isEmpty())
        wakeWhenCancelled(*progress);
    const auto isCancelled = [&] { return progress && progress->isCanceled(); };
    std::unique_lock lock(running().mutex);
    Error reason;
    for (const Pointer &merge : merges) {
        running().changed.wait(lock, [&] { return isCancelled() || !running().merges.contains(merge); });
        if (isCancelled())
            return Error::cocoa(CocoaError::UserCancelled);
        if (merge->m_reason)
            reason = merge->m_reason;
    }
    return reason;
}

ConversionTurn::ConversionTurn(const KTNSProgress::Pointer &progress) {
    constexpr int MostConversions = 2;
    wakeWhenCancelled(*progress);
    std::unique_lock lock(running().mutex);
    running().changed.wait(
        lock, [&] { return progress->isCanceled() || running().conversions < MostConversions; });
    m_hasCome = !progress->isCanceled();
    running().conversions += m_hasCome;
}

ConversionTurn::~ConversionTurn() {
    const std::lock_guard lock(running().mutex);
    running().conversions -= m_hasCome;
    running().changed.notify_all();
}
