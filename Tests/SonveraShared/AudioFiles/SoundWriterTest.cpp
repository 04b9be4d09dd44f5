#include "SonveraShared/AudioFiles/SoundWriter.h"
#include "MPEG4/MP4File.h"
#include "MPEG4/Track.h"
#include "Platform/Audio/AacEncoder.h"
#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Kernel/MainLoop.h"
#include "Tests/Support/FailingFileWrites.h"
#include "Tests/Support/SoundFiles.h"
#include "Tests/Support/Sounds.h"

#include <QFile>
#include <QTemporaryDir>

#include <atomic>
#include <cmath>
#include <thread>

namespace {
/// A tone with sharp ticks, where encoders change their ways.
AudioBuffer ticking(AudioFormat format, double seconds, double frequency) {
    AudioBuffer sound = tone(format, seconds, frequency, 0.01f);
    for (qint64 frame = 0; frame < sound.frames(); ++frame)
        for (int channel = 0; channel < format.channels; ++channel)
            sound.samples(frame)[channel] *= frame % (format.sampleRate / 7) < 40 ? 1.8f : 0.5f;
    return sound;
}

/// The largest mean error of any 256 frames.
double worst(const AudioBuffer &heard, const AudioBuffer &expected) {
    double worst = 0;
    for (qint64 frame = 0; frame + 256 <= expected.frames(); frame += 128) {
        double sum = 0;
        for (qint64 i = frame; i < frame + 256; ++i)
            sum += std::pow(*heard.samples(i) - *expected.samples(i), 2);
        worst = std::max(worst, std::sqrt(sum / 256));
    }
    return worst;
}

class SoundWriterTest : public testing::Test {
protected:
    // Or a slow disk would change when sound is stored.
    SoundWriterTest() { MainLoop::shared().useManualClock(); }
    void make(AudioFormat format, double seconds, bool byFfmpeg = false) {
        expected = ticking(format, seconds, 300);
        AudioFileSettings settings;
        settings.type = byFfmpeg ? AudioFileSettings::Type::Wav : AudioFileSettings::Type::M4a;
        settings.format = format;
        QString made = byFfmpeg ? folder.filePath("a.wav") : path;
        auto writer = AudioFileWriter::create(made, settings, AudioFileWriter::Placement::WhenFinished);
        ASSERT_TRUE(writer->write(expected.samples(), expected.frames()) && writer->finish());
        if (byFfmpeg)
            ffmpeg({"-i", made, "-c:a", "aac", "-b:a", "64k", path});
        codingNoise = worst(readAll(*AudioFileReader::open(path)), expected);
    }

    std::unique_ptr<AudioFileWriter> open() {
        Error error;
        auto writer = openSoundWriter(path, {}, &error);
        EXPECT_TRUE(writer) << error.localizedDescription().toStdString();
        return writer;
    }
    /// In portions of a tenth of a second, as a recorder does.
    void put(AudioFileWriter &writer, const AudioBuffer &sound) {
        qint64 at = writer.position(), portion = sound.format().sampleRate / 10;
        for (qint64 frame = 0; frame < sound.frames(); frame += portion)
            EXPECT_TRUE(writer.write(sound.samples(frame), std::min(portion, sound.frames() - frame)));
        EXPECT_EQ(writer.position(), at + sound.frames());
        expected.resize(std::max(expected.frames(), at + sound.frames()));
        std::copy_n(sound.samples(), sound.frames() * sound.format().channels, expected.samples(at));
        EXPECT_EQ(writer.length(), expected.frames());
    }
    std::vector<QByteArray> packets() const {
        auto reader = AudioFileReader::open(path);
        std::vector<QByteArray> packets;
        for (qint64 i = 0; i < reader->packetCount(); ++i)
            packets.push_back(reader->storedPacket(i));
        return packets;
    }
    void expectSound() const {
        AudioBuffer own = readAll(*AudioFileReader::open(path));
        ASSERT_EQ(own.frames(), expected.frames());
        EXPECT_LT(worst(own, expected), codingNoise + 0.02);
        AudioBuffer judged = heardByFfmpeg(path, expected.format());
        ASSERT_GE(judged.frames(), expected.frames());
        EXPECT_LT(worst(judged, expected), codingNoise + 0.02);
        decodedSoundOf(path);
    }

