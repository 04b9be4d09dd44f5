#pragma once

#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Model/RecordingList.h"

class ViewController;

/// Lets the memos follow the user's choice whether the cloud keeps them. When they can't, the choice goes
/// back to what it was. Main thread only.
class CloudSetting : public Object {
public:
    static const std::shared_ptr<CloudSetting> &shared();
    void init();
    /// Goes on bringing memos back where the last run was cut off. To be called once they are known.
    void finishBringingBack();

private:
    void settingDidChange();
    void followChoice();
    void moveMemos(bool intoCloud);
    void beginMoving(bool intoCloud);
    void didMove(bool intoCloud, const KTNSProgress &progress);
    void askWhereMemosGo();
    void setBack(bool isUsed);
    static void setBringingBack(bool isBringingBack);

    bool m_isMoving = false, m_isAsking = false;
    Observation m_observation;
    /// Shows how far the memos are, once that takes long.
    std::shared_ptr<ViewController> m_sheet;
    Timer m_waiting;
};
