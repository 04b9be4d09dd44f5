// Labels: threads
#include "Sonvera/Recording/RecordingSession.h"
#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "InHouseLibrary/Interface/Alerts/LateAlerts.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "Sonvera/Recording/UnclosedMemos.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "Tests/Sonvera/Coordinator/CoordinatorTest.h"

#include "Platform/Files/CloudContainer.h"
#include "Platform/Files/Containers.h"
#include "Platform/Formats/PropertyList.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "SonveraShared/Audio/AudioSessionManager.h"
#include "SonveraShared/Model/NotificationManager.h"
#include "SonveraShared/RegisterClasses.h"
#include "Tests/Support/SoundFiles.h"

#include <QDir>

/// Nothing but a coordinator and a session.
class RecordingSessionTest : public CoordinatorTest {
protected:
    void finish() {
        session->finish();
        finishWork();
        const auto memo = coordinator->recording();
        wait([&] { return !memo || !memo->convertionProgress(); });
        finishWork();
    }
    static QStringList files() {
        return QDir(MemoFolders::localReferenceURL().path()).entryList(QDir::Files);
    }

    const RecordingSession::Pointer session = make<RecordingSession>(coordinator);
};

TEST_F(RecordingSessionTest, MakesOneFileOfAllTakes) {
    UserDefaults::setDefaultRecordingQuality(3);
    UserDefaults::setDefaultRecordingStereo(true);
    UserDefaults::setDefaultRecordingReminderDescription(u"3600"_s);
    UserDefaults::setAlwaysInsertAudio(true);
    const QStringList before = files();
    const auto memo = session->beginNew();
    UserDefaults::setDefaultRecordingStereo(false);
    UserDefaults::setDefaultRecordingReminderDescription({});
    for (const auto &[tone, position] : {std::pair(300., -1.), {500., 1.}, {700., -1.}}) {
        frequency = tone;
        if (position >= 0)
            coordinator->setPosition(position);
        session->record();
        ASSERT_TRUE(wait([&] { return coordinator->isTaking(); }));
        advance(2);
        session->starter()->stop();
    }
    UserDefaults::setAlwaysInsertAudio(false);
    finish();
    // The last one went on where the one before was paused.
    expectSound(*memo, {{300, 1}, {500, 2}, {700, 2}, {300, 1}});
    EXPECT_FALSE(memo->containsSourceFileDescriptions());
    EXPECT_EQ(files().size(), before.size() + 1) << files().join(u'|').toStdString();
    EXPECT_EQ(memo->numberOfChannels(), 2);
    EXPECT_EQ(memo->sampleRate(), 48000);
    ASSERT_TRUE(memo->reminderDate());
    EXPECT_NEAR(memo->reminderDate()->secondsSinceNow(), 3600, 60);
    EXPECT_TRUE(list->containsObject(variantOf(memo)));
}

TEST_F(RecordingSessionTest, ReplacesNothingWhereNobodyCanBeAsked) {
    const auto memo = session->beginNew();
    const auto take = [&](double tone, const std::function<void()> &begin) {
        frequency = tone;
        begin();
        ASSERT_TRUE(wait([&] { return coordinator->isTaking(); }));
        advance(1);
    };
    take(300, [&] { session->record(); });
    const struct {
        const char *name;
        double tone;
        std::function<void()> pauses, starts;
    } cases[] = {
        {"media keys", 500, [&] { coordinator->pauseUnseen(); }, [&] { coordinator->startUnseen(); }},
        {"call", 700, [&] { devices->interrupt(); }, [&] { devices->endInterruption(true); }},
    };
    for (const auto &[name, tone, pauses, starts] : cases) {
        SCOPED_TRACE(name);
        pauses();
        MainLoop::shared().runPending();
        EXPECT_FALSE(session->isRecordingOrWaitingForActivation());
        coordinator->setPosition(0.5);
        take(tone, starts);
    }
    coordinator->pauseUnseen();
    finish();
    expectSound(*memo, {{300, 1}, {500, 1}, {700, 1}});
}

