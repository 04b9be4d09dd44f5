#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Audio/Mp3Stream.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "SonveraShared/Audio/AudioExport.h"
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "Tests/Support/FailingFileWrites.h"
#include "Tests/Support/SoundFiles.h"
#include "Tests/Support/Sounds.h"

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

#include <cmath>

using Type = AudioFileSettings::Type;

namespace {
struct Outcome {
    bool isWritten = false;
    Error error;
    int calls = 0;
    bool isComplete = false;
};

class AudioFileExportTest : public testing::Test {
protected:
    Url url(const QString &name) const { return Url::fromFilePath(folder.filePath(name), false); }
    static SoundPart piece(const Url &url, double from = 0, double length = 0, double boost = 0) {
        return {url, from, length > 0 ? std::optional(length) : std::nullopt, boost};
    }
    /// `start` gets the completion and gives the progress.
    static Outcome wait(const std::function<KTNSProgress::Pointer(AudioFileConverter::Completion)> &start) {
        const auto outcome = std::make_shared<Outcome>();
        const auto progress = start([=](bool isWritten, const Error &error) {
            *outcome = {isWritten, error, outcome->calls + 1};
        });
        progress->waitForFinishWithTimeout(120);
        EXPECT_EQ(outcome->calls, 1);
        EXPECT_TRUE(outcome->isWritten || outcome->error);
        outcome->isComplete = progress->isComplete();
        return *outcome;
    }
    Outcome consolidate(const QList<SoundPart> &list, const QString &name,
        const AudioFileSettings &settings = {}, bool ignoringErrors = false) const {
        const auto composition =
            AudioFileConverter::compositionFromSourceFileDescription(list, ignoringErrors);
        EXPECT_TRUE(composition);
        return wait([&](const auto &completion) {
            return AudioFileConverter::consolidateComposition(
                *composition, url(name), settings, ignoringErrors, completion);
        });
    }
    /// What the player would play of the list.
    static AudioBuffer played(const QList<SoundPart> &list) {
        const auto asset = AudioFileConverter::assetMergingFiles(list);
        RenderGraph graph(asset->tracks, asset->format());
        return readAll(graph);
    }
    static Type typeOf(const QString &name) {
        return name.endsWith("wav") ? Type::Wav : name.endsWith("mp3") ? Type::Mp3 : Type::M4a;
    }
    static QList<QByteArray> packetsOf(const QString &path) {
        const auto reader = AudioFileReader::open(path);
        Mp3Unpacker unpacker;
        QList<QByteArray> packets;
        for (qint64 packet = 0; packet < reader->packetCount(); ++packet)
            packets.append(typeOf(path) == Type::Mp3 ? unpacker.add(reader->storedPacket(packet))
                                                     : reader->storedPacket(packet));
        return packets;
    }
    AudioBuffer heard(const QString &name) const {
        const auto reader = AudioFileReader::open(folder.filePath(name));
        return reader ? readAll(*reader) : AudioBuffer();
    }
    QStringList files() const { return QDir(folder.path()).entryList(QDir::Files | QDir::Hidden); }

    QTemporaryDir folder;
};

/// Words of a rising voice with pauses between them, and a click before each.
AudioBuffer speech(AudioFormat format, double seconds) {
    AudioBuffer sound = tone(format, seconds, 170, 0.002f);
    for (qint64 frame = 0; frame < sound.frames(); ++frame) {
        const double time = double(frame) / format.sampleRate, word = std::fmod(time, 0.7) / 0.7;
        const double loudness = word < 0.01 ? 1.2 : std::max(std::sin(word * 4), 0.01);
        for (int channel = 0; channel < format.channels; ++channel)
            sound.samples(frame)[channel] = float(loudness * (double(sound.samples(frame)[channel]) +
                                                                 0.2 * std::sin(time * (3000 + 20 * time))));
    }
    return sound;
}

/// The largest mean error of any 256 frames.
double worst(const AudioBuffer &heard, const AudioBuffer &expected) {
    EXPECT_EQ(heard.frames(), expected.frames());
    double worst = 0;
    for (qint64 frame = 0; frame + 256 <= std::min(heard.frames(), expected.frames()); frame += 128) {
        double sum = 0;
        for (qint64 i = frame; i < frame + 256; ++i)
            sum += std::pow(double(*heard.samples(i)) - double(*expected.samples(i)), 2);
        worst = std::max(worst, std::sqrt(sum / 256));
    }
    return worst;
}
} // namespace

