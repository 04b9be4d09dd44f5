#include "Platform/Linux/SilentBus.h"

#include "Tests/Support/SessionBus.h"

#include <QLocalServer>
#include <QTemporaryDir>

TEST(SilentBus, IsLeftAloneAndNoOther) {
    const QTemporaryDir folder;
    QLocalServer silent;
    ASSERT_TRUE(silent.listen(folder.filePath(u"silent"_s)));
    const QByteArray silentAddress = "unix:path=" + QFile::encodeName(silent.fullServerName());
    const SessionBus bus;
    ASSERT_FALSE(bus.address().isEmpty()) << "dbus-daemon is missing";

    qputenv("DBUS_SESSION_BUS_ADDRESS", silentAddress);
    qputenv("DBUS_SYSTEM_BUS_ADDRESS", bus.address());
    avoidSilentBuses();
    EXPECT_NE(qgetenv("DBUS_SESSION_BUS_ADDRESS"), silentAddress);
    // That would mean that there is none, and secrets would be kept elsewhere from now on.
    EXPECT_NE(qgetenv("DBUS_SESSION_BUS_ADDRESS"), "disabled:");
    EXPECT_EQ(qgetenv("DBUS_SYSTEM_BUS_ADDRESS"), bus.address());
}
