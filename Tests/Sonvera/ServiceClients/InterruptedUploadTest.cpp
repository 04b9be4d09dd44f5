/*
 * Kills a process in the middle of an upload and checks what the next launch makes of it. The
 * upload runs in a forked child that shares its files with the test, so the notes it leaves behind
 * are what the parent then restores from. The restored transfer has to end with an error, leave no
 * session behind and show no half-sent file in the folder.
 */
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerDropbox.h"
#include "InHouseLibrary/Storage/Transfers/KTNSURLSessionRestorationManager.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Sonvera/ServiceClients/DropboxClient.h"
#include "Tests/Support/CloudStoreFixture.h"

#include <QDir>

#include <csignal>
#include <thread>
#include <unistd.h>

namespace {
// The only test of this program: the one that dies is a copy of a process that has no threads yet.
TEST(InterruptedUploadTest, EndsWithAnErrorAtTheNextLaunch) {
    const CloudServer server;
    ClassRegistry::shared().add("DropboxClient", [&] {
        return std::make_shared<DropboxClient>(
            DropboxAddresses{server.address("api.dropboxapi.com"), server.address("content.dropboxapi.com")});
    });
    const SimulatedAccounts accounts;
    const Url root = accounts.add("dropbox", "ann", {"t", "r", std::nullopt});
    const Url memo = Url::fromFilePath(Containers::documents() + "/memo.m4a", false);
    // Large enough that there is progress to report well before the upload is done.
    ASSERT_TRUE(FileManager::defaultManager().writeFile(QByteArray(20000000, 's'), memo.path()));
    const auto upload = [&] {
        const auto progress = KTNSProgress::progress();
        const Observation sending = progress->observe(KTNSProgressKey, [&](const Change &) {
            // SIGKILL can't be caught, so nothing is tidied up or written on the way out. What the
            // restoration needs must be on disk before the first bytes are sent.
            if (progress->currentProgress() > 0)
                ::kill(::getpid(), SIGKILL);
        });
        std::thread([&] {
            KTNSFileManagerDropbox::defaultManager()->createFileAtURL(
                root.appendingPathComponent("memo.m4a"), memo, {}, nullptr, progress);
        }).join();
    };
    // An upload that returned without any progress would fail here, since the child must die by
    // this signal.
    EXPECT_EXIT(upload(), testing::KilledBySignal(SIGKILL), "");

    QByteArray stored;
    const QDir notes(Containers::library() + "/Transfers");
    for (const QString &name : notes.entryList(QDir::Files))
        stored += FileManager::defaultManager().contentsOfFile(notes.filePath(name));
    EXPECT_TRUE(stored.contains("memo.m4a"));
    // The notes stay on disk in plain files, so they may name the upload but not hold the login.
    EXPECT_FALSE(stored.contains("credential"));
    bool isRestored = false;
    KTNSURLSessionRestorationManager::restoreSessionsWithCompletionHandler([&] { isRestored = true; });
    const auto sessions = KTNSURLSessionRestorationManager::restoredSessionManagers();
    ASSERT_EQ(sessions.size(), 1);
    // The handler is called from the main loop, which has to run here for the restoration to end.
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return isRestored; }, 60));
    EXPECT_TRUE(sessions.first()->progress()->error().is(UrlErrorDomain, UrlError::NetworkConnectionLost));
    EXPECT_TRUE(KTNSURLSessionRestorationManager::sessionIdentifiers().isEmpty());
    offMainThread([&] {
        EXPECT_EQ(KTNSFileManagerDropbox::defaultManager()->contentsOfDirectoryAtURL(root), QStringList());
    });
}
} // namespace