TEST_F(AudioFileExportTest, EncodesInStretchesAsWellAsInOneGo) {
    const std::pair<AudioFormat, const char *> cases[] = {
        {{44100, 1}, "m4a"}, {{16000, 2}, "m4a"}, {{44100, 1}, "mp3"}, {{48000, 2}, "mp3"}};
    for (const auto &[format, type] : cases) {
        SCOPED_TRACE(testing::Message() << format.sampleRate << ' ' << type);
        const AudioBuffer sound = speech(format, 31.3);
        saveSound(folder.filePath("a.wav"), sound);
        const QString one = QString("one.") + type, several = QString("several.") + type;
        const AudioFileSettings settings{.type = typeOf(one), .format = format};
        const auto writer =
            AudioFileWriter::create(folder.filePath(one), settings, AudioFileWriter::Placement::WhenFinished);
        ASSERT_TRUE(writer->write(sound.samples(), sound.frames()) && writer->finish());

        EXPECT_TRUE(consolidate({piece(url("a.wav"))}, several, settings).isComplete);
        EXPECT_LE(worst(heard(several), sound), 1.05 * worst(heard(one), sound));
        const double size = double(QFile(folder.filePath(one)).size());
        EXPECT_NEAR(double(QFile(folder.filePath(several)).size()), size, 0.04 * size);
        decodedSoundOf(folder.filePath(several));
    }
}

TEST_F(AudioFileExportTest, TakesPacketsOverAroundTheCuts) {
    const AudioFormat format{44100, 1};
    const AudioBuffer sound = speech(format, 30);
    saveSound(folder.filePath("b.wav"), speech(format, 4));
    for (const char *type : {"m4a", "mp3"}) {
        SCOPED_TRACE(type);
        const QString resultName = QString("c.") + type, path = folder.filePath(QString("a.") + type);
        saveSound(path, sound);
        const Url a = Url::fromFilePath(path, false), b = url("b.wav");
        const QList<QByteArray> packets = packetsOf(path);
        const QSet<QByteArray> stored(packets.begin(), packets.end());
        const double codingNoise = worst(heard(QString("a.") + type), sound);

        const struct {
            const char *name;
            QList<SoundPart> list;
            /// Seconds in the result where something else begins.
            std::vector<double> cuts;
            /// Packets that are encoded, at most.
            int encoded;
        } cases[] = {
            {"whole", {piece(a)}, {}, 0},
            {"appended", {piece(a), piece(b)}, {30}, 190},
            {"put before", {piece(b), piece(a)}, {4}, 190},
            {"removed", {piece(a, 0, 10.1234), piece(a, 15.777, 14.223)}, {10.1234}, 16},
            {"inserted", {piece(a, 0, 10.1234), piece(b), piece(a, 10.1234, 19.8766)}, {10.1234, 14.1234},
                210},
            {"trimmed", {piece(a, 5.4321, 20)}, {}, 1},
            {"only split", {piece(a, 0, 10.1234), piece(a, 10.1234, 19.8766)}, {}, 0},
        };
        for (const auto &[name, list, cuts, encoded] : cases) {
            SCOPED_TRACE(name);
            EXPECT_TRUE(consolidate(list, resultName, {.type = typeOf(resultName)}).isComplete);
            const auto reader = AudioFileReader::open(folder.filePath(resultName));
            const QList<QByteArray> written = packetsOf(folder.filePath(resultName));
            const auto found =
                std::ranges::count_if(written, [&](const QByteArray &one) { return stored.contains(one); });
            EXPECT_LE(reader->packetCount() - found, encoded);

            // Between the cuts it's the same sound, up to 13 ms earlier or later.
            const AudioBuffer result = readAll(*reader), expected = played(list);
            ASSERT_EQ(result.frames(), expected.frames());
            std::vector<qint64> edges = {0, result.frames()};
            for (double cut : cuts)
                edges.insert(edges.end() - 1, std::llround(cut * 44100));
            for (size_t index = 0; index + 1 < edges.size(); ++index) {
                const qint64 first = edges[index], end = edges[index + 1];
                const auto mismatch = [&](qint64 shift, qint64 from, qint64 to) {
                    double worst = 0;
                    for (qint64 frame = std::max(from, first - shift);
                         frame + 256 <= std::min(to, end - shift); frame += 128) {
                        double sum = 0;
                        for (qint64 i = frame; i < frame + 256; ++i)
                            sum += std::pow(
                                double(*result.samples(i)) - double(*expected.samples(i + shift)), 2);
                        worst = std::max(worst, std::sqrt(sum / 256));
                    }
                    return worst;
                };
                qint64 shift = 0;
                for (qint64 other = -580; other <= 580; ++other)
                    if (mismatch(other, first + 60000, first + 60512) <
                        mismatch(shift, first + 60000, first + 60512))
                        shift = other;
                EXPECT_LT(mismatch(shift, first, end), codingNoise + 0.02) << index << ' ' << shift;
                if (index == 0)
                    EXPECT_EQ(shift, 0);
            }
            decodedSoundOf(folder.filePath(resultName));
        }
    }
}

