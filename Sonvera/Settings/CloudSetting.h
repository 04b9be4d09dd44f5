#pragma once

#include "SonveraShared/Model/RecordingList.h"

/// Lets the memos follow the user's choice whether the cloud keeps them. When they can't, the choice goes
/// back to what it was. Main thread only.
class CloudSetting : public Object {
public:
    void init();

private:
    void settingDidChange();
    void followChoice();
    void moveMemos(bool intoCloud);
    void askWhereMemosGo();
    void setBack(bool isUsed);

    bool m_isMoving = false, m_isAsking = false;
    Observation m_observation;
};
