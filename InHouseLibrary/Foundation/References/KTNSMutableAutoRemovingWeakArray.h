#pragma once

#include "Platform/Kernel/IndexSet.h"

#include <QList>

#include <atomic>
#include <memory>
#include <mutex>

/// An ordered list that doesn't keep its members alive; one that dies leaves the list by itself.
///
/// Any thread may use it. Walk array(), which keeps the members alive meanwhile. Members are told apart by
/// identity; one that was added twice is there twice.
template <typename T>
class KTNSMutableAutoRemovingWeakArray {
public:
    using Member = std::shared_ptr<T>;

    KTNSMutableAutoRemovingWeakArray() = default;
    KTNSMutableAutoRemovingWeakArray(const KTNSMutableAutoRemovingWeakArray &other)
        : m_entries(other.entries()) {}
    KTNSMutableAutoRemovingWeakArray &operator=(const KTNSMutableAutoRemovingWeakArray &other) {
        auto entries = other.entries();
        std::lock_guard lock(m_mutex);
        m_entries.swap(entries);
        return *this;
    }

    /// A list equals its copies only: the same members, added separately, make another list.
    bool operator==(const KTNSMutableAutoRemovingWeakArray &other) const {
        return this == &other || numbers() == other.numbers();
    }
    size_t hash() const { return qHash(numbers()); }

    void addObject(const Member &member) {
        std::lock_guard lock(m_mutex);
        removeDead();
        m_entries.append({member, member.get()});
    }
    /// Answers false, and changes nothing, when it is there already.
    bool addObjectOnce(const Member &member) {
        std::lock_guard lock(m_mutex);
        removeDead();
        if (placeOf(member.get()) != NotFound)
            return false;
        m_entries.append({member, member.get()});
        return true;
    }
    void insertObject(const Member &member, qint64 atIndex) {
        std::lock_guard lock(m_mutex);
        removeDead();
        m_entries.insert(std::clamp<qint64>(atIndex, 0, m_entries.size()), {member, member.get()});
    }
    void replaceObjectAtIndex(qint64 index, const Member &withObject) {
        std::lock_guard lock(m_mutex);
        removeDead();
        if (index >= 0 && index < m_entries.size())
            m_entries[index] = {withObject, withObject.get()};
    }

    /// The living members, in order.
    QList<Member> array() const {
        QList<Member> living;
        std::lock_guard lock(m_mutex);
        living.reserve(m_entries.size());
        for (const Entry &entry : std::as_const(m_entries)) {
            if (auto alive = entry.member.lock())
                living.append(std::move(alive));
        }
        return living;
    }
    qint64 count() const {
        std::lock_guard lock(m_mutex);
        removeDead();
        return m_entries.size();
    }
    /// Null past the end.
    Member objectAtIndex(qint64 index) const { return array().value(index); }
    Member lastObject() const {
        const auto living = array();
        return living.value(living.size() - 1);
    }
    /// NotFound if it isn't there.
    qint64 indexOfObjectIdenticalTo(const T *member) const {
        std::lock_guard lock(m_mutex);
        removeDead();
        return placeOf(member);
    }

    /// Takes out the first entry of this member.
    void removeObjectIdenticalTo(const T *member) {
        std::lock_guard lock(m_mutex);
        if (const qint64 place = placeOf(member); place != NotFound)
            m_entries.removeAt(place);
    }
    void removeObject(const Member &member) { removeObjectIdenticalTo(member.get()); }
    void removeObjectAtIndex(qint64 index) {
        std::lock_guard lock(m_mutex);
        removeDead();
        if (index >= 0 && index < m_entries.size())
            m_entries.removeAt(index);
    }
    void removeLastObject() {
        std::lock_guard lock(m_mutex);
        removeDead();
        if (!m_entries.isEmpty())
            m_entries.removeLast();
    }
    void removeAllObjects() {
        std::lock_guard lock(m_mutex);
        m_entries.clear();
    }

private:
    struct Entry {
        std::weak_ptr<T> member;
        const T *identity;
        quint64 number = ++lastNumber;
    };
    static inline std::atomic<quint64> lastNumber = 0;

    QList<quint64> numbers() const {
        std::lock_guard lock(m_mutex);
        removeDead();
        QList<quint64> numbers;
        for (const Entry &entry : std::as_const(m_entries))
            numbers.append(entry.number);
        return numbers;
    }

    QList<Entry> entries() const {
        std::lock_guard lock(m_mutex);
        return m_entries;
    }
    // The mutex is held.
    void removeDead() const {
        if (std::any_of(m_entries.cbegin(), m_entries.cend(), isDead))
            m_entries.removeIf(isDead);
    }
    qint64 placeOf(const T *member) const {
        for (qint64 index = 0; index < m_entries.size(); ++index) {
            if (m_entries[index].identity == member)
                return index;
        }
        return NotFound;
    }
    static bool isDead(const Entry &entry) { return entry.member.expired(); }

    mutable std::mutex m_mutex;
    mutable QList<Entry> m_entries;
};
