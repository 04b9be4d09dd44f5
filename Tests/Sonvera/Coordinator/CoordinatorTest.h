/*
 * Gives tests a recording coordinator that works on simulated sound devices and a manual clock,
 * with a database of its own. The microphone produces a sine tone, a test changes its frequency
 * between takes, and expectSound() later finds out from the memo's files which tone lies where.
 * Simulated time and real work on other threads run side by side, so the helpers advance the clock
 * in steps and wait for the coordinator to catch up. At the end the recording is let go first,
 * then its work is finished, then the database is closed.
 */
#pragma once

#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "Platform/Audio/RenderGraph.h"
#include "Platform/AudioDevices/SimulatedAudioDevices.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"
#include "Sonvera/Recording/TakeStarter.h"
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "SonveraShared/Settings/UserDefaults.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/Sounds.h"

#include <QTemporaryDir>

#include <gmock/gmock.h>

#include <cmath>
#include <numbers>

/// The sound devices of a test program, for the one session that there is.
inline const std::shared_ptr<SimulatedAudioDevices> &simulatedDevices() {
    // Made at the first call and kept for the whole program, since the audio session is shared
    // too.
    static const auto devices = [] {
        const auto devices = std::make_shared<SimulatedAudioDevices>();
        AudioSession::setShared(make<AudioSession>(devices));
        return devices;
    }();
    return devices;
}

/// A coordinator with a list of its own. The microphone hears a tone of `frequency`.
class CoordinatorTest : public testing::Test, public RecordingAudioManagerDelegate {
protected:
    // With 0 seconds, expectSound() works out the length.
    struct Stretch {
        double frequency, seconds;
    };

    /// By default with a new database.
    explicit CoordinatorTest(const QString &database = {}) {
        MainLoop::shared().useManualClock();
        AppLifecycle::shared()->setState(AppLifecycle::State::Active);
        // The devices outlive the fixture this points to; each new fixture puts its own generator
        // in place.
        devices->setGenerator([this](float *samples, qint64 frames, qint64, AudioFormat format) {
            for (qint64 frame = 0; frame < frames; ++frame, ++m_generated) {
                // Counts the frames handed out so far instead of using the position it is given,
                // so the tone runs on smoothly from one call to the next. At 440 Hz and 44100
                // frames a second, frame 441 is at 4.4 turns. A frequency of 0 gives silence.
                const double turns = frequency * double(m_generated) / format.sampleRate;
                std::fill_n(samples + frame * format.channels, format.channels,
                    float(0.5 * std::sin(2 * std::numbers::pi * turns)));
            }
        });
        // Settings are shared by the tests of a program, so what an earlier one chose is undone
        // here.
        UserDefaults::setCompressNewRecordings(false);
        UserDefaults::setAutoSplitRecordingTime(0);
        list = make<RecordingListWithDBStorage>(
            database.isEmpty() ? m_folder.filePath(u"memos.sql"_s) : database);
        coordinator->setRecordingList(list);
        // Points to the fixture but counts references to m_life, so releasing it never deletes the
        // fixture, and weak references expire together with m_life.
        coordinator->setDelegate(std::shared_ptr<CoordinatorTest>(m_life, this));
    }
    ~CoordinatorTest() override {
        // Letting go of the recording comes first, as finishWork() waits until the takes are
        // closed.
        coordinator->setRecording(nullptr);
        finishWork();
        // The temporary folder is declared after the list and so is removed before the list is
        // destroyed; the database must be closed by then.
        list->closeDatabase();
    }

    void recordingAudioManagerWillSplitRecording(
        RecordingAudioManager *, const Recording::Pointer &recording) override {
        splits.append(recording);
    }
    void recordingAudioManagerErrorDidOccur(
        RecordingAudioManager *, const Error &error, const QString &title) override {
        // The lists below have no lock, so errors have to come on the main thread.
        EXPECT_TRUE(MainLoop::shared().isMainThread());
        errors.append(error);
        errorTitles.append(title);
    }