TEST_F(RecordingSessionTest, LetsNoOldSoundGoForAMediaKey) {
    UserDefaults::setAlwaysOverwriteAudio(true);
    const auto memo = session->beginNew();
    const auto take = [&](double tone, const std::function<void()> &begin) {
        frequency = tone;
        begin();
        ASSERT_TRUE(wait([&] { return coordinator->isTaking(); }));
        advance(1);
        coordinator->pauseUnseen();
    };
    const auto pressKey = [&] { coordinator->startUnseen(); };
    take(300, [&] {
        session->record();
        ASSERT_TRUE(wait([&] { return coordinator->isTaking(); }));
        advance(3);
    });
    coordinator->setPosition(1);
    take(500, pressKey);
    // Whoever has replaced sound before has decided no more than that.
    coordinator->setPosition(3);
    take(700, [&] { session->record(); });
    take(900, pressKey);
    UserDefaults::setAlwaysOverwriteAudio(false);
    finish();
    expectSound(*memo, {{300, 1}, {500, 1}, {300, 1}, {700, 1}, {900, 1}, {300, 1}});
}

TEST_F(RecordingSessionTest, StaysWhereATakeHasBroughtNothing) {
    UserDefaults::setAlwaysOverwriteAudio(true);
    const auto memo = session->beginNew();
    const auto take = [&](double tone, double seconds) {
        frequency = tone;
        session->record();
        ASSERT_TRUE(wait([&] { return coordinator->isTaking(); }));
        advance(seconds);
        session->starter()->stop();
    };
    take(300, 4);
    coordinator->setPosition(2);
    // As a double click does.
    take(500, 0);
    EXPECT_NEAR(coordinator->position(), 2, 0.01);
    take(500, 1);
    UserDefaults::setAlwaysOverwriteAudio(false);
    finish();
    expectSound(*memo, {{300, 2}, {500, 1}, {300, 1}});
}

TEST_F(RecordingSessionTest, StopsWhatIsOnlyAboutToBegin) {
    for (const auto mode : {TakeStarter::BySound, TakeStarter::ByTimer, TakeStarter::AtOnce}) {
        SCOPED_TRACE(mode);
        UserDefaults::setDefaultRecordingControllerType(mode);
        frequency = 0;
        session->beginNew();
        session->record();
        EXPECT_TRUE(session->isRecordingOrWaitingForActivation());
        // At once, its memo is still being loaded.
        coordinator->pauseUnseen();
        EXPECT_FALSE(session->isRecordingOrWaitingForActivation());
        frequency = 440;
        MainLoop::shared().advance(30);
        ASSERT_TRUE(wait([&] { return coordinator->isReadyToStart(); }));
        EXPECT_FALSE(coordinator->isRunning());
    }
    session->record();
    coordinator->pause();
    EXPECT_FALSE(session->isRecordingOrWaitingForActivation()) << "the next press would only cancel it";
    const auto memo = coordinator->recording();
    session->finish();
    // The list shows the nearest memo then.
    coordinator->setRecording(memo);
    finishWork();
    EXPECT_FALSE(list->containsObject(variantOf(memo))) << "nothing was recorded into it";
}

TEST_F(RecordingSessionTest, FindsWhatAnEarlierRunHasNotClosed) {
    const auto memo = newMemo();
    const WorkNotes notes(u"Unclosed Memos"_s);
    for (const QString &uid : {memo->uid(), u"gone"_s})
        ASSERT_TRUE(notes.write(uid, {}, WorkNotes::Outlives::Program));
    session->beginNew();
    session->record();
    ASSERT_TRUE(wait([&] { return coordinator->isTaking(); }));
    advance(1);
    QList<Recording::Pointer> found;
    UnclosedMemos::find(list, [&](const auto &memos) { found = memos; });
    EXPECT_TRUE(wait([&] { return !found.isEmpty(); }));
    EXPECT_EQ(found, QList{memo});
    UnclosedMemos::dropUnknown(list);
    EXPECT_TRUE(wait([&] { return notes.keys().size() == 2; })) << "that of a memo that has gone isn't kept";
    UnclosedMemos::remove(*memo);
    session->starter()->stop();
    finish();
    EXPECT_TRUE(notes.keys().isEmpty());
}

