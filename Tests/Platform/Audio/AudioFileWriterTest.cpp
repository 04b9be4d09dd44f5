/*
 * Writes synthetic tones through AudioFileWriter into a temporary folder, reads them back with
 * AudioFileReader, RiffFile or ffmpeg, and compares length, level and sample values. The first
 * tests look at finished M4A, MP3 and WAV exports; later ones let writes fail through
 * FailingFileWrites, inspect recordings while they grow and go on with existing WAV files. The two
 * placements differ in what an interruption leaves: with WhenFinished an existing file stays
 * untouched until finish() succeeds, while AtOnce puts the data under the final path as it comes,
 * so that a broken recording can still be read.
 */
#include "Platform/Audio/AudioFileWriter.h"
#include "Platform/Audio/AacEncoder.h"
#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Audio/Riff.h"
#include "Platform/Audio/WavWriter.h"
#include "Tests/Support/FailingFileWrites.h"
#include "Tests/Support/Sounds.h"

#include <QDir>
#include <QFile>
#include <QTemporaryDir>
#include <QtEndian>

#include <random>

namespace {
using Type = AudioFileSettings::Type;
using Placement = AudioFileWriter::Placement;

// Leaves bitDepth, isFloat and whatever else there is at the defaults; tests that depend on them
// set them afterwards.
AudioFileSettings settingsFor(Type type, AudioFormat format) {
    AudioFileSettings settings;
    settings.type = type;
    settings.format = format;
    return settings;
}

// Each test gets a new fixture, hence an empty folder and a generator that starts from its default
// seed: the portions are irregular, but the same in every run of a test.
class AudioFileWriterTest : public testing::Test {
protected:
    /// Writes in portions of all sizes.
    bool write(AudioFileWriter &writer, const AudioBuffer &sound, Error *error = nullptr) {
        // A portion has 1 to 3000 frames and is cut to what remains, so the last call ends exactly
        // at the end of the sound. A sound without frames makes no call and counts as written.
        for (qint64 frame = 0; frame < sound.frames();) {
            const qint64 count = std::min<qint64>(1 + random() % 3000, sound.frames() - frame);
            if (!writer.write(sound.samples(frame), count, error))
                return false;
            frame += count;
        }
        return true;
    }
    // Exports the sound and replaces what was at the path. A failed ASSERT leaves just this
    // helper, so the calling test goes on.
    void make(const QString &path, const AudioFileSettings &settings, const AudioBuffer &sound) {
        Error error;
        auto writer = AudioFileWriter::create(path, settings, Placement::WhenFinished, &error);
        ASSERT_TRUE(writer) << error.localizedDescription().toStdString();
        EXPECT_TRUE(write(*writer, sound, &error));
        EXPECT_TRUE(writer->finish(&error)) << error.localizedDescription().toStdString();
    }
    // Hidden files are listed as well, so that a temporary file with a leading dot can't go
    // unnoticed.
    QStringList names() const { return QDir(folder.path()).entryList(QDir::Files | QDir::Hidden); }

    std::minstd_rand random;
    QTemporaryDir folder;
};
} // namespace

