#pragma once

#include "Platform/Kernel/NotificationCenter.h"
#include "SonveraShared/Model/RecordingList.h"

/// Lets the memos follow the user's choice whether the cloud keeps them. When they can't, the choice goes
/// back to what it was. Main thread only.
class CloudSetting : public Object {
public:
    void init();

private:
    void settingsDidChange(const Notification &notice);
    void followChoice();
    void moveMemos(bool intoCloud);
    void askWhereMemosGo();
    void setBack(bool isUsed);

    /// While true, the change is its own.
    bool m_isSetting = false;
    bool m_isMoving = false;
    Observation m_observation;
};
