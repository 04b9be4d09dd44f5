/*
 * Checks that an upload cut off by the death of the program is finished later, once its password
 * can be read. A child process starts the upload and is killed on the way; what it has left on the
 * disk is all that the parent can go on from. The parent then saves the account, tries to resume
 * while the key to the passwords is missing, and tries again when it's back.
 */
#include "InHouseLibrary/Accounts/AccountTransfers.h"

#include "InHouseLibrary/Accounts/KTACAccountStore.h"
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerWebDAV.h"
#include "InHouseLibrary/Storage/Transfers/KTNSURLSessionRestorationManager.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/MainLoop.h"
#include "Tests/Support/WebDavServer.h"

#include <QFile>

#include <gtest/gtest.h>

#include <csignal>
#include <unistd.h>

namespace {
// The only test of this program: the one that dies is a copy of a process that has no threads yet.
TEST(AccountTransfersTest, FinishesAnUploadAtTheFirstLaunchThatCanReadItsPassword) {
    const WebDavServer server;
    FileManager &files = FileManager::defaultManager();
    const QByteArray sound(20000000, 's');
    const Url memo = Url::fromFilePath(Containers::documents() + "/memo.m4a", false);
    ASSERT_TRUE(files.writeFile(sound, memo.path()));
    // The password contains a space, written as %20.
    const Url root = Url::fromString("http://ann:a%20b@" + server.store + "/");
    const Url remote = root.appendingPathComponent("memo é.m4a");
    const auto upload = [&] {
        const auto progress = KTNSProgress::progress();
        // Kills the process at the first sign of progress. SIGKILL can't be caught, so nothing
        // gets tidied up.
        const Observation sending = progress->observe(KTNSProgressKey, [&](const Change &) {
            if (progress->currentProgress() > 0)
                ::kill(::getpid(), SIGKILL);
        });
        KTNSFileManagerWebDAV::defaultManager()->createFileAtURL(remote, memo, {}, nullptr, progress);
    };
    EXPECT_EXIT(upload(), testing::KilledBySignal(SIGKILL), "");

    const auto accounts = KTACAccountStore::sharedStore();
    const auto account = KTACAccount::accountForServiceURL(root);
    bool isStored = false, isResumed = false;
    accounts->saveAccount(account, [&](bool isDone, const Error &) { isStored = isDone; });
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return isStored; }, 60));
    // The passwords can't be read at first.
    account->setCredentialPending();
    const QString key = Containers::library() + "/Secrets/key";
    // Without the key the stored password is still there but can't be read. The account had to be
    // saved before this.
    ASSERT_TRUE(QFile::rename(key, key + 'x'));
    resumeAccountTransfers(false, [&] { isResumed = true; });
    bool hasFailed = false;
    accounts->loadCredentials([&](bool isDone, const Error &) { hasFailed = !isDone; });
    // Waits for the loading to fail; if it succeeded, this would run out after 60 s.
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return hasFailed; }, 60));
    EXPECT_FALSE(isResumed);
    // The upload must still be on record, or the next attempt would have nothing to resume.
    EXPECT_EQ(KTNSURLSessionRestorationManager::sessionIdentifiers().size(), 1);

    ASSERT_TRUE(QFile::rename(key + 'x', key));
    resumeAccountTransfers(false, [&] { isResumed = true; });
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return isResumed; }, 60));
    EXPECT_TRUE(KTNSURLSessionRestorationManager::sessionIdentifiers().isEmpty());
    const auto store = KTNSFileManagerWebDAV::defaultManager();
    EXPECT_EQ(store->directoryContentsAtURL(root), QStringList("memo é.m4a"));
    // Comparing all the bytes shows that no part is missing or doubled after the interruption.
    EXPECT_TRUE(store->contentsAtURL(remote).view() == sound);
    EXPECT_TRUE(files.fileExists(memo.path()));
    // The dead program's lock has gone with it.
    Error error;
    EXPECT_TRUE(store->removeItemAtURL(remote, &error)) << error.localizedDescription().toStdString();
}
} // namespace
