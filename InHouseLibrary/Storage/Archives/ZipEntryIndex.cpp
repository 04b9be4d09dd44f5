#include "InHouseLibrary/Storage/Archives/ZipEntryIndex.h"

#include "InHouseLibrary/Storage/Archives/ZipEntryName.h"

#include <set>

namespace {
QString composed(const QString &name) {
    return name.normalized(QString::NormalizationForm_C);
}
} // namespace

ZipEntryIndex::Header zipHeaderForFolder(const QString &path) {
    // Never null here: whoever registers archives registers their entries.
    const ZipEntryIndex::Header header = ZipEntry::newEntry();
    header->setExternalFileAttributes(zipDirectoryAttributes);
    header->setFilename(path + '/');
    return header;
}

size_t ZipEntryIndex::child(size_t parent, QStringView name) {
    const QString text = name.toString();
    QList<size_t> &named = m_nodes[parent].children[composed(text)];
    for (const size_t node : named) {
        if (m_nodes[node].name == text)
            return node;
    }
    named.append(m_nodes.size());
    m_nodes.push_back({.name = text});
    return m_nodes.size() - 1;
}

void ZipEntryIndex::add(const QList<Header> &entries) {
    m_count += entries.size();
    for (const Header &entry : entries) {
        const QString name = entry->filename();
        if (zipNameLeavesFolder(name))
            continue;
        size_t parent = 0, node = 0;
        QStringView rest = name;
        for (QStringView next = takeZipNameComponent(rest); !next.isEmpty();
             next = takeZipNameComponent(rest)) {
            parent = node;
            node = child(parent, next);
        }
        // The root has no entry, and a folder has one.
        if (node == 0 || (entry->isDirectory() && std::exchange(m_nodes[node].isFolder, true)))
            continue;
        m_nodes[node].headers.append(entry);
        m_nodes[parent].contents.append(entry);
    }
}

QList<ZipEntryIndex::Header> ZipEntryIndex::headers(const QString &path, bool isDirectory) const {
    if (zipNameLeavesFolder(path))
        return {};
    for (const bool isExact : {true, false}) {
        std::vector<size_t> nodes = {0};
        QStringView rest = path;
        for (QStringView next = takeZipNameComponent(rest); !next.isEmpty() && !nodes.empty();
             next = takeZipNameComponent(rest)) {
            std::vector<size_t> found;
            for (const size_t parent : nodes) {
                for (const size_t node : m_nodes[parent].children.value(composed(next.toString()))) {
                    if (!isExact || m_nodes[node].name == next)
                        found.push_back(node);
                }
            }
            nodes = std::move(found);
        }
        if (nodes.size() == 1 && nodes.front() == 0 && !isDirectory)
            return {zipHeaderForFolder({})};

        QList<Header> headers;
        std::set<QString> implied;
        for (const size_t node : nodes) {
            headers += isDirectory ? m_nodes[node].contents : m_nodes[node].headers;
            if (!isDirectory && isImplied(m_nodes[node]))
                implied.insert(m_nodes[node].name);
            for (const QList<size_t> &children :
                isDirectory ? m_nodes[node].children : decltype(Node::children)()) {
                for (const size_t child : children) {
                    if (isImplied(m_nodes[child]))
                        implied.insert(m_nodes[child].name);
                }
            }
        }
        for (const QString &folder : implied)
            headers.append(zipHeaderForFolder(folder));
        if (!headers.isEmpty())
            return headers;
    }
    return {};
}
