#include <QTemporaryDir>

#include <gmock/gmock.h>

// Every test program has a home folder of its own, which goes when it ends.
int main(int argc, char **argv) {
    QTemporaryDir home;
    qputenv("SONVERA_HOME", home.filePath("home").toUtf8());
    ::testing::InitGoogleMock(&argc, argv);
    return RUN_ALL_TESTS();
}
