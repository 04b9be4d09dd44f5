#pragma once

#include <QHash>
#include <QList>

#include <atomic>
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

    /// A dictionary equals its copies only: the same values, set separately, make another one.
    bool operator==(const KTNSMutableAutoRemovingWeakValueDictionary &other) const {
        return this == &other || numbers() == other.numbers();
    }
    size_t hash() const { return qHash(numbers()); }

    void setObject(const Value &value, const Key &forKey) {
        std::lock_guard lock(m_mutex);
        removeDead();
        m_values.insert(forKey, {value, ++lastNumber});
    }
    /// Null for an unknown key.
    Value objectForKey(const Key &key) const {
        std::lock_guard lock(m_mutex);
        return m_values.value(key).value.lock();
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
        std::lock_guard lock(m_mutex);
        for (const Entry &entry : std::as_const(m_values)) {
            if (auto alive = entry.value.lock())
                living.append(std::move(alive));
        }
        return living;
    }

private:
    struct Entry {
        std::weak_ptr<T> value;
        quint64 number = 0;
    };
    static inline std::atomic<quint64> lastNumber = 0;

    QHash<Key, quint64> numbers() const {
        std::lock_guard lock(m_mutex);
        removeDead();
        QHash<Key, quint64> numbers;
        for (auto entry = m_values.cbegin(); entry != m_values.cend(); ++entry)
            numbers.insert(entry.key(), entry->number);
        return numbers;
    }
    QHash<Key, Entry> values() const {
        std::lock_guard lock(m_mutex);
        return m_values;
    }
    // The mutex is held.
    void removeDead() const {
        m_values.removeIf([](auto entry) { return entry->value.expired(); });
    }

    mutable std::mutex m_mutex;
    mutable QHash<Key, Entry> m_values;
};
