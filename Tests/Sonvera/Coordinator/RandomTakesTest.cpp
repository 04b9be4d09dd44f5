#include "Sonvera/Recording/RecordingSession.h"
#include "Tests/Sonvera/Coordinator/CoordinatorTest.h"

#include <random>
#include <thread>

using Mode = RecordingAudioManager::Mode;

namespace {
/// What a memo should be by now.
struct Expectation {
    struct Sound {
        double tone, seconds;
    };
    QList<Sound> sounds;
    QMap<QString, double> bookmarks, words;

    double duration() const {
        double sum = 0;
        for (const Sound &sound : sounds)
            sum += sound.seconds;
        return sum;
    }
    /// Makes a border at the position. Answers the index of what follows it.
    qsizetype cut(double position) {
        qsizetype index = 0;
        for (; index < sounds.size() && position > 1e-6; position -= sounds[index++].seconds) {
            const double rest = sounds[index].seconds - position;
            if (rest <= 1e-6)
                continue;
            sounds[index].seconds = position;
            sounds.insert(index + 1, {sounds[index].tone, rest});
        }
        return index;
    }
    void take(double tone, double position, double seconds, bool inserts) {
        const qsizetype index = cut(position);
        if (!inserts) {
            const qsizetype end = cut(std::min(position + seconds, duration()));
            sounds.remove(index, std::max<qsizetype>(end - index, 0));
        }
        sounds.insert(index, {tone, seconds});
        if (inserts)
            for (double &bookmark : bookmarks)
                bookmark += bookmark > position + 0.1 ? seconds : 0;
        for (auto word = words.begin(); word != words.end();) {
            const bool isBehind = *word >= position;
            if (isBehind && !inserts && *word < position + seconds) {
                word = words.erase(word);
                continue;
            }
            *word += isBehind && inserts ? seconds : 0;
            ++word;
        }
    }
};
} // namespace

class RandomTakes : public CoordinatorTest {
protected:
    int roll(int count) { return int(random() % unsigned(count)); }
    void note(const QString &text) { history += text + u'\n'; }

    /// Not so near to the border of a sound that the rest counts as nothing.
    double placeInside() {
        double place = 0.5 * roll(std::max(int(expected.duration() * 2) - 1, 1)), border = 0;
        for (const auto &sound : std::as_const(expected.sounds)) {
            border += sound.seconds;
            if (std::abs(border - place) < 0.2)
                place = border;
        }
        return place < expected.duration() - 0.2 ? place : 0;
    }

    /// It records on, with the one that came or the one that is left.
    void changeMicrophone() {
        const AudioPort earbuds{
            .type = AudioPortType::Usb, .uid = "earbuds", .name = "Earbuds", .channels = 1};
        note(u"another microphone"_s);
        if (std::exchange(hasEarbuds, !hasEarbuds))
            devices->unplug(earbuds.uid);
        else
            devices->plug(AudioDevices::Direction::Input, earbuds);
        advance(0.5);
    }

    void breakOff() {
        devices->failStreams(Error::posix(EIO));
        ASSERT_TRUE(wait([&] {
            MainLoop::shared().advance(0.1);
            return !coordinator->isRunning();
        }));
        EXPECT_EQ(errors.size(), 1);
        errors.clear();
        ASSERT_TRUE(wait([&] { return coordinator->isReadyToStart(); }));
    }

    void take() {
        const double tone = 300 + 200 * roll(8), seconds = 0.5 + 0.5 * roll(6);
        const bool wasAtEnd = coordinator->position() > memo->duration() - 0.1;
        const bool inserts = coordinator->inserting() && !wasAtEnd;
        double start = wasAtEnd ? memo->duration() : coordinator->position();
        frequency = tone;
        // What else is rolled stays the same.
        std::mt19937 other = random;
        other.discard(1000);
        const bool changesMicrophone = other() % 4 == 0;
        if (other() % 4 == 0) {
            note(u"nothing at %1"_s.arg(start));
            ASSERT_TRUE(coordinator->start());
            if (other() % 2)
                coordinator->pause();
            else
                breakOff();
            // The failure may come a moment later.
            const double end = coordinator->position();
            EXPECT_NEAR(end, start, 0.15);
            expected.take(tone, start, std::max(end - start, 0.0), inserts);
            start = end;
        }
        ASSERT_TRUE(coordinator->start());
        advance(seconds);
        if (changesMicrophone)
            changeMicrophone();
        const int end = roll(6);
        note(u"%1 %2 Hz at %3 for %4, ended by %5"_s.arg(inserts ? u"insert"_s : u"record"_s)
                 .arg(tone)
                 .arg(start)
                 .arg(seconds)
                 .arg(end));
        if (end == 0) {
            devices->interrupt();
            MainLoop::shared().advance(0.1);
            expected.take(tone, start, coordinator->position() - start, inserts);
            const double next = coordinator->position();
            devices->endInterruption(true);
            MainLoop::shared().advance(0.1);
            ASSERT_TRUE(coordinator->isRunning());
            advance(1);
            coordinator->pause();
            expected.take(tone, next, coordinator->position() - next, inserts);
            return;
        }
        if (end == 1)
            memo->setTitle(u"Title %1"_s.arg(roll(1000)));
        if (end == 2) {
            breakOff();
        } else if (end == 3) {
            coordinator->stop();
        } else {
            coordinator->pause();
        }
        expected.take(tone, start, coordinator->position() - start, inserts);
    }

