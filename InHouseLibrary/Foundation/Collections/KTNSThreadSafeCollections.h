#pragma once

#include "Platform/Formats/KeyedArchive.h"
#include "Platform/Kernel/Values.h"

#include <QHash>
#include <QList>
#include <QSet>

#include <mutex>

/// What the thread-safe collections have in common: their contents and one lock that isn't recursive.
///
/// Each call is one step for other threads. Several steps that belong together go into the internal-access
/// operation; its block must not call the same collection. Walk copy(), a plain collection of this moment.
template <typename Contents>
class KTNSThreadSafeCollection {
public:
    KTNSThreadSafeCollection() = default;
    KTNSThreadSafeCollection(const Contents &contents)
        : m_contents(contents) {}
    /// An independent collection.
    KTNSThreadSafeCollection(const KTNSThreadSafeCollection &other)
        : m_contents(other.copy()) {}
    KTNSThreadSafeCollection &operator=(const KTNSThreadSafeCollection &other) {
        replaceContents(other.copy());
        return *this;
    }

    Contents copy() const {
        std::lock_guard lock(m_mutex);
        Contents copy = m_contents;
        copy.detach(); // Nobody reads, outside the lock, what is changed inside it.
        return copy;
    }
    qint64 count() const {
        std::lock_guard lock(m_mutex);
        return m_contents.size();
    }
    void removeAllObjects() { replaceContents({}); }
    /// Never holds both locks, so two threads may compare two collections in both directions.
    bool operator==(const KTNSThreadSafeCollection &other) const {
        return this == &other || copy() == other.copy();
    }
    /// The number of members, since not every kind of member has a hash.
    size_t hash() const { return size_t(count()); }

    /// Keeps the contents in an archive, as a list; a dictionary's keys and values take turns.
    void encodeWith(ArchiveEncoder &encoder, const QString &key) const {
        const Contents contents = copy();
        QVariantList list;
        for (auto entry = contents.cbegin(); entry != contents.cend(); ++entry) {
            if constexpr (requires { entry.key(); })
                list.append(archived(entry.key()));
            list.append(archived(*entry));
        }
        encoder.encode(list, key);
    }
    /// Answers false, and changes nothing, when the archive holds something else.
    bool initWith(ArchiveDecoder &decoder, const QString &key) {
        const QVariant stored = decoder.decode(key);
        if (!isList(stored))
            return false;
        const QVariantList list = stored.toList();
        Contents contents;
        if constexpr (requires { typename Contents::mapped_type; }) {
            if (list.size() % 2)
                return false;
            for (qsizetype index = 0; index < list.size(); index += 2)
                contents.insert(unarchived<typename Contents::key_type>(list[index]),
                    unarchived<typename Contents::mapped_type>(list[index + 1]));
        } else {
            for (const QVariant &value : list)
                contents << unarchived<typename Contents::value_type>(value);
        }
        replaceContents(contents);
        return true;
    }

protected:
    template <typename Block>
    decltype(auto) locked(const Block &block) {
        std::lock_guard lock(m_mutex);
        return block(m_contents);
    }
    template <typename Block>
    decltype(auto) locked(const Block &block) const {
        std::lock_guard lock(m_mutex);
        return block(m_contents);
    }
    /// What was there ends after the lock, since its end may call this collection.
    void replaceContents(Contents contents) {
        std::lock_guard lock(m_mutex);
        m_contents.swap(contents);
    }

private:
    template <typename T>
    static QVariant archived(const T &value) {
        if constexpr (std::is_convertible_v<T, ObjectPointer>)
            return variantOf(value);
        else
            return QVariant::fromValue(value);
    }
    template <typename T>
    static T unarchived(const QVariant &value) {
        if constexpr (std::is_convertible_v<T, ObjectPointer>)
            return objectOf<typename T::element_type>(value);
        else
            return value.value<T>();
    }

    mutable std::mutex m_mutex;
    Contents m_contents;
};

