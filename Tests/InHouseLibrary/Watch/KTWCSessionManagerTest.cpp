// Labels: threads
#include "InHouseLibrary/Watch/KTWCSessionManager.h"

#include "Platform/Files/FileManager.h"
#include "Platform/Settings/Defaults.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/WatchPair.h"

#include <gmock/gmock.h>

namespace {
const Error refused(CocoaErrorDomain, CocoaError::FileWriteNoPermission, u"Refused"_s);

/// Counts what it is told to do.
class Worker : public KTWCSessionManagerDelegate {
public:
    bool sessionManagerProcessCommand(
        const Manager &, const QString &command, const QVariant &parameters, const Reply &reply) override {
        if (command == "unknown")
            return false;
        ++count;
        if (command == "refuse")
            reply({}, refused);
        else if (reply)
            reply({{"echo", parameters}}, {});
        return true;
    }
    bool sessionManagerProcessFile(
        const Manager &, const Url &file, const QVariantMap &metadata, const Reply &reply) override {
        ++count;
        const QByteArray contents = FileManager::defaultManager().contentsOfFile(file.path());
        if (reply)
            reply({{"contents", contents}, {"name", file.lastPathComponent()}, {"for", metadata["for"]}}, {});
        return true;
    }

    std::atomic<int> count = 0;
};

class KTWCSessionManagerTest : public testing::Test {
protected:
    KTWCSessionManagerTest() {
        there->setDelegate(worker);
        here->activate();
        there->activate();
        pair.connect();
        waitUntil([this] { return here->isAvailable() && there->isAvailable(); });
    }

    struct Outcome {
        int count = 0;
        QVariantMap reply;
        Error error;
    };
    KTWCSessionManager::Reply store(Outcome &outcome) {
        return [&outcome](const QVariantMap &reply, const Error &error) {
            EXPECT_TRUE(MainLoop::shared().isMainThread());
            outcome = {outcome.count + 1, reply, error};
        };
    }

