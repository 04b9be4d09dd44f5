#pragma once

#include <QList>
#include <QString>

#include <algorithm>
#include <condition_variable>
#include <limits>
#include <mutex>

/// Names what is being worked on, for those who must wait until it's done. A name may be there several times.
/// Any thread.
class NamesAtWork {
public:
    /// Answers the work's number.
    quint64 begin(const QString &name) {
        const std::lock_guard lock(m_mutex);
        m_works.append({name, ++m_latest});
        return m_latest;
    }
    /// Waits until the name is gone first. Of those who all begin so, only one is at it.
    void beginAlone(const QString &name) {
        std::unique_lock lock(m_mutex);
        m_changed.wait(lock, [&] { return std::ranges::find(m_works, name, &Work::name) == m_works.end(); });
        m_works.append({name, ++m_latest});
    }
    void end(const QString &name) {
        const std::lock_guard lock(m_mutex);
        m_works.erase(std::ranges::find(m_works, name, &Work::name));
        m_changed.notify_all();
    }
    /// Grows with every piece of work.
    quint64 latest() {
        const std::lock_guard lock(m_mutex);
        return m_latest;
    }
    /// Waits until the name is gone, or what has begun later is all that it has.
    void wait(const QString &name, quint64 latest = std::numeric_limits<quint64>::max()) {
        std::unique_lock lock(m_mutex);
        m_changed.wait(lock, [&] {
            return std::ranges::none_of(
                m_works, [&](const Work &work) { return work.name == name && work.number <= latest; });
        });
    }
    /// Among what has begun after the work with that number.
    bool contains(const QString &name, quint64 after = 0) {
        const std::lock_guard lock(m_mutex);
        return std::ranges::any_of(
            m_works, [&](const Work &work) { return work.name == name && work.number > after; });
    }
    bool isEmpty() {
        const std::lock_guard lock(m_mutex);
        return m_works.isEmpty();
    }

private:
    struct Work {
        QString name;
        quint64 number = 0;
    };
    std::mutex m_mutex;
    std::condition_variable m_changed;
    QList<Work> m_works;
    quint64 m_latest = 0;
};
