#pragma once

#include "Platform/Optional/ZipArchive.h"

#include <QHash>
#include <QList>

#include <vector>

/// The entries of an archive as a tree of folders, so that finding one takes no longer in a large archive.
///
/// Entries with ".." in their names aren't there. Names are found in either Unicode form, exact ones first.
class ZipEntryIndex {
public:
    using Header = std::shared_ptr<ZipEntry>;

    ZipEntryIndex()
        : m_nodes(1) {}

    /// In the archive's order, folders marked as such.
    void add(const QList<Header> &entries);
    /// How many were added.
    qsizetype count() const { return m_count; }
    /// The entries right inside a folder, or those of one item, in the archive's order; behind them a new
    /// header for each folder that has none of its own.
    QList<Header> headers(const QString &path, bool isDirectory) const;

private:
    struct Node {
        QString name;
        /// Files of this name, and the first folder.
        QList<Header> headers;
        /// Headers of the children, in the archive's order.
        QList<Header> contents;
        /// By their names in the composed form; several where only the form differs.
        QHash<QString, QList<size_t>> children;
        bool isFolder = false;
    };

    size_t child(size_t parent, QStringView name);
    /// A folder that only shows by what lies in it.
    static bool isImplied(const Node &node) { return !node.isFolder && !node.children.isEmpty(); }

    std::vector<Node> m_nodes;
    qsizetype m_count = 0;
};

/// What a POSIX system says of a folder, without permissions.
inline constexpr quint64 zipDirectoryAttributes = 0x40000000;
/// The header of a folder that has none in the archive.
ZipEntryIndex::Header zipHeaderForFolder(const QString &path);