    void check() {
        coordinator->stop();
        finishWork();
        Error error;
        const auto asset = AudioFileConverter::assetMergingFiles(memo->soundParts(), false, false, &error);
        ASSERT_TRUE(asset) << qPrintable(error.localizedDescription());
        RenderGraph graph(asset->tracks, asset->format());
        const AudioBuffer sound = readAll(graph);
        const double rate = sound.format().sampleRate;
        EXPECT_NEAR(double(sound.frames()) / rate, expected.duration(), 0.2);
        EXPECT_NEAR(memo->duration(), double(sound.frames()) / rate, 0.05);
        double start = 0;
        for (const auto &[tone, seconds] : expected.sounds) {
            const qint64 from = qint64((start + 0.12) * rate), to = qint64((start + seconds - 0.12) * rate);
            if (to - from > rate / 10)
                EXPECT_TRUE(to <= sound.frames() && strength(sound, tone, from, to - from) > 0.4)
                    << tone << " Hz at " << start;
            start += seconds;
        }
        for (const auto &[uid, position] : expected.bookmarks.asKeyValueRange()) {
            const auto bookmarks = memo->bookmarks()->bookmarks();
            const auto found = std::ranges::find(bookmarks, uid, [](const auto &one) { return one->uid(); });
            ASSERT_NE(found, bookmarks.end()) << "the bookmark of " << position;
            EXPECT_NEAR((*found)->position(), position, 0.1);
        }
        QMap<QString, double> words;
        std::thread([&] {
            for (const auto &word : memo->transcription().segments())
                if (!word.substring.trimmed().isEmpty())
                    words.insert(word.substring.trimmed(), word.timestamp);
        }).join();
        EXPECT_EQ(words.keys(), expected.words.keys());
        for (const auto &[word, position] : expected.words.asKeyValueRange())
            EXPECT_NEAR(words.value(word, -1), position, 0.1) << qPrintable(word);
    }

    std::mt19937 random;
    Expectation expected;
    Recording::Pointer memo;
    QString history;
    bool hasEarbuds = false;
};

// Whatever is done in whatever order: each sound, bookmark and word is where it belongs. RANDOM_TAKES_ROUNDS
// asks for more rounds, RANDOM_TAKES_SEED for other ones.
TEST_F(RandomTakes, StayInTheirPlaces) {
    const int rounds = std::max(6, qEnvironmentVariableIntValue("RANDOM_TAKES_ROUNDS"));
    const int firstSeed = qEnvironmentVariableIntValue("RANDOM_TAKES_SEED");
    // First one that has found a fault.
    constexpr int FaultySeed = 159;
    for (int round = -1; round < rounds; ++round) {
        const int seed = round < 0 ? FaultySeed : firstSeed + round;
        random.seed(unsigned(seed));
        expected = {};
        history = u"seed %1\n"_s.arg(seed);
        const QString format = roll(2) ? u"m4a"_s : u"wav"_s;
        UserDefaults::setCompressNewRecordings(format == u"m4a");
        memo = newMemo(u"Memo"_s, format);
        load(memo, Mode::RecordingMode);
        for (int step = 0; step < 12 && !HasFailure(); ++step) {
            const double duration = memo->duration();
            switch (step == 0 ? 0 : roll(9)) {
            case 0:
            case 1:
            case 2:
                take();
                break;
            case 3:
            case 4:
                coordinator->setPosition(placeInside());
                coordinator->setInserting(roll(2));
                take();
                break;
            case 5: {
                // Never as near to a take as those that stay.
                const double position = duration * 0.1 * (1 + roll(9)) + 0.03;
                note(u"bookmark at %1"_s.arg(position));
                const auto bookmark = memo->bookmarks()->addBookmarkAtPosition(position);
                expected.bookmarks.insert(bookmark->uid(), position);
                break;
            }
            case 6: {
                note(u"words"_s);
                QList<SVTranscriptionSegment> words;
                expected.words.clear();
                for (double position = 0.25; position < duration - 0.4; position += 0.7) {
                    words.append({position, 0.3, u"w%1"_s.arg(words.size())});
                    expected.words.insert(words.last().substring, position);
                }
                memo->setTranscription(SVTranscription(words));
                break;
            }
            case 7:
                note(u"open anew"_s);
                load(memo, Mode::PlayingMode);
                load(memo, Mode::RecordingMode);
                break;
            case 8:
                note(u"join"_s);
                check();
                load(memo, Mode::PlayingMode);
                memo->convertSourceFileDescriptionsToFileWithExtension(format);
                ASSERT_TRUE(wait([&] { return !memo->convertionProgress(); }));
                load(memo, Mode::RecordingMode);
                break;
            }
            if (HasFatalFailure())
                break;
        }
        if (!HasFailure())
            check();
        coordinator->setRecording(nullptr);
        finishWork();
        ASSERT_FALSE(HasFailure()) << qPrintable(history);
        ASSERT_THAT(errors, testing::IsEmpty()) << qPrintable(history);
    }
}

