#pragma once

#include "Platform/Kernel/Error.h"

#include <QSet>

#include <chrono>
#include <mutex>

/// Has many memos that are saved at once wait for the disk together, instead of one by one: about once a
/// second, and at its end. For memos whose files would bring them back without their rows.
class RowSync {
public:
    RowSync() = default;
    /// What was saved is on the disk then.
    ~RowSync();
    Q_DISABLE_COPY_MOVE(RowSync)

    /// While it lives, its thread leaves the waiting to `sync`.
    class Use {
    public:
        explicit Use(RowSync &sync);
        ~Use();
        Q_DISABLE_COPY_MOVE(Use)
    };

    /// The one that this thread uses, or null.
    static RowSync *current();
    /// This thread waits itself again, since what would bring a memo back without its row is about to go.
    static void leave();
    /// That database log isn't on the disk yet.
    void add(const QString &path);
    /// False, with an error, when the disk can't promise to keep what that log has.
    static bool syncLog(const QString &path, Error *error = nullptr);

private:
    void sync();

    std::mutex m_mutex;
    // Guarded by the mutex.
    QSet<QString> m_logs;
    std::chrono::steady_clock::time_point m_lastSync = std::chrono::steady_clock::now();
};
