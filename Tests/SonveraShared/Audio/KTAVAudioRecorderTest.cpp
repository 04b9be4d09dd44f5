// Labels: threads
#include "SonveraShared/Audio/KTAVAudioRecorder.h"

#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Audio/Riff.h"
#include "Platform/AudioDevices/SimulatedAudioDevices.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "SonveraShared/Audio/KTAVAudioDeviceManager.h"
#include "SonveraShared/AudioFiles/Repair/M4ARepair.h"
#include "SonveraShared/AudioFiles/Repair/RIFFRepair.h"
#include "Tests/Support/FailingFileWrites.h"
#include "Tests/Support/Sounds.h"

#include <QDir>
#include <QTemporaryDir>

#include <csignal>
#include <numbers>

using Direction = AudioDevices::Direction;

namespace {
constexpr AudioFormat Format{48000, 1};

// Writes down what the recorder tells, a word or two for a call, so that a test can compare the
// order of events as a list. It also plays the app that looks after the audio session: it does so
// as soon as a test gives it one, and without one the recorder is left to do it.
class Listener final : public KTAVAudioRecorderDelegate {
public:
    void audioRecorderDidFinishRecording(KTAVAudioRecorder *, bool successfully) override {
        told << (successfully ? u"finished"_s : u"broke off"_s);
    }
    void audioRecorderErrorDidOccur(KTAVAudioRecorder *, const Error &error) override {
        errors << error;
        told << u"error"_s;
    }
    void audioRecorderFormerTargetDidFail(const Url &url, const Error &) override {
        told << url.lastPathComponent() + u" failed"_s;
    }
    void audioRecorderRecordingStateDidChange(KTAVAudioRecorder *, bool isRecording) override {
        told << (isRecording ? u"on"_s : u"off"_s);
    }
    void audioRecorderTargetIsNearlyFull(KTAVAudioRecorder *) override { told << u"nearly full"_s; }
    bool ownsAudioSession() const override { return session != nullptr; }
    // Uses session without a check, so it counts on being asked only while ownsAudioSession says
    // yes. With grants off it refuses before the session is touched.
    bool audioRecorderActivateAccessToHardware(KTAVAudioRecorder *) override {
        return grants && session->setCategory(AudioCategory::Record) && session->setActive(true);
    }
    QStringList takeTold() {
        MainLoop::shared().runPending();
        return std::exchange(told, {});
    }

    std::shared_ptr<AudioSession> session;
    bool grants = true;
    QStringList told;
    QList<Error> errors;
};

// Runs a recorder on a simulated microphone whose sound is a sine of known frequency. Time moves
// by hand, but files are written on other threads, so a test has to advance the clock and then
// wait for the recorder to catch up. What was recorded is recognised afterwards by the frequency
// found in a stretch of the file.
class KTAVAudioRecorderTest : public testing::Test {
protected:
    KTAVAudioRecorderTest() {
        MainLoop::shared().useManualClock();
        recorder->setDelegate(listener);
        devices->setGenerator([this](float *samples, qint64 frames, qint64, AudioFormat format) {
            // The count of frames runs on from call to call, so the sine has no jump where two
            // blocks meet.
            for (qint64 frame = 0; frame < frames; ++frame, ++generated) {
                const double turns = frequency * double(generated) / format.sampleRate;
                // As a file of 16 bits keeps it.
                const float sample =
                    float(std::round(16384 * std::sin(2 * std::numbers::pi * turns)) / 32768);
                std::fill_n(samples + frame * format.channels, format.channels, sample);
                // One value a frame is kept, however many channels there are. The peak is 16384 /
                // 32768 = 0.5, the strength expectTone looks for.
                played.push_back(sample);
            }
        });
    }

    static void advance(double seconds) { MainLoop::shared().advance(seconds); }
    Url place(const QString &name) const { return Url::fromFilePath(folder.filePath(name), false); }
    static AudioFileSettings best(const Url &url) {
        return KTAVAudioRecorder::audioSettingsForPreset(3, url, 1);
    }
    void record(double seconds, double tone) {
        frequency = tone;
        start = recorder->currentTime();
        ASSERT_TRUE(recorder->record());
        goOn(seconds);
    }
    /// The simulated devices may be ahead of the recorder, but not for long.
    void goOn(double seconds) {
        // Goes in steps of half a second at most: 1.23 seconds become 0.5, 0.5 and 0.23. What
        // rounding leaves below 0.001 isn't worth another step.
        for (double step; seconds > 0.001; seconds -= step) {
            step = std::min(seconds, 0.5);
            advance(step);
            // From here on, start is the time in the file that the recorder should have reached.
            // It may lag by a little over a tenth of a second before the loop goes on, which keeps
            // the clock from running away from the writing.
            start += step;
            ASSERT_TRUE(
                MainLoop::shared().runUntil([&] { return recorder->currentTime() > start - 0.11; }, 60));
        }
    }
    static AudioBuffer soundOf(const Url &url) {
        // The closing may go on after stop has returned, so reading has to wait for it.
        RecorderClosing::waitUntilClosed(url.path());
        Error error;
        const auto reader = AudioFileReader::open(url.path(), &error);
        EXPECT_TRUE(reader) << error.localizedDescription().toStdString();
        return reader ? readAll(*reader) : AudioBuffer();
    }
    static void expectTone(const AudioBuffer &sound, double frequency, double from, double to) {
        const int rate = sound.format().sampleRate;
        // Leaves out 0.05 seconds on both sides, where one tone gives way to the next: 0.5 to 1.5
        // at 48000 frames a second is measured from about frame 26400 to 69600.
        const qint64 start = qint64((from + 0.05) * rate), end = qint64((to - 0.05) * rate);
        ASSERT_LE(end, sound.frames());
        EXPECT_NEAR(strength(sound, frequency, start, end - start), 0.5, 0.02) << frequency;
    }

