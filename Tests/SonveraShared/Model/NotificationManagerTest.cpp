/*
 * Tests a reminder's way from scheduled through due to seen, first on a manual clock with a plain
 * number as badge, then with a real notification service. The fixture's tests ask the manager what
 * is due or scheduled and move time themselves. The last test starts a display server, a session
 * bus and the dunst daemon in that order, reads what the daemon prints and drives it with
 * dunstctl. Its steps build on each other: the printed text gathers in one buffer, and notices
 * left by one step would be counted by the next.
 */
#include "SonveraShared/Model/NotificationManager.h"

#include "InHouseLibrary/Services/KTNSLockCodesManager.h"
#include "Platform/Files/Containers.h"
#include "Platform/Formats/PropertyList.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/SessionBus.h"

#include <QCoreApplication>
#include <QProcess>
#include <QTemporaryDir>

#include <gmock/gmock.h>

#include <unistd.h>

namespace {

class Badge : public NotificationManagerBadgeDelegate {
public:
    qint64 applicationIconBadgeNumber() const override { return number; }
    void setApplicationIconBadgeNumber(qint64 value) override { number = value; }
    qint64 number = 0;
};

class NotificationManagerTest : public testing::Test {
protected:
    // The members are built before this runs, so the manager already exists when the clock is
    // stopped and the badge is handed over.
    void SetUp() override {
        MainLoop::shared().useManualClock();
        manager->setBadgeDelegate(badge);
    }
    // The loop is shared by the whole process; with the manual clock left on, time would stand
    // still for later tests.
    void TearDown() override { MainLoop::shared().useSystemClock(); }
    // Counts from the clock's present time, so after advance(101) a call of in(-1) means 100 s
    // after the start.
    static Date in(double seconds) { return MainLoop::shared().now().addingSeconds(seconds); }
    bool badgeBecomes(qint64 number) const {
        return MainLoop::shared().runUntil([&] { return badge->number == number; }, 60);
    }

    // Declared before the manager and so destroyed after it.
    const std::shared_ptr<Badge> badge = std::make_shared<Badge>();
    const NotificationManager::Pointer manager = make<NotificationManager>(make<NoticeSchedule>());
};

} // namespace

TEST_F(NotificationManagerTest, ARemindersWayFromScheduledToSeen) {
    manager->scheduleReminderNotificationWithBody(u"a"_s, in(1), u"A"_s);
    // The 0.2 s don't count below, where B's date is compared with in(100).
    manager->scheduleReminderNotificationWithBody(u"b"_s, in(100.2), u"B"_s);
    manager->scheduleReminderNotificationWithBody(u"c"_s, in(200), u"C"_s);
    // Without an identifier it can't be tracked: it is in neither list below, and the badge
    // doesn't count it once its date has passed.
    manager->scheduleReminderNotificationWithBody(u"x"_s, in(100), {});
    // A is still a second ahead, but the clock hasn't moved: a reminder this close is due at once.
    EXPECT_EQ(manager->dueReminderIdentifiers(), QSet<QString>{u"A"_s});
    EXPECT_EQ(manager->datesForScheduledReminderIdentifiers(),
        (QHash<QString, Date>{{u"B"_s, in(100)}, {u"C"_s, in(200)}}));
    EXPECT_TRUE(badgeBecomes(1));
    // C's date is 200 s off, so it can't be made due before its time.
    EXPECT_FALSE(manager->setIsDue(true, u"C"_s, in(200)));
    EXPECT_FALSE(manager->isDueReminderWithIdentifier(u"C"_s, in(200)));

    MainLoop::shared().advance(101);
    EXPECT_TRUE(badgeBecomes(2));
    // The clock is at 101 s, so in(-1) is 100 s, the date B is listed with.
    EXPECT_TRUE(manager->isDueReminderWithIdentifier(u"B"_s, in(-1)));
    // The result is false although the call works: B is cancelled nowhere below, yet the due list
    // ends up empty.
    EXPECT_FALSE(manager->setIsDue(false, u"B"_s, in(-1)));
    manager->cancelReminderNotificationWithIdentifier(u"A"_s);
    // A cancelled one never comes.
    manager->cancelReminderNotificationWithIdentifier(u"C"_s);
    // The clock is now at 301 s, well past C's 200.
    MainLoop::shared().advance(200);
    EXPECT_TRUE(manager->dueReminderIdentifiers().isEmpty());
    EXPECT_TRUE(badgeBecomes(0));
}

TEST_F(NotificationManagerTest, TakesWhatAllMemosSay) {
    manager->scheduleReminderNotificationWithBody(u"old"_s, in(50), u"Old"_s);
    // Replaces the whole state instead of adding to it: Old is dropped, A and B make the badge 2,
    // and C waits for its date.
    manager->setDueReminderIdentifiers({u"A"_s, u"B"_s}, {{u"C"_s, {in(20), u"c"_s}}});
    EXPECT_TRUE(badgeBecomes(2));
    EXPECT_EQ(manager->datesForScheduledReminderIdentifiers().keys(), QStringList{u"C"_s});
}

