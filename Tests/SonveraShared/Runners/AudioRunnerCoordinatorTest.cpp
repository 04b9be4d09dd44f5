/*
 * Runs the player and the recorder coordinators on simulated audio devices, with a screen that
 * merely remembers what it is told. A test starts a coordinator on a file in a temporary folder,
 * acts on it directly or through the screen's delegate, and lets the main loop run until a
 * condition holds. The end is reported through the completion from finished(), which fills
 * results, place, wasRunning and error. Stopping may still have to write and rename the file, so
 * tests wait for results before they read it again from the disk.
 */
#include "InHouseLibrary/Interface/Lists/KTUIValueSelectorCoordinator.h"
#include "Platform/AudioDevices/SimulatedAudioDevices.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "SonveraShared/Audio/AudioDeviceSelectorCoordinator.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Runners/AudioPlayerCoordinator.h"
#include "SonveraShared/Runners/AudioRecorderCoordinator.h"
#include "Tests/Support/FailingFileWrites.h"
#include "Tests/Support/InterfaceTest.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/Sounds.h"

#include <QDir>
#include <QTemporaryDir>

using Result = AudioRunnerCoordinator::Result;

namespace {

/// Shows nothing and remembers what it's told.
class Screen : public ViewController, public AudioRecorderController, public AudioPlayerController {
public:
    void setAudioRunner(AudioRunnerCoordinator *runner) override { this->runner = runner; }
    void setDelegate(AudioRunnerControllerDelegate *delegate) override { this->delegate = delegate; }
    void setAudioMetadata(const AudioFileMetadata &metadata) override { this->metadata = metadata; }
    void setAudioRunnerState(const AudioRunnerState &state) override { this->state = state; }
    void setAudioMetersValues(const AudioMetersValues &values) override { meters = values; }
    void showErrorMessage(const QString &message) override {
        // Writing happens in the background, but the interface may be touched from the main thread
        // alone.
        EXPECT_TRUE(MainLoop::shared().isMainThread());
        errors << message;
    }
    void setInputSource(const KTAVAudioDevice::Pointer &device) override { input = device; }
    void setMonitoringDestination(const KTAVAudioDevice::Pointer &) override {}
    void setOutputDestination(const KTAVAudioDevice::Pointer &device) override { output = device; }

    // Borrowed, as is the delegate: the screen doesn't keep the coordinator alive. The coordinator
    // sets this back to null when it ends.
    AudioRunnerCoordinator *runner = nullptr;
    AudioRunnerControllerDelegate *delegate = nullptr;
    AudioFileMetadata metadata;
    AudioRunnerState state;
    AudioMetersValues meters;
    KTAVAudioDevice::Pointer input, output;
    QStringList errors;
};

class AudioRunnerCoordinatorTest : public InterfaceTest {
protected:
    AudioRunnerCoordinatorTest() {
        // Has to come before a coordinator is made, so that sound goes to the simulated devices
        // and not to real ones.
        AudioSession::setShared(make<AudioSession>(devices));
        // A sine of half the full level at about 440 Hz, since 2764.6 is 440 times two pi. Samples
        // are interleaved: with two channels, samples 4 and 5 both belong to frame 2 and get the
        // same value. The position carries the phase from one call to the next.
        devices->setGenerator([](float *samples, qint64 frames, qint64 position, AudioFormat format) {
            for (qint64 i = 0; i < frames * format.channels; ++i)
                samples[i] = float(
                    0.5 * std::sin(2764.6 * double(position + i / format.channels) / format.sampleRate));
        });
        for (const QString &name : {u"AudioRecorderViewController"_s, u"AudioPlayerViewController"_s})
            ClassRegistry::shared().add(
                name, [this] { return screen = make<Screen>(); }, KTUIControllerPurpose);
        registerValueSelectors();
        registerAudioDeviceSelector();
        window->setRootViewController(root);
    }
    static bool wait(const std::function<bool()> &condition) {
        // Returns false when the time is up before the condition holds, so callers have to check
        // the result.
        return MainLoop::shared().runUntil(condition, 60);
    }
    // The callback writes into the fixture, which therefore has to outlive the coordinator's work.
    // Results are collected in a list so that a second report would show.
    AudioRunnerCoordinator::Completion finished() {
        return [this](Result result, const Url &url, bool wasRunning, const Error &error) {
            results << result;
            place = url;
            this->wasRunning = wasRunning;
            this->error = error;
        };
    }
    Url url(const QString &name) const { return Url::fromFilePath(folder.filePath(name), false); }
    std::shared_ptr<AudioPlayerCoordinator> play(const QString &name, double seconds = 10) {
        saveSound(folder.filePath(name), tone({44100, 1}, seconds, 440));
        const auto coordinator = make<AudioPlayerCoordinator>(root, url(name), finished());
        coordinator->startCoordinator();
        // The file is opened in the background, so there is no runner right after the start.
        EXPECT_TRUE(wait([&] { return coordinator->audioRunner() != nullptr; }));
        settle();
        return coordinator;
    }
    // Returns without waiting, unlike play(): the recording itself may begin later, and a test has
    // to wait for a rate of 1.
    std::shared_ptr<AudioRecorderCoordinator> record(const QString &name, const QString &title) {
        const auto coordinator = make<AudioRecorderCoordinator>(
            root, url(name), AudioFileMetadata::metadataWithTitle(title), finished());
        coordinator->startCoordinator();
        return coordinator;
    }
    // Goes in steps of a tenth of a second, so that sound, timers and callbacks due in between get
    // their turn in order.
    static void advance(double seconds) {
        for (; seconds > 0; seconds -= 0.1)
            settle(0.1);
    }