    // Stands first and so is destroyed last, after the recorder that has files open in it.
    QTemporaryDir folder;
    std::shared_ptr<SimulatedAudioDevices> devices = std::make_shared<SimulatedAudioDevices>();
    std::shared_ptr<AudioSession> session = make<AudioSession>(devices);
    std::shared_ptr<Listener> listener = std::make_shared<Listener>();
    std::shared_ptr<KTAVAudioRecorder> recorder = make<KTAVAudioRecorder>(session);
    double frequency = 440;
    qint64 generated = 0;
    std::vector<float> played;
    double start = 0;
};

// The first test of this program: the one that dies is a copy of a process that has no threads yet.
TEST_F(KTAVAudioRecorderTest, AKilledProgramLosesTheLastSecondAtMost) {
    // A slow disk makes some files wait longer, which is no matter here.
    struct : FileWrites {
        // Leaving out the sync costs nothing in this test: what a killed process has written stays
        // with the system, unlike after a power cut.
        int sync(int) override { return 0; }
    } fastDisk;
    // Runs in the process that is going to die. The second take opens the same files again and
    // goes on at their end, so two takes have to leave at least 19 seconds of 20.
    const auto recordAndDie = [&](const Url &memo, const Url &backup, int takes) {
        FileWrites::replace(&fastDisk);
        for (int take = 0; take < takes; ++take) {
            recorder->stop();
            recorder->setURL(memo, backup, best(memo));
            record(10, 440);
        }
        ::kill(::getpid(), SIGKILL);
    };
    for (const char *name : {"memo.m4a", "memo.wav"}) {
        for (const int takes : {1, 2}) {
            SCOPED_TRACE(name);
            const Url memo = place(QString::number(takes) + name), backup = place(u"backup.wav"_s);
            EXPECT_EXIT(recordAndDie(memo, backup, takes), testing::KilledBySignal(SIGKILL), "");
            for (const Url &file : {memo, backup}) {
                Error error;
                // The WAV files are repaired after one take or two, the M4A after a single take
                // alone; after two it has to open as it was left.
                if (file.pathExtension() == u"wav"_s)
                    EXPECT_TRUE(RIFFRepair(file.path(), {}, &error));
                else if (takes == 1)
                    EXPECT_TRUE(M4ARepair(file.path(), {}, Format.sampleRate, &error));
                const AudioBuffer sound = soundOf(file);
                EXPECT_GE(sound.frames(), (takes * 10 - 1) * Format.sampleRate) << qPrintable(file.path());
                expectTone(sound, 440, 0, takes * 10 - 1);
            }
            QFile::remove(backup.path());
        }
    }
}

TEST_F(KTAVAudioRecorderTest, RecordsReplacesAndAppendsToTheFrame) {
    for (const char *name : {"memo.m4a", "memo.wav"}) {
        for (const qint64 preset : {2, 3}) {
            SCOPED_TRACE(name);
            SCOPED_TRACE(preset);
            const Url memo = place(QString::number(preset) + name);
            const AudioFileSettings settings = KTAVAudioRecorder::audioSettingsForPreset(preset, memo, 1);
            const int rate = settings.format.sampleRate;
            ASSERT_TRUE(recorder->setURL(memo, {}, settings));
            record(1, 500);
            recorder->pause();
            // goOn is content when the recorder lags a little, yet after a pause the length is
            // exact, so pause has to bring in the frames still under way.
            EXPECT_EQ(recorder->frameLength(), rate);
            advance(1);
            record(1, 900);
            recorder->stop();
            EXPECT_EQ(listener->takeTold(), (QStringList{"on", "off", "on", "off", "finished"}));

            // Goes on in the same file, wherever it's told to.
            ASSERT_TRUE(recorder->setCurrentTime(0.5));
            // Of 500 up to 1 second and 900 up to 2, this replaces 0.5 to 1.5. The end of the 900
            // stays, and the length is still 2.
            record(1, 1300);
            recorder->pause();
            EXPECT_EQ(recorder->currentTime(), 1.5);
            EXPECT_EQ(recorder->duration(), 2);
            ASSERT_TRUE(recorder->setURL(memo));
            // Opening the file anew puts the position at its end, and without settings the format
            // stays that of the file.
            EXPECT_EQ(recorder->framePosition(), 2 * rate);
            EXPECT_EQ(recorder->format(), settings.format);
            record(0.5, 1700);
            recorder->stop();
            listener->takeTold();

            const AudioBuffer sound = soundOf(memo);
            EXPECT_EQ(sound.frames(), 5 * rate / 2);
            expectTone(sound, 500, 0, 0.5);
            expectTone(sound, 1300, 0.5, 1.5);
            expectTone(sound, 900, 1.5, 2);
            expectTone(sound, 1700, 2, 2.5);
        }
    }
}

TEST_F(KTAVAudioRecorderTest, TurnsToOtherFilesWithoutLosingAFrame) {
    for (const QString &extension : {u"m4a"_s, u"wav"_s}) {
        SCOPED_TRACE(extension.toStdString());
        generated = 0;
        played.clear();
        std::vector<float> joined;
        std::vector<qint64> times[3];
        const auto file = [&](int number) { return place(QString::number(number) + u'.' + extension); };
        // One recording runs through three files: record is called for the first, and setURL then
        // turns to the next while sound keeps coming in. The listener accordingly hears of one
        // start and one end.
        for (int number = 0; number < 3; ++number) {
            const auto tap = [&times = times[number]](const AudioBuffer &, const AudioTime &time) {
                times.push_back(time.sampleTime);
            };
            ASSERT_TRUE(recorder->setURL(file(number), {}, best(file(number)), tap));
            start = 0;
            if (number == 0) {
                ASSERT_TRUE(recorder->record());
            }
            goOn(1.23);
        }
        recorder->stop();
        EXPECT_EQ(listener->takeTold(), (QStringList{"on", "off", "finished"}));
        for (int number = 0; number < 3; ++number) {
            const AudioBuffer sound = soundOf(file(number));
            // The taps give the position at the end of a block, counted from 0 in each file: the
            // first is 4800, the last the file's length.
            EXPECT_EQ(times[number].front(), 4800);
            EXPECT_EQ(times[number].back(), sound.frames());
            joined.insert(joined.end(), sound.samples(), sound.samples(sound.frames()));
        }
        // The generator has kept what it gave, so equal sizes mean that no frame was lost or taken
        // twice between the files. WAV has to bring back the samples exactly; M4A is lossy and may
        // be off by 0.04.
        ASSERT_EQ(joined.size(), played.size());
        double largest = 0;
        for (size_t i = 0; i < joined.size(); ++i)
            largest = std::max(largest, double(std::abs(joined[i] - played[i])));
        EXPECT_LE(largest, extension == u"wav"_s ? 0 : 0.04);
    }
}

TEST_F(KTAVAudioRecorderTest, StaysInItsFileWhenTheNextOneCantBeOpened) {
    const Url memo = place(u"memo.wav"_s);
    ASSERT_TRUE(recorder->setURL(memo, {}, best(memo)));
    record(1, 500);
    Error error;
    // The folder doesn't exist. A failed turn has to leave the recorder at its old file, with the
    // sound going on into it.
    EXPECT_FALSE(recorder->setURL(place(u"missing/memo.wav"_s), {}, {}, {}, &error));
    EXPECT_TRUE(error);
    EXPECT_EQ(recorder->url(), memo);
    advance(1);
    // Itself, opened anew, is another matter.
    EXPECT_TRUE(recorder->setURL(memo, {}, best(memo)));
    advance(1);
    recorder->stop();
    EXPECT_EQ(listener->takeTold(), (QStringList{"on", "off", "finished"}));
    const AudioBuffer sound = soundOf(memo);
    EXPECT_EQ(sound.frames(), 3 * Format.sampleRate);
    expectTone(sound, 500, 0, 3);
}

TEST_F(KTAVAudioRecorderTest, ReplacesNothingInAFileThatCouldntBeOpenedAtFirst) {
    const Url memo = place(u"memo.wav"_s);
    saveSound(memo.path(), tone(Format, 1, 500));
    // Whoever may do everything can still not write into a folder.
    ASSERT_TRUE(QFile::rename(memo.path(), folder.filePath(u"elsewhere"_s)));
    ASSERT_TRUE(QDir(folder.path()).mkdir(u"memo.wav"_s));
    // A folder stands in the place of the memo. setURL reports this to its caller, record to the
    // listener, which is why a single error is told for two failures.
    EXPECT_FALSE(recorder->setURL(memo));
    EXPECT_FALSE(recorder->record());
    EXPECT_EQ(listener->takeTold(), QStringList{"error"});
    ASSERT_TRUE(QDir(folder.path()).rmdir(u"memo.wav"_s));
    ASSERT_TRUE(QFile::rename(folder.filePath(u"elsewhere"_s), memo.path()));
    // record opens the file that setURL couldn't, and goes to its end first; starting at 0 would
    // overwrite the second that's there.
    record(1, 900);
    recorder->stop();
    const AudioBuffer sound = soundOf(memo);
    EXPECT_EQ(sound.frames(), 2 * Format.sampleRate);
    expectTone(sound, 500, 0, 1);
}

TEST_F(KTAVAudioRecorderTest, TellsAtOnceWhatEndsARecordingAndKeepsIt) {
    const AudioPort microphone = session->availableInputs().first();
    std::unique_ptr<FailingFileWrites> full;
    // What has failed decides what is told. With a full disk the file itself breaks off; when the
    // input goes, there's an error but no word of a broken file.
    const struct {
        const char *name;
        std::function<void()> happens;
        QStringList told;
    } cases[] = {
        {"full disk", [&] { full = std::make_unique<FailingFileWrites>(1, ENOSPC, true); },
            {"off", "error", "broke off"}},
        {"device", [&] { devices->failStreams(Error::posix(EIO)); }, {"off", "error"}},
        {"server", [&] { devices->loseServices(); }, {"off", "error"}},
        {"unplugged", [&] { devices->unplug(microphone.uid); }, {"off", "error"}},
    };
    for (const bool isOwned : {true, false}) {
        for (const QString &extension : {u"m4a"_s, u"wav"_s}) {
            for (const auto &[name, happens, told] : cases) {
                SCOPED_TRACE(name);
                SCOPED_TRACE(extension.toStdString());
                listener->session = isOwned ? session : nullptr;
                const Url memo = place(QString(name) + QString::number(isOwned) + u'.' + extension);
                ASSERT_TRUE(recorder->setURL(memo, {}, best(memo)));
                record(5, 500);
                listener->takeTold();
                happens();
                advance(0.2);
                // Another microphone may come at once.
                if (name == std::string("unplugged"))
                    MainLoop::shared().advance(2);
                MainLoop::shared().runUntil([&] { return !recorder->isRecording(); }, 60);
                // Who looks after the session itself pauses when a device goes, which is no error.
                const bool isPaused = !isOwned && name == std::string("unplugged");
                EXPECT_EQ(listener->takeTold(), isPaused ? QStringList{"off"} : told);
                EXPECT_FALSE(recorder->isRecording());
                recorder->stop();
                // The file is finished on another thread. That has to be over while the disk is
                // still full, and before the sound is read.
                recorder->formerFiles().target->waitUntilStored();
                full.reset();
                const AudioBuffer sound = soundOf(memo);
                EXPECT_GE(sound.frames(), 4.8 * Format.sampleRate);
                expectTone(sound, 500, 0, 4.8);

                devices->resetServices();
                devices->plug(Direction::Input, microphone);
                advance(0.1);
                listener->takeTold();
            }
        }
    }
}

TEST_F(KTAVAudioRecorderTest, OpensAFileThatBrokeOffInTheBackground) {
    for (const QString &name : {u"memo.m4a"_s, u"memo.wav"_s}) {
        const Url memo = place(name);
        ASSERT_TRUE(recorder->setURL(memo, {}, best(memo)));
        record(3, 500);
        const auto breakOff = [&] {
            ASSERT_TRUE(MainLoop::shared().runUntil([&] { return !recorder->isRecording(); }, 60));
            recorder->formerFiles().target->waitUntilStored();
        };
        {
            // The disk is full just within this block, and breakOff waits in here until the file
            // is stored, so the end of the file meets the full disk as well.
            const FailingFileWrites full(1, ENOSPC, true);
            advance(0.2);
            breakOff();
        }
        // Frames may have been counted that didn't reach the disk, so the length has to be brought
        // in line with the file. This goes on in the background and has to be waited for.
        const auto isMeasured = [&] { return recorder->frameLength() == soundOf(memo).frames(); };
        ASSERT_TRUE(MainLoop::shared().runUntil(isMeasured, 60));
        const double length = recorder->duration();
        EXPECT_GT(length, 2.8);
        // Nobody waits to hear that it can't be opened.
        const QString away = folder.filePath(u"away"_s);
        ASSERT_TRUE(QFile::rename(memo.path(), away) && QDir().mkdir(memo.path()));
        // The file is opened while the recorder already runs, so record says yes and the failure
        // comes later, as the second of the errors counted below.
        EXPECT_TRUE(recorder->record());
        breakOff();
        ASSERT_TRUE(QDir().rmdir(memo.path()) && QFile::rename(away, memo.path()));
        EXPECT_EQ(listener->takeTold().count(u"error"_s), 2);

        ASSERT_TRUE(recorder->setURL(memo));
        record(1, 700);
        recorder->stop();
        const AudioBuffer sound = soundOf(memo);
        EXPECT_NEAR(double(sound.frames()) / Format.sampleRate, length + 1, 0.001);
        expectTone(sound, 500, 0, length);
        expectTone(sound, 700, length, length + 1);
    }
}

TEST_F(KTAVAudioRecorderTest, NeverWaitsForASlowDisk) {
    // Holds up a sync until the test lets it go, and then has it fail. It takes the place of the
    // real disk from its construction until its end.
    struct SlowDisk final : FileWrites {
        SlowDisk() { replace(this); }
        ~SlowDisk() override { withdraw(); }
        int sync(int) override {
            EXPECT_FALSE(MainLoop::shared().isMainThread());
            mayEnd.wait(60);
            errno = EIO;
            return -1;
        }
        Semaphore mayEnd;
    } disk;
    for (const QString &name : {u"memo.m4a"_s, u"memo.wav"_s}) {
        const Url memo = place(name);
        ASSERT_TRUE(recorder->setURL(memo, {}, best(memo)));
        record(1, 500);
        recorder->stop();
        EXPECT_EQ(listener->takeTold(), (QStringList{"on", "off", "finished"}));
        // The sync may still hang here, yet the recording has been told as finished and can be
        // read in full.
        EXPECT_EQ(soundOf(memo).frames(), Format.sampleRate);
        // What it refuses in the end is still told, whatever is recorded by then.
        const Url next = place(u"next "_s + name);
        ASSERT_TRUE(recorder->setURL(next, {}, best(next)));
        record(1, 500);
        listener->takeTold();
        // Lets the memo's sync end with EIO while the next file is being recorded. The failure is
        // told with the name of the earlier file and leaves the new recording alone.
        disk.mayEnd.signal();
        EXPECT_TRUE(MainLoop::shared().runUntil(
            [&] { return listener->told == QStringList{name + u" failed"_s}; }, 60));
        EXPECT_TRUE(recorder->isRecording());
        recorder->stop();
        disk.mayEnd.signal();
        // Four messages: the failure of the memo, "off" and "finished", and the failure of the
        // next file. Waiting for the last keeps it out of the next round.
        MainLoop::shared().runUntil([&] { return listener->told.size() == 4; }, 60);
        listener->takeTold();
    }
}

TEST_F(KTAVAudioRecorderTest, TellsWhenTheDiskDoesntAnswer) {
    struct HangingDisk final : FileWrites {
        HangingDisk() { replace(this); }
        ~HangingDisk() override { withdraw(); }
        ssize_t writeAt(int file, const void *data, size_t size, off_t offset) override {
            // Works as a gate: a thread that gets through signals for the one after it, so a
            // single signal from the test opens it for good.
            mayGoOn.wait(60);
            mayGoOn.signal();
            return FileWrites::writeAt(file, data, size, offset);
        }
        Semaphore mayGoOn;
    };
    const Url memo = place(u"memo.wav"_s);
    ASSERT_TRUE(recorder->setURL(memo, {}, best(memo)));
    // Begins to hang after setURL, so that opening the file on the main thread isn't held up.
    HangingDisk disk;
    ASSERT_TRUE(recorder->record());
    advance(65);
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return !listener->errors.isEmpty(); }, 60));
    EXPECT_FALSE(recorder->isRecording());
    EXPECT_EQ(UserAlert::reasonOf(listener->errors.value(0), UserAlert::Sound::Recording),
        u"The disk with your memos doesn’t answer. Try again in a moment."_s);
    // A writing thread may still be in the disk's code, so it has to get through before the disk
    // goes out of scope.
    disk.mayGoOn.signal();
    recorder->formerFiles().target->waitUntilStored();
}

