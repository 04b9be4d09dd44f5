#pragma once

#include <QHash>
#include <QList>
#include <QMetaType>

#include <compare>

/// A row of a table. The default is no row.
struct IndexPath {
    int section = -1;
    int row = -1;

    bool isValid() const { return section >= 0 && row >= 0; }
    auto operator<=>(const IndexPath &) const = default;
};
using IndexPaths = QList<IndexPath>;
Q_DECLARE_METATYPE(IndexPath)

inline size_t qHash(const IndexPath &path, size_t seed = 0) {
    return qHashMulti(seed, path.section, path.row);
}