TEST_F(AudioFileExportTest, TakesMp3FramesOfAllKindsOver) {
    saveSound(folder.filePath("a.wav"), speech({44100, 2}, 12));
    const QStringList kinds[] = {
        {"-b:a", "320k"}, {"-b:a", "24k", "-ac", "1", "-ar", "11025"}, {"-q:a", "0"}};
    for (const QStringList &options : kinds) {
        SCOPED_TRACE(qPrintable(options.join(' ')));
        ffmpeg(QStringList{"-i", folder.filePath("a.wav")} + options + QStringList{folder.filePath("a.mp3")});
        const QList<SoundPart> list = {piece(url("a.mp3"), 2, 9)};
        EXPECT_TRUE(consolidate(list, "b.mp3", {.type = Type::Mp3}).isComplete);
        EXPECT_LT(difference(heard("b.mp3"), played(list)), 1e-4);
        decodedSoundOf(folder.filePath("b.mp3"));
    }

    // Or a scratch would keep the whole memo from being written.
    QFile damaged(folder.filePath("a.mp3"));
    ASSERT_TRUE(damaged.open(QIODevice::ReadWrite) && damaged.seek(damaged.size() / 2) &&
                damaged.write(QByteArray(3000, '\0')) == 3000);
    damaged.close();
    const QList<SoundPart> list = {piece(url("a.mp3"))};
    EXPECT_TRUE(consolidate(list, "b.mp3", {.type = Type::Mp3}).isComplete);
    EXPECT_EQ(heard("b.mp3").frames(), played(list).frames());
}

TEST_F(AudioFileExportTest, WritesWhatIsAskedFor) {
    const AudioBuffer sound = speech({48000, 2}, 5);
    saveSound(folder.filePath("a.wav"), sound);
    ffmpeg({"-i", folder.filePath("a.wav"), "-c:a", "pcm_s24le", folder.filePath("b.wav")});
    const QList<SoundPart> list = {piece(url("b.wav"), 0, 2), piece(url("b.wav"), 2, 3)};
    const struct {
        const char *name;
        AudioFileSettings settings;
        QByteArray format;
        double worst;
    } cases[] = {
        {"c.wav", {.type = Type::Wav}, "pcm_s24le,48000,2", 1e-6},
        {"d.wav", {.type = Type::Wav, .bitDepth = 16}, "pcm_s16le,48000,2", 1e-4},
        {"e.wav", {.type = Type::Wav, .format = {16000, 1}}, "pcm_s24le,16000,1", 1},
        {"c.mp3", {.type = Type::Mp3}, "mp3,48000,2", 0.1},
        {"c.m4a", {}, "aac,48000,2", 0.1},
        {"d.m4a", {.format = {22050, 0}}, "aac,22050,2", 1},
    };
    for (const auto &[name, settings, format, most] : cases) {
        SCOPED_TRACE(name);
        EXPECT_TRUE(consolidate(list, name, settings).isComplete);
        EXPECT_EQ(
            outputOf("ffprobe", {"-v", "error", "-show_entries", "stream=codec_name,sample_rate,channels",
                                    "-of", "csv=p=0", folder.filePath(name)})
                .trimmed(),
            format);
        const AudioBuffer result = heard(name);
        EXPECT_EQ(result.frames(), 5 * result.format().sampleRate);
        if (result.format() == sound.format())
            EXPECT_LT(worst(result, sound), most);
        decodedSoundOf(folder.filePath(name));
    }
}