TEST_F(KTAVAudioRecorderTest, OpensFilesWithoutHoldingUpTheMainThread) {
    struct SlowDisk final : FileWrites {
        SlowDisk() { replace(this); }
        ~SlowDisk() override { withdraw(); }
        int sync(int file) override {
            EXPECT_FALSE(MainLoop::shared().isMainThread());
            mayGoOn.wait(60);
            mayGoOn.signal();
            return FileWrites::sync(file);
        }
        Semaphore mayGoOn;
    };
    for (const QString &name : {u"memo.m4a"_s, u"memo.wav"_s}) {
        const Url memo = place(name);
        ASSERT_TRUE(recorder->setURL(memo, {}, best(memo)));
        record(1, 500);
        recorder->stop();
        recorder->formerFiles().target->waitUntilStored();
        SlowDisk disk;
        std::optional<Error> outcome;
        const auto open = [&](const Url &url) {
            outcome.reset();
            recorder->openURL(url, best(url), {}, DispatchQueue::global(),
                [&](const Error &problem) { outcome = problem; });
        };
        // The gate is still shut, so openURL has to return without waiting for a sync. The outcome
        // is empty until the callback comes; an Error that tests false then means success.
        open(memo);
        disk.mayGoOn.signal();
        ASSERT_TRUE(MainLoop::shared().runUntil([&] { return outcome.has_value(); }, 60));
        EXPECT_FALSE(*outcome);
        EXPECT_EQ(recorder->frameLength(), Format.sampleRate);
        record(1, 700);
        recorder->stop();
        recorder->formerFiles().target->waitUntilStored();
        const AudioBuffer sound = soundOf(memo);
        EXPECT_EQ(sound.frames(), 2 * Format.sampleRate);
        expectTone(sound, 700, 1, 2);
        open(place(u"nowhere/"_s + name));
        ASSERT_TRUE(MainLoop::shared().runUntil([&] { return outcome.has_value(); }, 60));
        EXPECT_TRUE(*outcome);
        EXPECT_FALSE(recorder->record());
    }
}

