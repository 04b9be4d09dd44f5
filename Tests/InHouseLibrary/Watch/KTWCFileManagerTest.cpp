// Labels: threads
#include "InHouseLibrary/Watch/KTWCFileManager.h"

#include "InHouseLibrary/Storage/Local/KTNSFileManagerLocal.h"
#include "InHouseLibrary/Watch/KTWCSessionManagerWithFileManager.h"
#include "Platform/Kernel/SystemLog.h"
#include "Tests/Support/FileManagerContract.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/WatchPair.h"

#include <gmock/gmock.h>

#include <unistd.h>

namespace {
FileManager &files() {
    return FileManager::defaultManager();
}

/// A store whose files are those of a folder at the other end.
struct WatchStore {
    WatchStore() {
        EXPECT_TRUE(files().createFolder(served, true));
        there->setFileManager(KTNSFileManagerLocal::defaultManager());
        there->setFileManagerBaseURL(Url::fromFilePath(served, true));
        here->activate();
        there->activate();
        pair.connect();
        waitUntil([this] {
            return here->sharedSessionManager()->isAvailable() &&
                   there->sharedSessionManager()->isAvailable();
        });
    }
    Url at(const QString &path) const { return Url::fromString("watchconnectivity:///" + path); }

    WatchPair pair;
    const QString served = pair.folder.filePath("outer/served");
    KTWCSessionManagerWithFileManager::Pointer here =
        make<KTWCSessionManagerWithFileManager>(make<KTWCSessionManager>(pair.phone));
    KTWCSessionManagerWithFileManager::Pointer there =
        make<KTWCSessionManagerWithFileManager>(make<KTWCSessionManager>(pair.watch));
    std::shared_ptr<KTWCFileManager> manager = here->remoteFileManager();
};

class KTWCFileManagerTest : public testing::Test {
protected:
    WatchStore store;
    Error error;
};

TEST(KTWCFileManager, DoesWhatEveryStoreDoes) {
    std::unique_ptr<WatchStore> store;
    expectFileManagerContract([&] {
        store.reset();
        store = std::make_unique<WatchStore>();
        EXPECT_TRUE(files().writeFile("secret", store->pair.folder.filePath("outer/secret")));
        return StoreUnderTest{.manager = store->manager,
            .root = store->at({}),
            .habits = StoreUnderTest::RefusesAttributes | StoreUnderTest::RefusesFileSystem |
                      StoreUnderTest::RefusesReplacing | StoreUnderTest::RefusesData |
                      StoreUnderTest::MakesParents,
            .outsidePath = "../secret"};
    });
}

TEST_F(KTWCFileManagerTest, ADeletionWhoseReplyIsLostRunsOnce) {
    ASSERT_TRUE(files().writeFile("text", store.served + "/file"));
    store.pair.phone->loseReplies(1);
    EXPECT_TRUE(store.manager->removeItemAtURL(store.at("file"), &error))
        << error.localizedDescription().toStdString();
    EXPECT_FALSE(files().fileExists(store.served + "/file"));
}

TEST_F(KTWCFileManagerTest, ServesNothingOutsideOfItsFolder) {
    const QString outer = store.pair.folder.filePath("outer");
    ASSERT_TRUE(files().writeFile("secret", outer + "/secret"));
    ASSERT_TRUE(files().createSymbolicLink(store.served + "/link", outer));
    ASSERT_TRUE(files().createSymbolicLink(store.served + "/file", outer + "/secret"));
    ASSERT_TRUE(files().createSymbolicLink(store.served + "/new", outer + "/new"));
    const QString source = store.pair.folder.filePath("source");
    ASSERT_TRUE(files().writeFile("text", source));
    const auto refuses = [&](const QString &path) {
        SCOPED_TRACE(path.toStdString());
        EXPECT_TRUE(store.manager->contentsAtURL(store.at(path), &error).isNull());
        EXPECT_FALSE(store.manager->removeItemAtURL(store.at(path), &error));
        EXPECT_FALSE(store.manager->contentsOfDirectoryAtURL(store.at(path), &error));
        EXPECT_FALSE(store.manager->createFileAtURL(store.at(path), Url::fromFilePath(source), {}, &error));
        EXPECT_FALSE(store.manager->copyItemAtURL(store.at(path), store.at("copy"), &error));
        const auto moving = store.here->moveRemoteFileAtPath("/", "/away");
        waitUntil([&] { return moving->isStopped(); });
        EXPECT_FALSE(moving->isComplete());
    };
    for (const QString &path : {"link/secret", "file", "link/served/../secret"})
        refuses(path);
    EXPECT_FALSE(store.manager->createFileAtURL(store.at("new"), Url::fromFilePath(source), {}, &error));
    EXPECT_EQ(files().contentsOfFile(outer + "/secret"), "secret");
    EXPECT_EQ(files().contentsOfFolder(outer).size(), 2);

    ASSERT_TRUE(files().writeFile("text", store.served + "/inside"));
    EXPECT_TRUE(store.manager->fileExistsAtURL(store.at("inside")));
    store.there->setFileManagerBaseURL({});
    refuses("inside");
}

TEST_F(KTWCFileManagerTest, SeveralMayAskForOneFile) {
    const QByteArray contents(3'000'000, 'x');
    ASSERT_TRUE(files().writeFile(contents, store.served + "/file"));
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([&] {
            Error reason;
            EXPECT_EQ(store.manager->contentsAtURL(store.at("file"), &reason).toByteArray(), contents)
                << reason.localizedDescription().toStdString();
        });
    for (std::thread &thread : threads)
        thread.join();
}

TEST_F(KTWCFileManagerTest, WhatCantBeStoredStays) {
    QStringList lines;
    std::mutex mutex;
    setSystemLogHandler([&](const QString &line) {
        std::lock_guard lock(mutex);
        lines.append(line);
    });
    const QString source = store.pair.folder.filePath("source");
    ASSERT_TRUE(files().writeFile("text", source));
    ASSERT_TRUE(files().writeFile("older", store.served + "/file"));
    const auto sending = store.here->sendFileAtFileURL(Url::fromFilePath(source), "/file");
    waitUntil([&] { return sending->isStopped(); });
    setSystemLogHandler({});
    EXPECT_TRUE(sending->error().is(CocoaErrorDomain, CocoaError::FileWriteFileExists));
    ASSERT_EQ(lines.size(), 1);
    const QString kept = lines[0].section(" at ", 1).section(": ", 0, 0);
    EXPECT_EQ(files().contentsOfFile(kept), "text") << lines[0].toStdString();
    EXPECT_EQ(files().contentsOfFile(store.served + "/file"), "older");
}

TEST_F(KTWCFileManagerTest, GivesUpWhenTheWatchDoesntAnswerInTime) {
    ASSERT_TRUE(files().writeFile("text", store.served + "/file"));
    store.pair.phone->setReachable(false);
    store.manager->setTimeout(0.05);
    const auto expectTimeout = [&] {
        Error reason;
        EXPECT_FALSE(store.manager->removeItemAtURL(store.at("file"), &reason));
        EXPECT_TRUE(reason.is(KTWCFileManagerErrorDomain, 0));
    };
    expectTimeout();
    std::thread(expectTimeout).join();
    // It isn't done later, behind the user's back.
    EXPECT_TRUE(store.pair.phone->outstandingUserInfoTransfers().isEmpty());
    EXPECT_TRUE(files().fileExists(store.served + "/file"));
}

TEST_F(KTWCFileManagerTest, TellsWhatIsStillOnItsWay) {
    const QString source = store.pair.folder.filePath("source");
    ASSERT_TRUE(files().writeFile("text", source));
    store.pair.phone->setReachable(false);
    store.here->sendFileAtFileURL(Url::fromFilePath(source), "/folder/file");
    store.here->createRemoteFolderAtPath("/new");
    store.here->deleteRemoteFileAtPath("/other");
    QStringList found;
    QList<KTNSProgress::Pointer> transfers;
    store.here->enumerateOutstandingTransfersUsingBlock(
        [&](const QString &path, const QVariantMap &attributes, const KTNSProgress::Pointer &progress) {
            found.append(path + ' ' + attributes.value(KTNSFileName).toString() + ' ' +
                         attributes.value(FileAttribute::type).toString());
            transfers.append(progress);
            return true;
        });
    EXPECT_THAT(
        found, testing::ElementsAre("/folder/file file NSFileTypeRegular", "/new new NSFileTypeDirectory"));
    transfers[1]->cancel();
    store.pair.phone->setReachable(true);
    for (const auto &transfer : transfers)
        waitUntil([&] { return transfer->isStopped(); });
    waitUntil([&] { return files().fileExists(store.served + "/folder/file"); });
    EXPECT_FALSE(files().fileExists(store.served + "/new"));
}
} // namespace