TEST_F(RecordingSessionTest, KeepsAMemoOnRecordUntilItWasSent) {
    const WorkNotes notes(u"Unclosed Memos"_s);
    QList<KTNSProgress::Pointer> sendings;
    session->setRecordedHandler([&](const Recording::Pointer &) {
        sendings << KTNSProgress::progress();
        return sendings.last();
    });
    const auto memo = session->beginNew();
    // The second take comes while the first one is sent.
    for (int i = 0; i < 2; ++i) {
        session->record();
        ASSERT_TRUE(wait([&] { return coordinator->isTaking(); }));
        advance(1);
        session->finish();
        finishWork();
    }
    ASSERT_EQ(sendings.size(), 2);
    for (const auto &sending : sendings) {
        EXPECT_EQ(notes.keys(), QStringList{memo->uid()});
        sending->setProgressFinishedWithError();
        finishWork();
    }
    EXPECT_TRUE(notes.keys().isEmpty());
}

TEST_F(RecordingSessionTest, NoLateAlertCoversIt) {
    bool isShown = false;
    session->beginNew();
    LateAlerts::present([&] { isShown = true; });
    session->record();
    ASSERT_TRUE(wait([&] { return coordinator->isTaking(); }));
    MainLoop::shared().advance(1);
    session->starter()->stop();
    MainLoop::shared().advance(1);
    EXPECT_FALSE(isShown) << "the take may go on at once";
    finish();
    EXPECT_TRUE(wait([&] { return isShown; }));
}

TEST_F(RecordingSessionTest, SaysWhatItHasSleptThrough) {
    QStringList alerts;
    UserAlert::presenter() = [&](const UserAlert &alert) { alerts << alert.title; };
    session->beginNew();
    session->record();
    ASSERT_TRUE(wait([&] { return coordinator->isTaking(); }));
    for (const double seconds : {1, 3600}) {
        AppLifecycle::shared()->setState(AppLifecycle::State::Background);
        MainLoop::shared().advance(seconds);
        AppLifecycle::shared()->setState(AppLifecycle::State::Active);
    }
    MainLoop::shared().runPending();
    EXPECT_EQ(alerts.count(u"Some of it wasn’t recorded"_s), 1);
    UserAlert::presenter() = {};
    session->starter()->stop();
    finish();
}

TEST_F(RecordingSessionTest, TellsOfAMicrophoneThatGivesNothingAtAll) {
    UserDefaults::setDefaultRecordingControllerType(TakeStarter::BySound);
    QStringList alerts;
    UserAlert::presenter() = [&](const UserAlert &alert) { alerts << alert.title; };
    frequency = 0;
    session->beginNew();
    session->record();
    MainLoop::shared().advance(30);
    EXPECT_EQ(session->starter()->state(), TakeStarter::State::WaitsForSound);
    EXPECT_EQ(alerts, QStringList(u"No sound is heard"_s));
    UserAlert::presenter() = {};
    UserDefaults::setDefaultRecordingControllerType(TakeStarter::AtOnce);
    finish();
}

TEST_F(RecordingSessionTest, WaitsForTheSoundOfTheMemoThatIsOpen) {
    UserDefaults::setDefaultRecordingControllerType(TakeStarter::BySound);
    UserDefaults::setDefaultSoundActivationLevel(0.3f);
    UserDefaults::setDefaultSoundActivationDecay(1);
    UserDefaults::setAutoSplitRecordingTime(-1);
    const auto listen = [&](double tone) {
        frequency = tone;
        for (int i = 0; i < 300 && coordinator->isTaking() != (tone > 0); ++i) {
            MainLoop::shared().advance(0.1);
            finishWork();
        }
        return coordinator->isTaking() == (tone > 0);
    };
    session->beginNew();
    session->record();
    ASSERT_TRUE(listen(440) && listen(0));
    // Such as from the watch.
    const auto memo = session->beginNew();
    EXPECT_TRUE(session->isRecordingOrWaitingForActivation());
    EXPECT_TRUE(listen(440));
    EXPECT_EQ(coordinator->recording(), memo);
    session->starter()->stop();
    UserDefaults::setAutoSplitRecordingTime(0);
    UserDefaults::setDefaultRecordingControllerType(TakeStarter::AtOnce);
    finish();
}

