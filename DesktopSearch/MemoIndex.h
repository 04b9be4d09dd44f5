#pragma once

#include "Platform/Kernel/Date.h"

#include <QStringList>

struct FoundMemo {
    QString uid, title;
    Date date;
    /// Rather than in what is said in the memo, or written at its bookmarks.
    bool isInTitle = false;
};

/// The memos as the program's database has them, which is only read: also while Sonvera runs.
class MemoIndex {
public:
    explicit MemoIndex(const QString &databasePath)
        : m_path(databasePath) {}

    /// Memos that have each of the words in their title, tags, transcript or bookmarks. The newest first.
    QList<FoundMemo> memosWithWords(const QStringList &words) const;
    QList<FoundMemo> memosWithUids(const QStringList &uids) const;

private:
    const QString m_path;
};
