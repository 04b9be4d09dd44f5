/*
 * Gathers paths of database logs in a set and syncs them in batches, so a log added ten times is
 * synced once. A thread-local pointer tells code on a thread which collector to use.
 */
#include "SonveraShared/Model/RowSync.h"

#include "Platform/Files/DiskFile.h"
#include "Platform/Kernel/SystemLog.h"

static thread_local RowSync *currentSync = nullptr;

RowSync::Use::Use(RowSync &sync) {
    currentSync = &sync;
}

// Uses don't nest: the end of an inner one clears the pointer instead of restoring the outer
// one's.
RowSync::Use::~Use() {
    leave();
}

RowSync::~RowSync() {
    sync();
}

RowSync *RowSync::current() {
    return currentSync;
}

void RowSync::leave() {
    currentSync = nullptr;
}

void RowSync::add(const QString &path) {
    constexpr std::chrono::seconds betweenSyncs{1};
    {
        const std::lock_guard lock(m_mutex);
        m_logs.insert(path);
        const auto now = std::chrono::steady_clock::now();
        if (now - m_lastSync < betweenSyncs)
            return;
        // Noted before syncing, so threads that add meanwhile return at once.
        m_lastSync = now;
    }
    sync();
}

void RowSync::sync() {
    QSet<QString> logs;
    {
        const std::lock_guard lock(m_mutex);
        // Emptied by swapping, so that nobody waits for the mutex while the disk works.
        logs.swap(m_logs);
    }
    Error error;
    for (const QString &log : std::as_const(logs))
        if (!syncLog(log, &error))
            systemLog("Could not bring %@ to the disk (%@)", log, error.localizedDescription());
}

bool RowSync::syncLog(const QString &path, Error *error) {
    DiskFile log;
    Error problem;
    // A log that doesn't exist has nothing to lose and counts as synced.
    return (log.open(path, DiskFile::Mode::Reading, &problem) ? log.sync(&problem)
                                                              : problem.isNoSuchFile()) ||
           fail(error, problem);
}