    const std::shared_ptr<SimulatedAudioDevices> devices = std::make_shared<SimulatedAudioDevices>();
    const std::shared_ptr<ViewController> root = make<ViewController>();
    const QTemporaryDir folder;
    std::shared_ptr<Screen> screen;
    QList<Result> results;
    Url place;
    bool wasRunning = false;
    Error error;
};

} // namespace

TEST_F(AudioRunnerCoordinatorTest, RecordsAtOnceAndNamesTheFileAtTheEnd) {
    const auto coordinator = record(u"new.wav"_s, u"Talk"_s);
    ASSERT_TRUE(screen);
    // Time has to move on within the condition, because the recording begins after the start sound
    // has played.
    ASSERT_TRUE(wait([&] {
        settle(0.1);
        return screen->state.rate == 1;
    }));
    screen->runner->setMeteringEnabled(true);
    advance(2);
    screen->delegate->selectInput();
    settle();
    EXPECT_NE(screen->presentedViewController(), nullptr);
    // Asking for the input shows a list of devices on top of the screen.
    EXPECT_TRUE(screen->input);
    EXPECT_EQ(screen->state.mode, AudioRunnerState::Mode::Recorder);
    EXPECT_EQ(screen->meters.meteredChannelsCount, 1);
    // The generated sine averages about -9 dB, so -20 tells it from silence with room to spare.
    EXPECT_GT(screen->meters.averagePower[0], -20);
    // The time is a value and its timescale, here 1/1, one second. Two seconds are recorded by
    // now, so the bookmark lies within the sound.
    screen->delegate->addBookmarkAtTime({1, 1});
    Error refused;
    // A recording can't run at double speed. The call must say so through its error and not just
    // ignore the rate.
    EXPECT_FALSE(coordinator->audioRunner()->setRate(2, &refused));
    EXPECT_TRUE(refused.is(CocoaErrorDomain, CocoaError::FeatureUnsupported));

    coordinator->stopCoordinator();
    ASSERT_TRUE(wait([&] { return !results.isEmpty(); }));
    EXPECT_EQ(results, QList<Result>{Result::Recorded});
    EXPECT_TRUE(wasRunning);
    EXPECT_FALSE(error) << qPrintable(error.localizedDescription());
    // Recorded as new.wav; the title becomes the file name when the recording ends.
    EXPECT_EQ(place.lastPathComponent(), u"Talk.wav"_s);
    const auto metadata = AudioFileMetadata::metadataWithURL(place);
    EXPECT_EQ(metadata.title, u"Talk"_s);
    ASSERT_TRUE(metadata.bookmarkList);
    EXPECT_EQ(metadata.bookmarkList->count(), 1);
    // Nothing may hold on to the devices or the coordinator after the end.
    EXPECT_EQ(screen->runner, nullptr);
    EXPECT_FALSE(AudioSession::shared()->isActive());
}

