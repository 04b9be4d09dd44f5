/*
 * Turns the starts and stops of activities into one on/off state for the indicator and the idle
 * timer. The state is decided under the monitor in m_currentlyVisible, while m_indicatorVisible,
 * which readers see, follows in a block posted to the main loop. A start switches on at once; the
 * last stop goes through scheduleUpdateActivity(), which may wait.
 */
#include "InHouseLibrary/Foundation/Network/KTUINetworkActivityManager.h"

#include "InHouseLibrary/Foundation/Application/KTUIIdleTimerManager.h"

namespace {
const QString visibleKey = u"networkActivityIndicatorVisible"_s;
}

const std::shared_ptr<KTUINetworkActivityManager> &
KTUINetworkActivityManager::sharedNetworkActivityManager() {
    // Made on the heap and never destroyed, so activities that end during static destruction still
    // find it.
    static const auto &manager =
        *new std::shared_ptr<KTUINetworkActivityManager>(::make<KTUINetworkActivityManager>());
    return manager;
}

void KTUINetworkActivityManager::activityDidStart(const ObjectPointer &activity) {
    std::lock_guard lock(monitor());
    if (!activity || !m_activities.addObjectOnce(activity))
        return;
    m_lastAddTime = MainLoop::shared().uptime();
    if (!m_currentlyVisible)
        updateActivity();
}

void KTUINetworkActivityManager::activityDidStop(const Object *activity) {
    std::lock_guard lock(monitor());
    m_activities.removeObjectIdenticalTo(activity);
    if (m_currentlyVisible && m_activities.count() == 0)
        scheduleUpdateActivity();
}

QVariant KTUINetworkActivityManager::valueForKey(const QString &key) const {
    return key == visibleKey ? QVariant(isNetworkActivityIndicatorVisible()) : Object::valueForKey(key);
}

// The monitor is held.
void KTUINetworkActivityManager::updateActivity() {
    const auto self = sharedFrom(this);
    const bool visible = m_activities.count() > 0;
    MainLoop::shared().post([self, visible] {
        if (self->m_indicatorVisible == visible)
            return;
        ChangeScope change(self.get(), visibleKey);
        self->m_indicatorVisible = visible;
    });
    const auto &idleTimer = KTUIIdleTimerManager::sharedManager();
    if (visible)
        idleTimer->timerDisabledActivityDidStart(self);
    else
        idleTimer->timerDisabledActivityDidStop(self);
    m_currentlyVisible = visible;
}

// The monitor is held.
void KTUINetworkActivityManager::scheduleUpdateActivity() {
    if (m_updateScheduled)
        return;
    // Started at 10.0 and stopped at 10.3, the difference is 0.3, so a timer looks again at 11.3,
    // finds 1.3 and switches off. A start in between moves m_lastAddTime on and so prolongs the
    // wait.
    if (MainLoop::shared().uptime() - m_lastAddTime > 1) {
        updateActivity();
        return;
    }
    m_updateScheduled = true;
    MainLoop::shared()
        .after(1,
            [self = sharedFrom(this)] {
                std::lock_guard lock(self->monitor());
                self->m_updateScheduled = false;
                self->scheduleUpdateActivity();
            })
        .release();
}
