#pragma once

#include "InHouseLibrary/Foundation/References/KTNSMutableAutoRemovingWeakArray.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Object.h"

/// Knows which network activities run. The indicator is on while there is one, and for at least a second.
///
/// Any thread may call. Activities are held weakly. The observable key "networkActivityIndicatorVisible"
/// changes on the main thread.
class KTUINetworkActivityManager : public Object {
public:
    static const std::shared_ptr<KTUINetworkActivityManager> &sharedNetworkActivityManager();

    void activityDidStart(const ObjectPointer &activity);
    /// May also come from the activity's destructor.
    void activityDidStop(const Object *activity);
    void activityDidStop(const ObjectPointer &activity) { activityDidStop(activity.get()); }

    bool isNetworkActivityIndicatorVisible() const { return m_indicatorVisible; }
    QVariant valueForKey(const QString &key) const override;

private:
    void updateActivity();
    void scheduleUpdateActivity();

    KTNSMutableAutoRemovingWeakArray<Object> m_activities;
    std::atomic<bool> m_indicatorVisible = false;
    // Guarded by the monitor.
    bool m_currentlyVisible = false;
    bool m_updateScheduled = false;
    double m_lastAddTime = 0;
};

/// An activity for as long as it lives.
class NetworkActivity {
public:
    NetworkActivity() {
        KTUINetworkActivityManager::sharedNetworkActivityManager()->activityDidStart(m_activity);
    }
    ~NetworkActivity() {
        KTUINetworkActivityManager::sharedNetworkActivityManager()->activityDidStop(m_activity);
    }
    Q_DISABLE_COPY_MOVE(NetworkActivity)

private:
    const ObjectPointer m_activity = make<Object>();
};