TEST_F(AudioRunnerCoordinatorTest, OpensAFormatWithoutRoomForBookmarksWithItsTitle) {
    const QString name = u"walk.mp3"_s;
    saveSound(folder.filePath(name), tone({44100, 1}, 1, 440));
    // The file gets a title and no list of bookmarks. Opening it must not turn the missing list
    // into an error message.
    ASSERT_TRUE(
        RecordingFile::recordingFileWithURL(url(name))->writeMetadata({u"A walk"_s, {}, {}, nullptr}));
    const auto coordinator = make<AudioPlayerCoordinator>(root, url(name), finished());
    coordinator->startCoordinator();
    ASSERT_TRUE(wait([&] { return coordinator->audioRunner() != nullptr; }));
    settle();
    EXPECT_EQ(screen->metadata.title, u"A walk"_s);
    EXPECT_EQ(screen->errors, QStringList());
}

TEST_F(AudioRunnerCoordinatorTest, RecordsThoughTheStartSoundCantPlay) {
    // The start sound is the first to open a device, so the single refusal hits it and not the
    // recording.
    devices->refuse(SimulatedAudioDevices::Operation::Open, Error::cocoa(CocoaError::FileReadUnknown), 1);
    const auto coordinator = record(u"new.wav"_s, u"Talk"_s);
    EXPECT_TRUE(wait([&] {
        settle(0.1);
        return coordinator->audioRunner() && coordinator->audioRunner()->rate() == 1;
    }));
    // A pause while the sound plays holds.
    coordinator->pause();
    // Starting again plays the sound before it records, so the second pause falls into that time.
    // The 3 seconds below are enough for a forgotten start to show.
    coordinator->start();
    coordinator->pause();
    advance(3);
    EXPECT_EQ(coordinator->audioRunner()->rate(), 0);
    coordinator->stopCoordinator();
    EXPECT_TRUE(wait([&] { return !results.isEmpty(); }));
}

TEST_F(AudioRunnerCoordinatorTest, SkipsFromBookmarkToBookmark) {
    const auto coordinator = play(u"Memo.wav"_s);
    for (const int second : {2, 5})
        coordinator->addBookmarkAtTime({second, 1});
    const auto runner = coordinator->audioRunner();
    // A negative value for from means going on from where the last skip ended; pause is the time
    // that passes before the skip, and isAnywhere is what the call must return.
    const struct {
        double from, pause;
        int direction;
        double to;
        bool isAnywhere;
    } skips[] = {
        {1, 2, 1, 2, true},
        {-1, 0.1, 1, 5, true},
        {-1, 0.1, 1, 10, true},
        {-1, 0.1, 1, 10, false},
        {-1, 2, -1, 5, true},
        {0.1, 2, -1, 0, false},
        {1, 2, -1, 0, true},
    };
    for (const auto &skip : skips) {
        settle(skip.pause);
        // The player is not running, so the position stays where it is during the pause before it.
        if (skip.from >= 0)
            runner->setCurrentTime(MediaTime::fromSeconds(skip.from, 1000));
        // Going back from 0.1 lands on 0 but returns false, as the start was as good as reached;
        // from 1 the same way counts as a move.
        EXPECT_EQ(runner->skipToBookmarkInDirection(skip.direction), skip.isAnywhere) << skip.to;
        EXPECT_NEAR(runner->currentTime().seconds(), skip.to, 0.002);
    }
    coordinator->stopCoordinator();
    EXPECT_TRUE(wait([&] { return !results.isEmpty(); }));
}

