#pragma once

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "Platform/Kernel/Values.h"

#include <map>

/// A file that is about to become a memo.
struct ArrivingMemo : public Object {
    void init(const QString &fileName, const KTNSProgress::Pointer &fileProgress);
    QString title;
    KTNSProgress::Pointer progress;
    /// Its place among the others.
    qint64 number = 0;
};

/// The files that are on their way into the memo list, where each has a row until its memo is there. From any
/// thread; observable key "memos".
class ArrivingMemos : public Object {
public:
    static const QString memosKey;
    static const std::shared_ptr<ArrivingMemos> &shared();

    QVariantList memos() const;
    QVariant valueForKey(const QString &key) const override;
    void add(const QList<std::shared_ptr<ArrivingMemo>> &memos);
    /// It has become a memo, or never will.
    void remove(const std::shared_ptr<ArrivingMemo> &memo);

private:
    /// By their numbers: thousands come and go one by one.
    std::map<qint64, std::shared_ptr<ArrivingMemo>> m_memos;
    qint64 m_lastNumber = 0;
};
