#include "InHouseLibrary/Storage/KTNSURLSessionRestorationManager.h"

#include "Platform/Kernel/Defaults.h"
#include "Platform/Kernel/FileManager.h"
#include "Platform/Kernel/MainLoop.h"
#include "Tests/Support/WebDavServer.h"

#include <csignal>

namespace {
using Manager = KTNSURLSessionRestorationManager;

/// Sends the file, or asks for something, and is killed as soon as some of it has gone.
[[noreturn]] void transferAndDie(const HttpRequest &request, const QString &identifier, const Url &body) {
    Manager::sessionWillStartWithIdentifier(identifier);
    const auto transfer = make<KTNSURLDownload>(request, body, identifier, nullptr, nullptr);
    const Observation died =
        transfer->progress()->observe(KTNSProgressKey, [](const Change &) { ::kill(::getpid(), SIGKILL); });
    transfer->getSynchronousData();
    ::exit(1);
}

// The first test of this program: the one that dies is a copy of a process that has no threads yet.
TEST(KTNSURLSessionRestorationManagerTest, FinishesUploadsOfAKilledProgramOnce) {
    WebDavServer server;
    FileManager &files = FileManager::defaultManager();
    const QByteArray sound(20000000, 's');
    const Url original = Url::fromFilePath(server.folder() + "/open/file", false);
    const Url remote = Url::fromString("http://ann:a%20b@" + server.http + "/basic/new%20memo");
    const Url copy = Manager::temporaryURLForItemAtURL(original);
    const Url postCopy = Manager::temporaryURLForItemAtURL(original);
    ASSERT_TRUE(files.writeFile(sound, copy.path()));
    ASSERT_TRUE(files.writeFile(sound, postCopy.path()));
    const auto identifierFor = [&](const Url &local) {
        return Manager::sessionIdentifierForClassName(KTNSURLSessionRestorationManagerRelatedClassWebDAV,
            Manager::Upload, local, original, remote, "ann");
    };
    const QString put = identifierFor(copy), post = identifierFor(postCopy);
    EXPECT_EXIT(
        transferAndDie({.url = remote, .method = "PUT"}, put, copy), testing::KilledBySignal(SIGKILL), "");
    EXPECT_EXIT(transferAndDie({.url = remote, .method = "POST"}, post, postCopy),
        testing::KilledBySignal(SIGKILL), "");
    EXPECT_FALSE(files.fileExists(server.folder() + "/basic/new memo"));

    // What can't be read doesn't hold up the rest.
    Manager::sessionWillStartWithIdentifier("no identifier");
    EXPECT_EQ(Manager::sessionIdentifiers().size(), 3);
    for (const QVariant &value : Defaults::standard().dictionary())
        EXPECT_FALSE(QDebug::toString(value).contains("a%20b") || QDebug::toString(value).contains("a b"));
    Manager::setAccountLookup([&](const Manager &transfer) {
        EXPECT_EQ(transfer.userIdentifier(), "ann");
        return Url::fromString("http://ann:a%20b@" + server.http + "/");
    });
    int ended = 0;
    Manager::restoreSessionsWithCompletionHandler([&] { ++ended; });
    QHash<QString, KTNSProgress::Pointer> progresses;
    for (const auto &manager : Manager::restoredSessionManagers())
        progresses[manager->sessionIdentifier()] = manager->progress();
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return ended > 0; }, 60));
    MainLoop::shared().runPending();

    EXPECT_EQ(ended, 1);
    ASSERT_EQ(progresses.size(), 2);
    EXPECT_TRUE(progresses[put]->isComplete())
        << progresses[put]->error().localizedDescription().toStdString();
    EXPECT_TRUE(progresses[post]->error().is(UrlErrorDomain, UrlError::NetworkConnectionLost));
    EXPECT_EQ(files.contentsOfFile(server.folder() + "/basic/new memo"), sound);
    EXPECT_FALSE(files.fileExists(copy.path()));
    EXPECT_FALSE(files.fileExists(postCopy.path()));
    EXPECT_TRUE(Manager::sessionIdentifiers().isEmpty());
    EXPECT_TRUE(Defaults::standard().map("KTNSURLDownloadJournal").isEmpty());
}

TEST(KTNSURLSessionRestorationManagerTest, ReadsItsIdentifiers) {
    const Url local = Url::fromFilePath("/a \"quoted\\\" \n name", false);
    const Url remote = Url::fromString("https://ann:secret@example.org/x");
    const QString identifier =
        Manager::sessionIdentifierForClassName("C", Manager::Download, local, local, remote, "a");
    EXPECT_FALSE(identifier.contains('\n'));
    EXPECT_TRUE(identifier.startsWith(R"({"class":"C","operation":"download","user":"a","local":")"));
    const auto manager = make<Manager>(identifier, Manager::Handler());
    ASSERT_TRUE(manager);
    EXPECT_EQ(manager->localURL(), local);
    EXPECT_EQ(manager->originalLocalURL(), local);
    EXPECT_EQ(manager->remoteURL().toString(), "https://example.org/x");
    EXPECT_EQ(manager->type(), Manager::Download);
    EXPECT_FALSE(make<Manager>(QString("{}"), Manager::Handler()));
}
} // namespace