TEST_F(RecordingSessionTest, KeepsWaitingForSoundWithAnotherMicrophoneDuringACall) {
    UserDefaults::setDefaultRecordingControllerType(TakeStarter::BySound);
    QStringList alerts;
    UserAlert::presenter() = [&](const UserAlert &alert) { alerts << alert.title; };
    frequency = 0;
    session->beginNew();
    session->record();
    MainLoop::shared().advance(1);
    devices->interrupt();
    devices->plug(AudioDevices::Direction::Input,
        {.type = AudioPortType::Usb, .uid = "headset", .name = "Headset", .channels = 1});
    MainLoop::shared().advance(1);
    devices->unplug(u"headset"_s);
    MainLoop::shared().advance(1);
    devices->endInterruption(true);
    MainLoop::shared().advance(1);
    EXPECT_EQ(session->starter()->state(), TakeStarter::State::WaitsForSound);
    frequency = 440;
    EXPECT_TRUE(advanceUntil([&] { return coordinator->isTaking(); }));
    EXPECT_EQ(alerts, QStringList());
    UserAlert::presenter() = {};
    session->starter()->stop();
    UserDefaults::setDefaultRecordingControllerType(TakeStarter::AtOnce);
    finish();
}

TEST_F(RecordingSessionTest, AddsAllSoundsToTheMemoThatGetsMore) {
    const auto memo = session->beginNew();
    frequency = 300;
    session->record();
    ASSERT_TRUE(wait([&] { return coordinator->isTaking(); }));
    advance(1);
    finish();
    const qint64 count = list->count();
    giveEachSoundAMemo();
    frequency = 0;
    session->record();
    for (const double tone : {500., 0., 700., 0.}) {
        frequency = tone;
        ASSERT_TRUE(advanceUntil([&] { return coordinator->isTaking() == (tone > 0); }));
        advance(tone > 0 ? 1 : 0);
    }
    session->starter()->stop();
    UserDefaults::setAutoSplitRecordingTime(0);
    UserDefaults::setDefaultRecordingControllerType(TakeStarter::AtOnce);
    EXPECT_EQ(coordinator->recording(), memo);
    finish();
    EXPECT_EQ(list->count(), count);
    EXPECT_GT(memo->duration(), 3);
}

TEST_F(RecordingSessionTest, LeavesTheBeginningOfASoundInItsMemo) {
    giveEachSoundAMemo();
    frequency = 0;
    const auto memo = session->beginNew();
    session->record();
    const auto hear = [&](double tone, double silence) {
        frequency = tone;
        ASSERT_TRUE(advanceUntil([&] { return coordinator->isTaking(); }));
        advance(1);
        frequency = 0;
        ASSERT_TRUE(advanceUntil([&] { return !coordinator->isTaking(); }));
        MainLoop::shared().advance(silence);
    };
    hear(300, 0);
    // It may have begun before the pause.
    hear(500, 1);
    EXPECT_EQ(coordinator->recording(), memo);
    hear(700, 0);
    EXPECT_NE(coordinator->recording(), memo);
    UserDefaults::setAutoSplitRecordingTime(0);
    UserDefaults::setDefaultRecordingControllerType(TakeStarter::AtOnce);
    finish();
}

TEST_F(RecordingSessionTest, RemindsOfEachSoundsMemo) {
    UserDefaults::setDefaultRecordingReminderDescription(u"3600"_s);
    giveEachSoundAMemo();
    frequency = 0;
    QList<Recording::Pointer> memos{session->beginNew()};
    session->record();
    for (const double tone : {500., 0., 700.}) {
        frequency = tone;
        ASSERT_TRUE(advanceUntil([&] { return coordinator->isTaking() == (tone > 0); }));
        advance(1);
    }
    memos << coordinator->recording();
    ASSERT_NE(memos[0], memos[1]);
    for (const auto &memo : memos)
        EXPECT_TRUE(memo->reminderDate());
    session->starter()->stop();
    UserDefaults::setDefaultRecordingReminderDescription({});
    UserDefaults::setAutoSplitRecordingTime(0);
    UserDefaults::setDefaultRecordingControllerType(TakeStarter::AtOnce);
    finish();
}

/// What the desktop is told of the recording.
static QString noticeOfRecording(const QString &identifier = u"RecordingStopped"_s) {
    return PropertyList::readFile(Containers::library() + u"/Reminders.plist"_s)
        .toMap()
        .value(identifier)
        .toMap()
        .value(u"body"_s)
        .toString();
}