TEST_F(AudioFileWriterTest, WritesWhatOthersUnderstand) {
    const struct {
        Type type;
        const char *name;
    } types[] = {{Type::M4a, "a.m4a"}, {Type::Mp3, "a.mp3"}, {Type::Wav, "a.wav"}};
    for (const auto &[type, name] : types)
        for (const AudioFormat format : {AudioFormat{8000, 1}, {16000, 1}, {44100, 2}, {48000, 1}}) {
            SCOPED_TRACE(testing::Message() << name << ' ' << format.sampleRate);
            // At 8000 Hz this gives 9876 frames, a multiple of neither 1024 nor 1152. An encoder
            // that works in such blocks has to pad the end, and the exact frame count expected
            // below shows that the padding isn't taken for sound.
            const AudioBuffer sound = tone(format, 1.2345, 440, 0.01f);
            const QString path = folder.filePath(QString::fromLatin1(name));
            make(path, settingsFor(type, format), sound);

            const auto reader = AudioFileReader::open(path);
            ASSERT_TRUE(reader);
            EXPECT_EQ(reader->format(), format);
            const AudioBuffer own = readAll(*reader);
            EXPECT_EQ(own.frames(), sound.frames());
            const AudioBuffer judged = heardByFfmpeg(path, format);
            // Our own reader has to return the exact length; ffmpeg may keep or drop up to 1024
            // frames at the end.
            EXPECT_NEAR(double(judged.frames()), double(sound.frames()), 1024);
            for (const AudioBuffer *heard : {&own, &judged}) {
                // The stretch ends 1100 frames before the end of the sound, so it still lies
                // within a result of ffmpeg that is 1024 frames short.
                EXPECT_NEAR(strength(*heard, 440, 500, sound.frames() - 1600), 0.5, 0.02);
                // In step with what was written, to the sample.
                double error = 0;
                // The first and last 2000 frames are left out, as lossy formats are least exact at
                // the edges. With two channels, only the first is compared.
                for (qint64 frame = 2000; frame < sound.frames() - 2000; ++frame)
                    error = std::max(error, double(std::abs(*heard->samples(frame) - *sound.samples(frame))));
                // Loose enough for lossy formats, yet it finds shifts: at 8000 Hz, neighbouring
                // samples of a 440 Hz tone of strength 0.5 differ by up to 0.17, so one frame of
                // delay already fails.
                EXPECT_LT(error, 0.15);
            }
        }
}

TEST_F(AudioFileWriterTest, KeepsSamplesOfWavFiles) {
    const AudioFormat format{16000, 1};
    // Frames 5 and 6 get values beyond full scale, which integer files have to clip and float
    // files have to keep.
    AudioBuffer sound = tone(format, 0.5, 300, 0.1f);
    *sound.samples(5) = 1.5f;
    *sound.samples(6) = -1.5f;
    const QString path = folder.filePath(u"a.wav"_s);
    // The third value is the distance between neighbouring sample values: 1/32768 for 16 bits.
    // Zero for float demands exact equality in the checks below.
    for (const auto &[bits, isFloat, step] :
        {std::tuple(16, false, 0x1p-15), {24, false, 0x1p-23}, {32, true, 0.0}}) {
        AudioFileSettings settings = settingsFor(Type::Wav, format);
        settings.bitDepth = bits;
        settings.isFloat = isFloat;
        make(path, settings, sound);
        AudioBuffer heard = readAll(*AudioFileReader::open(path));
        // The largest 16-bit value is 32767/32768, one step below 1, hence the tolerance of a
        // step. At the negative end, -1 itself can be stored.
        EXPECT_NEAR(*heard.samples(5), isFloat ? 1.5 : 1, step);
        EXPECT_NEAR(*heard.samples(6), isFloat ? -1.5 : -1, step);
        // Clipping has been checked, so the two originals are put back; otherwise they would
        // dominate the difference that is meant to judge rounding.
        std::copy_n(sound.samples(5), 2, heard.samples(5));
        // Rounding to the nearest value is off by half a step at most; cutting off the rest would
        // be off by nearly a whole one.
        EXPECT_LE(difference(heard, sound), step / 2);
    }
}

