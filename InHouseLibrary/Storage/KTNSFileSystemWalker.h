#pragma once

#include "InHouseLibrary/Storage/KTNSFileManager.h"

/// Hands out the items below a URL of any store, folders before their content.
class KTNSFileSystemWalker {
public:
    /// `depth` is the number of folders that are opened: 0 gives the item alone, 1 also the children of a
    /// folder.
    KTNSFileSystemWalker(const std::shared_ptr<KTNSFileManager> &fileManager, const Url &url, quint64 depth);

    /// Null when the walk is over. Items without attributes are passed over.
    Url nextFileAndAttributes(QVariantMap *attributes = nullptr);
    /// Why a folder couldn't be listed. What was in it is missing then.
    const Error &error() const { return m_error; }

private:
    const std::shared_ptr<KTNSFileManager> m_fileManager;
    const quint64 m_maxDepth;
    quint64 m_curDepth = 0;
    Error m_error;
    /// The last one comes next.
    QList<std::pair<Url, QVariantMap>> m_stack;
};
