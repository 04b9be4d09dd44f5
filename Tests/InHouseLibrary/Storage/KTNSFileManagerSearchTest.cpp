// Labels: threads
#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Storage/KTNSMetadataItem.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerLocal.h"
#include "Platform/Files/TypeRegistry.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/PlatformProgress.h"
#include "Platform/Kernel/Predicate.h"
#include "Tests/Support/TestFiles.h"

#include <QTemporaryDir>

#include <filesystem>
#include <thread>

namespace {
class KTNSFileManagerSearchTest : public testing::Test {
protected:
    /// The names found, in order. `during` sees each item while the search goes on.
    template <typename... Conditions>
    QStringList search(
        const Url &folder, const KTNSFileManager::EnumerationBlock &during, const Conditions &...conditions) {
        QStringList found;
        Semaphore ended, started;
        progress = KTNSFileManagerLocal::defaultManager()->searchAtURL(
            folder, conditions...,
            [&](const Url &url, quint64 index, bool *stop) {
                if (index == 0)
                    started.wait();
                EXPECT_EQ(index, static_cast<quint64>(found.size()));
                EXPECT_FALSE(KT_fileAttributes(url).isEmpty());
                found.append(url.path());
                if (during)
                    during(url, index, stop);
            },
            [&](const Error &error) {
                this->error = error;
                ended.signal();
            });
        started.signal();
        ended.wait();
        return found;
    }

    std::shared_ptr<PlatformProgress> progress;
    Error error;
};

TEST_F(KTNSFileManagerSearchTest, FindsEveryItemOfATree) {
    const QString tree = sourceFile("InHouseLibrary");
    QStringList expected;
    for (const auto &entry : std::filesystem::recursive_directory_iterator(tree.toStdString())) {
        if (QString::fromStdString(entry.path().filename()).contains("storage", Qt::CaseInsensitive))
            expected.append(QString::fromStdString(entry.path()));
    }
    QStringList found = search(Url::fromFilePath(tree), {}, QString("STÖRAGE"), QString(), QString());
    expected.sort();
    found.sort();
    EXPECT_EQ(found, expected);
    EXPECT_FALSE(expected.isEmpty());
}

TEST_F(KTNSFileManagerSearchTest, CanBeNarrowedAndStopped) {
    QTemporaryDir folder;
    FileManager &files = FileManager::defaultManager();
    for (const char *name : {"a/Memo.m4a", "b/Memo.txt", "b/c/Memo.jpg", "other.m4a"}) {
        files.createFolder(Url::fromFilePath(folder.filePath(name)).deletingLastPathComponent().path(), true);
        files.writeFile("x", folder.filePath(name));
    }
    const Url root = Url::fromFilePath(folder.path(), true);
    using Operator = Predicate::Operator;
    const Predicate predicate =
        Predicate::comparison(NSMetadataItemDisplayNameKey, Operator::Contains, "memo") &&
        Predicate::comparison(NSMetadataItemContentTypeTreeKey, Operator::Equal, TypeIdentifier::audio);
    EXPECT_EQ(search(root, {}, predicate), QStringList{folder.filePath("a/Memo.m4a")});
    EXPECT_EQ(search(root, {}, Predicate()).size(), 7);
    EXPECT_EQ(search(
                  root, [](const Url &, quint64, bool *stop) { *stop = true; }, Predicate())
                  .size(),
        1);
    EXPECT_FALSE(error);

    search(root.appendingPathComponent("none", true), {}, Predicate());
    EXPECT_TRUE(error.isNoSuchFile());
}

TEST_F(KTNSFileManagerSearchTest, GoesOnOrEndsAfterAPause) {
    const Url folder = Url::fromFilePath(sourceFile("InHouseLibrary"), true);
    for (const bool goesOn : {true, false}) {
        Semaphore begun, paused;
        std::thread other([&] {
            begun.wait();
            progress->pause();
            paused.signal();
            goesOn ? progress->resume() : progress->cancel();
        });
        const auto waitForPause = [&](const Url &, quint64 index, bool *) {
            if (index == 0) {
                begun.signal();
                paused.wait();
            }
        };
        const qsizetype count = search(folder, waitForPause, Predicate()).size();
        const qsizetype all = FileManager::defaultManager().subpaths(folder.path()).size();
        EXPECT_TRUE(goesOn ? count == all : count < all);
        EXPECT_FALSE(error);
        other.join();
    }
}
} // namespace