TEST_F(AudioFileWriterTest, TakesWhatIsNoNumberForSilence) {
    const AudioFormat format{16000, 1};
    AudioBuffer sound = tone(format, 1, 300, 0.1f);
    *sound.samples(5000) = std::numeric_limits<float>::quiet_NaN();
    *sound.samples(6000) = std::numeric_limits<float>::infinity();
    *sound.samples(7000) = -std::numeric_limits<float>::max();
    // Without an extension, the writer has to go by settings.type and the reader by the content.
    const QString path = folder.filePath(u"a"_s);
    for (const Type type : {Type::M4a, Type::Mp3, Type::Wav}) {
        AudioFileSettings settings = settingsFor(type, format);
        // Integer samples read back are finite whatever was written, so only a float WAV file
        // could show a NaN that slipped through.
        settings.isFloat = true;
        make(path, settings, sound);
        const AudioBuffer heard = readAll(*AudioFileReader::open(path));
        EXPECT_TRUE(std::all_of(heard.samples(), heard.samples(heard.frames()),
            [](float sample) { return std::isfinite(sample); }));
        // Starts 1000 frames behind the last bad sample: a bad value must not linger in an encoder
        // and spoil the sound that follows.
        EXPECT_NEAR(strength(heard, 300, 8000, 6400), 0.5, 0.02);
    }
}

TEST_F(AudioFileWriterTest, StoresTheEncodersPackets) {
    const AudioBuffer sound = tone({16000, 1}, 1, 440, 0.1f);
    const QString path = folder.filePath(u"a.m4a"_s);
    make(path, settingsFor(Type::M4a, sound.format()), sound);
    // A second encoder gets the whole sound in one call, while make() passes it in irregular
    // portions. Equal packets therefore also show that the portions don't matter. Its second
    // argument has to agree with what the writer uses for these settings.
    const auto encoder = AacEncoder::create(sound.format(), 32);
    QList<AacEncoder::Packet> packets;
    ASSERT_TRUE(encoder->encode(sound.samples(), sound.frames(), packets) && encoder->drain(packets));
    const auto reader = AudioFileReader::open(path);
    ASSERT_EQ(reader->packetCount(), packets.size());
    // The encoder's priming comes before the sound, so the first packet starts at a negative
    // frame. Adding up the packets' frames from there has to end at sound.frames(), which leaves
    // no padding counted in the last packet.
    qint64 frame = -AacEncoder::Priming;
    for (qint64 index = 0; index < packets.size(); ++index) {
        EXPECT_EQ(reader->storedPacket(index), packets[index].data);
        EXPECT_EQ(reader->firstFrameOf(index), frame);
        frame += packets[index].frames;
    }
    EXPECT_EQ(frame, sound.frames());
}

TEST_F(AudioFileWriterTest, FailedExportsLeaveNothing) {
    const AudioBuffer sound = tone({44100, 1}, 3, 440, 0.2f);
    for (const Type type : {Type::M4a, Type::Mp3, Type::Wav}) {
        QFile old(folder.filePath(u"old"_s));
        ASSERT_TRUE(old.open(QIODevice::WriteOnly) && old.write("old") == 3);
        old.close();
        int writes = 0;
        {
            // Zero lets every write succeed and just counts them. The count sets the range for the
            // loop of failures below.
            FailingFileWrites counting(0);
            make(old.fileName(), settingsFor(type, sound.format()), sound);
            writes = counting.count();
        }
        // The counting run has replaced the old file with an export, so its three bytes are put
        // back.
        ASSERT_TRUE(old.open(QIODevice::WriteOnly) && old.write("old") == 3);
        old.close();
        // Tries about twenty places at most, beginning with the first write: 100 writes give steps
        // of 6, that is 1, 7 and so on up to 97. With fewer than 20 writes, each one gets its
        // turn.
        for (int failing = 1; failing <= writes; failing += 1 + writes / 20) {
            SCOPED_TRACE(testing::Message() << int(type) << ": write " << failing << " of " << writes);
            Error error;
            {
                // Declared before the writer and so destroyed after it: the writer also has to
                // clean up while the failure is in force. The checks follow outside the block.
                FailingFileWrites full(failing);
                auto writer = AudioFileWriter::create(
                    old.fileName(), settingsFor(type, sound.format()), Placement::WhenFinished, &error);
                // An early failure may already prevent creation. A later one may show up in
                // write() or not before finish(), so write()'s result is ignored here, but
                // finish() must fail in both cases.
                if (writer) {
                    write(*writer, sound, &error);
                    EXPECT_FALSE(writer->finish(&error));
                }
            }
            EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileWriteOutOfSpace))
                << error.localizedDescription().toStdString();
            // No temporary file may remain, and the old file must still have its three bytes.
            EXPECT_EQ(names(), QStringList(u"old"_s));
            EXPECT_EQ(QFile(old.fileName()).size(), 3);
        }
        if (type != Type::Mp3) {
            // So is a recording that finds no room for its first bytes.
            FailingFileWrites full(1);
            EXPECT_FALSE(AudioFileWriter::create(
                folder.filePath(u"new"_s), settingsFor(type, sound.format()), Placement::AtOnce));
            EXPECT_EQ(names(), QStringList(u"old"_s));
        }
        // One that is given up is gone, too.
        AudioFileWriter::create(
            folder.filePath(u"new"_s), settingsFor(type, sound.format()), Placement::WhenFinished)
            ->write(sound.samples(), sound.frames());
        // The writer was a temporary object, destroyed at the end of its statement without
        // finish(). With WhenFinished, that has to discard everything written.
        EXPECT_EQ(names(), QStringList(u"old"_s));
    }
}