    static bool wait(const std::function<bool()> &condition) {
        return MainLoop::shared().runUntil(condition, 60);
    }
    static void finishWork() {
        wait(TakeNotes::areAllClosed);
        // Work in one queue may put more into another, or wait for a timer. Four rounds let such a
        // chain pass through the queues several times, with 0.8 seconds of simulated time in all.
        for (int i = 0; i < 4; ++i) {
            WorkNotes::queue()->drain();
            MemoWork::fileOperationQueue()->drain();
            // What had to wait for a file is saved there.
            DispatchQueue::global()->drain();
            MainLoop::shared().advance(0.2);
        }
    }
    Recording::Pointer newMemo(const QString &title = u"Memo"_s, const QString &format = u"wav"_s) {
        const auto memo = list->addRecording();
        memo->setTitle(title);
        memo->setSampleRate(44100);
        memo->setNumberOfChannels(1);
        memo->setFileName(MemoFolders::uniqueFileNameWithExtension(format, title), false);
        return memo;
    }
    // A failure here ends just this function; the test that called it goes on.
    void load(const Recording::Pointer &memo, RecordingAudioManager::Mode mode) {
        coordinator->setRecording(memo, mode);
        ASSERT_TRUE(wait([&] { return coordinator->isReadyToStart(); }));
    }
    /// The simulated devices may be ahead of the recorder, but not for long.
    void advance(double seconds) {
        // For 1.2 seconds from position 0, the steps are 0.5, 0.5 and 0.2, and each waits for a
        // position above 0.39, 0.89 and 1.09. The goal is kept apart from the position reached, so
        // lagging behind in one step isn't carried into the next.
        double end = coordinator->position();
        for (double step; seconds > 0.001; seconds -= step) {
            step = std::min(seconds, 0.5);
            end += step;
            const double position = coordinator->position();
            MainLoop::shared().advance(step);
            // A position lower than before the step means that another memo or place is current,
            // as after a split. The old goal could then take until the time limit, so counting
            // goes on from the new position.
            const auto isElsewhere = [&] { return coordinator->position() < position; };
            // What one step leaves for later doesn't add up.
            wait([&] {
                return !coordinator->isRunning() || isElsewhere() || coordinator->position() > end - 0.11;
            });
            if (isElsewhere())
                end = coordinator->position();
        }
    }
    /// Lets time go until it holds.
    static bool advanceUntil(const std::function<bool()> &condition) {
        // At most 3000 steps of 0.02, which is 60 simulated seconds. Small steps stop soon after
        // the condition holds.
        for (int i = 0; i < 3000 && !condition(); ++i) {
            MainLoop::shared().advance(0.02);
            MainLoop::shared().runUntil(condition, 0.02);
        }
        return condition();
    }
    /// From now on, until the settings change.
    static void giveEachSoundAMemo() {
        UserDefaults::setDefaultRecordingControllerType(TakeStarter::BySound);
        UserDefaults::setDefaultSoundActivationLevel(0.3f);
        UserDefaults::setDefaultSoundActivationDecay(1);
        UserDefaults::setAutoSplitRecordingTime(-1);
    }
    void record(double tone, double seconds) {
        // Set before the start, so that the take has this tone from its first sample.
        frequency = tone;
        ASSERT_TRUE(coordinator->start());
        advance(seconds);
        coordinator->pause();
    }
    /// Into another file than the present one, as if that were full.
    void goOnInSecondFile(const Recording &memo) {
        const auto files = [&] {
            QSet<QString> names;
            for (const SoundPart &part : memo.sourceFileDescriptions())
                names.insert(part.file.lastPathComponent());
            return names;
        };
        // The wait ends once the memo uses a file that wasn't there before: with A before, A and B
        // will do, and so will B alone. An empty set doesn't count as new.
        const QSet<QString> former = files();
        coordinator->audioRecorderTargetIsNearlyFull(nullptr);
        // What the take has replaced by now goes at the same moment.
        ASSERT_TRUE(wait([&] { return !former.contains(files()); }));
    }
    /// What the memo plays, as its tones. One of 0 seconds fills what the others leave; answers how long it
    /// is.
    static double expectSound(const Recording &memo, QList<Stretch> stretches) {
        Error error;
        const auto asset = AudioFileConverter::assetMergingFiles(memo.soundParts(), false, false, &error);
        EXPECT_TRUE(asset) << qPrintable(error.localizedDescription());
        if (!asset)
            return 0;
        RenderGraph graph(asset->tracks, asset->format());
        const AudioBuffer sound = readAll(graph);
        const int rate = sound.format().sampleRate;
        // For 8 seconds of sound and the stretches 1, 0 and 3, the rest is 4. Just one stretch may
        // have 0 seconds, as each such one would get the whole rest.
        double rest = double(sound.frames()) / rate;
        for (const Stretch &stretch : stretches)
            rest -= stretch.seconds;
        for (Stretch &stretch : stretches)
            if (stretch.seconds == 0)
                stretch.seconds = rest;
        double start = 0;
        for (const auto &[frequency, seconds] : stretches) {
            // Leaves out 0.12 seconds at both ends, where tones meet: a stretch from 1 to 5 is
            // measured from 1.12 to 4.88.
            const qint64 from = qint64((start + 0.12) * rate), to = qint64((start + seconds - 0.12) * rate);
            // Checked first, so that strength() is never asked about frames outside the sound. A
            // stretch of 0.24 seconds or less fails.
            const bool isThere = from < to && to <= sound.frames();
            EXPECT_TRUE(isThere && strength(sound, frequency, from, to - from) > 0.4)
                << frequency << " Hz at " << start << " of " << double(sound.frames()) / rate;
            start += seconds;
        }
        // Has an effect when each stretch has its own length; a filled one makes the sum fit by
        // itself.
        EXPECT_NEAR(double(sound.frames()) / rate, start, 0.15);
        EXPECT_NEAR(memo.duration(), double(sound.frames()) / rate, 0.05);
        return rest;
    }

    // Declared before the coordinator, so the shared audio session exists when that is made.
    const std::shared_ptr<SimulatedAudioDevices> devices = simulatedDevices();
    double frequency = 440;
    const RecordingAudioManager::Pointer coordinator = make<RecordingAudioManager>();
    std::shared_ptr<RecordingListWithDBStorage> list;
    QList<Recording::Pointer> splits;
    QList<Error> errors;
    QStringList errorTitles;

private:
    const std::shared_ptr<int> m_life = std::make_shared<int>();
    QTemporaryDir m_folder;
    qint64 m_generated = 0;
};
