#pragma once

#include <QVariantList>

#include <vector>

/// What makes one array of elements into another, with as few steps as possible: objects are told apart by
/// identity, values by value.
struct ArrayDifference {
    ArrayDifference(const QVariantList &before, const QVariantList &after);

    qsizetype count() const { return qsizetype(removed.size() + inserted.size() + moved.size()); }

    /// Places before the change, in order.
    std::vector<int> removed;
    /// Places after it, in order.
    std::vector<int> inserted;
    /// From a place before the change to one after it.
    std::vector<std::pair<int, int>> moved;
};
