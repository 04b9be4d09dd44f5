#include "Platform/Linux/SilentBus.h"

#include <QLocalServer>
#include <QProcess>
#include <QTemporaryDir>

TEST(SilentBus, IsLeftAloneAndNoOther) {
    const QTemporaryDir folder;
    QLocalServer silent;
    ASSERT_TRUE(silent.listen(folder.filePath(u"silent"_qs)));
    const QByteArray silentAddress = "unix:path=" + QFile::encodeName(silent.fullServerName());
    QProcess daemon;
    daemon.start(u"dbus-daemon"_qs, {u"--session"_qs, u"--nofork"_qs, u"--print-address"_qs});
    ASSERT_TRUE(daemon.waitForReadyRead(-1)) << "dbus-daemon is missing";
    const QByteArray address = daemon.readLine().trimmed();

    qputenv("DBUS_SESSION_BUS_ADDRESS", silentAddress);
    qputenv("DBUS_SYSTEM_BUS_ADDRESS", address);
    avoidSilentBuses();
    EXPECT_NE(qgetenv("DBUS_SESSION_BUS_ADDRESS"), silentAddress);
    // That would mean that there is none, and secrets would be kept elsewhere from now on.
    EXPECT_NE(qgetenv("DBUS_SESSION_BUS_ADDRESS"), "disabled:");
    EXPECT_EQ(qgetenv("DBUS_SYSTEM_BUS_ADDRESS"), address);
    daemon.kill();
    daemon.waitForFinished();
}
