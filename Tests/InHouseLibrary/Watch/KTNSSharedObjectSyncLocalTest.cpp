// Labels: threads
#include "InHouseLibrary/Watch/KTNSSharedObjectSyncLocal.h"

#include "InHouseLibrary/Watch/KTMPSharedNowPlayingInfoCenter.h"
#include "InHouseLibrary/Watch/KTNSSharedObjectManager.h"
#include "InHouseLibrary/Watch/WatchClasses.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Linux/ProgramSignals.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/SessionBus.h"
#include "Tests/Support/WatchPair.h"

#include <QGuiApplication>
#include <QJsonDocument>

#include <gmock/gmock.h>

namespace {
using Center = KTMPSharedNowPlayingInfoCenter;

class KTNSSharedObjectSyncLocalTest : public testing::Test {
protected:
    static void SetUpTestSuite() {
        bus = std::make_unique<SessionBus>();
        ASSERT_FALSE(bus->address().isEmpty()) << "dbus-daemon is missing";
        static int argc = 1;
        static char name[] = "test", *argv[] = {name, nullptr};
        static QGuiApplication application(argc, argv);
        registerWatchClasses();
    }
    static void TearDownTestSuite() { bus.reset(); }
    static inline std::unique_ptr<SessionBus> bus;

    // Of its own, since former managers may still send.
    const QString group = QString("group.") + testing::UnitTest::GetInstance()->current_test_info()->name();

    QString fileOf(const QString &identifier = {}) const {
        return Containers::group(group) + "/Library/Caches/KTNSSharedObjectSyncLocal" +
               (identifier.isEmpty() ? QString() : '-' + identifier);
    }
    QVariantMap messageOf(const KTNSSharedObjectManager &manager) const {
        const QByteArray text =
            FileManager::defaultManager().contentsOfFile(fileOf(manager.uniqueIdentifier()));
        return QJsonDocument::fromJson(text).toVariant().toMap();
    }
    void writeMessage(const QString &sender, const QVariantMap &message) {
        FileManager &files = FileManager::defaultManager();
        ASSERT_TRUE(files.writeFile(QJsonDocument::fromVariant(message).toJson(), fileOf(sender)));
        ASSERT_TRUE(files.writeFile(sender.toUtf8(), fileOf()));
        postProgramSignal(group + ".KTNSSharedObjectSyncLocal");
    }
};

TEST_F(KTNSSharedObjectSyncLocalTest, ObjectsTravelToTheOtherProcess) {
    const auto first = make<KTNSSharedObjectManager>(), second = make<KTNSSharedObjectManager>();
    first->startLocalSharingWithGroupIdentifier(group);
    second->startLocalSharingWithGroupIdentifier(group);
    const auto center = make<Center>("center");
    center->setTitle("Title");
    first->addSharedObject(center);
    const auto copy = [&] {
        return std::dynamic_pointer_cast<Center>(second->existingSharedObjectWithIdentifier("center"));
    };
    waitUntil([&] { return copy() && copy()->title() == "Title"; });
    center->setTitle("Another");
    waitUntil([&] { return copy()->title() == "Another"; });
}

TEST_F(KTNSSharedObjectSyncLocalTest, ChangesMadeAtOneTimeReachEverybody) {
    // Each waits for the other's acknowledgement.
    MainLoop::shared().useManualClock();
    for (int round = 0; round < 8; ++round) {
        const QString group = this->group + QString::number(round);
        const auto first = make<KTNSSharedObjectManager>(), second = make<KTNSSharedObjectManager>();
        first->startLocalSharingWithGroupIdentifier(group);
        second->startLocalSharingWithGroupIdentifier(group);
        MainLoop::shared().runPending();
        const auto here = make<Center>("first"), there = make<Center>("second");
        first->addSharedObject(here);
        second->addSharedObject(there);
        here->setTitle("Title");
        there->setTitle("Title");
        waitUntil([&] {
            MainLoop::shared().advance(0.1);
            return first->existingSharedObjectWithIdentifier("second") &&
                   second->existingSharedObjectWithIdentifier("first");
        });
    }
    MainLoop::shared().useSystemClock();
}

TEST_F(KTNSSharedObjectSyncLocalTest, MessagesAreNumberedAndWaitForTheirAcknowledgement) {
    const auto manager = make<KTNSSharedObjectManager>();
    manager->startLocalSharingWithGroupIdentifier(group);
    MainLoop::shared().runPending();
    MainLoop::shared().useManualClock();
    // The common file is written last.
    const auto isSent = [&](int number) {
        return messageOf(*manager).value("seq", -1).toInt() == number &&
               FileManager::defaultManager().fileExists(fileOf());
    };
    manager->requestObjectsWithIdentifiers({"a"});
    waitUntil([&] { return isSent(0); });
    EXPECT_EQ(messageOf(*manager).value("param").toStringList(), QStringList("a"));

    // Nobody acknowledges it.
    ASSERT_TRUE(FileManager::defaultManager().removeItem(fileOf()));
    manager->requestObjectsWithIdentifiers({"b"});
    double waited = 0;
    waitUntil([&] {
        MainLoop::shared().advance(0.1);
        waited += 0.1;
        return isSent(1);
    });
    EXPECT_GE(waited, 2);

    // The next is acknowledged at once, by one whose message wants the same.
    const QString other = u"0A000000-0000-4000-8000-000000000001"_s;
    writeMessage(other,
        {{"sid", other}, {"cmd", "ping"}, {"seq", 7}, {"ack", 1}, {"aid", manager->uniqueIdentifier()}});
    waitUntil([&] { return messageOf(*manager).value("cmd") == "pong"; });
    EXPECT_EQ(messageOf(*manager).value("ack"), 7);
    EXPECT_EQ(messageOf(*manager).value("aid"), other);
    EXPECT_FALSE(messageOf(*manager).contains("seq"));
    MainLoop::shared().useSystemClock();
}
} // namespace
