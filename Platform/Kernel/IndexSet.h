#pragma once

#include <QList>

#include <algorithm>
#include <initializer_list>
#include <limits>

/// A set of places in an ordered collection, ascending and without repeats.
class IndexSet {
public:
    IndexSet() = default;
    IndexSet(std::initializer_list<qint64> indexes) {
        for (qint64 index : indexes)
            insert(index);
    }
    static IndexSet range(qint64 first, qint64 count) {
        IndexSet set;
        for (qint64 index = 0; index < count; ++index)
            set.m_indexes.append(first + index);
        return set;
    }

    void insert(qint64 index) {
        if (m_indexes.isEmpty() || m_indexes.last() < index) {
            m_indexes.append(index);
            return;
        }
        auto place = std::lower_bound(m_indexes.begin(), m_indexes.end(), index);
        if (*place != index)
            m_indexes.insert(place, index);
    }
    void remove(qint64 index) {
        auto place = std::lower_bound(m_indexes.begin(), m_indexes.end(), index);
        if (place != m_indexes.end() && *place == index)
            m_indexes.erase(place);
    }
    bool contains(qint64 index) const {
        return std::binary_search(m_indexes.begin(), m_indexes.end(), index);
    }
    bool isEmpty() const { return m_indexes.isEmpty(); }
    qsizetype count() const { return m_indexes.size(); }
    qint64 first() const { return m_indexes.first(); }
    qint64 last() const { return m_indexes.last(); }
    auto begin() const { return m_indexes.cbegin(); }
    auto end() const { return m_indexes.cend(); }
    bool operator==(const IndexSet &) const = default;

private:
    QList<qint64> m_indexes;
};

/// What operations that look for a place answer when there is none.
inline constexpr qint64 NotFound = std::numeric_limits<qint64>::max();