TEST_F(AudioRunnerCoordinatorTest, RenamesAndWritesWhileTheScreenStays) {
    // Takes the name that the memo is to get later, so the rename has to find another one.
    saveSound(folder.filePath(u"Taken.wav"_s), tone({44100, 1}, 1, 440));
    const auto coordinator = play(u"Memo.wav"_s);
    coordinator->setCurrentTime({3, 1});
    screen->delegate->renameAudioFile();
    settle();
    ASSERT_NE(screen->presentedViewController(), nullptr);
    // Leaving the dialog without an answer must change nothing, as the checks below start from the
    // old name.
    screen->presentedViewController()->dismiss();
    settle();
    const auto save = [&](const QString &title) {
        coordinator->setAudioMetadata(coordinator->audioMetadata().metadataByChangingTitle(title), true);
        // Empty until the callback has come, which tells "not yet" from "not renamed". The
        // callback holds a reference to it, so the lambda must not return before the wait is over.
        std::optional<bool> wasRenamed;
        coordinator->updateFileMetadataIfNeeded([&](const Url &url, bool renamed, const Error &error) {
            EXPECT_FALSE(error) << qPrintable(error.localizedDescription());
            EXPECT_EQ(AudioFileMetadata::metadataWithURL(url).title, coordinator->audioMetadata().title);
            wasRenamed = renamed;
        });
        // Comes too late for the first writing.
        coordinator->addBookmarkAtTime({1, 1});
        // Waits for the runner too, because the next steps need the file to be open again after
        // writing.
        EXPECT_TRUE(wait([&] { return wasRenamed && coordinator->audioRunner(); }));
        return wasRenamed;
    };
    // The title equals the name the file already has, so it is written without a rename.
    EXPECT_EQ(save(u"Memo"_s), false);
    EXPECT_EQ(save(u"Taken"_s), true);
    EXPECT_EQ(coordinator->fileURL().lastPathComponent(), u"Taken 2.wav"_s);
    // The file was opened anew under its new name, and the listener must not notice: the position
    // of 3 seconds is kept.
    EXPECT_EQ(coordinator->audioRunner()->currentTime().seconds(), 3);
    coordinator->stopCoordinator();
    ASSERT_TRUE(wait([&] { return !results.isEmpty(); }));
    // The last thing written is a bookmark, but the rename earlier in the session decides what is
    // reported.
    EXPECT_EQ(results, QList<Result>{Result::Renamed});
    EXPECT_EQ(place, coordinator->fileURL());
}

TEST_F(AudioRunnerCoordinatorTest, KeepsWhatCouldNotBeWritten) {
    const auto coordinator = play(u"Memo.wav"_s);
    coordinator->addBookmarkAtTime({1, 1});
    {
        // Writing fails only within this block. Going to the background is what sets off the
        // saving here.
        const FailingFileWrites full(1);
        AppLifecycle::shared()->setState(AppLifecycle::State::Background);
        EXPECT_TRUE(wait([&] { return !screen->errors.isEmpty(); }));
    }
    // The failed write must leave the change pending, so that the stop below tries again and
    // succeeds.
    EXPECT_TRUE(coordinator->needsFileMetadataUpdate());
    AppLifecycle::shared()->setState(AppLifecycle::State::Active);
    coordinator->stopCoordinator();
    ASSERT_TRUE(wait([&] { return !results.isEmpty(); }));
    EXPECT_FALSE(error);
    const auto bookmarks = AudioFileMetadata::metadataWithURL(place).bookmarkList;
    EXPECT_TRUE(bookmarks && bookmarks->count() == 1);
}

TEST_F(AudioRunnerCoordinatorTest, ACancelledSaveIsNoSuccess) {
    const auto coordinator = play(u"Memo.wav"_s);
    coordinator->addBookmarkAtTime({1, 1});
    std::optional<Error> told;
    // Cancelled right after it began. The callback must still come, and with an error, or a caller
    // would take the bookmark for saved.
    coordinator->updateFileMetadataIfNeeded([&](const Url &, bool, const Error &error) { told = error; })
        ->cancel();
    ASSERT_TRUE(wait([&] { return told && coordinator->audioRunner(); }));
    EXPECT_TRUE(told->isCancelled());
    // The bookmark is still waiting to be written. The screen shows no message, because cancelling
    // is not a failure.
    EXPECT_TRUE(coordinator->needsFileMetadataUpdate());
    EXPECT_TRUE(screen->errors.isEmpty());
    coordinator->stopCoordinator();
    ASSERT_TRUE(wait([&] { return !results.isEmpty(); }));
}

