#pragma once

#include <QStringList>

#include <condition_variable>
#include <mutex>

/// Names what is being worked on, for those who must wait until it's done. A name may be there several times.
/// Any thread.
class NamesAtWork {
public:
    void begin(const QString &name) {
        const std::lock_guard lock(m_mutex);
        m_names.append(name);
    }
    void end(const QString &name) {
        const std::lock_guard lock(m_mutex);
        m_names.removeOne(name);
        m_changed.notify_all();
    }
    /// Waits until the name is gone.
    void wait(const QString &name) {
        std::unique_lock lock(m_mutex);
        m_changed.wait(lock, [&] { return !m_names.contains(name); });
    }
    bool isEmpty() {
        const std::lock_guard lock(m_mutex);
        return m_names.isEmpty();
    }

private:
    std::mutex m_mutex;
    std::condition_variable m_changed;
    QStringList m_names;
};
