/*
 * Keeps one current responder and forwards remote control events to it; without one they are
 * dropped.
 */
#include "InHouseLibrary/Foundation/Application/KTUIRemoteControlManager.h"

#include <utility>

KTUIRemoteControlManager &KTUIRemoteControlManager::sharedManager() {
    static KTUIRemoteControlManager manager;
    return manager;
}

void KTUIRemoteControlManager::setCurrentResponder(KTUIRemoteControlManagerResponder *responder) {
    // Stored before the callbacks, so that they already find the new responder in place. The
    // former one is told first, and setting the same one again tells nobody.
    auto *former = std::exchange(m_currentResponder, responder);
    if (former == responder)
        return;
    if (former)
        former->responderDidStopReceivingRemoteControlEvents();
    if (responder)
        responder->responderWillStartReceivingRemoteControlEvents();
}

void KTUIRemoteControlManager::resignCurrentResponder(const KTUIRemoteControlManagerResponder *responder) {
    // A responder that was already replaced must not push out its successor.
    if (m_currentResponder == responder)
        setCurrentResponder(nullptr);
}

void KTUIRemoteControlManager::remoteControlReceivedWithEvent(RemoteControlEvent event) const {
    if (m_currentResponder)
        m_currentResponder->remoteControlReceivedWithEvent(event);
}
