#include "Platform/Files/FileManager.h"

#include "Platform/Kernel/Date.h"
#include "Platform/Kernel/MainLoop.h"

#include <QDir>
#include <QTemporaryDir>

// Alone in its program, whose first use of the file manager must come days after the leftovers.
TEST(FileManager, RemovesWhatKilledWritesLeftBesideTheTarget) {
    QTemporaryDir folder;
    FileManager &files = FileManager::defaultManager();
    const QString leftFile = QStringLiteral(".0F1E2D3C-4B5A-4978-8796-A5B4C3D2E1F0.archive");
    const QString leftFolder = QStringLiteral(".1F1E2D3C-4B5A-4978-8796-A5B4C3D2E1F0.archive");
    const QStringList others{QStringLiteral(".0f1e2d3c-4b5a-4978-8796-a5b4c3d2e1f0.archive"),
        leftFile + QStringLiteral(".replaced"), leftFile.mid(1), QStringLiteral(".holiday.archive")};
    ASSERT_TRUE(QDir(folder.path()).mkpath(leftFolder + QStringLiteral("/inner")));
    const QStringList made = others + QStringList{leftFile, leftFolder + QStringLiteral("/inner/file")};
    for (const QString &name : made) {
        QFile file(folder.filePath(name));
        ASSERT_TRUE(file.open(QFile::WriteOnly));
    }
    MainLoop::shared().useManualClock(Date(Date::now().secondsSince2001() + 2 * 24 * 60 * 60));
    ASSERT_TRUE(files.writeFile("x", folder.filePath(QStringLiteral("memo"))));
    MainLoop::shared().useSystemClock();
    QStringList expected = others + QStringList{QStringLiteral("memo")};
    QStringList found = files.contentsOfFolder(folder.path());
    expected.sort();
    found.sort();
    EXPECT_EQ(found, expected);
}
