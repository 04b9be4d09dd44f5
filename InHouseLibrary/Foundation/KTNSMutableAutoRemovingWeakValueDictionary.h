#pragma once

#include <QHash>
#include <QList>

#include <memory>
#include <mutex>

/// A dictionary that doesn't keep its values alive; a value that dies takes its keys along. Any thread may
/// use it.
template <typename Key, typename T>
class KTNSMutableAutoRemovingWeakValueDictionary {
public:
    using Value = std::shared_ptr<T>;

    KTNSMutableAutoRemovingWeakValueDictionary() = default;
    KTNSMutableAutoRemovingWeakValueDictionary(const KTNSMutableAutoRemovingWeakValueDictionary &other)
        : m_values(other.values()) {}

    void setObject(const Value &value, const Key &forKey) {
        std::lock_guard lock(m_mutex);
        removeDead();
        m_values.insert(forKey, value);
    }
    /// Null for an unknown key.
    Value objectForKey(const Key &key) const {
        std::lock_guard lock(m_mutex);
        return m_values.value(key).lock();
    }
    void removeObjectForKey(const Key &key) {
        std::lock_guard lock(m_mutex);
        m_values.remove(key);
    }
    void removeAllObjects() {
        std::lock_guard lock(m_mutex);
        m_values.clear();
    }
    qint64 count() const { return allKeys().size(); }
    QList<Key> allKeys() const {
        std::lock_guard lock(m_mutex);
        removeDead();
        return m_values.keys();
    }
    QList<Value> allValues() const {
        QList<Value> living;
        for (const auto &value : values()) {
            if (auto alive = value.lock())
                living.append(std::move(alive));
        }
        return living;
    }

private:
    QHash<Key, std::weak_ptr<T>> values() const {
        std::lock_guard lock(m_mutex);
        return m_values;
    }
    // The mutex is held.
    void removeDead() const {
        m_values.removeIf([](auto entry) { return entry.value().expired(); });
    }

    mutable std::mutex m_mutex;
    mutable QHash<Key, std::weak_ptr<T>> m_values;
};