    QTemporaryDir folder;
    QString path = folder.filePath("memo.m4a");
    AudioBuffer expected;
    double codingNoise = 0;
};
} // namespace

TEST_F(SoundWriterTest, ReplacesAndAppendsWithoutTouchingTheRest) {
    const struct {
        AudioFormat format;
        bool byFfmpeg;
    } kinds[] = {{{44100, 1}, false}, {{48000, 2}, false}, {{8000, 1}, false}, {{44100, 1}, true}};
    for (const auto &[format, byFfmpeg] : kinds) {
        SCOPED_TRACE(testing::Message() << format.sampleRate << ' ' << byFfmpeg);
        make(format, 10.1, byFfmpeg);
        auto before = packets();
        auto writer = open();
        ASSERT_TRUE(writer);
        ASSERT_EQ(writer->position(), expected.frames());
        put(*writer, ticking(format, 2.0007, 700));
        qint64 place = 4 * format.sampleRate + 77;
        ASSERT_TRUE(writer->seek(place));
        put(*writer, ticking(format, 2, 500));
        EXPECT_TRUE(writer->finish());
        expectSound();

        auto after = packets();
        size_t first = size_t(place / 1024) - 3, last = size_t((place + 2 * format.sampleRate) / 1024) + 6;
        for (size_t i = 0; i < before.size() - 6; ++i)
            EXPECT_TRUE(before[i] == after[i] || (i >= first && i <= last)) << i;
    }
}

TEST_F(SoundWriterTest, GoesOnWhereNoSoundHasCome) {
    const AudioFormat format{44100, 1};
    make(format, 2);
    const AudioBuffer sound = std::exchange(expected, AudioBuffer(format));
    AudioFileSettings settings;
    settings.type = AudioFileSettings::Type::M4a;
    settings.format = format;
    ASSERT_TRUE(AudioFileWriter::create(path, settings, AudioFileWriter::Placement::AtOnce)->finish());
    const auto writer = open();
    ASSERT_TRUE(writer);
    put(*writer, sound);
    EXPECT_TRUE(writer->finish());
    expectSound();
}

TEST_F(SoundWriterTest, ReplacesWhatIsNearTheEdges) {
    AudioFormat format{16000, 1};
    make(format, 1);
    auto writer = open();
    for (qint64 place : {0, 15000, 300, 15990, 7000}) {
        ASSERT_TRUE(writer->seek(place));
        put(*writer, ticking(format, place == 300 ? 0.01 : 0.3, 500));
    }
    EXPECT_TRUE(writer->finish());
    expectSound();

    auto chunks = [&] {
        Mpeg4Document document;
        EXPECT_TRUE(document.open(path, DiskFile::Mode::Reading));
        return readChunkOffsets(*sampleTableOf(*tracksOf(document.movie()).front()));
    };
    EXPECT_FALSE(std::ranges::is_sorted(chunks()));
    auto before = packets();
    ASSERT_TRUE(MP4File::fileForUpdatingURL(Url::fromFilePath(path))->optimizeFile());
    EXPECT_TRUE(std::ranges::is_sorted(chunks()));
    EXPECT_TRUE(packets() == before);
}