TEST_F(AudioFileExportTest, LeavesNothingOfAFailure) {
    saveSound(folder.filePath("a.wav"), speech({16000, 1}, 60));
    saveSound(folder.filePath("a.m4a"), speech({16000, 1}, 60));
    // Its list of packets is whole, its sound isn't.
    ffmpeg(
        {"-i", folder.filePath("a.m4a"), "-c", "copy", "-movflags", "faststart", folder.filePath("cut.m4a")});
    ASSERT_TRUE(QFile::resize(folder.filePath("cut.m4a"), QFile(folder.filePath("cut.m4a")).size() * 2 / 3));
    for (const char *name : {"old.wav", "old.mp3", "old.m4a"}) {
        SCOPED_TRACE(name);
        QFile old(folder.filePath(name));
        ASSERT_TRUE(old.open(QIODevice::WriteOnly) && old.write("old") == 3);
        old.close();
        const AudioFileSettings settings{.type = typeOf(name)};
        const QStringList before = files();
        const auto expectNothing = [&](const Outcome &outcome) {
            EXPECT_FALSE(outcome.isWritten || outcome.isComplete);
            EXPECT_EQ(files(), before);
            EXPECT_EQ(old.size(), 3);
            return outcome.error;
        };
        for (const char *source : {"a.wav", "a.m4a"})
            for (int failing : {1, 3, 9}) {
                FailingFileWrites full(failing);
                const Error error = expectNothing(consolidate({piece(url(source))}, name, settings));
                EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileWriteOutOfSpace)) << error.code();
            }
        expectNothing(consolidate({piece(url("a.wav")), piece(url("cut.m4a"))}, name, settings));

        // What can be read, and a word about the rest.
        const Outcome rest = consolidate(
            {piece(url("a.wav")), piece(url("cut.m4a")), piece(url("a.wav"))}, name, settings, true);
        EXPECT_TRUE(rest.isComplete && rest.error);
        EXPECT_NEAR(double(heard(name).frames()) / 16000, 160, 1);

        const auto asset = AudioFileConverter::assetMergingFiles({piece(url("a.m4a"))});
        const Error cancelled = wait([&](const auto &completion) {
            const auto progress =
                AudioFileConverter::convertAsset(*asset, url("new.m4a"), settings, completion);
            progress->cancel();
            return progress;
        }).error;
        EXPECT_TRUE(cancelled.isCancelled());
        EXPECT_EQ(files(), before);
    }
    const Outcome refused = wait([&](const auto &completion) {
        return AudioFileConverter::convertURL(
            url("a.wav"), Url::fromFilePath("/nowhere/a.wav", false), 2, completion);
    });
    EXPECT_FALSE(refused.isWritten);
}

// Not after hours of work, and not as if the disk were full.
TEST_F(AudioFileExportTest, TellsAtOnceWhatIsTooLongForAWavFile) {
    class HalfADay final : public AudioSource {
    public:
        AudioFormat format() const override { return {44100, 2}; }
        qint64 length() const override { return 12 * 3600 * 44100LL; }
        qint64 position() const override { return 0; }
        void seek(qint64) override {}
        qint64 read(float *, qint64, Error *error) override {
            fail(error, Error::cocoa(CocoaError::FileReadUnknown));
            return -1;
        }
    } source;
    const QString path = folder.filePath(u"long.wav"_s);
    Error error;
    EXPECT_FALSE(exportSound(
        source, path, {.type = Type::Wav, .format = source.format()}, *KTNSProgress::progress(), &error));
    EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileWriteUnknown));
    EXPECT_TRUE(QDir(folder.path()).isEmpty());
}

TEST_F(AudioFileExportTest, PutsNoSilenceInThePlaceOfWhatASourceHasLost) {
    for (const char *name : {"a.wav", "a.m4a"}) {
        SCOPED_TRACE(name);
        saveSound(folder.filePath(name), speech({16000, 1}, 10));
        const auto composition = AudioFileConverter::compositionFromSourceFileDescription({piece(url(name))});
        ASSERT_TRUE(composition);
        // Another program has cut it meanwhile.
        saveSound(folder.filePath(name), speech({16000, 1}, 7));
        const Outcome outcome = wait([&](const auto &completion) {
            return AudioFileConverter::consolidateComposition(
                *composition, url("b.m4a"), {}, false, completion);
        });
        EXPECT_FALSE(outcome.isWritten);
        EXPECT_FALSE(files().contains("b.m4a"));
    }
}

