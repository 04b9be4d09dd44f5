#pragma once

#include "InHouseLibrary/Storage/Transfers/KTNSURLSessionRestorationManager.h"
#include "SonveraShared/Model/RecordingList.h"

/// One transfer that the program's end has cut off, shown in the row of its memo. That of a deleted one ends.
/// Whether the memo has arrived as a whole turns out when MemoSending::resume() looks at all its files.
class RecordingRestorationManager : public KTNSURLSessionRestorationManager {
public:
    /// From now on, this class takes up the application's transfers.
    static void registerForList(const RecordingList::Pointer &list);

    void init(const RecordingList::Pointer &list) { m_list = list; }
    bool init(const QString &sessionIdentifier, const Handler &completionHandler) override;

private:
    RecordingList::Pointer m_list;
    std::vector<Observation> m_deletions;
};
