/*
 * Checks that whatever goes wrong is told in words that help, and in the same words wherever it
 * happens. The fixture gathers the titles and messages of alerts, so a test can provoke a failure,
 * wait for the alert and compare. The first test crosses the ways of writing a file with several
 * disk errors, the second takes the microphone away in different states of a take, and the third
 * asks for the remedy directly, without a failure behind it.
 */
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "Sonvera/Import/MemoImport.h"
#include "Sonvera/MemoActions/MemoDeletion.h"
#include "Sonvera/Recording/RecordingSession.h"
#include "Sonvera/Settings/CloudSetting.h"
#include "Sonvera/Settings/TrashViewController.h"
#include "Tests/Sonvera/Coordinator/CoordinatorTest.h"
#include "Tests/Support/FailingFileWrites.h"
#include "Tests/Support/SimulatedDisks.h"

#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Files/CloudContainer.h"

#include <QDir>

class FailuresTest : public CoordinatorTest {
protected:
    FailuresTest() {
        // Code that asks for the shared list gets the one of this test. The destructor takes it
        // back last, after the remaining work has ended.
        RecordingList::setSharedRecordingList(list);
        UserAlert::presenter() = [this](const UserAlert &alert) {
            titles << alert.title;
            alerts << alert.message;
        };
    }
    ~FailuresTest() override {
        finishWork();
        UserAlert::presenter() = {};
        RecordingList::setSharedRecordingList(nullptr);
    }
    // The sound goes into the file directly, so the memo has to read it anew before it is
    // committed.
    Recording::Pointer memoWithSound() {
        const auto memo = newMemo();
        saveSound(memo->currentURL().path(), tone({44100, 1}, 0.3, 440));
        memo->recalculateFileInfoData();
        EXPECT_TRUE(memo->commitSynchronously(true));
        finishWork();
        return memo;
    }
    /// Sound and timers go on meanwhile.
    static bool advanceUntil(const std::function<bool()> &condition) {
        // Looks first and moves time on by 0.05 seconds only if the condition doesn't hold yet, so
        // nothing advances when it is met from the start.
        return wait([&] {
            if (!condition())
                MainLoop::shared().advance(0.05);
            return condition();
        });
    }
    // Returns at once if an alert is there already, so clear the list before provoking a failure.
    bool waitForAlert() const {
        return advanceUntil([this] { return !alerts.isEmpty(); });
    }

    const QTemporaryDir folder;
    // Filled together: entries at the same place belong to the same alert.
    QStringList titles, alerts;
};

