#pragma once

#include "Tests/Support/PeerServer.h"

/// The session's D-Bus of this process, while it lives. Nothing is on it but what a test puts there: it
/// starts none of the programs that are installed here.
class SessionBus {
public:
    SessionBus() { qputenv("DBUS_SESSION_BUS_ADDRESS", m_address); }
    /// Empty when it didn't start.
    const QByteArray &address() const { return m_address; }

private:
    const PeerServer m_daemon{u"session-bus"_s};
    const QByteArray m_address = m_daemon.firstLine().toUtf8();
};
