#pragma once

#include <QHash>
#include <QString>

#include <memory>
#include <mutex>

/// The one manager for each set of options or account, made at first request. Itself never to be destroyed:
/// managers may have connections, and threads that use them, until the program has ended.
template <typename Manager>
class SharedManagers {
public:
    template <typename Make>
    std::shared_ptr<Manager> get(const QString &key, const Make &makeManager) {
        const std::lock_guard lock(m_mutex);
        auto &manager = m_managers[key];
        if (!manager)
            manager = makeManager();
        return manager;
    }

private:
    std::mutex m_mutex;
    QHash<QString, std::shared_ptr<Manager>> m_managers;
};
