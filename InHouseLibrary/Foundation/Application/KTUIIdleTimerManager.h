#pragma once

#include "InHouseLibrary/Foundation/References/KTNSMutableAutoRemovingWeakArray.h"
#include "Platform/Kernel/Object.h"

/// Keeps the screen from sleeping while some activity needs it. Any thread may call; activities are held
/// weakly.
class KTUIIdleTimerManager : public Object {
public:
    static const std::shared_ptr<KTUIIdleTimerManager> &sharedManager();

    void timerDisabledActivityDidStart(const ObjectPointer &activity);
    /// May also come from the activity's destructor.
    void timerDisabledActivityDidStop(const Object *activity);
    void timerDisabledActivityDidStop(const ObjectPointer &activity) {
        timerDisabledActivityDidStop(activity.get());
    }

    /// Whether the screen stays on although no activity needs it.
    bool defaultTimerEnabled() const { return m_defaultTimerEnabled; }
    void setDefaultTimerEnabled(bool enabled);

    void init();

private:
    void updateTimerState();

    KTNSMutableAutoRemovingWeakArray<Object> m_activities;
    std::atomic<bool> m_defaultTimerEnabled = false;
    Observation m_activation;
};
