/*
 * Drives one SonveraAppDelegate through a whole life of the program in a single test: launch,
 * opened files and addresses, lock, recording, closing and termination. Simulated audio devices, a
 * local peer server and a temporary folder take the place of the outside world. The steps share
 * the same window, coordinator, memo list and settings, so each starts from what the one before
 * left, and their order matters. Much of the work is finished on queues, so results are mostly
 * awaited by running the main loop; where a check follows at once, the effect has to be there when
 * the call returns.
 */
#include "Sonvera/Launch/SonveraAppDelegate.h"

#include "InHouseLibrary/Foundation/Application/KTLibrarySettings.h"
#include "InHouseLibrary/Foundation/Files/SQLite.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Services/KTCheckIn.h"
#include "InHouseLibrary/Services/KTNSLockCodesManager.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/AudioDevices/AudioSession.h"
#include "Platform/AudioDevices/SimulatedAudioDevices.h"
#include "Platform/Files/Containers.h"
#include "Platform/Interface/AlertController.h"
#include "Platform/Interface/TextField.h"
#include "Platform/Interface/UserPresence.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Linux/NoticeSchedule.h"
#include "Sonvera/Coordinator/MissingWords.h"
#include "Sonvera/MemoDetail/TitleAndTagsSheets.h"
#include "Sonvera/Serving/SVWebDAVRecordingServer.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/TagList.h"
#include "SonveraShared/Model/UserActivityManager.h"
#include "SonveraShared/Settings/UserDefaults.h"
#include "Tests/Support/PeerServer.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/Sounds.h"

#include <QApplication>
#include <QScreen>
#include <QTemporaryDir>
#include <QTimer>

#include <gtest/gtest.h>

#include <semaphore>

namespace {
// Runs the main loop while it waits, so that queued work and timers go on. The result is false if
// the condition is still unmet at the limit, which is why callers wrap it in EXPECT_TRUE or, where
// later lines depend on it, ASSERT_TRUE.
bool wait(const std::function<bool()> &condition) {
    return MainLoop::shared().runUntil(condition, 60);
}
} // namespace

