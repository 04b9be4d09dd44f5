#pragma once

#include "Platform/Kernel/MainLoop.h"
#include "Platform/Linux/NetworkMonitor.h"

/// The network in which the user has switched the password off. Laptops get around: in any other one, memos
/// are shared only with it. Main thread only.
class OpenNetwork {
public:
    /// The call comes when this device has come to that network, or has left it, since the last question.
    explicit OpenNetwork(std::function<void()> hasMoved)
        : m_hasMoved(std::move(hasMoved)) {}

    /// Whether the password is off, and this is that network. A network that isn't known, or not yet, is
    /// none.
    bool isHere();

private:
    bool look();
    void lookAgain();

    const std::function<void()> m_hasMoved;
    bool m_isHere = false;
    /// The password has been on since the start: whoever switches it off does so here and now.
    bool m_hasAsked = false;
    std::unique_ptr<NetworkMonitor> m_monitor;
    Timer m_nextLook;
};
