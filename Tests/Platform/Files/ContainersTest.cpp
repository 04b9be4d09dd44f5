#include "Platform/Files/Containers.h"

#include "Platform/Kernel/MainLoop.h"

#include <QDir>
#include <QTemporaryDir>

#include <thread>

#include <sys/stat.h>

namespace {

int modeOf(const QString &path) {
    struct stat info;
    return ::stat(QFile::encodeName(path).constData(), &info) == 0 ? int(info.st_mode & 0777) : -1;
}

TEST(Containers, AnswersFoldersThatExistAndArePrivate) {
    MainLoop::shared().useManualClock();
    const QString home = qEnvironmentVariable("SONVERA_HOME");
    EXPECT_EQ(Containers::home(), home);
    EXPECT_EQ(Containers::caches(), home + "/Library/Caches");
    const QStringList folders{Containers::home(), Containers::documents(), Containers::library(),
        Containers::caches(), Containers::temporary(), Containers::group(u"group.a.b"_s)};
    for (const QString &folder : folders)
        EXPECT_EQ(modeOf(folder), 0700) << folder.toStdString();
    // Also some time after somebody emptied the tree. The main thread leaves that to others, who may wait for
    // a disk.
    ASSERT_TRUE(QDir(home).removeRecursively());
    MainLoop::shared().advance(10);
    EXPECT_EQ(Containers::caches(), home + "/Library/Caches");
    EXPECT_EQ(modeOf(home), -1);
    std::thread([] { Containers::caches(); }).join();
    EXPECT_EQ(modeOf(Containers::caches()), 0700);
    // And at the next start when somebody opened it to others.
    ASSERT_EQ(::chmod(QFile::encodeName(home).constData(), 0755), 0);
    Containers::reset();
    EXPECT_EQ(modeOf(Containers::home()), 0700);
}

TEST(Containers, GroupNamesNeverLeaveTheTree) {
    for (const char *name : {"", "..", "a/b", ".hidden"})
        EXPECT_TRUE(Containers::group(QString::fromUtf8(name)).isNull()) << name;
}

TEST(Containers, FollowsTheDataHomeOfTheUser) {
    const QByteArray home = qgetenv("SONVERA_HOME");
    QTemporaryDir data;
    qunsetenv("SONVERA_HOME");
    qputenv("XDG_DATA_HOME", data.path().toUtf8());
    Containers::reset();
    EXPECT_EQ(Containers::documents(), data.filePath(u"Sonvera/Documents"_s));
    qputenv("SONVERA_HOME", home);
    Containers::reset();
    EXPECT_EQ(Containers::home(), QString::fromUtf8(home));
}

} // namespace
