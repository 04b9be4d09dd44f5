#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Audio/RenderGraph.h"
#include "Platform/Files/Containers.h"
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "Tests/Support/MemoWork.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/SoundFiles.h"
#include "Tests/Support/Sounds.h"

#include <QDir>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QTemporaryDir>

#include <gmock/gmock.h>

#include <random>
#include <thread>

namespace {
/// Enough to find a place in a noise.
constexpr int Rate = 8000;

/// What a memo should be by now.
struct Expectation {
    struct Piece {
        int noise;
        double from, seconds;
    };
    QList<Piece> pieces;
    QMap<QString, double> bookmarks, words;

    double duration() const {
        double sum = 0;
        for (const Piece &piece : pieces)
            sum += piece.seconds;
        return sum;
    }
    /// Only that range of it.
    Expectation part(double from, double end) const {
        Expectation part;
        double start = 0;
        for (const Piece &piece : pieces) {
            const double first = std::max(from, start), last = std::min(end, start + piece.seconds);
            if (last > first)
                part.pieces.append({piece.noise, piece.from + first - start, last - first});
            start += piece.seconds;
        }
        const bool isEnd = end >= duration();
        for (const auto &[uid, position] : bookmarks.asKeyValueRange())
            if (position >= from - 0.01 && (isEnd || position < end - 0.01))
                part.bookmarks.insert(uid, std::max(position - from, 0.0));
        for (const auto &[word, position] : words.asKeyValueRange())
            if (position > from - 0.03 && (isEnd || position <= end - 0.03))
                part.words.insert(word, std::max(position - from, 0.0));
        return part;
    }
    void append(const Expectation &other) {
        const double start = duration();
        pieces += other.pieces;
        for (const auto &[uid, position] : other.bookmarks.asKeyValueRange())
            bookmarks.insert(uid, start + position);
        for (const auto &[word, position] : other.words.asKeyValueRange())
            words.insert(word, start + position);
    }
};

class RandomEdits : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(MemoFolders::claimLocalFolder());
        UserAlert::presenter() = [this](const UserAlert &alert) { alerts.append(alert.message); };
    }
    void TearDown() override {
        finishMemoWork();
        UserAlert::presenter() = {};
        QDir(MemoFolders::documentsReferencePath()).removeRecursively();
        Containers::reset();
    }

    int roll(int count) { return int(random() % unsigned(count)); }
    template <typename T>
    const T &oneOf(const QList<T> &list) {
        return list[roll(int(list.size()))];
    }
    void note(const QString &text) { history += text + u'\n'; }

    /// A file of a new noise.
    QString newSound(double seconds, const QString &extension) {
        AudioBuffer noise({Rate, 1}, std::llround(seconds * Rate));
        std::minstd_rand any(unsigned(noises.size() + 1));
        float former = 0;
        for (qint64 frame = 0; frame < noise.frames(); ++frame) {
            former = 0.6f * former + 0.4f * std::uniform_real_distribution<float>(-0.6f, 0.6f)(any);
            *noise.samples(frame) = former;
        }
        noises.append(noise);
        const QString raw = folder.filePath(u"noise.wav"_s),
                      path = folder.filePath(u"%1.%2"_s.arg(noises.size()).arg(extension));
        saveSound(raw, noise);
        const QString rate = oneOf<QString>({u"44100"_s, u"48000"_s, u"96000"_s, u"22050"_s}),
                      channels = oneOf<QString>({u"1"_s, u"2"_s});
        QStringList options{u"-ac"_s, channels};
        options << u"-ar"_s << (extension == u"mp3"_s && rate == u"96000"_s ? u"48000"_s : rate);
        if (extension == u"m4a"_s)
            options << u"-b:a"_s << u"96k"_s;
        ffmpeg(QStringList{u"-i"_s, raw} + options + QStringList{path});
        note(u"%1 with %2 s, %3 Hz, %4 channels"_s.arg(path, QString::number(seconds), rate, channels));
        return path;
    }

    Recording::Pointer newMemo(double seconds) {
        const QString extension =
            oneOf<QString>({u"m4a"_s, u"wav"_s, u"mp3"_s, u"wav"_s, u"m4a"_s, u"aiff"_s, u"caf"_s});
        const auto memo = list->addRecordingFromURL(Url::fromFilePath(newSound(seconds, extension), false));
        finishMemoWork();
        EXPECT_TRUE(memo);
        expected[memo->uid()] = {{{int(noises.size() - 1), 0, seconds}}, {}, {}};
        return memo;
    }

    static SVTranscription wordsOf(const Recording::Pointer &memo) {
        SVTranscription words;
        std::thread([&] { words = memo->transcription(); }).join();
        return words;
    }

    /// Those so near to a part that is cut out that they go with it. Nothing where rounding decides.
    static std::optional<QStringList> wordsBeside(const Recording::Pointer &memo, double from, double end) {
        constexpr double near = 0.1, rounding = 0.03;
        auto words = wordsOf(memo).segments();
        words.removeIf([](const auto &word) { return word.substring.trimmed().isEmpty(); });
        const auto later = [](double moment) {
            return [=](const auto &word) { return word.timestamp > moment - rounding; };
        };
        const auto behind = std::ranges::find_if(words, later(end)),
                   cut = std::ranges::find_if(words, later(from));
        QStringList beside;
        const auto add = [&](const SVTranscriptionSegment &word, double distance) {
            if (distance < near)
                beside.append(word.substring.trimmed());
            return std::abs(distance - near) > rounding;
        };
        if ((cut != words.begin() && !add(cut[-1], from - cut[-1].timestamp - cut[-1].duration)) ||
            (behind != words.end() && !add(*behind, behind->timestamp - end)))
            return {};
        return beside;
    }

    /// How much later than expected the noise is heard there; nothing where it isn't.
    std::optional<double> delayOf(const AudioBuffer &sound, double at, int noise, double from) const {
        constexpr qint64 length = Rate / 20, most = Rate / 20;
        const AudioBuffer &source = noises[noise];
        const qint64 first = qint64(from * Rate), place = qint64(at * Rate);
        double best = 0;
        qint64 delay = 0;
        for (qint64 shift = -most; shift <= most; ++shift) {
            double product = 0, heard = 1e-9, played = 1e-9;
            for (qint64 frame = 0; frame < length; ++frame) {
                const qint64 one = place + shift + frame, other = first + frame;
                if (one < 0 || one >= sound.frames() || other < 0 || other >= source.frames())
                    continue;
                const double left = *sound.samples(one), right = *source.samples(other);
                product += left * right;
                heard += left * left;
                played += right * right;
            }
            if (const double match = product / std::sqrt(heard * played); match > best) {
                best = match;
                delay = shift;
            }
        }
        return best > 0.5 ? std::optional(double(delay) / Rate) : std::nullopt;
    }

    /// The expected sound, played faster or slower, as a new noise.
    Expectation atRate(const Expectation &former, double rate) {
        AudioBuffer played({Rate, 1}, qint64(former.duration() * Rate) + 1);
        double start = 0;
        for (const auto &[noise, from, seconds] : former.pieces) {
            for (qint64 frame = 0; frame < qint64(seconds * Rate); ++frame) {
                const qint64 source = qint64(from * Rate) + frame, place = qint64(start * Rate) + frame;
                if (source < noises[noise].frames() && place < played.frames())
                    *played.samples(place) = *noises[noise].samples(source);
            }
            start += seconds;
        }
        AudioBuffer changed({Rate, 1}, qint64(double(played.frames()) / rate));
        for (qint64 frame = 0; frame < changed.frames(); ++frame) {
            const double place = double(frame) * rate;
            const qint64 before = std::min(qint64(place), played.frames() - 1),
                         after = std::min(before + 1, played.frames() - 1);
            const float part = float(place - double(before));
            *changed.samples(frame) = (1 - part) * *played.samples(before) + part * *played.samples(after);
        }
        noises.append(changed);
        Expectation now{
            {{int(noises.size() - 1), 0, former.duration() / rate}}, former.bookmarks, former.words};
        for (double &position : now.bookmarks)
            position /= rate;
        for (double &position : now.words)
            position /= rate;
        return now;
    }

    void check(const Recording::Pointer &memo) {
        const Expectation &wanted = expected[memo->uid()];
        Error error;
        const auto asset = AudioFileConverter::assetMergingFiles(memo->soundParts(), false, false, &error);
        ASSERT_TRUE(asset) << qPrintable(error.localizedDescription());
        RenderGraph graph(asset->tracks, {Rate, 1});
        const AudioBuffer sound = readAll(graph);
        const double duration = double(sound.frames()) / Rate;
        EXPECT_NEAR(duration, wanted.duration(), 0.05);
        EXPECT_NEAR(memo->duration(), duration, 0.03);
        double start = 0;
        for (const auto &[noise, from, seconds] : wanted.pieces) {
            for (const double into : {0.03, seconds / 2, seconds - 0.09})
                if (into >= 0.03 && into <= seconds - 0.09) {
                    const auto delay = delayOf(sound, start + into, noise, from + into);
                    EXPECT_TRUE(delay && std::abs(*delay) < 0.03)
                        << "noise " << noise << " of " << from + into << " at " << start + into << " delay "
                        << delay.value_or(99);
                }
            start += seconds;
        }
        QMap<QString, double> bookmarks, words;
        for (const auto &bookmark : memo->bookmarks()->bookmarks())
            bookmarks.insert(bookmark->uid(), bookmark->position());
        EXPECT_EQ(bookmarks.keys(), wanted.bookmarks.keys());
        EXPECT_EQ(memo->bookmarks()->count(), wanted.bookmarks.size());
        for (const auto &[uid, position] : wanted.bookmarks.asKeyValueRange())
            EXPECT_NEAR(bookmarks.value(uid, -1), position, 0.03) << qPrintable(uid);
        for (const auto &word : wordsOf(memo).segments())
            if (!word.substring.trimmed().isEmpty()) {
                words.insert(word.substring.trimmed(), word.timestamp);
                EXPECT_GT(word.duration, 0.01) << qPrintable(word.substring);
            }
        EXPECT_EQ(words.keys(), wanted.words.keys());
        for (const auto &[word, position] : wanted.words.asKeyValueRange())
            EXPECT_NEAR(words.value(word, -1), position, 0.03) << qPrintable(word);
    }

    struct State {
        QString title, tags, bookmarks, words, date;
        double duration;
        bool operator==(const State &) const = default;
    };
    static State stateOf(const Recording::Pointer &memo) {
        QStringList bookmarks, words;
        for (const auto &bookmark : memo->bookmarks()->bookmarks())
            bookmarks.append(
                QString::number(bookmark->position(), 'f', 2) + bookmark->text() + bookmark->uid());
        for (const auto &word : wordsOf(memo).segments())
            if (!word.substring.isEmpty())
                words.append(QString::number(word.timestamp, 'f', 2) + word.substring);
        return {memo->title(), memo->tags(), bookmarks.join(u'|'), words.join(u'|'),
            QString::number(memo->date().value_or(Date()).secondsSince2001(), 'f', 0), memo->duration()};
    }
    friend void PrintTo(const State &state, std::ostream *out) {
        *out << state.title.size() << qPrintable(state.title.left(50)) << '\n'
             << qPrintable(state.tags) << '\n'
             << qPrintable(state.bookmarks) << '\n'
             << qPrintable(state.words) << '\n'
             << qPrintable(state.date) << '\n'
             << qPrintable(QString::number(state.duration, 'g', 17));
    }

    void checkWithFfprobe(const Recording::Pointer &memo) {
        const QJsonObject told = QJsonDocument::fromJson(
            outputOf(u"ffprobe"_s, {u"-v"_s, u"error"_s, u"-of"_s, u"json"_s, u"-show_format"_s,
                                       u"-show_chapters"_s, u"-show_streams"_s, memo->currentURL().path()}))
                                     .object();
        const QJsonObject format = told[u"format"_s].toObject();
        if (!memo->containsSourceFileDescriptions())
            EXPECT_NEAR(format[u"duration"_s].toString().toDouble(), memo->duration(),
                memo->format() == u"mp3" ? 0.15 : 0.06);
        if (memo->format() == u"m4a" && !memo->containsSourceFileDescriptions()) {
            // One more fills the time before the first.
            const auto bookmarks = memo->bookmarks()->bookmarks();
            const bool isLater = !bookmarks.isEmpty() && bookmarks[0]->position() > 0;
            const qsizetype all = bookmarks.size() + isLater, chapters = told[u"chapters"_s].toArray().size();
            // Nothing plays behind those at the very end, and rounding decides whether they are told.
            const auto last = std::ranges::count_if(bookmarks,
                [&](const auto &bookmark) { return bookmark->position() > memo->duration() - 0.01; });
            EXPECT_LE(chapters, all);
            EXPECT_GE(chapters, all - last);
            // Before the first one is saved, the file's name is the title.
            if (const QJsonObject tags = format[u"tags"_s].toObject(); tags.contains(u"title"_s))
                EXPECT_EQ(tags[u"title"_s].toString(), memo->title());
        }
    }

    const QTemporaryDir folder;
    QString path = folder.filePath(u"recordingsdb.sql"_s);
    RecordingListWithDBStorage::Pointer list = make<RecordingListWithDBStorage>(path);
    QList<AudioBuffer> noises;
    QMap<QString, Expectation> expected;
    std::mt19937 random;
    QString history;
    QStringList alerts;
    int named = 0;
};
} // namespace