TEST_F(RecordingSessionTest, GoesOnWithTheMicrophoneThatIsLeft) {
    const AudioPort earbuds{.type = AudioPortType::Usb, .uid = "earbuds", .name = "Earbuds", .channels = 1};
    const AudioPort microphone = AudioSession::shared()->ports(AudioDevices::Direction::Input).first();
    AudioPort ofCalls = microphone;
    ofCalls.uid = "call";
    ofCalls.name = "Call";
    const auto change = [&](const AudioPort &former, const AudioPort &next) {
        devices->unplug(former.uid);
        MainLoop::shared().advance(0.5);
        devices->plug(AudioDevices::Direction::Input, next);
    };
    const QString identifier = u"RecordingInputChanged"_s;
    const auto told = [&] { return noticeOfRecording(identifier); };
    NoticeSchedule::shared()->cancel(identifier);
    const auto memo = session->beginNew();
    session->record();
    ASSERT_TRUE(wait([&] { return coordinator->isTaking(); }));
    const struct {
        double tone;
        std::function<void()> change;
        QString notice;
    } cases[] = {
        {300, [] {}, {}},
        {500, [&] { devices->plug(AudioDevices::Direction::Input, earbuds); },
            "Recording goes on with another microphone: Earbuds"},
        {700, [&] { devices->unplug(earbuds.uid); }, "Recording goes on with another microphone: Microphone"},
        {900, [&] { change(microphone, ofCalls); }, "Recording goes on with another microphone: Call"},
        {1100, [&] { change(ofCalls, microphone); }, "Recording goes on with another microphone: Microphone"},
    };
    for (const auto &[tone, happens, notice] : cases) {
        frequency = tone;
        happens();
        advance(2);
        EXPECT_TRUE(coordinator->isTaking());
        EXPECT_TRUE(wait([&, notice = notice] { return told() == notice; })) << qPrintable(told());
    }
    session->starter()->stop();
    finish();
    expectSound(*memo, {{300, 2}, {500, 2}, {700, 2}, {900, 2}, {1100, 2}});
}

TEST_F(RecordingSessionTest, WaitsForSoundWhileTheMicrophoneChanges) {
    giveEachSoundAMemo();
    UserDefaults::setAutoSplitRecordingTime(0);
    QStringList alerts;
    UserAlert::presenter() = [&](const UserAlert &alert) { alerts << alert.title; };
    const AudioPort microphone = AudioSession::shared()->ports(AudioDevices::Direction::Input).first();
    session->beginNew();
    session->record();
    ASSERT_TRUE(advanceUntil([&] { return coordinator->isTaking(); }));
    advance(1);
    // Longer than the silence that pauses it.
    devices->unplug(microphone.uid);
    MainLoop::shared().advance(1.5);
    EXPECT_EQ(session->starter()->state(), TakeStarter::State::WaitsForSound);
    devices->plug(AudioDevices::Direction::Input, microphone);
    EXPECT_TRUE(advanceUntil([&] { return coordinator->isTaking(); }));
    EXPECT_EQ(alerts, QStringList());
    devices->unplug(microphone.uid);
    MainLoop::shared().advance(4);
    EXPECT_EQ(session->starter()->state(), TakeStarter::State::Off);
    EXPECT_EQ(alerts.size(), 1) << qPrintable(alerts.join(u'|'));
    devices->plug(AudioDevices::Direction::Input, microphone);
    UserAlert::presenter() = {};
    UserDefaults::setDefaultRecordingControllerType(TakeStarter::AtOnce);
    finish();
}