// With the desktop's own service, on a bus and a display of their own.
TEST(Reminders, AppearAfterARestart) {
    // Declared first, so they are destroyed last. A failed ASSERT leaves the function early, and
    // the destructors then kill what still runs.
    QProcess display, daemon;
    int numbers[2];
    ASSERT_EQ(pipe(numbers), 0);
    display.setStandardOutputFile(QProcess::nullDevice());
    // The server picks a free display number itself and writes it to the pipe, whose writing end
    // the child inherits.
    display.start(u"Xvfb"_s, {u"-displayfd"_s, QString::number(numbers[1]), u"-nolisten"_s, u"tcp"_s});
    ASSERT_TRUE(display.waitForStarted(-1));
    // With this end still open here, the read below would wait forever if the server died without
    // writing.
    close(numbers[1]);
    // One byte more than is read, so the text stays terminated.
    char number[16] = {};
    ASSERT_GT(read(numbers[0], number, sizeof number - 1), 0);
    close(numbers[0]);
    const SessionBus bus;
    ASSERT_FALSE(bus.address().isEmpty());

    // QCoreApplication keeps references to both, so they must outlive it.
    int argc = 1;
    char name[] = "test", *argv[] = {name, nullptr};
    const QCoreApplication application(argc, argv);
    const QTemporaryDir folder;
    const QString path = folder.filePath(u"recordingsdb.sql"_s);
    auto list = make<RecordingListWithDBStorage>(path);
    const auto memo = list->addRecording();
    memo->setTitle(u"Call <b>Ümit</b> & Co."_s);
    memo->setReminderDate(Date::now().addingSeconds(2));
    ASSERT_TRUE(memo->commitRow());
    // No answer within 60 s counts as a no, since an empty optional doesn't equal true.
    const auto answers = [](const NotificationManager::Pointer &manager) {
        std::optional<bool> answer;
        manager->getCanNotificationsShowAlerts([&](bool canShow) { answer = canShow; });
        MainLoop::shared().runUntil([&] { return answer.has_value(); }, 60);
        return answer == true;
    };
    QString opened;
    const auto open = [&](const QList<ScheduledNotice> &notices) {
        opened = NotificationManager::uidFromUserInfo(notices.first().userInfo);
    };
    NoticeSchedule::shared()->setOpenHandler(u"Open"_s, open);
    // Due while no service runs: it isn't lost.
    EXPECT_FALSE(answers(NotificationManager::sharedManager()));
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return memo->isReminderActive(); }, 60));

    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    // The server writes a line such as "99", from which this makes ":99".
    environment.insert(u"DISPLAY"_s, u':' + QString::fromLatin1(number).trimmed());
    environment.insert(u"HOME"_s, folder.path());
    daemon.setProcessEnvironment(environment);
    daemon.setProcessChannelMode(QProcess::MergedChannels);
    daemon.start(u"dunst"_s, {u"-print"_s});
    ASSERT_TRUE(daemon.waitForStarted(-1));
    // A started process isn't on the bus yet, so the question is repeated until the answer is yes.
    ASSERT_TRUE(
        MainLoop::shared().runUntil([&] { return answers(NotificationManager::sharedManager()); }, 60));
    // Plays the part of the restarted program. Nobody tells it of the memo, so it depends on what
    // has been stored.
    const auto next = make<NoticeSchedule>();
    next->setOpenHandler(u"Open"_s, open);
    QByteArray shown;
    EXPECT_TRUE(MainLoop::shared().runUntil(
        [&] {
            // Each read gives just the new bytes, and a notice may arrive in pieces, so the search
            // goes over all that was gathered.
            shown += daemon.readAll();
            return shown.contains("Ümit");
        },
        30))
        << shown.constData();
    // A click on it.
    QProcess::startDetached(u"dunstctl"_s, {u"action"_s});
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return opened == memo->uid(); }, 10));
    // Once only.
    const auto stored = [] {
        return PropertyList::readFile(Containers::library() + u"/Reminders.plist"_s).toMap().keys();
    };
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return stored().isEmpty(); }, 10));
    EXPECT_EQ(shown.count("summary:"), 1) << shown.constData();
    // Whoever has set a code doesn't want titles read by those who pass by.
    Defaults::standard().set(KTUILockViewControllerCodeKey, u"1234"_s);
    const auto manager = make<NotificationManager>(next);
    manager->scheduleReminderNotificationWithBody(u"Secret"_s, Date::now().addingSeconds(2), u"S"_s);
    EXPECT_TRUE(MainLoop::shared().runUntil(
        [&] {
            shown += daemon.readAll();
            // The buffer still holds the memo's notice, so the second summary is the one for
            // Secret.
            return shown.count("summary:") == 2;
        },
        30));
    EXPECT_FALSE(shown.contains("Secret")) << shown.constData();
    NotificationManager::sharedManager()->scheduleRecordingStoppedDueToCrashNotificationWithTimeInterval(0);
    EXPECT_TRUE(MainLoop::shared().runUntil(
        [&] {
            shown += daemon.readAll();
            return shown.contains("summary: 'A recording was cut off.'") &&
                   shown.contains("What was recorded until then");
        },
        30))
        << shown.constData();
    // The steps below look for titles in the output, which a set code keeps out.
    Defaults::standard().remove(KTUILockViewControllerCodeKey);
    NotificationManager::sharedManager()->cancelRecordingStoppedNotification();
    // Desktops may keep only three: a fourth one takes the place of them all.
    for (const auto &each : {manager, NotificationManager::sharedManager()})
        for (const QString &uid : {memo->uid(), u"S"_s})
            each->cancelReminderNotificationWithIdentifier(uid);
    // Due a second apart, so the first three appear one by one before the fourth gathers them,
    // with the latest first. S and the memo were cancelled above, or there would be more than 4.
    for (const auto &[title, seconds] :
        {std::pair(u"One"_s, 1.5), {u"Two"_s, 2.5}, {u"Three"_s, 3.5}, {u"Four"_s, 4.5}})
        manager->scheduleReminderNotificationWithBody(title, Date::now().addingSeconds(seconds), title);
    EXPECT_TRUE(MainLoop::shared().runUntil(
        [&] {
            shown += daemon.readAll();
            return shown.contains("Reminders of 4 memos") && shown.contains("Four, Three, Two, One");
        },
        30))
        << shown.constData();
    // A title alone may be no more than a date.
    EXPECT_TRUE(shown.contains("body: 'One'")) << shown.constData();
    const auto displayed = [] {
        QProcess count;
        count.start(u"dunstctl"_s, {u"count"_s, u"displayed"_s});
        count.waitForFinished();
        return count.readAllStandardOutput().trimmed();
    };
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return displayed() == "1"; }, 10));
    // The condition never holds: this just runs the loop for half a second, so that late changes
    // can arrive.
    MainLoop::shared().runUntil([] { return false; }, 0.5);
    // It doesn't outlive the program, which alone can open it, and is back with the next start.
    next->takeBackShown();
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return displayed() == "0"; }, 10));
    // Another start: the four are scheduled with it by nobody, yet their common notice returns.
    const auto third = make<NoticeSchedule>();
    const auto thirdManager = make<NotificationManager>(third);
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return displayed() == "1"; }, 10));
    // It goes when the last of them has been seen.
    for (const QString &uid : {u"One"_s, u"Four"_s, u"Two"_s})
        thirdManager->setIsDue(false, uid, {});
    MainLoop::shared().runUntil([] { return false; }, 0.5);
    // Three is still unseen, so the common notice has to stay.
    EXPECT_EQ(displayed(), "1");
    thirdManager->setIsDue(false, u"Three"_s, {});
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return displayed() == "0"; }, 10));
    // What the user has closed doesn't come back.
    thirdManager->scheduleReminderNotificationWithBody(u"Five"_s, Date::now().addingSeconds(1.5), u"Five"_s);
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return displayed() == "1"; }, 10));
    QProcess::execute(u"dunstctl"_s, {u"close"_s});
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return displayed() == "0"; }, 10));
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return stored().isEmpty(); }, 10));
    // A crash leaves on disk what still stands there.
    thirdManager->scheduleReminderNotificationWithBody(u"Six"_s, Date::now().addingSeconds(1.5), u"Six"_s);
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return displayed() == "1"; }, 10));
    MainLoop::shared().runUntil([] { return false; }, 0.5);
    // The key is the identifier with a prefix: Six becomes Reminder-Six.
    EXPECT_EQ(stored(), QStringList{u"Reminder-Six"_s});
    // So does the end of the service, as at the end of a session. The next one shows it again.
    daemon.terminate();
    daemon.waitForFinished();
    EXPECT_FALSE(answers(thirdManager));
    EXPECT_EQ(stored(), QStringList{u"Reminder-Six"_s});
    daemon.start(u"dunst"_s, {u"-print"_s});
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return answers(thirdManager); }, 60));
    // Needs the service to have answered first; only then can the stored notice be shown again.
    third->update();
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return displayed() == "1"; }, 10));
    QProcess::execute(u"dunstctl"_s, {u"close"_s});
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return stored().isEmpty(); }, 10));
    // The daemon goes first, as it is a client of the display server.
    for (QProcess *process : {&daemon, &display}) {
        process->terminate();
        process->waitForFinished();
    }
    qputenv("DBUS_SESSION_BUS_ADDRESS", "disabled:");
}