TEST_F(KTAVAudioRecorderTest, GoesOnWithAnotherMicrophone) {
    const Url memo = place(u"memo.wav"_s);
    listener->session = session;
    ASSERT_TRUE(recorder->setURL(memo, {}, best(memo)));
    record(1, 500);
    // The new microphone runs at 44100 while the file stays at 48000. The change may cost up to
    // 0.02 seconds, 960 frames, but is neither an error nor a new start to the listener.
    devices->plug(Direction::Input, {.type = AudioPortType::Usb, .uid = u"usb"_s, .sampleRate = 44100});
    advance(1);
    recorder->stop();
    EXPECT_EQ(listener->takeTold(), (QStringList{"on", "off", "finished"}));
    EXPECT_NEAR(double(soundOf(memo).frames()), 2 * Format.sampleRate, 0.02 * Format.sampleRate);
}

TEST_F(KTAVAudioRecorderTest, ABackupNeverDisturbsTheRecording) {
    const Url memo = place(u"memo.m4a"_s), backup = place(u"backup.wav"_s);
    // A file of 4 GiB that takes no room on the disk; two seconds are left in it.
    constexpr qint64 Room = 2 * 3 * Format.sampleRate, Largest = 0xffffffffLL - (64 << 20);
    // Room is 2 * 3 * 48000 = 288000 bytes, two seconds at three bytes a frame, and Largest lies
    // 64 MiB below the largest number of 32 bits.
    const QByteArray header = RiffFile::header(
        {.tag = 1, .channels = 1, .sampleRate = 48000, .bytesPerFrame = 3, .bitsPerSample = 24});
    QFile file(backup.path());
    ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write(header) == header.size() &&
                file.resize(header.size() + Largest - Room));
    file.close();
    ASSERT_TRUE(recorder->setURL(memo, backup, best(memo)));
    // More than the backup has room for: it fills up after about 2 seconds, and the rest goes into
    // "backup 2.wav". The frames of both, less those filled in beforehand, have to come to 5 *
    // 48000 = 240000.
    record(5, 500);
    const QList<Url> backups = recorder->backupURLs();
    recorder->stop();
    ASSERT_EQ(backups, (QList{backup, place(u"backup 2.wav"_s)}));
    RecorderClosing::waitUntilClosed(backup.path());
    const auto first = AudioFileReader::open(backup.path());
    ASSERT_TRUE(first);
    EXPECT_EQ(first->length() - (Largest - Room) / 3 + soundOf(backups.last()).frames(), 5 * 48000);

    // A backup that can't be opened isn't told to the listener; the memo is recorded as if none
    // had been asked for.
    ASSERT_TRUE(recorder->setURL(place(u"other.m4a"_s), place(u"missing/backup.wav"_s), best(memo)));
    record(1, 500);
    recorder->stop();
    EXPECT_EQ(soundOf(place(u"other.m4a"_s)).frames(), 48000);
    EXPECT_EQ(listener->takeTold(), (QStringList{"on", "off", "finished", "on", "off", "finished"}));

    // The same file as a target: there's time to turn to another one.
    ASSERT_TRUE(file.resize(header.size() + Largest - 40 * Room));
    ASSERT_TRUE(recorder->setURL(backup, {}, best(backup)));
    // 40 * Room leaves 80 seconds. After 15 there are 65 left and nothing is told; after 21 there
    // are 59 left and the warning has come.
    record(15, 500);
    EXPECT_EQ(listener->takeTold(), (QStringList{"on"}));
    goOn(6);
    EXPECT_EQ(listener->takeTold(), (QStringList{"nearly full"}));
    recorder->stop();
}