TEST_F(AudioFileWriterTest, RecordingsReachTheDiskAsTheyCome) {
    const AudioBuffer sound = tone({16000, 1}, 10, 440, 0.2f);
    for (const Type type : {Type::M4a, Type::Wav, Type::Mp3}) {
        const QString path = folder.filePath(u"recording"_s);
        auto writer = AudioFileWriter::create(path, settingsFor(type, sound.format()), Placement::AtOnce);
        EXPECT_TRUE(write(*writer, sound));
        // Measured while the writer is still open: at most about 5% of the final size may be
        // waiting in memory or be added on closing.
        const qint64 growing = QFile(path).size();
        // Destroyed without finish(): unlike an export, a recording is completed then, with its
        // exact length.
        writer.reset();
        EXPECT_GT(double(growing), 0.95 * double(QFile(path).size()));
        EXPECT_EQ(AudioFileReader::open(path)->length(), sound.frames());
    }
}

TEST_F(AudioFileWriterTest, RecordingsSurviveAFullDisk) {
    const AudioBuffer sound = tone({16000, 1}, 1, 440, 0.2f);
    for (const Type type : {Type::M4a, Type::Wav}) {
        const QString path = folder.filePath(u"recording"_s);
        auto writer = AudioFileWriter::create(path, settingsFor(type, sound.format()), Placement::AtOnce);
        ASSERT_TRUE(writer);
        for (int second = 0; second < 5; ++second)
            EXPECT_TRUE(write(*writer, sound));
        Error error;
        {
            FailingFileWrites full(1);
            EXPECT_FALSE(write(*writer, sound, &error));
        }
        EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileWriteOutOfSpace));
        // The disk takes writes again by now, but the loss is not forgotten: finish() still
        // reports failure. The file has to be readable all the same.
        EXPECT_FALSE(writer->finish());
        const auto reader = AudioFileReader::open(path);
        ASSERT_TRUE(reader);
        // Up to 3072 of the 80000 frames may be missing, as an encoder can hold back a few
        // packets. The stretch measured next ends at frame 64000, well before that.
        EXPECT_GE(reader->length(), 5 * 16000 - 3 * 1024);
        EXPECT_NEAR(strength(readAll(*reader), 440, 16000, 48000), 0.5, 0.02);
    }
}