TEST_F(AudioFileExportTest, CancelsAnExportThatWaitsForItsTurn) {
    saveSound(folder.filePath("a.wav"), tone({8000, 1}, 0.1, 440));
    const auto asset = AudioFileConverter::assetMergingFiles({piece(url("a.wav"))});
    ASSERT_TRUE(asset);
    Semaphore isBusy, mayEnd;
    const auto busy = AudioFileConverter::convertAsset(*asset, url("b.wav"), {}, [&](bool, const Error &) {
        isBusy.signal();
        mayEnd.wait();
    });
    isBusy.wait();
    const Outcome outcome = wait([&](const auto &completion) {
        const auto waiting = AudioFileConverter::convertAsset(*asset, url("c.wav"), {}, completion);
        waiting->cancel();
        return waiting;
    });
    EXPECT_TRUE(outcome.error.isCancelled());
    EXPECT_FALSE(busy->isStopped());
    mayEnd.signal();
    busy->waitForFinishWithTimeout(120);
    // Its turn changes nothing more.
    EXPECT_TRUE(wait([&](const auto &completion) {
        return AudioFileConverter::convertAsset(*asset, url("d.wav"), {}, completion);
    }).isWritten);
    EXPECT_EQ(files(), (QStringList{"a.wav", "b.wav", "d.wav"}));
}

TEST_F(AudioFileExportTest, PlaysAFileFasterInItsOwnFormat) {
    const struct {
        int sampleRate;
        double rate;
        const char *name;
        int writtenRate;
    } cases[] = {{22050, 2, "a.wav", 44100}, {44100, 2, "a.wav", 44100}, {44100, 1.5, "a.m4a", 44100},
        {16000, 0.5, "a.mp3", 8000}, {16000, 0, "a.wav", 16000}};
    for (const auto &one : cases) {
        SCOPED_TRACE(testing::Message() << one.sampleRate << ' ' << one.rate << ' ' << one.name);
        const AudioBuffer sound = tone({one.sampleRate, 1}, 6, 400);
        saveSound(folder.filePath(one.name), sound);
        const QString to = QString("b") + one.name;
        EXPECT_TRUE(wait([&](const auto &completion) {
            return AudioFileConverter::convertURL(url(one.name), url(to), one.rate, completion);
        }).isComplete);
        const AudioBuffer result = heard(to);
        const double played = one.rate > 0 ? one.rate : 1;
        EXPECT_EQ(result.format(), (AudioFormat{one.writtenRate, 1}));
        EXPECT_NEAR(double(result.frames()) / one.writtenRate, 6 / played, 0.0001);
        EXPECT_NEAR(strength(result, 400 * played, one.writtenRate / 2, 2 * one.writtenRate), 0.5, 0.02);
    }
}

TEST_F(AudioFileExportTest, WritesWhatIsPlayed) {
    const Url a = url("a.wav"), b = url("b.wav");
    saveSound(a.path(), tone({44100, 1}, 3, 400));
    saveSound(b.path(), tone({16000, 2}, 3, 700));
    const auto asset = AudioFileConverter::assetMergingFiles({piece(a), piece(b, 1, 2, 0.1), piece(a, 0, 1)});
    ASSERT_TRUE(asset);
    for (bool keepsPitch : {true, false}) {
        const AudioAsset faster = AudioFileConverter::assetChangingAsset(*asset, 1.5, keepsPitch);
        EXPECT_TRUE(wait([&](const auto &completion) {
            return AudioFileConverter::convertAsset(faster, url("c.wav"), {.type = Type::Wav}, completion);
        }).isComplete);
        const AudioBuffer result = heard("c.wav");
        RenderGraph graph(faster.tracks, faster.format());
        EXPECT_LT(difference(result, readAll(graph)), 1e-6);
        EXPECT_EQ(result.frames(), 4 * 44100);
        EXPECT_GT(strength(result, keepsPitch ? 700 : 1050, 100000, 30000), 0.4);
    }
}
