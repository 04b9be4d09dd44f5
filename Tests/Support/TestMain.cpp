#include <QTemporaryDir>

#include <gmock/gmock.h>

// Every test program has a home folder of its own, which goes when it ends, and never talks to the desktop
// that it runs on.
int main(int argc, char **argv) {
    QTemporaryDir home;
    qputenv("SONVERA_HOME", home.filePath("home").toUtf8());
    qputenv("DBUS_SESSION_BUS_ADDRESS", "disabled:");
    ::testing::InitGoogleMock(&argc, argv);
    return RUN_ALL_TESTS();
}