// Whatever is done in whatever order: each sound, bookmark and word is where it belongs, also in the file.
// RANDOM_EDITS_ROUNDS asks for more rounds, RANDOM_EDITS_SEED for other ones.
TEST_F(RandomEdits, KeepSoundAndNotesTogether) {
    const int rounds = std::max(3, qEnvironmentVariableIntValue("RANDOM_EDITS_ROUNDS"));
    const int firstSeed = qEnvironmentVariableIntValue("RANDOM_EDITS_SEED");
    for (int round = 0; round < rounds; ++round) {
        random.seed(unsigned(firstSeed + round));
        history = u"seed %1\n"_s.arg(firstSeed + round);
        auto memo = newMemo(oneOf<double>({0.05, 2, 5, 10}));
        for (int step = 0; step < 8 && !HasFailure(); ++step) {
            Expectation &now = expected[memo->uid()];
            const double duration = memo->duration();
            // Often at a bookmark, or at an end.
            const auto place = [&] {
                if (!now.bookmarks.isEmpty() && roll(2))
                    return oneOf(now.bookmarks.values());
                return oneOf<double>({0, 0.1 * roll(std::max(int(duration * 10), 1)), duration});
            };
            const auto options = [&] {
                return RecordingMergeOptions{.format = oneOf<QString>({u"m4a"_s, u"wav"_s, u"mp3"_s}),
                    .recordingOwnsFiles = true,
                    .useTrashcan = bool(roll(2))};
            };
            double from = place(), end = place();
            if (from > end)
                std::swap(from, end);
            // So near to the end means the end.
            for (double *edge : {&from, &end})
                if (*edge > std::max(duration - 0.11, 0.0))
                    *edge = duration;
            // The user may change the memo before it begins.
            const auto convert = [&](const QList<MemoRange> &ranges, const RecordingMergeOptions &chosen) {
                MemoWork::fileOperationQueue()->suspend();
                EXPECT_TRUE(memo->mergeRecordingDescriptions(ranges, chosen));
                if (roll(3) == 0)
                    memo->setTags(u"\"meanwhile %1\""_s.arg(step));
                MemoWork::fileOperationQueue()->resume();
            };
            const bool isNormalized = roll(2);
            switch (roll(10)) {
            case 0: {
                const QString uid = Bookmark::generateUID();
                const double position = std::min(from, duration);
                note(u"bookmark %1 at %2"_s.arg(uid).arg(position));
                memo->setBookmarks(
                    memo->bookmarks()->bookmarkListByAddingBookmark(Bookmark::bookmarkWithPosition(
                        position, oneOf<QString>({{}, u"text"_s, u"two\nlines ü"_s}), {}, uid)));
                now.bookmarks.insert(uid, position);
                break;
            }
            case 1: {
                note(u"words"_s);
                QList<SVTranscriptionSegment> words;
                now.words.clear();
                for (double position = 0.25; position < duration - 0.4; position += 0.7) {
                    words.append({position, 0.4, u"w%1"_s.arg(named++)});
                    now.words.insert(words.last().substring, position);
                }
                memo->setTranscription(SVTranscription(words));
                break;
            }
            case 2: {
                if (end - from < 0.1)
                    break;
                const auto chosen = options();
                note(u"keep %1 to %2 of %3 as %4"_s.arg(from).arg(end).arg(duration).arg(chosen.format));
                now = now.part(from, end >= duration ? now.duration() : end);
                convert(memo->recordingDescriptionsChangingPosition(
                            from, end >= duration ? 0 : end - from, isNormalized),
                    chosen);
                break;
            }
            case 3: {
                if (end - from < 0.1 || (from == 0 && end >= duration))
                    break;
                const auto beside = from > 0 && end < duration ? wordsBeside(memo, from, end) : QStringList();
                if (!beside)
                    break;
                const auto chosen = options();
                note(u"remove %1 to %2 of %3 as %4"_s.arg(from).arg(end).arg(duration).arg(chosen.format));
                Expectation rest = now.part(0, from);
                if (end < duration)
                    rest.append(now.part(end, now.duration()));
                for (const QString &word : *beside)
                    rest.words.remove(word);
                now = rest;
                convert(memo->recordingDescriptionsRemovingPosition(from, end - from, isNormalized), chosen);
                break;
            }
            case 4: {
                const auto chosen = options();
                note(u"convert to %1"_s.arg(chosen.format));
                convert(memo->recordingDescriptionsChangingPosition(0, 0, isNormalized), chosen);
                break;
            }
            case 5: {
                const auto other = newMemo(oneOf<double>({0.05, 1, 3}));
                const QString format = options().format;
                note(u"merge, %1 to the end first, as %2"_s.arg(from).arg(format));
                Expectation both = now.part(from, now.duration());
                if (from >= duration)
                    both = {};
                both.append(expected[other->uid()]);
                QList<MemoRange> ranges;
                if (from < duration)
                    ranges += memo->recordingDescriptionsChangingPosition(from, 0, false);
                ranges += other->recordingDescriptionsChangingPosition(0, 0, false);
                const auto merged =
                    list->addRecordingMergingRecordingDescriptions(ranges, {.format = format}, u"Merged"_s);
                finishMemoWork();
                check(other);
                memo = merged;
                expected[memo->uid()] = both;
                break;
            }
            case 6: {
                const double seconds = oneOf<double>({0.05, 1, 2});
                const QString sound = newSound(seconds, u"wav"_s);
                note(u"insert %1 s at %2"_s.arg(seconds).arg(from));
                QStringList behind;
                for (const auto &bookmark : memo->bookmarks()->bookmarks())
                    if (bookmark->position() > from)
                        behind.append(bookmark->uid());
                const qint64 index = memo->insertFileDescriptionAtPosition(from);
                const QString place = memo->soundParts()[index].file.path();
                ffmpeg({u"-i"_s, sound, place});
                memo->updateFileDescriptionAtIndex(index, seconds);
                const RecordingEdit edit{from, 0, seconds};
                memo->editTranscription(edit);
                memo->moveBookmarks(behind, edit);
                memo->recalculateFileInfoData();
                Expectation all = now.part(0, from), rest = now.part(from, now.duration());
                all.append({{{int(noises.size() - 1), 0, seconds}}, {}, {}});
                all.append(rest);
                for (const auto &[uid, position] : now.bookmarks.asKeyValueRange())
                    all.bookmarks.insert(uid, position + (behind.contains(uid) ? seconds : 0));
                now = all;
                break;
            }
            case 7: {
                auto chosen = options();
                chosen.playbackRate = oneOf<double>({0.5, 0.8, 48000. / 44100, 1.5, 2});
                chosen.pitchCorrectionEnabled = roll(2);
                if (duration < 0.5)
                    break;
                note(u"speed %1, %2, as %3"_s.arg(chosen.playbackRate)
                         .arg(chosen.pitchCorrectionEnabled)
                         .arg(chosen.format));
                now = atRate(now, chosen.playbackRate);
                convert(memo->recordingDescriptionsChangingPosition(0, 0, isNormalized), chosen);
                if (chosen.pitchCorrectionEnabled) {
                    finishMemoWork();
                    const auto file = AudioFileReader::open(memo->currentURL().path());
                    ASSERT_TRUE(file);
                    const MediaTimeRange all{
                        MediaTime::zero(), MediaTime(file->length(), file->format().sampleRate)};
                    RenderGraph graph({{{{memo->currentURL().path(), all, MediaTime::zero()}}}}, {Rate, 1});
                    noises.last() = readAll(graph);
                }
                break;
            }
            case 8:
                note(u"volume"_s);
                memo->setVolume(oneOf<double>({0, 0.2, 1}));
                break;
            case 9:
                note(u"name it"_s);
                memo->setTitle(oneOf<QString>({u"Title %1"_s.arg(step), u"a/b: ü 語 \U0001F600"_s,
                    u"x"_s.repeated(9999), u"  "_s, u"."_s}));
                memo->setTags(u"\"tag %1\""_s.arg(step));
                memo->setDate(Date::since1970(1'500'000'000 + roll(1'000'000)));
                break;
            }
            finishMemoWork();
            EXPECT_TRUE(memo->commitSynchronously(true));
            finishMemoWork();
            check(memo);
            const State shown = stateOf(memo);
            const QString uid = memo->uid();
            checkWithFfprobe(memo);
            if (roll(2))
                continue;
            // Sometimes from the files alone.
            const QVariantMap metadata =
                RecordingFile::recordingFileWithURL(memo->currentURL())->loadMetadataAndReturnError();
            const bool hasDatabase =
                memo->containsSourceFileDescriptions() || metadata[u"uid"_s] != uid || roll(2);
            note(hasDatabase ? u"open anew"_s : u"open without the database"_s);
            memo = nullptr;
            if (!hasDatabase) {
                list->closeDatabase();
                path += u'x';
            }
            list = make<RecordingListWithDBStorage>(path);
            if (!hasDatabase) {
                const auto scan = list->updateAndAddRecordingsForReferenceLocations();
                ASSERT_TRUE(MainLoop::shared().runUntil([&] { return scan->isStopped(); }, 60));
                finishMemoWork();
            }
            memo = list->recordingForUid(uid);
            ASSERT_TRUE(memo) << qPrintable(history);
            memo->bookmarks();
            finishMemoWork();
            EXPECT_EQ(stateOf(memo), shown);
        }
        ASSERT_FALSE(HasFailure()) << qPrintable(history);
        ASSERT_THAT(alerts, testing::IsEmpty()) << qPrintable(history);
    }
}
