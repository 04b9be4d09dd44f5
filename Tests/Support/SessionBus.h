#pragma once

#include <QProcess>
#include <QTemporaryFile>

/// The session's D-Bus of this process, while it lives. Nothing is on it but what a test puts there: it
/// starts none of the programs that are installed here.
class SessionBus {
public:
    SessionBus() {
        QTemporaryFile settings;
        if (!settings.open())
            return;
        settings.write("<busconfig><type>session</type><listen>unix:tmpdir=/tmp</listen>"
                       "<policy context='default'><allow send_destination='*'/><allow eavesdrop='true'/>"
                       "<allow own='*'/></policy></busconfig>");
        settings.close();
        m_daemon.start(u"dbus-daemon"_s,
            {u"--config-file="_s + settings.fileName(), u"--nofork"_s, u"--print-address"_s});
        if (m_daemon.waitForReadyRead(-1))
            m_address = m_daemon.readLine().trimmed();
        qputenv("DBUS_SESSION_BUS_ADDRESS", m_address);
    }
    ~SessionBus() {
        m_daemon.kill();
        m_daemon.waitForFinished(-1);
    }
    /// Empty when it didn't start.
    const QByteArray &address() const { return m_address; }

private:
    QProcess m_daemon;
    QByteArray m_address;
};