TEST_F(AudioRunnerCoordinatorTest, SavesATitleWhenTheProgramQuitsWhileItPlays) {
    const auto coordinator = play(u"Memo.wav"_s);
    ASSERT_TRUE(coordinator->start());
    // The title differs from the file name, so saving includes a rename while the file is being
    // played.
    coordinator->setAudioMetadata(coordinator->audioMetadata().metadataByChangingTitle(u"Walk"_s), true);
    const auto &lifecycle = AppLifecycle::shared();
    NotificationCenter::defaultCenter().post(AppLifecycle::willQuit, lifecycle);
    // As on quitting, when nothing else is waited for.
    lifecycle->finishBackgroundTasks(60);
    EXPECT_EQ(AudioFileMetadata::metadataWithURL(url(u"Walk.wav"_s)).title, u"Walk"_s);
    EXPECT_EQ(results, QList<Result>{Result::Renamed});
}

TEST_F(AudioRunnerCoordinatorTest, DeletesTheFile) {
    // In the second round the file has already gone. The wish is fulfilled all the same, so that
    // counts as deleted too.
    for (const bool isThere : {true, false}) {
        const auto coordinator = play(u"Memo.wav"_s);
        // Leaves a change unsaved: it must be dropped with the file, as writing it would bring the
        // file back.
        coordinator->addBookmarkAtTime({1, 1});
        if (!isThere)
            QFile::remove(coordinator->fileURL().path());
        results.clear();
        screen->delegate->deleteAudioFile();
        ASSERT_TRUE(wait([&] { return !results.isEmpty(); }));
        EXPECT_EQ(results, QList<Result>{Result::Deleted});
        EXPECT_FALSE(QFile::exists(coordinator->fileURL().path()));
        settle();
    }
}

TEST_F(AudioRunnerCoordinatorTest, AFileOutOfReachIsNotDeleted) {
    const QString place = folder.filePath(u"Disk"_s), elsewhere = folder.filePath(u"Elsewhere"_s);
    ASSERT_TRUE(QDir().mkdir(place));
    const auto coordinator = play(u"Disk/Memo.wav"_s);
    QFile::rename(place, elsewhere);
    // A link that points to itself can't be followed, so looking for the file fails with an error
    // that differs from "not there". It stands for a disk that is out of reach, where the file may
    // still exist.
    QFile::link(place, place);
    screen->delegate->deleteAudioFile();
    ASSERT_TRUE(wait([&] { return !screen->errors.isEmpty(); }));
    // After the refusal the session goes on, and stopping it later reports an unchanged file, not
    // a deleted one.
    EXPECT_TRUE(coordinator->isRunning());
    coordinator->stopCoordinator();
    ASSERT_TRUE(wait([&] { return !results.isEmpty(); }));
    EXPECT_EQ(results, QList<Result>{Result::Unchanged});
    EXPECT_TRUE(QFile::exists(elsewhere + u"/Memo.wav"_s));
}

TEST_F(AudioRunnerCoordinatorTest, GoesOnAfterAnInterruptionThatSaysSo) {
    // A minute of sound, so that the player doesn't reach the end by itself and stop for that
    // reason.
    const auto coordinator = play(u"Memo.wav"_s, 60);
    for (const bool shouldResume : {true, false}) {
        ASSERT_TRUE(coordinator->start());
        settle(0.5);
        devices->interrupt();
        settle(0.5);
        // The interruption stops the sound in both rounds. Whether it goes on afterwards depends
        // on what the system says at the end of it.
        EXPECT_EQ(coordinator->audioRunner()->rate(), 0);
        devices->endInterruption(shouldResume);
        settle(0.5);
        EXPECT_EQ(coordinator->audioRunner()->rate(), shouldResume ? 1 : 0);
        // Brings both rounds to the same state, so the next start() begins from a pause.
        coordinator->pause();
    }
    coordinator->stopCoordinator();
    EXPECT_TRUE(wait([&] { return !results.isEmpty(); }));
}