TEST_F(AudioFileWriterTest, GrowingWavFileTakesChunks) {
    constexpr quint32 Title = fourCharCode("SVif"), Bookmarks = fourCharCode("SVbl");
    // An odd number of bytes now and then.
    AudioFileSettings settings = settingsFor(Type::Wav, {16001, 1});
    // Mono at 24 bits takes three bytes a frame: after one second the data has 48003 bytes and
    // needs a pad byte, after two it has 96006 and needs none.
    settings.bitDepth = 24;
    const AudioBuffer sound = tone(settings.format, 1, 440);
    const QString path = folder.filePath(u"a.wav"_s);
    auto writer = AudioFileWriter::create(path, settings, Placement::AtOnce);
    const QByteArray pictures(5 << 20, 'p');
    QByteArray title, bookmarks;
    // Changes the file through a second RiffFile while the writer has it open. The writer must
    // therefore take up chunks it didn't write itself, and move them as the sound grows.
    const auto set = [&](quint32 name, const QByteArray &payload) {
        RiffFile riff;
        ASSERT_TRUE(riff.open(path, RiffFile::Access::ReadWrite));
        EXPECT_TRUE(riff.setChunk(name, payload));
        (name == Title ? title : bookmarks) = payload;
    };
    // Whatever was put in is there at every moment: the program may be killed in the next one.
    const auto expect = [&](qint64 length) {
        RiffFile riff;
        ASSERT_TRUE(riff.open(path, RiffFile::Access::Read));
        EXPECT_EQ(riff.length(), length);
        EXPECT_EQ(riff.chunk(Title), title);
        EXPECT_EQ(riff.chunk(Bookmarks), bookmarks);
        EXPECT_FALSE(riff.isUnfinished());
        // Measured over the whole length, so that chunk bytes left among the samples would show.
        EXPECT_NEAR(strength(readAll(*AudioFileReader::open(path)), 440, 0, length), 0.5, 0.01);
    };
    set(Title, "early");
    for (int second = 1; second <= 5; ++second) {
        EXPECT_TRUE(write(*writer, sound));
        expect(second * 16001);
        // Five megabytes behind a still short sound; two rounds later a few bytes replace them.
        if (second == 2)
            set(Bookmarks, pictures);
        if (second == 3)
            set(Title, "title");
        if (second == 4)
            set(Bookmarks, "1, 2");
    }
    set(Title, "late");
    EXPECT_TRUE(writer->finish());
    expect(5 * 16001);
    // The sound takes 240015 bytes. The 100 on top are enough for headers, padding and the two
    // short chunks, but not for remains of the pictures.
    EXPECT_LT(QFile(path).size(), 5 * 16001 * 3 + 100);
}

// Uses WavWriter directly, since create() starts a new file. Returns null if the file can't be
// opened for going on.
static std::unique_ptr<AudioFileWriter> openExisting(const QString &path) {
    auto writer = std::make_unique<WavWriter>();
    return writer->openExisting(path) ? std::move(writer) : nullptr;
}

TEST_F(AudioFileWriterTest, GoesOnWithWavFiles) {
    constexpr quint32 Title = fourCharCode("SVif");
    const AudioFormat format{16000, 1};
    const QString path = folder.filePath(u"a.wav"_s);
    AudioBuffer expected = tone(format, 2, 300);
    make(path, settingsFor(Type::Wav, format), expected);
    RiffFile riff;
    ASSERT_TRUE(
        riff.open(path, RiffFile::Access::ReadWrite) && riff.setChunk(Title, "title") && riff.close());

    const AudioBuffer added = tone(format, 1, 700);
    // Applies the same change to the file and to `expected`, then compares both, so each call
    // builds on the one before. The length goes from 32000 to 48000 frames, stays there, and ends
    // at 56001.
    const auto writeAt = [&](qint64 frame) {
        const auto writer = openExisting(path);
        ASSERT_TRUE(writer);
        // A writer that goes on starts at the end of the sound, until seek() moves it.
        EXPECT_EQ(writer->position(), expected.frames());
        EXPECT_TRUE(writer->seek(frame) && write(*writer, added));
        EXPECT_EQ(writer->position(), frame + added.frames());
        expected.resize(std::max(expected.frames(), frame + added.frames()));
        std::copy_n(added.samples(), added.frames(), expected.samples(frame));
        EXPECT_EQ(writer->length(), expected.frames());
        EXPECT_TRUE(writer->finish());
        EXPECT_LT(difference(readAll(*AudioFileReader::open(path)), expected), 0x1p-15);
        ASSERT_TRUE(riff.open(path, RiffFile::Access::Read));
        EXPECT_EQ(riff.chunk(Title), "title");
        riff.close();
    };
    writeAt(32000); // behind the end
    writeAt(5000);  // within
    writeAt(40001); // across the end
}