TEST_F(KTAVAudioRecorderTest, MovesTheBackupAlong) {
    const Url memo = place(u"memo.m4a"_s), backup = place(u"backup.wav"_s);
    ASSERT_TRUE(recorder->setURL(memo, backup, best(memo)));
    record(2, 500);
    recorder->pause();
    ASSERT_TRUE(recorder->setCurrentTime(1));
    record(0.5, 900);
    recorder->stop();
    for (const Url &file : {memo, backup}) {
        const AudioBuffer sound = soundOf(file);
        EXPECT_EQ(sound.frames(), 2 * 48000);
        expectTone(sound, 900, 1, 1.5);
        expectTone(sound, 500, 1.5, 2);
    }
    Error error;
    // No file can reach an endless time, so that counts as lack of space. NAN is taken as the
    // beginning.
    EXPECT_FALSE(recorder->setCurrentTime(INFINITY, &error));
    EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileWriteOutOfSpace));
    EXPECT_TRUE(recorder->setCurrentTime(NAN));
    EXPECT_EQ(recorder->framePosition(), 0);
}

TEST_F(KTAVAudioRecorderTest, TellsOnceInEachSilenceThatTheInputIsSilent) {
    const Url memo = place(u"memo.wav"_s);
    ASSERT_TRUE(recorder->setURL(memo, {}, best(memo)));
    // A frequency of 0 gives samples of 0. At the start of a recording, 0.4 seconds of this are
    // let pass, and by 1.4 they have been told.
    record(0.4, 0);
    EXPECT_EQ(listener->takeTold(), QStringList{"on"});
    goOn(1);
    EXPECT_EQ(listener->takeTold(), QStringList{"error"});
    EXPECT_TRUE(listener->errors.first().is(
        KTAVAudioRecorderErrorDomain, int(KTAVAudioRecorderError::EmptyAudioInput)));
    EXPECT_TRUE(recorder->isRecording());
    // Between two words, some microphones give nothing.
    record(0.1, 500);
    // Once there has been sound, the recorder is more patient: 5 seconds of silence pass, and by
    // 15 it has told once more. record is called while recording here, just to change the tone.
    record(5, 0);
    EXPECT_EQ(listener->takeTold(), QStringList());
    goOn(10);
    EXPECT_EQ(listener->takeTold(), QStringList{"error"});
}

