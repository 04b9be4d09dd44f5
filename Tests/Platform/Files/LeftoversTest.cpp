#include "Platform/Files/FileManager.h"

#include "Platform/Kernel/Date.h"
#include "Platform/Kernel/MainLoop.h"

#include <QDir>
#include <QTemporaryDir>

// Alone in its program, whose first use of the file manager must come days after the leftovers.
TEST(FileManager, RemovesWhatKilledWritesLeftBesideTheTarget) {
    QTemporaryDir folder;
    FileManager &files = FileManager::defaultManager();
    const QString leftFile = u".0F1E2D3C-4B5A-4978-8796-A5B4C3D2E1F0.archive"_s;
    const QString leftFolder = u".1F1E2D3C-4B5A-4978-8796-A5B4C3D2E1F0.archive"_s;
    const QStringList others{u".0f1e2d3c-4b5a-4978-8796-a5b4c3d2e1f0.archive"_s, leftFile + u".replaced"_s,
        leftFile.mid(1), u".holiday.archive"_s};
    ASSERT_TRUE(QDir(folder.path()).mkpath(leftFolder + u"/inner"_s));
    const QStringList made = others + QStringList{leftFile, leftFolder + u"/inner/file"_s};
    for (const QString &name : made) {
        QFile file(folder.filePath(name));
        ASSERT_TRUE(file.open(QFile::WriteOnly));
    }
    MainLoop::shared().useManualClock(Date(Date::now().secondsSince2001() + 2 * 24 * 60 * 60));
    ASSERT_TRUE(files.writeFile("x", folder.filePath(u"memo"_s)));
    MainLoop::shared().useSystemClock();
    QStringList expected = others + QStringList{u"memo"_s};
    QStringList found = files.contentsOfFolder(folder.path());
    expected.sort();
    found.sort();
    EXPECT_EQ(found, expected);
}
