#pragma once

#include "SonveraShared/Model/RecordingList.h"

/// Removes memos that another memo has all of: the same sound, information, transcript and bookmarks. They go
/// where deleted memos go. Main thread only.
class MemoCleanUp : public Object {
public:
    void init(const RecordingList::Pointer &list) { m_list = list; }
    /// Once. Can be cancelled; then everything stays.
    KTNSProgress::Pointer start();
    /// How many memos went, once the progress has ended.
    qsizetype removedCount() const { return m_removedCount; }

private:
    struct Pair {
        Recording::Pointer kept, duplicate;
    };
    static QList<Pair> findDuplicates(
        const QList<Recording::Pointer> &recordings, const KTNSProgress::Pointer &progress);
    void remove(const QList<Pair> &pairs, const KTNSProgress::Pointer &progress);

    RecordingList::Pointer m_list;
    qsizetype m_removedCount = 0;
};