TEST(SonveraAppDelegate, OpensWhatItsUserOpens) {
    int count = 1;
    // QApplication keeps references to the count and the arguments, so both have to outlive it.
    // The name is an array because the arguments must be writable.
    char name[] = "test", *arguments[] = {name, nullptr};
    const QApplication application(count, arguments);
    const auto devices = std::make_shared<SimulatedAudioDevices>();
    // The program tells of silence, however long all this takes.
    devices->setGenerator([](float *samples, qint64 frames, qint64, AudioFormat format) {
        // The buffer holds one sample for each channel of a frame, hence the product.
        std::fill_n(samples, frames * format.channels, 0.1F);
    });
    // Has to precede the delegate, so that whatever asks for the shared session during launch gets
    // the simulated devices.
    AudioSession::setShared(make<AudioSession>(devices));
    const QTemporaryDir folder;
    // The positions 7 and 7.2 used further down have to lie within this sound.
    saveSound(folder.filePath(u"Über 1.wav"_s), tone({44100, 1}, 20, 440));
    // A folder of temporary files from an earlier run, dated far back. Launch is expected to
    // remove it, which is awaited below.
    const QString leftOver = KT_sharedTemporaryFileURLWithName({}).deletingLastPathComponent().path();
    FileManager::defaultManager().setAttributes(
        {{FileAttribute::modificationDate, QVariant::fromValue(Date(0))}}, leftOver);

    // From a larger screen.
    QWidget former;
    // On a screen 1920 wide, the right edge is 1919, so this window would begin at 1869 and have
    // only 51 of its 400 columns on the screen. The launched window must be moved back inside
    // entirely.
    former.setGeometry(
        QRect(QGuiApplication::primaryScreen()->geometry().topRight() - QPoint(50, 0), QSize(400, 500)));
    UserDefaults::standardUserDefaults().set(u"WindowGeometry"_s, former.saveGeometry());
    const PeerServer services{u"maker-services"_s};
    KTLibrarySettings::sharedSettings().setObject(services.firstLine(), u"ServicesURL"_s);
    FileManager::defaultManager().writeFile(
        R"({"msgs": [{"title": "News"}]})", services.folder().filePath(u"answer"_s));
    // The program ended while it transcribed a memo that others have deleted since.
    MissingWords::write({u"left"_s, u"gone"_s, u"en"_s, true, {}});
    // An administrator may have set this before the first start.
    UserDefaults::setWebDAVServerEnabled(true);
    UserDefaults::setWebDAVServerRequiresAuthentication(false);
    // Port 0 by convention leaves the choice to the system, so the test doesn't depend on a
    // certain port being free.
    UserDefaults::setWebDAVServerPreferedHTTPPort(0);
    const auto delegate = make<SonveraAppDelegate>();
    // Settings, services and leftovers above have to be in place by now, as launch is what reads
    // them.
    delegate->launch(folder.path(), {u"Über 1.wav"_s});
    const auto server = SVWebDAVRecordingServer::sharedServer();
    for (const auto &one : {server, SVWebDAVRecordingServer::sharedHTTPSServer()})
        one->setInterface(u"lo"_s);
    EXPECT_TRUE(wait([&] { return server->state() == KTNSHTTPServer::Running; }));
    UserDefaults::setWebDAVServerEnabled(false);
    const auto windows = QApplication::topLevelWidgets();
    // The widget made above for its geometry is a top level widget too; the cast passes over it
    // because it is no Window.
    const auto found =
        std::ranges::find_if(windows, [](QWidget *widget) { return dynamic_cast<Window *>(widget); });
    ASSERT_NE(found, windows.end());
    EXPECT_TRUE(QGuiApplication::primaryScreen()->geometry().contains((*found)->geometry()));
    const auto coordinator = RecordingAudioManager::sharedRecordingAudioManager();
    const auto list = RecordingListWithDBStorage::sharedRecordingList();
    // The file is taken in after launch has returned. Without a recording, the lines below would
    // dereference null.
    ASSERT_TRUE(wait([&] { return coordinator->recording() != nullptr; }));
    const auto memo = coordinator->recording();
    EXPECT_EQ(memo->title(), u"Über 1");
    // A file given at launch is selected but not played, and the user's own file stays where it
    // was.
    EXPECT_FALSE(coordinator->isRunning());
    EXPECT_TRUE(QFile::exists(folder.filePath(u"Über 1.wav"_s)));
    ASSERT_TRUE(wait([&] { return UserDefaults::firstRunDate().has_value(); }));
    EXPECT_TRUE(wait([&] { return !QFile::exists(leftOver); }));
    EXPECT_TRUE(wait([] { return MissingWords::all().isEmpty(); }));

    // What the maker tells comes after the welcome.
    auto &window = static_cast<Window &>(**found);
    // Looks anew at each call, and gives null when something other than an alert is on top.
    const auto alert = [&] { return std::dynamic_pointer_cast<AlertController>(window.topViewController()); };
    ASSERT_TRUE(wait([] { return !KTCheckIn::shared()->loginDictionary().isEmpty(); }));
    // The result is dropped on purpose: the condition also holds once 0.3 seconds are over. The
    // next line tells which of the two it was, so an alert that comes too early fails the test.
    wait([&, end = Date::now().addingSeconds(0.3)] { return alert() || end.secondsSinceNow() < 0; });
    EXPECT_FALSE(alert());
    window.topViewController()->dismiss();
    ASSERT_TRUE(wait([&] { return alert() != nullptr; }));
    EXPECT_EQ(alert()->title(), u"News"_s);
    alert()->choose(alert()->actions().first());

    const QString uid = memo->uid();
    // The escapes are UTF-8 bytes: %C3%9C is Ü, %20 a space and %5B an opening bracket, so the
    // second address names "Über 1.wav" and the search is for "über [1". The scheme counts
    // regardless of case, and "?show" selects a memo without playing it.
    const struct {
        QString address;
        bool isUnderstood, plays;
    } cases[] = {
        {u"sonvera:///memos/"_s + uid, true, true},
        {u"sonvera:///files/Documents/%C3%9Cber%201.wav"_s, true, true},
        {u"sonvera:///memos/"_s + uid + u"?show"_s, true, false},
        {u"SONVERA:///memos"_s, true, false},
        {u"sonvera:///memos?search=%C3%BCber%20%5B1"_s, true, false},
        {u"sonvera:///memos/unknown"_s, false, false},
        {u"sonvera:///create/more"_s, false, false},
        {u"https:///memos/"_s + uid, false, false},
    };
    for (const auto &[address, isUnderstood, plays] : cases) {
        // Otherwise a memo still playing from the address before would pass for one started by
        // this address.
        coordinator->stop();
        EXPECT_EQ(delegate->openURL(Url::fromString(address)), isUnderstood) << qPrintable(address);
        if (plays)
            wait([&] { return coordinator->isRunning(); });
        EXPECT_EQ(coordinator->isRunning(), plays) << qPrintable(address);
        // No address may add a memo; the one that names the file has to find the memo already made
        // from it.
        EXPECT_EQ(list->count(), 1);
    }
    for (const bool isEditing : {true, false}) {
        UserActivity activity =
            UserActivityManager::activityWithPartialType(UserActivityManagerPartialTypeOpenUID);
        // An activity of the right type is still refused as long as it names no memo. The update
        // below fills in memo, position and mode.
        EXPECT_FALSE(delegate->continueUserActivity(activity));
        UserActivityManager::updateUserActivity(activity, *memo, 7, isEditing);
        EXPECT_TRUE(delegate->continueUserActivity(activity));
        EXPECT_EQ(coordinator->mode(),
            isEditing ? RecordingAudioManager::RecordingMode : RecordingAudioManager::PlayingMode);
        ASSERT_TRUE(wait([&] { return coordinator->isReadyToStart(); }));
        EXPECT_EQ(coordinator->position(), 7);
        EXPECT_FALSE(coordinator->isRunning());
        // Lets the second pass begin without a recording, so that its mode and position can't be
        // left from the first.
        coordinator->setRecording(nullptr);
    }
    EXPECT_TRUE(delegate->openURL(Url::fromString(u"sonvera:///memos/"_s + uid)));
    EXPECT_TRUE(wait([&] { return coordinator->isRunning(); }));
    EXPECT_TRUE(delegate->continueUserActivity(UserActivityManager::pauseActivity()));
    EXPECT_FALSE(coordinator->isRunning());
    // A lid that is opened in a library lets nothing be heard.
    EXPECT_TRUE(delegate->openURL(Url::fromString(u"sonvera:///memos/"_s + uid)));
    // Playback has to be clearly beyond 7, the position set before, so that the check of the last
    // position below shows that going to the background stored a newer one.
    ASSERT_TRUE(wait([&] { return coordinator->isRunning() && coordinator->position() > 7.2; }));
    AppLifecycle::shared()->setState(AppLifecycle::State::Background);
    AppLifecycle::shared()->setState(AppLifecycle::State::Active);
    EXPECT_FALSE(coordinator->isRunning());
    EXPECT_GT(memo->lastPosition(), 7);

    QStringList alerts;
    // Collects messages instead of showing them. The comparison below is with the whole list, so a
    // second alert for the same address would fail too.
    UserAlert::presenter() = [&](const UserAlert &alert) { alerts << alert.message; };
    delegate->open(u"/"_s, {u"smb://host/memo.wav"_s});
    EXPECT_TRUE(wait([&] { return alerts == QStringList{u"smb://host/memo.wav"_s}; }));
    UserAlert::presenter() = {};
    // What would show or play a memo waits for the code; a new one is recorded beneath the lock.
    const auto &codes = KTNSLockCodesManager::sharedManager();
    codes->setLockCode(u"1234"_s, KTUILockViewControllerCodeKey);
    coordinator->stop();
    // The lock comes up when the program becomes active again after being inactive, so a new code
    // is followed by this round trip. The same round trip lifts it once the code is removed.
    AppLifecycle::shared()->setState(AppLifecycle::State::Active);
    AppLifecycle::shared()->setState(AppLifecycle::State::Inactive);
    AppLifecycle::shared()->setState(AppLifecycle::State::Active);
    EXPECT_TRUE(window.isLocked());
    // The address counts as understood even though it has to wait. Running what is pending gives a
    // playback that wrongly ignores the lock the chance to show itself.
    EXPECT_TRUE(delegate->openURL(Url::fromString(u"sonvera:///memos/"_s + uid)));
    MainLoop::shared().runPending();
    EXPECT_FALSE(coordinator->isRunning());
    // As a second start hands it over.
    delegate->open(u"/"_s, {u"sonvera:///create"_s});
    ASSERT_TRUE(wait([&] { return coordinator->isRunning() && coordinator->recording() != memo; }));
    EXPECT_TRUE(window.isLocked());
    codes->setLockCode({}, KTUILockViewControllerCodeKey);
    AppLifecycle::shared()->setState(AppLifecycle::State::Inactive);
    AppLifecycle::shared()->setState(AppLifecycle::State::Active);
    EXPECT_TRUE(wait([&] { return !window.isLocked(); }));
    // The memo asked for beneath the lock must not push the new recording aside once the lock is
    // gone.
    EXPECT_EQ(coordinator->mode(), RecordingAudioManager::RecordingMode);
    // What is opened meanwhile doesn't end the recording. After a pause by hand, another one begins.
    const auto recorded = coordinator->recording();
    ASSERT_TRUE(wait([&] { return coordinator->duration() > 0.1; }));
    // The entries build on each other: the call that the second one begins is ended by the third,
    // so that the pause there is one made by hand.
    const struct {
        const char *name;
        std::function<void()> happens;
        int newMemos;
    } states[] = {
        {"recording", [] {}, 0},
        {"call", [&] { devices->interrupt(); }, 0},
        {"paused",
            [&] {
                devices->endInterruption(true);
                coordinator->pause();
            },
            1},
    };
    for (const auto &[name, happens, newMemos] : states) {
        SCOPED_TRACE(name);
        happens();
        // One more for the opened file, and one for a new recording if the state allows it. With 2
        // memos in the list, the first state expects 2 + 1 + 0 = 3 and a tone of 440 + 30 = 470;
        // the last, starting at 4, expects 4 + 1 + 1 = 6 and a tone of 500.
        const auto count = list->count() + 1 + newMemos;
        // The same sound would be the same memo.
        saveSound(folder.filePath(u"Über 1.wav"_s), tone({44100, 1}, 20, 440 + 10 * double(count)));
        delegate->open(folder.path(), {u"sonvera:///create"_s, u"Über 1.wav"_s});
        ASSERT_TRUE(wait([&] { return list->count() == count; }));
        // A switch to another recording may still be queued when the count is right, so it is let
        // through before the comparison.
        MainLoop::shared().runPending();
        EXPECT_EQ(coordinator->recording() == recorded, newMemos == 0);
    }
    EXPECT_TRUE(wait([&] { return coordinator->isRunning(); }));

    // Who closes the window is asked first whether what runs may end, once.
    std::binary_semaphore canMerge(0);
    // Tries to close until the question is up, then once more, which must be refused as well. The
    // last action is the one that stays. A failed ASSERT leaves only this lambda, not the test, so
    // the caller goes on.
    const auto closeAndStay = [&](const QString &ending) {
        // The question before may still be about to go.
        ASSERT_TRUE(wait([&] { return !window.close() && alert(); }));
        EXPECT_FALSE(window.close());
        EXPECT_TRUE(alert()->message().contains(ending)) << qPrintable(alert()->message());
        alert()->choose(alert()->actions().last());
        EXPECT_TRUE(wait([&] { return !alert(); }));
    };
    closeAndStay(u"The recording ends"_s);
    EXPECT_TRUE(coordinator->isRunning());
    const auto paused = coordinator->recording();
    for (const bool isPaused : {false, true}) {
        if (isPaused)
            coordinator->pause();
        // While recording, the address is understood but changes nothing; once paused, it brings
        // up the memo.
        EXPECT_TRUE(delegate->openURL(Url::fromString(u"sonvera:///memos/"_s + uid + u"?show"_s)));
        EXPECT_EQ(coordinator->recording(), isPaused ? memo : paused);
    }
    EXPECT_GT(paused->duration(), 0);
    // Back in recording mode but not running, so the next question is about the merge and not
    // about a recording that ends.
    coordinator->setRecording(paused, RecordingAudioManager::RecordingMode);
    // Holds up the queue ahead of the merge, which therefore can't finish before the question is
    // asked. It must be released before the merge is awaited, or that wait would run to its limit.
    MemoWork::fileOperationQueue()->async([&] { canMerge.acquire(); });
    const auto merged = list->addRecordingMergingRecordingDescriptions(
        memo->recordingDescriptionsChangingPosition(0, 0, false), {.format = u"wav"_s}, u"Merged"_s);
    closeAndStay(u"merged, cut or converted"_s);
    canMerge.release();
    EXPECT_TRUE(wait([&] { return !merged->isBeingEdited(); }));

    // A sent memo whose time is over goes as soon as the user sets that.
    const auto memos = list->arrayCopy();
    // Picks one of the files taken in above. The first memo is left out because later steps still
    // need it.
    const auto sent = std::ranges::find_if(memos,
        [&](const auto &one) { return one != memo && one->title().startsWith(u"Über") && !one->isOpen(); });
    ASSERT_NE(sent, memos.end());
    (*sent)->setDate(Date(0));
    // Set on another thread while the main loop runs here, hence atomic.
    std::atomic<bool> isMarked = false;
    DispatchQueue::global()->async([&] {
        (*sent)->setSent((*sent)->stateOfNotes() + Recording::stateOfSound((*sent)->currentURL()));
        isMarked = true;
    });
    ASSERT_TRUE(wait([&] { return isMarked.load(); }));
    UserDefaults::setDeleteRecordingAfterSendAfter(1);
    EXPECT_TRUE(wait([&] { return (*sent)->isDeleted(); }));

    // Behind another program, the system may end this one at any moment.
    memo->setTitle(u"Just typed"_s);
    // Sent by hand, as no real switch of programs takes place. Pending work runs first so that it
    // can queue its writes, then the queue is drained, and the title is looked for in the database
    // itself rather than in the memo.
    Q_EMIT qApp->applicationStateChanged(Qt::ApplicationInactive);
    MainLoop::shared().runPending();
    MemoWork::fileOperationQueue()->drain();
    const auto rows = memo->database()->rows(false);
    EXPECT_TRUE(std::ranges::count(rows, u"Just typed"_s, &RecordingRow::title));

    // What stands in a sheet has reached its memo when the window finds out whether it may go.
    const SQLite::Database database = SQLite::open(list->databasePath(), std::chrono::seconds(5));
    const auto execute = [&](const char *text) { return SQLite::execute(database.get(), text); };
    // Makes every update of a recording fail. Closing must then be refused, though the title typed
    // into the sheet has already reached the memo in memory.
    ASSERT_TRUE(execute("CREATE TRIGGER full BEFORE UPDATE ON recordings BEGIN SELECT RAISE(ABORT,''); END"));
    presentTitleSheet(window.rootViewController(), memo);
    TextField *field = nullptr;
    // The assignment is part of the condition: the sheet gets its focus later, and the field is
    // null until then.
    ASSERT_TRUE(wait([&] { return (field = dynamic_cast<TextField *>(window.focusWidget())) != nullptr; }));
    field->setText(u"Entered"_s);
    EXPECT_FALSE(window.close());
    EXPECT_EQ(memo->title(), u"Entered"_s);
    // Nor does the window hang while something holds up the database.
    ASSERT_TRUE(execute("DROP TRIGGER full; BEGIN EXCLUSIVE"));
    field->setText(u"Entered anew"_s);
    bool isAlive = false;
    // The timer can fire only if closing itself keeps the event loop running, since nothing else
    // runs it before the check.
    QTimer::singleShot(200, [&] { isAlive = true; });
    EXPECT_FALSE(window.close());
    EXPECT_TRUE(isAlive);
    ASSERT_TRUE(execute("COMMIT"));
    // Beneath the lock, nobody can answer, nor see what fails.
    EXPECT_TRUE(isUserPresent());
    codes->setLockCode(u"1234"_s, KTUILockViewControllerCodeKey);
    AppLifecycle::shared()->setState(AppLifecycle::State::Inactive);
    AppLifecycle::shared()->setState(AppLifecycle::State::Active);
    ASSERT_TRUE(window.isLocked());
    coordinator->start();
    ASSERT_TRUE(wait([&] { return coordinator->isRunning(); }));
    // Reported by hand in place of a real failure. With the window locked, a scheduled notice has
    // to tell of it.
    coordinator->audioRecorderErrorDidOccur(nullptr, Error::posix(EIO));
    EXPECT_TRUE(NoticeSchedule::shared()->waiting().contains(u"RecordingStopped"_s));
    // Something must run again, because that is what a close would otherwise ask about. Here it
    // has to succeed without an answer.
    coordinator->start();
    ASSERT_TRUE(wait([&] { return coordinator->isRunning(); }));
    EXPECT_TRUE(wait([&] { return window.close(); }));
    // Nor does anybody when the system ends the program.
    window.show();
    QEvent quitting(QEvent::Quit);
    // Handled before the call returns, so the window has to be gone at once. It was shown again
    // because a closed one would pass anyway.
    QCoreApplication::sendEvent(qApp, &quitting);
    EXPECT_FALSE(window.isVisible());
    // Nor do those who get the files next read what its user has taken away.
    UserDefaults::setSuggestedTitles({u"Informant"_s, memo->title()});
    TagList::sharedList()->setTags({u"Informant"_s});
    AppLifecycle::shared()->setState(AppLifecycle::State::Background);
    // The name stands in no memo, so the background work drops it from the suggestions and the
    // tags, while the title still in use stays.
    AppLifecycle::shared()->finishBackgroundTasks(60);
    EXPECT_EQ(UserDefaults::suggestedTitles(), QStringList{memo->title()});
    EXPECT_TRUE(TagList::sharedList()->tags().isEmpty());
    AppLifecycle::shared()->setState(AppLifecycle::State::Terminating);
    EXPECT_FALSE(coordinator->isRunning());
}