/// A list that threads share.
template <typename T>
class KTNSThreadSafeMutableArray : public KTNSThreadSafeCollection<QList<T>> {
public:
    using KTNSThreadSafeCollection<QList<T>>::KTNSThreadSafeCollection;

    /// A default-made value outside the list.
    T objectAtIndex(qint64 index) const {
        return this->locked([&](const auto &list) { return list.value(index); });
    }
    bool containsObject(const T &object) const { return this->copy().contains(object); }
    void addObject(const T &object) {
        this->locked([&](auto &list) { list.append(object); });
    }
    void insertObject(const T &object, qint64 atIndex) {
        this->locked([&](auto &list) { list.insert(std::clamp<qint64>(atIndex, 0, list.size()), object); });
    }
    void replaceObjectAtIndex(qint64 index, T withObject) {
        this->locked([&](auto &list) {
            if (index >= 0 && index < list.size())
                std::swap(list[index], withObject);
        });
    }
    /// Every one that is equal.
    void removeObject(const T &object) {
        const auto before = this->copy(); // What is removed ends after the lock.
        this->locked([&](auto &list) { list.removeAll(object); });
    }
    /// Answers what was there.
    T removeObjectAtIndex(qint64 index) {
        return this->locked(
            [&](auto &list) { return index >= 0 && index < list.size() ? list.takeAt(index) : T(); });
    }
    T removeLastObject() {
        return this->locked([](auto &list) { return list.isEmpty() ? T() : list.takeLast(); });
    }
    template <typename Block>
    decltype(auto) getInternalArrayUsingBlock(const Block &block) {
        return this->locked(block);
    }
};

/// A set that threads share.
template <typename T>
class KTNSThreadSafeMutableSet : public KTNSThreadSafeCollection<QSet<T>> {
public:
    using KTNSThreadSafeCollection<QSet<T>>::KTNSThreadSafeCollection;

    bool containsObject(const T &object) const {
        return this->locked([&](const auto &set) { return set.contains(object); });
    }
    void addObject(const T &object) {
        this->locked([&](auto &set) { set.insert(object); });
    }
    /// Answers whether it was there.
    bool removeObject(const T &object) {
        return this->locked([&](auto &set) { return set.remove(object); });
    }
    template <typename Block>
    decltype(auto) getInternalSetUsingBlock(const Block &block) {
        return this->locked(block);
    }
};

/// A dictionary that threads share.
template <typename Key, typename T>
class KTNSThreadSafeMutableDictionary : public KTNSThreadSafeCollection<QHash<Key, T>> {
public:
    using KTNSThreadSafeCollection<QHash<Key, T>>::KTNSThreadSafeCollection;

    /// A default-made value for an unknown key.
    T objectForKey(const Key &key) const {
        return this->locked([&](const auto &map) { return map.value(key); });
    }
    bool containsKey(const Key &key) const {
        return this->locked([&](const auto &map) { return map.contains(key); });
    }
    void setObject(T object, const Key &forKey) {
        this->locked([&](auto &map) { std::swap(map[forKey], object); });
    }
    /// Answers what was there.
    T removeObjectForKey(const Key &key) {
        return this->locked([&](auto &map) { return map.take(key); });
    }
    void addEntriesFromDictionary(const QHash<Key, T> &entries) {
        this->locked([&](auto &map) { map.insert(entries); });
    }
    void setDictionary(const QHash<Key, T> &contents) { this->replaceContents(contents); }
    QList<Key> allKeys() const { return this->copy().keys(); }
    QList<T> allValues() const { return this->copy().values(); }
    template <typename Block>
    decltype(auto) getInternalDictionaryUsingBlock(const Block &block) {
        return this->locked(block);
    }
};

/// Runs the block while the lock is held; what it throws leaves the lock free.
template <typename Block>
decltype(auto) KT_executeBlockInLock(std::recursive_mutex &lock, const Block &block) {
    std::lock_guard guard(lock);
    return block();
}