TEST_F(RecordingSessionTest, TellsWhenTheMicrophoneHasGoneBetweenTwoTakes) {
    registerSharedClasses();
    const AudioPort earbuds{.type = AudioPortType::Usb, .uid = "earbuds", .name = "Earbuds", .channels = 1};
    const auto manager = AudioSessionManager::sharedAudioSessionManager();
    const auto choose = [&](const QString &uid) {
        for (const auto &input : manager->allAvailableInputs())
            if (input->portID() == uid)
                UserDefaults::setDefaultInputAudioSource(KeyedArchive::archive(variantOf(input)));
        MainLoop::shared().runPending();
    };
    const QString identifier = u"RecordingInputChanged"_s;
    const auto told = [&] { return NoticeSchedule::shared()->waiting().value(identifier).text; };
    const QString microphone = manager->allAvailableInputs().first()->portID();
    const QString notice = u"Recording goes on with another microphone: Microphone"_s;
    const struct {
        const char *name;
        bool isChosen;
        std::function<void()> happens;
        QString notice;
    } cases[] = {
        {"the system's choice", false, [&] { devices->unplug(earbuds.uid); }, notice},
        {"the settings' choice", true, [&] { devices->unplug(earbuds.uid); }, notice},
        {"another choice", true, [&] { choose(microphone); }, {}},
        {"another choice, once it has gone", true,
            [&] {
                devices->unplug(earbuds.uid);
                choose(microphone);
            },
            {}},
    };
    for (const auto &[name, isChosen, happens, expected] : cases) {
        SCOPED_TRACE(name);
        UserDefaults::setDefaultInputAudioSource({});
        devices->plug(AudioDevices::Direction::Input, earbuds);
        MainLoop::shared().runPending();
        if (isChosen)
            choose(earbuds.uid);
        NoticeSchedule::shared()->cancel(identifier);
        session->beginNew();
        for (const bool isSecond : {false, true}) {
            session->record();
            ASSERT_TRUE(wait([&] { return coordinator->isTaking(); }));
            advance(1);
            finishWork();
            EXPECT_EQ(manager->inputRouteUID(), isSecond ? microphone : earbuds.uid);
            EXPECT_EQ(told(), isSecond ? expected : QString());
            session->starter()->stop();
            if (!isSecond)
                happens();
            MainLoop::shared().runPending();
        }
        finish();
        devices->unplug(earbuds.uid);
    }
    UserDefaults::setDefaultInputAudioSource({});
    MainLoop::shared().runPending();
}

TEST_F(RecordingSessionTest, TellsOfAPauseThatNobodyHasPressed) {
    const auto notices = [] {
        QStringList texts;
        const auto waiting = NoticeSchedule::shared()->waiting();
        for (auto notice = waiting.begin(); notice != waiting.end(); ++notice)
            if (notice.key().startsWith(u"RecordingResumed"))
                texts << notice->text;
        return texts;
    };
    const auto pause = [&] { coordinator->pauseUnseen(); };
    const auto goOn = [&] { coordinator->startUnseen(); };
    const auto pauseByKey = [&] { coordinator->pauseUnseen(true); };
    const auto goOnByKey = [&] { coordinator->startUnseen(true); };
    const auto stop = [&] { session->starter()->stop(); };
    const auto record = [&] { session->record(); };
    const struct {
        const char *name;
        std::function<void()> pauses;
        double seconds;
        std::function<void()> goesOn;
        bool isTold;
    } cases[] = {
        {"phone that rings", pause, 40, goOn, true},
        {"phone that forgets to let it go on", pause, 900, record, true},
        {"call on this machine", [&] { devices->interrupt(); }, 40, [&] { devices->endInterruption(true); },
            true},
        {"key", pauseByKey, 40, goOnByKey, false},
        {"headset that has a key for each", pause, 40, goOnByKey, false},
        {"key hours later", stop, 7200, goOnByKey, true},
        {"screen", stop, 7200, record, false},
    };
    session->beginNew();
    session->record();
    NoticeSchedule::shared()->change([](NoticeSchedule::Notices &waiting) { waiting.clear(); });
    qsizetype count = 0;
    AppLifecycle::shared()->setState(AppLifecycle::State::Inactive);
    for (const auto &[name, pauses, seconds, goesOn, isTold] : cases) {
        SCOPED_TRACE(name);
        ASSERT_TRUE(wait([&] { return coordinator->isTaking(); }));
        advance(1);
        pauses();
        MainLoop::shared().runPending();
        EXPECT_FALSE(coordinator->isTaking());
        MainLoop::shared().advance(seconds);
        goesOn();
        ASSERT_TRUE(wait([&] { return coordinator->isTaking(); }));
        EXPECT_EQ(notices().size(), count += isTold) << qPrintable(notices().join(u'|'));
    }
    EXPECT_TRUE(notices().first().startsWith(u"Recording goes on. It was paused from "));
    AppLifecycle::shared()->setState(AppLifecycle::State::Active);
    session->starter()->stop();
    finish();
}