// The same for sounds that get a memo each.
TEST_F(RandomTakes, GiveEachSoundAMemo) {
    using State = TakeStarter::State;
    giveEachSoundAMemo();
    const auto session = make<RecordingSession>(coordinator);
    const auto waitFor = [&](State state) {
        return advanceUntil([&] { return session->starter()->state() == state; });
    };
    const int rounds = std::max(2, qEnvironmentVariableIntValue("RANDOM_TAKES_ROUNDS"));
    const int firstSeed = qEnvironmentVariableIntValue("RANDOM_TAKES_SEED");
    for (int round = 0; round < rounds; ++round) {
        random.seed(unsigned(firstSeed + round));
        UserDefaults::setCompressNewRecordings(roll(2));
        history = u"seed %1, M4A %2\n"_s.arg(firstSeed + round).arg(UserDefaults::isCompressNewRecordings());
        frequency = 0;
        QList<std::pair<Recording::Pointer, double>> sounds;
        QList<double> lengths;
        session->beginNew();
        session->record();
        for (int sound = 0; sound < 5; ++sound) {
            ASSERT_TRUE(waitFor(State::WaitsForSound)) << qPrintable(history);
            // What comes sooner belongs to the memo before.
            MainLoop::shared().advance(0.7);
            // The next memo may be ready or not.
            if (roll(2))
                finishWork();
            const double begin = MainLoop::shared().uptime();
            frequency = 300 + 200 * roll(8);
            note(u"%1 Hz"_s.arg(frequency));
            ASSERT_TRUE(waitFor(State::Recording)) << qPrintable(history);
            advance(0.5 + 0.5 * roll(5));
            if (roll(3) == 0)
                changeMicrophone();
            sounds.emplaceBack(coordinator->recording(), frequency);
            const bool isStopped = roll(4) == 0;
            if (isStopped) {
                note(u"pause"_s);
                session->starter()->stop();
            }
            frequency = 0;
            lengths.append(MainLoop::shared().uptime() - begin);
            if (isStopped)
                session->record();
        }
        ASSERT_TRUE(waitFor(State::WaitsForSound)) << qPrintable(history);
        session->finish();
        finishWork();
        for (const auto &[memo, tone] : sounds) {
            const double length = lengths.takeFirst();
            const auto asset =
                AudioFileConverter::assetMergingFiles(memo->soundParts(), false, false, nullptr);
            ASSERT_TRUE(asset) << qPrintable(history);
            RenderGraph graph(asset->tracks, asset->format());
            const AudioBuffer all = readAll(graph);
            const int rate = all.format().sampleRate, channels = all.format().channels;
            const float *first = all.samples(), *last = all.samples(all.frames());
            const auto isLoud = [](float sample) { return std::abs(sample) > 0.1; };
            const qint64 from = (std::find_if(first, last, isLoud) - first) / channels;
            const qint64 frames =
                all.frames() - from -
                (std::find_if(std::reverse_iterator(last), std::reverse_iterator(first), isLoud) -
                    std::reverse_iterator(last)) /
                    channels;
            EXPECT_NEAR(double(frames) / rate, length, 0.1) << tone;
            EXPECT_GT(strength(all, tone, from, std::max<qint64>(frames, 1)), 0.4) << tone;
        }
        ASSERT_FALSE(HasFailure()) << qPrintable(history);
    }
    UserDefaults::setAutoSplitRecordingTime(0);
    UserDefaults::setDefaultRecordingControllerType(TakeStarter::AtOnce);
}
