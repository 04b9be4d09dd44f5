/*
 * Drives one coordinator from outside in three ways, through the playerctl program, the shared
 * remote control manager and user activities, and checks what runs, which memo is loaded and what
 * the desktop is told. The program asks this very process, so the fixture keeps the main loop
 * going while the child runs. The one long test goes from recording over playing, locking and
 * double presses to a take in a session. Its stages build on each other: memos, settings and the
 * loaded recording are left as the next stage needs them, so moving one changes what the others
 * prove.
 */
#include "InHouseLibrary/Foundation/Application/KTUIRemoteControlManager.h"
#include "Platform/Linux/NoticeSchedule.h"
#include "Platform/Linux/SleepInhibitor.h"
#include "Sonvera/Recording/RecordingSession.h"
#include "SonveraShared/Model/UserActivityManager.h"
#include "Tests/Sonvera/Coordinator/CoordinatorTest.h"
#include "Tests/Support/WakefulDesktop.h"

#include <QProcess>

using Mode = RecordingAudioManager::Mode;

class RemoteControlTest : private Bus, public CoordinatorTest {
protected:
    // Looks at the child for a millisecond at a time, since blocking until it ends would keep this
    // process from answering it. The second condition ends the wait for a program that couldn't be
    // started or is done already, where waitForFinished returns false.
    static QString playerctl(const QStringList &arguments) {
        QProcess process;
        process.start(u"playerctl"_s, QStringList{u"--player=Sonvera"_s} + arguments);
        EXPECT_TRUE(wait([&] {
            // The answer comes from this process.
            return process.waitForFinished(1) || process.state() == QProcess::NotRunning;
        }));
        // Errors are appended to the output, so "No players found" can be compared like any other
        // answer.
        return QString::fromUtf8(process.readAllStandardOutput() + process.readAllStandardError()).trimmed();
    }
};