TEST_F(RecordingSessionTest, FollowsTheOthersIntoTheCloudFolder) {
    const QTemporaryDir cloud;
    ASSERT_TRUE(QDir(cloud.path()).mkdir(u"Documents"_s));
    CloudContainer::setShared(make<CloudContainer>(Url::fromFilePath(cloud.path(), true)));
    const auto other = newMemo();
    saveSound(other->currentURL().path(), tone({44100, 1}, 1, 440));
    const auto memo = session->beginNew();
    session->record();
    ASSERT_TRUE(wait([&] { return coordinator->isTaking(); }));
    advance(1);
    // Its user would have to wait for the end of the recording, and couldn't end it.
    const auto moving = list->setRecordingsAreUbiquitous(true);
    EXPECT_TRUE(wait([&] { return moving->isComplete(); }));
    EXPECT_TRUE(other->isCurrentURLUbiquitous());
    EXPECT_FALSE(memo->isCurrentURLUbiquitous());
    list->setUseiCloud(true);
    MemoFolders::setUseiCloud(true);
    advance(1);
    session->starter()->stop();
    finish();
    EXPECT_TRUE(memo->isCurrentURLUbiquitous());
    expectSound(*memo, {{440, 2}});
    MemoFolders::setUseiCloud(false);
    CloudContainer::setShared(nullptr);
}

TEST_F(RecordingSessionTest, TellsWhoDoesntSeeTheWindowWhenNothingIsRecorded) {
    const AudioPort microphone = AudioSession::shared()->ports(AudioDevices::Direction::Input).first();
    const struct {
        const char *name;
        TakeStarter::Mode mode;
        std::function<void()> breaks;
        int alerts = 1;
    } cases[] = {
        {"unplugged microphone", TakeStarter::AtOnce, [&] { devices->unplug(microphone.uid); }},
        {"sound service that hangs", TakeStarter::AtOnce, [&] { devices->setStandingStill(true); }},
        {"sound service that ends", TakeStarter::AtOnce, [&] { devices->loseServices(); }},
        {"while it waits for sound", TakeStarter::BySound, [&] { devices->setStandingStill(true); }},
        {"media key", TakeStarter::AtOnce, [&] { coordinator->pauseUnseen(); }, 0},
        {"media key before the sound", TakeStarter::BySound, [&] { coordinator->pauseUnseen(); }, 0},
    };
    QStringList alerts;
    UserAlert::presenter() = [&](const UserAlert &alert) { alerts << alert.title + u' ' + alert.message; };
    const auto isTold = [] { return !noticeOfRecording().isEmpty(); };
    for (const auto &[name, mode, breaks, count] : cases) {
        SCOPED_TRACE(name);
        alerts.clear();
        frequency = mode == TakeStarter::BySound ? 0 : 440;
        UserDefaults::setDefaultRecordingControllerType(mode);
        const auto memo = session->beginNew();
        session->record();
        ASSERT_TRUE(wait([&] { return session->starter()->state() != TakeStarter::State::Starting; }));
        NotificationManager::sharedManager()->cancelRecordingStoppedNotification();
        ASSERT_TRUE(wait([&] { return !isTold(); }));
        advance(mode == TakeStarter::AtOnce ? 1 : 0);
        AppLifecycle::shared()->setState(AppLifecycle::State::Inactive);
        breaks();
        MainLoop::shared().advance(8);
        EXPECT_FALSE(session->isRecordingOrWaitingForActivation());
        EXPECT_TRUE(wait(isTold));
        EXPECT_EQ(alerts.size(), count) << qPrintable(alerts.join(u'|'));
        AppLifecycle::shared()->setState(AppLifecycle::State::Active);
        devices->setStandingStill(false);
        devices->resetServices();
        devices->plug(AudioDevices::Direction::Input, microphone);
        finish();
        if (mode == TakeStarter::AtOnce)
            expectSound(*memo, {{440, 1}});
    }
    UserAlert::presenter() = {};
    UserDefaults::setDefaultRecordingControllerType(TakeStarter::AtOnce);
}
