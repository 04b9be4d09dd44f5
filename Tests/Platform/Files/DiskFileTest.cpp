// Labels: threads
#include "Platform/Files/DiskFile.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <thread>

using enum DiskFile::Mode;

TEST(DiskFile, ALockMakesOthersWaitAndItsOwnThreadFail) {
    QTemporaryDir folder;
    const QString path = folder.filePath("file");
    DiskFile first, second;
    ASSERT_TRUE(first.openLocked(path, Creating));
    for (DiskFile::Mode mode : {Writing, Reading}) {
        Error error;
        EXPECT_FALSE(second.openLocked(path, mode, &error));
        EXPECT_FALSE(second.isOpen());
        EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileLocking));
    }
    EXPECT_TRUE(second.open(path, Reading));

    DiskFile moved = std::move(first);
    std::thread other([&] {
        DiskFile file;
        EXPECT_TRUE(file.openLocked(path, Writing));
        EXPECT_EQ(file.readAt(0, 4), "done");
        // Closed here, it's free for the thread that locked it, too.
        first = std::move(file);
    });
    EXPECT_TRUE(moved.writeAt(0, "done"));
    moved.close();
    other.join();
    first.close();

    EXPECT_TRUE(first.openLocked(path, Reading));
    EXPECT_TRUE(second.openLocked(path, Reading));
    EXPECT_FALSE(moved.openLocked(path, Writing));
}

TEST(DiskFile, WaitsEndWithTheProgram) {
    QTemporaryDir folder;
    const QString path = folder.filePath("file");
    DiskFile first;
    ASSERT_TRUE(first.openLocked(path, Creating));
    DiskFile::limitWaits(0.05);
    std::thread([&] {
        DiskFile file;
        Error error;
        EXPECT_FALSE(file.openLocked(path, Writing, &error));
        EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileLocking));
        first.close();
        EXPECT_TRUE(file.openLocked(path, Writing));
    }).join();
}