TEST_F(FailuresTest, SayTheSameEverywhere) {
    // EACCES and EROFS share a remedy, because in both cases the folder can't be written to.
    const struct {
        int number;
        const char *remedy;
    } failures[] = {
        {ENOSPC, "The disk is full. Empty the trash in the settings, under “More”, or delete other files, "
                 "then go on."},
        {EACCES, "The folder can’t be written to. Check who may change it, and whether its disk is locked."},
        {EROFS, "The folder can’t be written to. Check who may change it, and whether its disk is locked."},
        {ENOLCK, "The file is in use. Close it in other programs, or wait a moment, then try again."},
    };
    const auto session = make<RecordingSession>(coordinator);
    QDir().mkpath(folder.filePath(u"cloud/Documents"_s));
    CloudContainer::setShared(make<CloudContainer>(Url::fromFilePath(folder.filePath(u"cloud"_s), true)));
    ASSERT_TRUE(MemoFolders::claimCloudFolder());
    // Not called below, but alive while the cloud case switches its default on.
    const auto setting = make<CloudSetting>();
    const Url file = Url::fromFilePath(folder.filePath(u"Walk.m4a"_s), false);
    saveSound(file.path(), tone({44100, 1}, 0.3, 440));
    Recording::Pointer memo;
    UserDefaults::setAlwaysDeleteMemo(true);
    UserDefaults::setTrashcanEnabled(true);
    const auto trash = KTNSFileManagerTrash::defaultManager();
    // Set anew by each fillTrash(). The lambdas below hold it by reference and so see the file of
    // their own round; the same goes for the memo.
    Url trashed;
    const auto fillTrash = [&] {
        trashed = trash->baseURL().appendingPathComponent(u"Old.m4a"_s);
        saveSound(trashed.path(), tone({44100, 1}, 0.3, 440));
        ASSERT_TRUE(trash->registerItemAtFileURL(trashed, file));
    };
    const auto makeMemo = [&] { memo = memoWithSound(); };
    // First prepares runs on a working disk, then fails on a failing one. For the running take
    // fails is empty, since the take is already writing when the disk gives out.
    const struct {
        const char *name;
        std::function<void()> prepares, fails;
        // False for what only removes files; a disk that fails at writing wouldn't disturb it.
        bool writes = true;
    } ways[] = {
        {"first take", [&] { session->beginNew(); }, [&] { session->record(); }},
        {"further take", [&] { load(memoWithSound(), RecordingAudioManager::RecordingMode); },
            [&] { session->record(); }},
        {"running take",
            [&] {
                session->beginNew();
                session->record();
                // Waits until sound is really being taken, so that the failure strikes a take and
                // not its start.
                ASSERT_TRUE(wait([&] { return coordinator->isTaking(); }));
                advance(1);
            },
            [] {}},
        {"import", [] {}, [&] { MemoImport::importFiles(list, {file}); }},
        {"conversion", makeMemo, [&] { memo->convertToAAC(0); }},
        {"cloud", makeMemo, [&] { UserDefaults::setUseiCloud(true); }},
        {"into the trash", makeMemo, [&] { MemoDeletion::deleteRecordings({memo}, coordinator, nullptr); }},
        {"out of the trash", fillTrash, [&] { MemoImport::importFiles(list, {trashed}); }},
        {"emptying the trash", fillTrash, [] { TrashViewController::emptyTrash(); }, false},
    };
    for (const auto &[number, remedy] : failures)
        for (const auto &[name, prepares, fails, writes] : ways)
            // A disk refuses a file at once, or only what is written into it.
            for (const bool isAtOnce : {true, false}) {
                if (!isAtOnce && !writes)
                    continue;
                SCOPED_TRACE(
                    testing::Message() << name << ": " << strerror(number) << (isAtOnce ? ", at once" : ""));
                prepares();
                // What the preparation may have reported doesn't count.
                alerts.clear();
                {
                    // Lives until the end of this block only, so that the session below is
                    // finished on a disk that works again.
                    std::unique_ptr<FileWrites> disk;
                    if (isAtOnce)
                        disk = std::make_unique<RefusingDisk>(QDir::tempPath(), number);
                    else
                        disk = std::make_unique<FailingFileWrites>(1, number);
                    fails();
                    EXPECT_TRUE(waitForAlert());
                    finishWork();
                }
                // Each alert is checked, not just the first; that there is one at all was checked
                // above.
                for (const QString &alert : std::as_const(alerts))
                    EXPECT_TRUE(alert.contains(QString::fromUtf8(remedy))) << qPrintable(alert);
                // Called in each round, so that no take reaches into the next one.
                session->finish();
                finishWork();
            }
    // The container is shared by the process and lies in a folder that goes away with this test.
    CloudContainer::setShared(nullptr);
}