TEST_F(SoundWriterTest, FindsItsPlaceInTrimmedFiles) {
    AudioFormat format{16000, 1};
    make(format, 10);
    {
        Mpeg4Document document;
        ASSERT_TRUE(document.open(path, DiskFile::Mode::Writing));
        Box &track = *tracksOf(document.movie()).front();
        setEdits(track, {{.duration = 5 * 16000, .mediaStart = AacEncoder::Priming + 3 * 16000}});
        ASSERT_TRUE(document.commit());
    }
    AudioBuffer middle(format, 5 * 16000);
    std::copy_n(expected.samples(3 * 16000), middle.frames(), middle.samples());
    expected = middle;
    expectSound();
    auto writer = open();
    ASSERT_TRUE(writer);
    put(*writer, ticking(format, 2, 700));
    ASSERT_TRUE(writer->seek(2 * 16000));
    put(*writer, ticking(format, 1, 500));
    EXPECT_TRUE(writer->finish());
    expectSound();
}

TEST_F(SoundWriterTest, KeepsWhatIsRecordedAndWhatOthersChange) {
    AudioFormat format{16000, 1};
    make(format, 5);
    auto writer = open();
    QString copy = folder.filePath("copy.m4a");
    for (int second = 1; second <= 8; ++second) {
        put(*writer, ticking(format, 1, 500));
        // As after a crash.
        QFile::remove(copy);
        ASSERT_TRUE(QFile::copy(path, copy));
        auto reader = AudioFileReader::open(copy);
        ASSERT_TRUE(reader);
        EXPECT_GT(double(reader->length()) / 16000, 5 + second - 1.3);
        if (second == 3) {
            QString renamed = folder.filePath("renamed.m4a");
            ASSERT_TRUE(QFile::rename(path, renamed));
            path = renamed;
        }
        if (second == 4 || second == 6) {
            auto file = MP4File::fileForUpdatingURL(Url::fromFilePath(path));
            // The second one tells the length of the sound, which is about to change.
            file->setMetadata({MP4MetadataItem("@nam", MP4MetadataItem::itunesKeySpace, "Title"),
                MP4MetadataItem("iTunSMPB", MP4MetadataItem::itunesKeySpace, " 00000000 00000840")});
            file->setOptimizeNeeded(second == 4);
            ASSERT_TRUE(file->close());
        }
    }
    EXPECT_TRUE(writer->finish());
    expectSound();
    const auto items = MP4File::fileForReadingFromURL(Url::fromFilePath(path))->metadata();
    ASSERT_EQ(items.size(), 1);
    EXPECT_EQ(items.first().value(), "Title");
}

TEST_F(SoundWriterTest, LosesNothingToOthersWhoSaveAtTheSameTime) {
    AudioFormat format{16000, 1};
    make(format, 2);
    auto writer = open();
    std::atomic<int> saves = 0;
    std::atomic<bool> isOver = false;
    std::thread others([&] {
        for (; !isOver || saves < 3; ++saves) {
            auto file = MP4File::fileForUpdatingURL(Url::fromFilePath(path));
            ASSERT_TRUE(file);
            file->setMetadata(
                {MP4MetadataItem("@nam", MP4MetadataItem::itunesKeySpace, QString::number(saves))});
            ASSERT_TRUE(file->setChapters({{1, QString::number(saves)}}));
            file->setOptimizeNeeded(saves % 3 == 0);
            ASSERT_TRUE(file->close());
        }
    });
    for (int second = 0; second < 10; ++second) {
        put(*writer, ticking(format, 1, 500));
        auto read = MP4File::fileForReadingFromURL(Url::fromFilePath(path));
        ASSERT_TRUE(read);
        EXPECT_NE(read->firstAudioOrVideoTrack(), 0u);
    }
    EXPECT_TRUE(writer->finish());
    isOver = true;
    others.join();
    expectSound();
    auto file = MP4File::fileForReadingFromURL(Url::fromFilePath(path));
    EXPECT_EQ(file->metadata().first().value(), QString::number(saves - 1));
    EXPECT_EQ(file->chapters()->first().title, QString::number(saves - 1));
}