TEST_F(AudioFileWriterTest, InterruptedAtAnyWriteAWavFileKeepsItsTitle) {
    constexpr quint32 Title = fourCharCode("SVif");
    const AudioBuffer sound = tone({16000, 1}, 1, 440);
    const QString path = folder.filePath(u"a.wav"_s);
    // Builds a chunk from its name, its little-endian size and the payload. It adds no pad byte;
    // where one is wanted, the caller appends it.
    const auto chunk = [](const char *name, quint32 size, const QByteArray &payload) {
        size = qToLittleEndian(size);
        return name + QByteArray(reinterpret_cast<const char *>(&size), 4) + payload;
    };
    // audioSize counts bytes, `written` counts frames for each of two calls. Two frames twice are
    // 8 bytes, less than the 14 of the title chunk they run into. With `once`, a single write
    // fails and later ones succeed.
    const struct {
        const char *name;
        QByteArray before;
        int audioSize;
        qint64 written;
        bool once = false;
    } cases[] = {
        {"sound", {}, 32000, 5000},
        {"a few samples", {}, 32000, 2},
        {"no sound yet", {}, 0, 5000},
        {"part of a frame at the end", {}, 32001, 5000},
        {"no pad byte before the sound", chunk("bext", 3, "one"), 32000, 5000},
        {"goes on after the failure", {}, 32000, 5000, true},
    };
    for (const auto &one : cases) {
        bool isInterrupted = true;
        // Fails the first write, then the second and so on, until a run needs fewer writes than
        // the number that was to fail.
        for (int failing = 1; isInterrupted; ++failing) {
            SCOPED_TRACE(testing::Message() << one.name << ", write " << failing);
            // The header's last 8 bytes give way to a data chunk of our own, and `before` goes
            // behind the 12 bytes that open a RIFF file. The 11 bytes of "bext" make the sound
            // start at an odd offset. The title directly follows the sound, just where new samples
            // have to go.
            QByteArray content = RiffFile::header({1, 1, 16000, 2, 16}).chopped(8).insert(12, one.before) +
                                 chunk("data", quint32(one.audioSize), QByteArray(one.audioSize, '\x90')) +
                                 QByteArray(one.audioSize & 1, '\0') + chunk("SVif", 6, "title ");
            // The size at offset 4 doesn't count the first 8 bytes of the file.
            qToLittleEndian(quint32(content.size() - 8), content.data() + 4);
            QFile file(path);
            ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write(content) == content.size());
            file.close();
            {
                FailingFileWrites interrupted(failing, ENOSPC, one.once);
                const auto writer = openExisting(path);
                // This holds even if the very first write fails, so opening must not depend on a
                // successful write.
                ASSERT_TRUE(writer);
                // After a failure the second call is skipped, but finish() still runs. In the
                // `once` case it finds a disk that works again.
                writer->write(sound.samples(), one.written) && writer->write(sound.samples(), one.written);
                writer->finish();
                isInterrupted = interrupted.count() >= failing;
            }
            RiffFile riff;
            ASSERT_TRUE(riff.open(path, RiffFile::Access::Read));
            EXPECT_EQ(riff.chunk(Title), "title ");
            EXPECT_FALSE(riff.isUnfinished());
            // Nothing that was there before may be lost, whichever write failed; half a frame at
            // the end doesn't count, so 32001 bytes are 16000 frames.
            EXPECT_GE(riff.length(), one.audioSize / 2);
            // A few samples more for a moment.
            EXPECT_LE(riff.length(), one.audioSize / 2 + 2 * one.written + 8);
        }
    }
}