TEST_F(KTAVAudioRecorderTest, StartsOnlyWhenItMay) {
    const Url memo = place(u"memo.wav"_s);
    ASSERT_TRUE(recorder->setURL(memo, {}, best(memo)));
    EXPECT_FALSE(session->isActive());
    listener->session = session;
    listener->grants = false;
    // First the app refuses the hardware, then the permission for the microphone is denied: two
    // errors of different domains, and no "on", since recording hasn't begun.
    EXPECT_FALSE(recorder->record());
    EXPECT_TRUE(listener->errors.takeLast().is(AVFAudioErrorDomain, AVFAudioErrorCannotStartRecording));
    listener->grants = true;
    devices->setRecordPermission(RecordPermission::Denied);
    EXPECT_FALSE(recorder->record());
    EXPECT_TRUE(listener->errors.takeLast().is(
        KTAVAudioRecorderErrorDomain, int(KTAVAudioRecorderError::RecordPermissionRefused)));
    EXPECT_EQ(listener->takeTold(), (QStringList{"error", "error"}));

    for (const bool answer : {false, true}) {
        devices->setRecordPermission(RecordPermission::Undetermined, answer);
        // While the permission is being asked for, record returns false but the recorder already
        // counts as recording. The answer comes as time moves on: a yes lets it go on, a no ends
        // it with an error.
        EXPECT_FALSE(recorder->record());
        EXPECT_TRUE(recorder->isRecording());
        advance(1);
        EXPECT_EQ(recorder->isRecording(), answer);
        EXPECT_EQ(listener->takeTold(), answer ? QStringList{"on"} : (QStringList{"on", "off", "error"}));
    }
    recorder->pause();
    // The round that was refused has left nothing in the file.
    EXPECT_EQ(recorder->duration(), 1);
}