    WatchPair pair;
    std::shared_ptr<Worker> worker = std::make_shared<Worker>();
    KTWCSessionManager::Pointer here = make<KTWCSessionManager>(pair.phone);
    KTWCSessionManager::Pointer there = make<KTWCSessionManager>(pair.watch);
};

TEST_F(KTWCSessionManagerTest, ACommandRunsOnceAndItsReplyComesOnceHoweverItTravels) {
    const QVariantMap parameters = {{"path", "/a"}, {"number", 5}};
    enum Way { AtOnce, WithoutReply, Later };
    for (const Way way : {AtOnce, WithoutReply, Later}) {
        for (const QString &command : {"echo", "refuse", "unknown"}) {
            SCOPED_TRACE(command.toStdString() + std::to_string(way));
            worker->count = 0;
            pair.phone->loseReplies(way == WithoutReply);
            pair.phone->setReachable(way != Later);
            Outcome outcome;
            const auto progress = here->sendCommand(command, parameters, store(outcome));
            MainLoop::shared().runPending();
            EXPECT_FALSE(way == Later && outcome.count);
            pair.phone->setReachable(true);
            waitUntil([&] { return progress->isStopped(); });

            EXPECT_EQ(outcome.count, 1);
            EXPECT_EQ(worker->count, command != "unknown");
            if (command == "echo") {
                EXPECT_EQ(outcome.reply["echo"].toMap(), parameters);
                EXPECT_TRUE(progress->isComplete());
            } else if (command == "refuse") {
                EXPECT_TRUE(outcome.error.is(refused.domain(), refused.code()));
                EXPECT_EQ(outcome.error.localizedDescription(), "Refused");
                EXPECT_EQ(progress->error(), outcome.error);
            } else {
                EXPECT_EQ(outcome.error, Error(KTWCSessionManagerErrorDomain, 0, u"Command not processed"_s));
            }
        }
    }
}

TEST_F(KTWCSessionManagerTest, AWaitEndsWhenItIsCancelled) {
    pair.phone->setReachable(false);
    Outcome outcome;
    const auto progress = here->sendCommand("echo", {}, store(outcome));
    progress->cancel();
    waitUntil([&] { return progress->isStopped(); });
    EXPECT_TRUE(outcome.error.isCancelled());
    EXPECT_TRUE(pair.phone->outstandingUserInfoTransfers().isEmpty());
}

TEST_F(KTWCSessionManagerTest, AFileArrivesWithItsNameAndWhatGoesWithIt) {
    const Url file = Url::fromFilePath(pair.folder.filePath("file.txt"), false);
    ASSERT_TRUE(FileManager::defaultManager().writeFile("text", file.path()));
    Outcome outcome;
    const auto progress = here->transferFile(file, {{"for", "you"}}, store(outcome));
    waitUntil([&] { return progress->isStopped(); });
    EXPECT_TRUE(progress->isComplete());
    EXPECT_EQ(
        outcome.reply, (QVariantMap{{"contents", QByteArray("text")}, {"name", "file.txt"}, {"for", "you"}}));

    worker->count = 0;
    for (int i = 0; i < 2; ++i)
        there->processFile(file, {{"id", "twice"}, {"req", true}});
    EXPECT_EQ(worker->count, 1);

    const auto missing = here->transferFile(file.appendingPathExtension("none"), {}, store(outcome));
    waitUntil([&] { return missing->isStopped(); });
    EXPECT_TRUE(outcome.error.isNoSuchFile());
    EXPECT_EQ(missing->error(), outcome.error);
}

TEST_F(KTWCSessionManagerTest, OnlySharedSettingsAreTakenOver) {
    // Both sides have the same settings here, so they are changed after they were sent.
    Defaults &settings = Defaults::standard();
    here->setTransferableUserDefaultsKeys({"shared", "gone", "lock"});
    there->setTransferableUserDefaultsKeys({"shared", "gone"});
    settings.set("shared", 1);
    settings.set("lock", "theirs");
    here->transferUserDefaultsIfNeeded(QSet<QString>{"other"});
    EXPECT_TRUE(pair.phone->applicationContext().isEmpty());

    pair.watch->setDelegate(nullptr);
    here->transferUserDefaultsIfNeeded(QSet<QString>{"shared"});
    const QVariantMap context = pair.phone->applicationContext();
    ASSERT_FALSE(context.isEmpty());
    settings.set("shared", 2);
    settings.set("gone", 3);
    settings.set("lock", "ours");
    there->processContext(context);
    EXPECT_EQ(settings.value("shared"), 1);
    EXPECT_FALSE(settings.contains("gone"));
    EXPECT_EQ(settings.value("lock"), "ours");
}

TEST_F(KTWCSessionManagerTest, ActivationIsHeardOnceAndEverythingFailsWithoutAWatch) {
    int heard = 0;
    const auto hear = [&](const auto &) { ++heard; };
    here->addActivationHandler(hear);
    EXPECT_EQ(heard, 1);

    const auto alone = make<KTWCSessionManager>();
    std::atomic<int> later = 0;
    alone->addActivationHandler([&](const auto &) { ++later; });
    alone->activate();
    EXPECT_FALSE(alone->isAvailable());
    Outcome outcome;
    alone->sendForegroundCommand("echo", {}, store(outcome));
    EXPECT_TRUE(outcome.error.is(UrlErrorDomain, UrlError::CannotConnectToHost));
    const auto progress = alone->sendCommand("echo", {}, store(outcome));
    waitUntil([&] { return progress->isStopped(); });
    EXPECT_EQ(outcome.count, 2);
    EXPECT_EQ(progress->error(), outcome.error);

    SocketWatchSession::setDefaultSession(pair.phone);
    alone->activate();
    waitUntil([&] { return later > 0; });
    alone->sessionActivationDidComplete(WatchSession::State::Activated, {});
    EXPECT_EQ(later, 1);
    EXPECT_TRUE(alone->isAvailable());

    pair.phone->setWatch(true, false);
    waitUntil([&] { return !alone->isAvailable(); });
    SocketWatchSession::setDefaultSession(nullptr);
}
} // namespace
