// Labels: threads
#include "InHouseLibrary/Watch/KTNSSharedObjectManager.h"

#include "InHouseLibrary/Watch/KTMPSharedNowPlayingInfoCenter.h"
#include "InHouseLibrary/Watch/WatchClasses.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/WatchPair.h"

#include <gmock/gmock.h>

namespace {
using Center = KTMPSharedNowPlayingInfoCenter;

/// What the application and the watch's do with the messages that arrive.
class Receiver : public Object, public WatchSessionDelegate {
public:
    // Counts on arrival, but leaves the processing to the main thread. A test that has seen the
    // count must therefore still wait for the effect of the message.
    void sessionDidReceiveMessage(const QVariantMap &message, const WatchSession::Reply &reply) override {
        ++count;
        onMainWhileAlive(this, [message, reply](Receiver &receiver) {
            receiver.sync->processSharedObjectSyncWatchMessage(message, reply);
        });
    }
    KTNSSharedObjectSyncWatch::Pointer sync;
    std::atomic<int> count = 0;
};

struct Side {
    explicit Side(const SocketWatchSession::Pointer &session) {
        // The delegate has to be set before sharing starts, since a sync that finds none serves
        // nothing.
        session->setDelegate(receiver);
        session->activate();
        receiver->sync = manager->startWatchConnectivitySharing(session);
    }
    KTNSSharedObjectManager::Pointer manager = make<KTNSSharedObjectManager>();
    std::shared_ptr<Receiver> receiver = make<Receiver>();
    // Both sides use the same identifier, which is how their objects find each other. It isn't
    // shared until a test adds it.
    Center::Pointer center = make<Center>("center");
};

class KTNSSharedObjectManagerTest : public testing::Test {
protected:
    KTNSSharedObjectManagerTest() {
        // Objects arrive by class name, so the classes must be known before the first message.
        registerWatchClasses();
        pair.connect();
    }
    // One test stops the clock, and the others wait for things that need it to run.
    ~KTNSSharedObjectManagerTest() override { MainLoop::shared().useSystemClock(); }