TEST_F(KTAVAudioRecorderTest, LooksAfterTheSessionWhenNobodyElseDoes) {
    const Url memo = place(u"memo.wav"_s);
    ASSERT_TRUE(recorder->setURL(memo, {}, best(memo)));
    recorder->setMeteringEnabled(true);
    record(1, 500);
    EXPECT_EQ(session->category(), AudioCategory::Record);
    // An interruption stops recording, metering and session together. Afterwards the metering
    // comes back in both rounds, the recording only when the end of the interruption allows it.
    for (const bool resumes : {true, false}) {
        devices->interrupt();
        advance(1);
        EXPECT_FALSE(recorder->isRecording() || recorder->isMeteringEnabled() || session->isActive());
        devices->endInterruption(resumes);
        advance(1);
        EXPECT_EQ(recorder->isRecording(), resumes);
        EXPECT_TRUE(recorder->isMeteringEnabled());
    }
    // One second before the interruptions and one after the first; the time in between and the
    // second round add nothing.
    EXPECT_EQ(recorder->duration(), 2);
    recorder->setMeteringEnabled(false);
    EXPECT_FALSE(session->isActive());
}

TEST_F(KTAVAudioRecorderTest, MeasuresAndLetsTheInputBeHeard) {
    EXPECT_EQ(recorder->averagePowerForChannel(0), -120);
    recorder->setMeteringEnabled(true);
    recorder->setMonitoringEnabled(true);
    EXPECT_EQ(session->category(), AudioCategory::PlayAndRecord);
    frequency = 1000;
    advance(1);
    recorder->updateMeters();
    // A sine with a peak of 0.5 has an average of 0.5 / √2, about 0.354, which is -9.03 dB; the
    // peak itself is -6.02 dB. A channel without a measurement gives -120.
    EXPECT_NEAR(recorder->averagePowerForChannel(0), -9.03, 0.2);
    EXPECT_NEAR(recorder->peakPowerForChannel(0), -6.02, 0.2);
    EXPECT_EQ(recorder->averagePowerForChannel(11), -120);
    EXPECT_GT(devices->takeOutput().frames(), 40000);
    const AudioPort microphone = session->availableInputs().first();
    devices->unplug(microphone.uid);
    advance(0.5);
    devices->plug(Direction::Input, microphone);
    advance(1);
    EXPECT_GT(devices->takeOutput().frames(), 40000) << "the microphone was away for a moment";

    // Other headphones, or none, are no reason to miss a frame.
    const Url memo = place(u"memo.wav"_s);
    listener->session = session;
    ASSERT_TRUE(recorder->setURL(memo, {}, best(memo)));
    record(1, 500);
    devices->plug(Direction::Output, {.uid = u"headphones"_s});
    advance(1);
    // Two seconds are 96000 frames at 48000 a second, so the change to the headphones may cost a
    // small part of what is heard, though none of the file.
    EXPECT_GT(devices->takeOutput().frames(), 80000);
    devices->unplug(u"headphones"_s);
    devices->unplug(u"speaker"_s);
    advance(1);
    recorder->stop();
    EXPECT_EQ(soundOf(memo).frames(), 3 * 48000);
}