TEST_F(RemoteControlTest, TheDesktopSeesAndDrivesTheMemo) {
    // The umlaut has to survive the way to the child and back through UTF-8 when the metadata is
    // compared.
    const auto first = newMemo(u"1 Müller"_s), second = newMemo(u"2"_s);
    // Next has to lead from the first memo to the second and previous back again, so the order is
    // settled before.
    list->setRecordingsSortingType(1);
    Portal portal;
    // Of the portal and of the power manager, however many want it.
    constexpr int holds = 2;
    // Moves the loop on at each look, so holds that are given back with some delay still count as
    // given back.
    const auto mayMachineSleep = [&] {
        return wait([&] {
            MainLoop::shared().advance(1);
            return portal.held == 0;
        });
    };
    // Before something has run, the Play key belongs to the music that was paused.
    load(first, Mode::RecordingMode);
    // Ends with false, which stays in force until the double presses are tested further down.
    for (const bool begins : {true, false}) {
        UserDefaults::setRemoteDoublePlayStartsNewRecording(begins);
        // The setting is heard of a little later.
        EXPECT_TRUE(wait([&] {
            return playerctl({u"status"_s}) == (begins ? u"Paused"_s : u"No players found"_s);
        })) << begins;
    }
    for (const auto &memo : {second, first}) {
        load(memo, Mode::RecordingMode);
        frequency = 300;
        ASSERT_TRUE(coordinator->start());
        // These ten seconds are the length of 10000000 microseconds that the metadata has to give
        // later.
        advance(10);
        EXPECT_EQ(playerctl({u"status"_s}), u"Playing");
        EXPECT_TRUE(wait([&] { return portal.held == holds; }));
        // Another memo would end the recording.
        playerctl({u"next"_s});
        EXPECT_TRUE(coordinator->isRunning());
        playerctl({u"pause"_s});
        EXPECT_FALSE(coordinator->isRunning());
        EXPECT_TRUE(mayMachineSleep());
    }
    // Nor is it the memo's once it has been recorded.
    load(first, Mode::PlayingMode);
    EXPECT_TRUE(wait([&] { return playerctl({u"status"_s}) == u"No players found"; }));
    ASSERT_TRUE(coordinator->start());
    // Starting once makes the player visible, and it stays so when paused, unlike after mere
    // loading.
    coordinator->pause();
    EXPECT_TRUE(wait([&] { return playerctl({u"status"_s}) == u"Paused"; }));
    coordinator->setPosition(4);
    // Length and position are told in microseconds, so position 4 becomes 4000000.
    EXPECT_EQ(playerctl({u"metadata"_s, u"--format"_s,
                  u"{{title}}|{{artist}}|{{mpris:length}}|{{position}}|{{status}}"_s}),
        u"1 Müller|Sonvera|10000000|4000000|Paused");
    EXPECT_EQ(playerctl({u"metadata"_s, u"xesam:url"_s}), first->currentURL().toString());
    QString picture;
    // The picture may come after the other metadata. Its path is kept, because the file has to be
    // gone once the buttons are disabled.
    EXPECT_TRUE(wait([&] {
        picture = QUrl(playerctl({u"metadata"_s, u"mpris:artUrl"_s})).toLocalFile();
        return !picture.isEmpty();
    }));
    EXPECT_FALSE(QImage(picture).isNull());
    EXPECT_EQ(QFile::permissions(picture) & (QFile::ReadGroup | QFile::ReadOther), 0);
    playerctl({u"play-pause"_s});
    EXPECT_TRUE(coordinator->isRunning());
    EXPECT_TRUE(wait([&] { return portal.held == holds; })) << "lectures outlast the user's last touch";
    advance(1);
    // Position 4 and one second of playing make 5. The program sets 7 as an absolute position,
    // while "2-" goes back by two, from 7 to 5.
    EXPECT_NEAR(playerctl({u"position"_s}).toDouble(), 5, 0.2);
    playerctl({u"position"_s, u"7"_s});
    EXPECT_NEAR(coordinator->position(), 7, 0.1);
    playerctl({u"position"_s, u"2-"_s});
    EXPECT_NEAR(coordinator->position(), 5, 0.1);
    playerctl({u"next"_s});
    EXPECT_EQ(coordinator->recording(), second);
    // Going on to the next memo while playing keeps playing, but that memo has to be loaded first.
    ASSERT_TRUE(wait([&] { return coordinator->isRunning(); }));
    playerctl({u"play-pause"_s});
    EXPECT_FALSE(coordinator->isRunning());
    EXPECT_TRUE(mayMachineSleep());

    // Other devices have buttons, too.
    const auto &buttons = KTUIRemoteControlManager::sharedManager();
    buttons.sendPreviousTrackCommand();
    EXPECT_EQ(coordinator->recording(), first);
    for (const bool isRunning : {true, false}) {
        buttons.sendTogglePlayPauseCommand();
        EXPECT_TRUE(wait([&] { return coordinator->isRunning() == isRunning; }));
        advance(1);
    }

    // So has the user's own system: each says what it's about.
    const auto perform = [&](const UserActivity &activity) {
        // Lets pending work run before looking, so the result tells what the activity has led to.
        coordinator->performAudioUserActivity(activity);
        MainLoop::shared().runPending();
        return coordinator->isRunning();
    };
    EXPECT_FALSE(perform(UserActivityManager::recordActivity()));
    UserDefaults::setRemoteControlButtonsEnabled(false);
    EXPECT_FALSE(perform(UserActivityManager::playActivity()));
    UserDefaults::setRemoteControlButtonsEnabled(true);
    EXPECT_TRUE(perform(UserActivityManager::playActivity()));
    // Play is no toggle: a second one leaves it running.
    EXPECT_TRUE(perform(UserActivityManager::playActivity()));
    EXPECT_FALSE(perform(UserActivityManager::pauseActivity()));
    perform(UserActivityManager::nextActivity());
    EXPECT_EQ(coordinator->recording(), second);
    perform(UserActivityManager::previousActivity());
    EXPECT_EQ(coordinator->recording(), first);
    ASSERT_TRUE(wait([&] { return coordinator->isReadyToStart(); }));

    // Behind the lock, what runs goes on, and nothing else begins. Its title isn't told.
    for (const bool goesOn : {false, true}) {
        coordinator->stop();
        // Starts in the second pass alone; in the first, nothing runs when the lock comes.
        ASSERT_TRUE(!goesOn || coordinator->start());
        coordinator->setLocked(true);
        EXPECT_EQ(playerctl({u"metadata"_s, u"title"_s}), u"Memo");
        EXPECT_FALSE(playerctl({u"metadata"_s}).contains(u"xesam:url"));
        // A pause behind the lock doesn't end the right to go on: what ran before can be resumed
        // by activity and by key, while the idle memo stays silent for both.
        coordinator->pause();
        EXPECT_EQ(perform(UserActivityManager::playActivity()), goesOn);
        coordinator->pause();
        playerctl({u"play-pause"_s});
        EXPECT_EQ(coordinator->isRunning(), goesOn);
        playerctl({u"next"_s});
        EXPECT_EQ(coordinator->recording(), first);
        coordinator->setLocked(false);
    }
    EXPECT_EQ(playerctl({u"metadata"_s, u"title"_s}), first->title());
    coordinator->stop();
    advance(1);

    int newRecordings = 0;
    coordinator->setStartNewRecording([&] { ++newRecordings; });
    // Two presses at once start and pause without the setting, and ask for a new recording with
    // it, so the count equals the flag: 0, then 1. The advances keep the single press that follows
    // from being taken for the second of a pair.
    for (const bool isSet : {false, true}) {
        UserDefaults::setRemoteDoublePlayStartsNewRecording(isSet);
        advance(1);
        playerctl({u"play-pause"_s});
        playerctl({u"play-pause"_s});
        EXPECT_EQ(newRecordings, isSet);
        advance(1);
        coordinator->pause();
        playerctl({u"play-pause"_s});
        EXPECT_EQ(newRecordings, isSet);
        coordinator->pause();
    }
    // Also in the morning, when all memos of the day before were sent and deleted.
    coordinator->setRecording(nullptr);
    advance(1);
    playerctl({u"play-pause"_s});
    playerctl({u"play-pause"_s});
    // The setting is still on from the last pass, so this pair raises the count from 1 to 2 with
    // no memo loaded.
    EXPECT_EQ(newRecordings, 2);

    UserDefaults::setRemoteControlButtonsEnabled(false);
    MainLoop::shared().runPending();
    EXPECT_EQ(playerctl({u"status"_s}), u"No players found");
    EXPECT_TRUE(wait([&] { return !QFile::exists(picture); }));
    UserDefaults::setRemoteControlButtonsEnabled(true);

    // Whoever saves a take needs the machine awake, too.
    const auto session = make<RecordingSession>(coordinator);
    ASSERT_TRUE(session->beginNew());
    session->record();
    ASSERT_TRUE(wait([&] { return coordinator->isTaking() && portal.held == holds; }));
    // A phone that rings has all players pause, and play again after the call. Keys ask for both in one.
    for (const auto &[commands, notices] : {std::pair(QStringList{u"play-pause"_s, u"play-pause"_s}, 0),
             {QStringList{u"pause"_s, u"play"_s}, 1}}) {
        for (const QString &command : commands) {
            // Double presses still mean a new recording here, so the commands are kept a second
            // apart.
            advance(1);
            playerctl({command});
        }
        ASSERT_TRUE(wait([&] { return coordinator->isTaking(); }));
        const QStringList told = NoticeSchedule::shared()->waiting().keys();
        EXPECT_EQ(told.filter(u"RecordingResumed"_s).size(), notices);
    }
    // Taken before the session ends, so there is no gap in which the machine could fall asleep.
    // The portal's count stays the same when the session lets go.
    auto saving = inhibitSleep();
    advance(3);
    session->finish();
    finishWork();
    EXPECT_EQ(portal.held, holds);
    // Moves the last hold into a task on another queue, so it isn't given back by the main
    // thread's code here.
    DispatchQueue::global()->async([saving = std::move(saving)] {});
    EXPECT_TRUE(mayMachineSleep());
    EXPECT_EQ(portal.mostHeld, holds);
}