    // Must stay above the two sides, which are built from its sessions.
    WatchPair pair;
    Side phone{pair.phone}, watch{pair.watch};
};

TEST_F(KTNSSharedObjectManagerTest, ChangesOfManyThreadsMakeOneMessage) {
    phone.manager->addSharedObject(phone.center);
    // The request for a copy is sent when an object is added. It's awaited before the clock stops,
    // so that only the changes remain to be counted.
    waitUntil([&] { return watch.receiver->count == 1; });
    QList<QStringList> reported;
    phone.center->addObservingBlock([&](const auto &, const QStringList &keys) { reported.append(keys); });

    MainLoop::shared().useManualClock();
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([&, thread] {
            // The ten changes are dealt out in steps of four: thread 0 makes 0, 4 and 8, thread 1
            // makes 1, 5 and 9, and the others two each.
            for (int change = thread; change < 10; change += 4) {
                phone.center->setTitle("Title " + QString::number(change));
                phone.center->setPosition(change + 1, 60, 1, KTMPSharedNowPlayingTypePlaying);
            }
        });
    for (std::thread &thread : threads)
        thread.join();
    // Changes are gathered for a moment, so nothing may be reported while the clock stands still.
    // After 0.1 seconds they come as one report with the names of all changed values.
    MainLoop::shared().runPending();
    EXPECT_TRUE(reported.isEmpty());
    MainLoop::shared().advance(0.1);
    waitUntil([&] { return watch.manager->existingSharedObjectWithIdentifier("center") != nullptr; });
    ASSERT_EQ(reported.size(), 1);
    EXPECT_THAT(
        reported[0], testing::UnorderedElementsAre("title", "initialPosition", "initialDuration", "rate"));

    // The second one arrives after all that the first changes have caused.
    phone.center->requestNotifyObservers();
    waitUntil([&] { return watch.receiver->count >= 3; });
    EXPECT_EQ(watch.receiver->count, 3) << "the request, and two updates";
    EXPECT_EQ(reported.value(1), QStringList());
    const auto copy =
        std::dynamic_pointer_cast<Center>(watch.manager->existingSharedObjectWithIdentifier("center"));
    ASSERT_TRUE(copy);
    // Which thread was last is open, so the copy is compared with the original and not with a
    // fixed title.
    EXPECT_EQ(copy->title(), phone.center->title());
    EXPECT_EQ(copy->position(), phone.center->position());
}

TEST_F(KTNSSharedObjectManagerTest, ACopyIsAskedForMergedAndNotSentBack) {
    // The rate is 0, so the position is still exactly 5 when it's compared later, however long the
    // messages take.
    watch.center->setPosition(5, 60, 0, KTMPSharedNowPlayingTypePlaying);
    watch.center->setTitle("Theirs");
    watch.manager->addSharedObject(watch.center);
    waitUntil([&] { return phone.receiver->count == 2; }); // Asked for its copy, and told of the changes.
    waitUntil([&] { return phone.manager->existingSharedObjectWithIdentifier("center") != nullptr; });
    bool isReported = false;
    phone.center->addObservingBlock([&](const auto &...) { isReported = true; });

    // An object with this identifier has already come from the watch. Adding a local one takes
    // over its values instead of overwriting them.
    phone.manager->addSharedObject(phone.center);
    waitUntil([&] { return phone.center->title() == "Theirs"; });
    EXPECT_EQ(phone.center->position(), 5);
    EXPECT_EQ(phone.center->identifier(), "center");
    // Gives a report that is still waiting the chance to run, since values from the other side
    // must not be reported as local changes.
    MainLoop::shared().runPending();
    EXPECT_FALSE(isReported);
    waitUntil([&] { return watch.receiver->count == 2; }); // For the received object, and for the other.

    phone.center->setNowPlayingInfo({.title = "Ours", .duration = 60, .isRunning = true}, 7, 0);
    waitUntil([&] { return watch.center->title() == "Ours"; });
    EXPECT_TRUE(isReported);
    // Just one more than before: the change itself. Had the merged values been sent back, the
    // count would be higher.
    EXPECT_EQ(watch.receiver->count, 3);
}

TEST_F(KTNSSharedObjectManagerTest, AReplacedObjectIsNotSharedAnyMore) {
    const auto successor = make<Center>("center");
    successor->setTitle("New");
    phone.manager->addSharedObject(phone.center);
    phone.center->setTitle("Old");
    phone.manager->addSharedObject(successor);
    // The identifier now belongs to the successor, so removing the replaced object must leave the
    // successor shared.
    phone.manager->removeSharedObject(phone.center);
    // Must not cause a message; it would raise the count or bring the wrong title to the watch.
    phone.center->setTitle("Older");
    successor->requestNotifyObservers();
    waitUntil([&] { return watch.receiver->count == 3; }); // Two requests, one update.
    waitUntil([&] { return watch.manager->existingSharedObjectWithIdentifier("center") != nullptr; });
    EXPECT_EQ(std::dynamic_pointer_cast<Center>(watch.manager->existingSharedObjectWithIdentifier("center"))
                  ->title(),
        "New");
    EXPECT_EQ(phone.manager->existingSharedObjectWithIdentifier("center"), successor);
}

TEST_F(KTNSSharedObjectManagerTest, MessagesAreAnsweredAsTheyDeserve) {
    phone.manager->addSharedObject(phone.center);
    phone.manager->addSharedObject(make<Center>());
    const QVariant mark = true;
    // Hands a message straight to the sync and puts the outcome into a word: the error if there is
    // one, "objects" or "empty" for a reply with or without content. A message must be answered
    // exactly when it's taken.
    const auto answer = [&](const QVariantMap &message) {
        std::optional<QVariantMap> reply;
        const bool isTaken = phone.receiver->sync->processSharedObjectSyncWatchMessage(
            message, [&](const QVariantMap &given) { reply = given; });
        EXPECT_EQ(isTaken, reply.has_value());
        return reply ? reply->value("error", reply->contains("param") ? "objects" : "empty").toString()
                     : "not taken";
    };
    // Without a true mark, a message is left for others to handle. Wrong entries inside a list are
    // skipped, so 5 does no harm beside "center", and an update that can't be read gets an empty
    // reply instead of an error.
    const std::pair<QVariantMap, const char *> cases[] = {
        {{{"cmd", "request"}}, "not taken"},
        {{{KTNSSharedObjectSyncWatchKey, false}, {"cmd", "request"}}, "not taken"},
        {{{KTNSSharedObjectSyncWatchKey, mark}}, "Malformed command"},
        {{{KTNSSharedObjectSyncWatchKey, mark}, {"cmd", "status"}}, "Unknown command"},
        {{{KTNSSharedObjectSyncWatchKey, mark}, {"cmd", "request"}, {"param", "center"}},
            "Malformed command"},
        {{{KTNSSharedObjectSyncWatchKey, mark}, {"cmd", "request"}, {"param", QStringList{"x"}}}, "empty"},
        {{{KTNSSharedObjectSyncWatchKey, mark}, {"cmd", "request"}, {"param", QVariantList{5, "center"}}},
            "objects"},
        {{{KTNSSharedObjectSyncWatchKey, mark}, {"cmd", "update"}, {"param", 5}}, "empty"},
        {{{KTNSSharedObjectSyncWatchKey, mark}, {"cmd", "update"},
             {"param", R"([5, {"class": "KTMPSharedNowPlayingInfoCenter", "title": [1], "rate": "x"}, )"}},
            "empty"},
    };
    for (const auto &[message, expected] : cases)
        EXPECT_EQ(answer(message), expected) << message.value("cmd").toString().toStdString();

    // One that was started before the session had a delegate serves nothing, ever.
    const auto early = make<KTNSSharedObjectManager>();
    pair.phone->setDelegate(nullptr);
    phone.receiver->sync = early->startWatchConnectivitySharing(pair.phone);
    EXPECT_EQ(early->startWatchConnectivitySharing(pair.phone), phone.receiver->sync);
    // The same message gets "Unknown command" from a working sync; here it's taken and answered
    // with nothing.
    EXPECT_EQ(answer({{KTNSSharedObjectSyncWatchKey, mark}, {"cmd", "status"}}), "empty");
}

TEST(KTMPSharedNowPlayingInfoCenter, WorksOutPositionAndDuration) {
    struct Case {
        double position, duration, rate;
        qint64 type;
        double later, expectedPosition, expectedDuration;
    };
    // Playing stops at the end: 50 + 2 * 10 = 70 is held to 60. Recording has no end, so the
    // duration grows along to 15. Going back before the start gives 5 - 8 = -3, held to 0.
    const Case cases[] = {
        {10, 10, 1, KTMPSharedNowPlayingTypeRecording, 5, 15, 15},
        {50, 60, 2, KTMPSharedNowPlayingTypePlaying, 10, 60, 60},
        {50, 60, 0, KTMPSharedNowPlayingTypePlaying, 10, 50, 60},
        {5, 60, 1, KTMPSharedNowPlayingTypePlaying, -8, 0, 60},
        {5, 5, 1, KTMPSharedNowPlayingTypeRecording, -8, 0, 0},
    };
    const auto center = make<Center>();
    for (const Case &each : cases) {
        // The last argument is the moment at which the position holds, in seconds from the
        // reference date.
        center->setPosition(each.position, each.duration, each.rate, each.type, 1000);
        const Date date = Center::referenceDate().addingSeconds(1000 + each.later);
        EXPECT_EQ(center->positionAtDate(date), each.expectedPosition);
        EXPECT_EQ(center->durationAtDate(date), each.expectedDuration);
    }
}

TEST(KTMPSharedNowPlayingInfoCenter, IgnoresWhatIsOlder) {
    const auto center = make<Center>("center"), other = make<Center>("center");
    center->setTitle("Now");
    center->setPosition(5, 60, 1, KTMPSharedNowPlayingTypePlaying, 1000);
    other->setTitle("Other");
    // The time of the position decides for the whole object: at 999 the title is refused too,
    // though it was set later than the other one, and at 1001 all is taken. The older one has to
    // come first, while the center still stands at 1000.
    for (const double clockTime : {999.0, 1001.0}) {
        other->setPosition(7, 60, 1, KTMPSharedNowPlayingTypePlaying, clockTime);
        center->setValuesFromSharedObject(*other);
        EXPECT_EQ(center->title(), clockTime < 1000 ? "Now" : "Other");
    }
}
} // namespace