TEST_F(SoundWriterTest, AFullDiskLeavesAWholeFile) {
    AudioFormat format{16000, 1};
    for (int failing = 1; failing < 40; failing += 7) {
        SCOPED_TRACE(failing);
        make(format, 2);
        Error error;
        {
            auto writer = open();
            FailingFileWrites full(failing);
            AudioBuffer sound = ticking(format, 4, 500);
            for (qint64 frame = 0; frame < sound.frames(); frame += 1600)
                writer->write(sound.samples(frame), 1600, &error);
            EXPECT_FALSE(writer->finish(&error));
        }
        EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileWriteOutOfSpace))
            << error.localizedDescription().toStdString();
        EXPECT_GE(AudioFileReader::open(path)->length(), expected.frames());
        decodedSoundOf(path);
    }
}

TEST_F(SoundWriterTest, RefusesOtherFiles) {
    const QStringList kinds[] = {{"-c:a", "alac"}, {"-c:a", "aac", "-movflags", "frag_keyframe+empty_moov"}};
    for (const QStringList &options : kinds) {
        makeSoundFile(path, 1, options);
        Error error;
        EXPECT_FALSE(openSoundWriter(path, {}, &error));
        EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FeatureUnsupported));
    }
}

TEST_F(SoundWriterTest, GoesAnywhereInANewFile) {
    const struct {
        const char *name;
        AudioFileSettings settings;
        AudioFormat format;
    } cases[] = {
        {"a.m4a", {.format = {16000, 1}}, {16000, 1}},
        {"b.m4a", {.format = {37000, 2}}, {44100, 2}},
        {"a.wav", {.type = AudioFileSettings::Type::Wav, .format = {37000, 2}}, {37000, 2}},
    };
    for (const auto &[name, settings, format] : cases) {
        SCOPED_TRACE(name);
        path = folder.filePath(name);
        expected = AudioBuffer(format);
        codingNoise = 0.04;
        Error error;
        auto writer = openSoundWriter(path, settings, &error);
        ASSERT_TRUE(writer) << error.localizedDescription().toStdString();
        ASSERT_EQ(writer->format(), format);
        put(*writer, ticking(format, 3, 300));
        EXPECT_TRUE(writer->seek(format.sampleRate + 7));
        put(*writer, ticking(format, 1, 700));
        path = folder.filePath(QString("renamed ") + name);
        ASSERT_TRUE(QFile::rename(folder.filePath(name), path));
        EXPECT_TRUE(writer->seek(writer->length()));
        put(*writer, ticking(format, 1, 500));
        EXPECT_TRUE(writer->finish());
        expectSound();

        // Its own format rules.
        writer = openSoundWriter(path, {.type = AudioFileSettings::Type::Mp3, .format = {8000, 1}});
        ASSERT_TRUE(writer);
        EXPECT_EQ(writer->format(), format);
        EXPECT_EQ(writer->position(), 4 * format.sampleRate);
    }
}

TEST_F(SoundWriterTest, ReplacesNoFileThatItCantRead) {
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write("something else") > 0);
    file.close();
    Error error;
    EXPECT_FALSE(openSoundWriter(path, {.format = {16000, 1}}, &error));
    EXPECT_TRUE(error);
    EXPECT_EQ(file.size(), 14);
    // Nor one that it can't read for a moment.
    for (const auto type : {AudioFileSettings::Type::M4a, AudioFileSettings::Type::Wav}) {
        const AudioFileSettings settings{.type = type, .format = {16000, 1}};
        const AudioBuffer sound = tone(settings.format, 1, 440);
        const auto writer = AudioFileWriter::create(path, settings, AudioFileWriter::Placement::WhenFinished);
        ASSERT_TRUE(writer->write(sound.samples(), sound.frames()) && writer->finish());
        int failing = 0;
        for (int reads = 1; failing < reads;) {
            FailingFileReads failure(++failing);
            openSoundWriter(path, settings);
            reads = failure.count();
        }
        const auto reader = AudioFileReader::open(path);
        ASSERT_TRUE(reader);
        EXPECT_EQ(reader->length(), sound.frames());
    }
}