TEST_F(FailuresTest, SayTheSameWheneverTheMicrophoneIsLost) {
    using State = TakeStarter::State;
    // A copy, since the port is needed again to plug the microphone back in after each round.
    const AudioPort microphone = devices->ports(AudioDevices::Direction::Input).first();
    const auto session = make<RecordingSession>(coordinator);
    const struct {
        TakeStarter::Mode mode;
        /// When it goes; Off for before the start.
        State state;
        // Until a take is running, nothing has been recorded that could stop, so waiting and
        // counting down count as a failed start.
        const char *title;
    } cases[] = {
        {TakeStarter::AtOnce, State::Off, "Can’t record"},
        {TakeStarter::AtOnce, State::Recording, "Recording stopped"},
        {TakeStarter::BySound, State::Off, "Can’t record"},
        {TakeStarter::BySound, State::WaitsForSound, "Can’t record"},
        {TakeStarter::BySound, State::Recording, "Recording stopped"},
        {TakeStarter::ByTimer, State::CountsDown, "Can’t record"},
    };
    // One second is enough for the countdown to be caught while it runs.
    UserDefaults::setDefaultRecordingActivationTimer(1);
    for (const auto &[mode, state, title] : cases) {
        SCOPED_TRACE(testing::Message() << "mode " << mode << ", state " << int(state));
        UserDefaults::setDefaultRecordingControllerType(mode);
        // Silence keeps a start by sound waiting; 440 Hz sets it off.
        frequency = state == State::WaitsForSound ? 0 : 440;
        session->beginNew();
        alerts.clear();
        titles.clear();
        // For Off the microphone goes first and recording is tried afterwards, further below;
        // otherwise recording begins here and the microphone goes once the state is reached.
        if (state != State::Off)
            session->record();
        // The init capture makes an ordinary variable of the structured binding, which some
        // compilers don't let a lambda capture by reference.
        ASSERT_TRUE(advanceUntil([&, state = state] { return session->starter()->state() == state; }));
        devices->unplug(microphone.uid);
        if (state == State::Off)
            session->record();
        EXPECT_TRUE(waitForAlert());
        finishWork();
        // Comparing whole lists also rules out a second alert for the same loss.
        EXPECT_EQ(titles, QStringList(QString::fromUtf8(title)));
        EXPECT_EQ(alerts,
            QStringList(
                u"No microphone is connected. Connect one, or choose another one, then try again."_s));
        EXPECT_FALSE(session->isRecordingOrWaitingForActivation());
        devices->plug(AudioDevices::Direction::Input, microphone);
        session->finish();
        finishWork();
    }
    // Defaults outlast the test, so the way of starting is set back to AtOnce.
    UserDefaults::setDefaultRecordingControllerType(TakeStarter::AtOnce);
}

TEST_F(FailuresTest, KnowWhatHelpsAgainstTheirCause) {
    using Sound = UserAlert::Sound;
    const Error full = Error::cocoa(CocoaError::FileWriteOutOfSpace);
    const Error unreadable = Error::fromErrno(EACCES, u"/memo.m4a"_s);
    // The cause decides, not the outermost error: an unknown error with a full disk underneath
    // gets the advice for the disk. An error with that same code but a text of its own keeps its
    // text. EACCES with a path is about a file even while recording; without one it is about the
    // microphone. ENODEV means a microphone when recording and a speaker when playing.
    const struct {
        Error error;
        Sound sound;
        // Empty if there must be no advice at all.
        const char *begin;
    } cases[] = {
        {Error(u"Other"_s, 1, u"Stopped"_s).withUnderlying(full), Sound::None, "The disk is full."},
        {Error(CocoaErrorDomain, full.code(), u"The server is full."_s), Sound::None, "The server is full."},
        {unreadable, Sound::Recording, "The file may not be opened."},
        {Error::url(UrlError::NotConnectedToInternet), Sound::None, "The server can’t be reached."},
        {Error::cocoa(CocoaError::UbiquityServerNotAvailable), Sound::None, "The cloud folder can’t"},
        {Error::posix(EACCES), Sound::Recording, "Sonvera may not use the microphone."},
        {Error::posix(ENODEV), Sound::Recording, "No microphone is connected."},
        {Error::fromErrno(ENODEV, u"/memo.m4a"_s, true), Sound::Recording, ""},
        {Error::posix(EBUSY), Sound::Recording, "Check that a microphone is connected"},
        {Error::posix(ENODEV), Sound::Playing, "There is no speaker."},
        {Error::posix(ECONNRESET), Sound::Playing, "The system’s sound service"},
        {Error::posix(ECONNRESET), Sound::None, ""},
    };
    for (const auto &[error, sound, begin] : cases) {
        const QString remedy = UserAlert::remedyFor(error, sound), wanted = QString::fromUtf8(begin);
        // Needs both branches, since each string starts with an empty one and an unwanted remedy
        // would pass unnoticed.
        EXPECT_TRUE(wanted.isEmpty() ? remedy.isEmpty() : remedy.startsWith(wanted)) << qPrintable(remedy);
    }
}