TEST_F(KTAVAudioRecorderTest, ListensWhereTheUserHasChosenAtTheNextStart) {
    const AudioPort desk{.type = AudioPortType::Usb, .uid = u"desk"_s, .name = u"Desk"_s, .channels = 2};
    devices->plug(Direction::Output, desk);
    MainLoop::shared().runPending();
    const auto isOnDesk = [&] { return session->currentRoute().outputs.first().uid == desk.uid; };
    recorder->setMonitoringEnabled(true);
    const auto manager = make<KTAVAudioDeviceManager>(session);
    const auto outputs = manager->devicesForType(KTAVAudioDevice::Output);
    ASSERT_EQ(outputs.first()->localizedName(), desk.name);
    ASSERT_TRUE(recorder->setPreferredMonitoringDestination(outputs.first()));
    EXPECT_TRUE(isOnDesk());
    devices->plug(Direction::Output, {.uid = u"headphones"_s});
    MainLoop::shared().runPending();
    EXPECT_FALSE(isOnDesk()) << "who plugs in headphones wants to hear with them";
    // Stopping alone doesn't bring the desk back; the choice was kept and is applied when
    // monitoring starts again.
    recorder->setMonitoringEnabled(false);
    EXPECT_FALSE(isOnDesk());
    recorder->setMonitoringEnabled(true);
    EXPECT_TRUE(isOnDesk());
}

TEST_F(KTAVAudioRecorderTest, KnowsItsPresets) {
    // The extension decides the type whatever its case, and a name without one or with another,
    // such as "a.caf", gives WAV. The presets 7 and -1 fall back to 48000 frames a second with 16
    // bits.
    const struct {
        qint64 preset;
        const char *name;
        AudioFileSettings::Type type;
        int rate, bits, quality;
    } cases[] = {
        {0, "a.wav", AudioFileSettings::Type::Wav, 8000, 16, 32},
        {1, "a", AudioFileSettings::Type::Wav, 16000, 16, 64},
        {2, "a.aac", AudioFileSettings::Type::M4a, 44100, 16, 96},
        {3, "a.M4A", AudioFileSettings::Type::M4a, 48000, 24, 127},
        {7, "a.m4a", AudioFileSettings::Type::M4a, 48000, 16, 127},
        {-1, "a.caf", AudioFileSettings::Type::Wav, 48000, 16, 127},
    };
    for (const auto &one : cases) {
        const AudioFileSettings settings =
            KTAVAudioRecorder::audioSettingsForPreset(one.preset, place(one.name), 2);
        EXPECT_EQ(settings.type, one.type) << one.preset;
        EXPECT_EQ(settings.format, (AudioFormat{one.rate, 2})) << one.preset;
        EXPECT_EQ(settings.bitDepth, one.bits) << one.preset;
        EXPECT_EQ(settings.quality, one.quality) << one.preset;
    }
    // A limit belongs to the lower preset: 44100 still gives 2, 44101 gives 3.
    const std::pair<double, qint64> rates[] = {{0, 0}, {11025, 0}, {22050, 1}, {44100, 2}, {44101, 3}};
    for (const auto &[rate, preset] : rates)
        EXPECT_EQ(KTAVAudioRecorder::presetForSampleRate(rate), preset);
    // In floating point 0.7 * 44100 falls just short of 30870, and the fraction is cut off, not
    // rounded.
    EXPECT_EQ(KTAVAudioRecorder::framePositionFromSeconds(0.7, {44100, 1}), 30869);
    EXPECT_EQ(KTAVAudioRecorder::framePositionFromSeconds(1.5, {}), 0);
}
} // namespace
