#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUIMessageViewController.h"
#include "SonveraShared/Model/RecordingList.h"

/// What a new user hears first: a welcome; whether the cloud folder is to keep the memos, if there is one;
/// and that reminders can't be shown, if that is so.
class MessagesViewController : public KTUIMessageViewController {
public:
    void init(const RecordingList::Pointer &list);

protected:
    QImage imageForMessageIdentifier(qint64 identifier) const override;
    QString messageForMessageIdentifier(qint64 identifier) const override;
    KTNSProgress::Pointer progressForMessageIdentifier(qint64 identifier) const override;
    qint64 messageIdentifierAfterIdentifier(qint64 identifier, Event event) const override;
    void didReceiveEventType(Event event) override;

private:
    enum Message : qint64 { Welcome, Cloud, Moving, Reminders };
    void moveMemosIntoCloud();

    RecordingList::Pointer m_list;
    KTNSProgress::Pointer m_moving;
    bool m_asksForCloud = false, m_hasCloudMemos = false, m_canRemind = true;
};
