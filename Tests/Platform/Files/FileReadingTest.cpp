#include "Platform/Files/FileReading.h"
#include "Platform/Files/Containers.h"

#include <QFile>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <sys/wait.h>
#include <unistd.h>

namespace {
void writeFile(const QString &path, const QByteArray &bytes) {
    QFile file(path);
    ASSERT_TRUE(file.open(QFile::WriteOnly) && file.write(bytes) == bytes.size());
}

void crashWhileReading(const QString &path) {
    const pid_t run = fork();
    if (run == 0) {
        FileReading::keepRecord();
        const FileReading reading(path);
        _exit(0);
    }
    ASSERT_EQ(waitpid(run, nullptr, 0), run);
}
} // namespace

TEST(FileReading, LeavesAloneWhatHasEndedTheProgramTwice) {
    const QTemporaryDir home;
    qputenv("SONVERA_HOME", home.path().toUtf8());
    Containers::reset();
    const QString harmless = home.filePath(u"harmless"_s), bad = home.filePath(u"bad"_s);
    writeFile(harmless, "a");
    writeFile(bad, "b");

    crashWhileReading(harmless);
    FileReading::keepRecord();
    EXPECT_TRUE(FileReading::isSuspect(harmless));
    EXPECT_FALSE(FileReading::isSuspect(bad));
    EXPECT_TRUE(FileReading(harmless).isAllowed());
    EXPECT_FALSE(FileReading::isSuspect(harmless));

    crashWhileReading(bad);
    crashWhileReading(bad);
    FileReading::keepRecord();
    EXPECT_FALSE(FileReading(bad).isAllowed());
    EXPECT_TRUE(FileReading(harmless).isAllowed());
    FileReading::keepRecord();
    EXPECT_FALSE(FileReading(bad).isAllowed());
    writeFile(bad, "changed");
    EXPECT_TRUE(FileReading(bad).isAllowed());
    writeFile(bad, "worse");
    crashWhileReading(bad);
    crashWhileReading(bad);
    FileReading::keepRecord();
    FileReading::allow(bad);
    EXPECT_TRUE(FileReading(bad).isAllowed());
}
