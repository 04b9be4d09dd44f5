#include "Platform/Files/FileReading.h"
#include "Platform/Files/Containers.h"

#include <QFile>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <sys/wait.h>
#include <unistd.h>

namespace {
using Library = FileReading::Library;
using Turn = FileReading::Turn;

void writeFile(const QString &path, const QByteArray &bytes) {
    QFile file(path);
    ASSERT_TRUE(file.open(QFile::WriteOnly) && file.write(bytes) == bytes.size());
}

bool isAllowed(const QString &path, Library library = Library::Sound) {
    return FileReading(path, library).isAllowed();
}

/// In another run of the program, which reads the sound well, and ends within the tags.
void endWhileReading(const QString &path, void (*end)()) {
    const pid_t run = fork();
    if (run == 0) {
        FileReading::keepRecord();
        isAllowed(path);
        const FileReading reading(path, Library::Tags);
        end();
        _exit(0);
    }
    ASSERT_EQ(waitpid(run, nullptr, 0), run);
}

void crashWhileReading(const QString &path) {
    endWhileReading(path, [] {});
}
} // namespace

TEST(FileReading, LeavesAloneWhatHasEndedTheProgramTwice) {
    const QTemporaryDir home;
    qputenv("SONVERA_HOME", home.path().toUtf8());
    Containers::reset();
    const QString harmless = home.filePath(u"harmless"_s), bad = home.filePath(u"bad"_s),
                  link = home.filePath(u"link"_s);
    writeFile(harmless, "a");
    writeFile(bad, "b");
    ASSERT_TRUE(QFile::link(bad, link));

    endWhileReading(bad, FileReading::closeRecord);
    crashWhileReading(harmless);
    FileReading::keepRecord();
    EXPECT_EQ(FileReading::waiting(), QStringList{harmless});
    EXPECT_EQ(FileReading::turnOf(harmless), Turn::AfterOthers);
    EXPECT_EQ(FileReading::turnOf(bad), Turn::Now);
    FileReading::stopWaiting(harmless);
    EXPECT_EQ(FileReading::turnOf(harmless), Turn::Now);
    EXPECT_TRUE(isAllowed(harmless, Library::Tags));

    crashWhileReading(bad);
    crashWhileReading(bad);
    for (int start = 0; start < 2; ++start) {
        FileReading::keepRecord();
        EXPECT_EQ(FileReading::turnOf(link), Turn::Never);
        EXPECT_FALSE(isAllowed(bad, Library::Tags));
        EXPECT_TRUE(isAllowed(harmless, Library::Tags));
        EXPECT_TRUE(FileReading::waiting().isEmpty());
    }
    writeFile(bad, "changed");
    EXPECT_EQ(FileReading::turnOf(bad), Turn::Now);
    EXPECT_TRUE(isAllowed(bad, Library::Tags));
    writeFile(bad, "worse");
    crashWhileReading(bad);
    crashWhileReading(bad);
    FileReading::keepRecord();
    FileReading::allow(link);
    EXPECT_TRUE(isAllowed(bad, Library::Tags));
}
