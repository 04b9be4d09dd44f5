/*
 * Asks the app lifecycle to keep the screen on while an activity is registered or the default flag
 * is set. Starts, stops, changes of the flag and activations of the app lead to updateTimerState,
 * which hands the work to the main loop.
 */
#include "InHouseLibrary/Foundation/Application/KTUIIdleTimerManager.h"

#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/NotificationCenter.h"

const std::shared_ptr<KTUIIdleTimerManager> &KTUIIdleTimerManager::sharedManager() {
    static const auto &manager = *new std::shared_ptr<KTUIIdleTimerManager>(::make<KTUIIdleTimerManager>());
    return manager;
}

void KTUIIdleTimerManager::init() {
    m_activation = NotificationCenter::defaultCenter().addObserver(
        AppLifecycle::didBecomeActive, [this](const Notification &) { updateTimerState(); });
}

void KTUIIdleTimerManager::timerDisabledActivityDidStart(const ObjectPointer &activity) {
    if (activity && m_activities.addObjectOnce(activity))
        updateTimerState();
}

void KTUIIdleTimerManager::timerDisabledActivityDidStop(const Object *activity) {
    m_activities.removeObjectIdenticalTo(activity);
    updateTimerState();
}

void KTUIIdleTimerManager::setDefaultTimerEnabled(bool enabled) {
    m_defaultTimerEnabled = enabled;
    updateTimerState();
}

void KTUIIdleTimerManager::updateTimerState() {
    // The state is read when the posted call runs, not when it is posted, so of several quick
    // changes the last one counts.
    MainLoop::shared().post([self = sharedFrom(this)] {
        AppLifecycle::shared()->setIdleTimerDisabled(
            self->m_activities.count() > 0 || self->m_defaultTimerEnabled);
    });
}
