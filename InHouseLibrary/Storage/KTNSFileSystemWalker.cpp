#include "InHouseLibrary/Storage/KTNSFileSystemWalker.h"

KTNSFileSystemWalker::KTNSFileSystemWalker(
    const std::shared_ptr<KTNSFileManager> &fileManager, const Url &url, quint64 depth)
    : m_fileManager(fileManager)
    , m_maxDepth(depth)
    , m_stack{{url, fileManager->attributesOfItemAtURL(url)}} {}

Url KTNSFileSystemWalker::nextFileAndAttributes(QVariantMap *attributes) {
    while (!m_stack.isEmpty()) {
        const auto [url, itemAttributes] = m_stack.takeLast();
        if (itemAttributes.isEmpty())
            continue;
        if (FileAttribute::isFolder(itemAttributes) && m_curDepth < m_maxDepth) {
            KTNSFileManager::AttributesList children;
            const QStringList names =
                m_fileManager->contentsOfDirectoryAtURL(url, &m_error, &children).value_or(QStringList());
            for (qsizetype index = 0; index < names.size(); ++index) {
                const QVariantMap child = children.value(index);
                const bool isFolder = FileAttribute::isFolder(child);
                m_stack.append({url.appendingPathComponent(names.at(index), isFolder), child});
            }
            ++m_curDepth;
        }
        if (attributes)
            *attributes = itemAttributes;
        return url;
    }
    return {};
}
