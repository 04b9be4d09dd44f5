#include "Platform/Audio/AudioFileReader.h"
#include "MPEG4/Document.h"
#include "MPEG4/Track.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Files/FileWrites.h"
#include "Platform/Formats/BigEndian.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Thread.h"
#include "Tests/Support/Mutations.h"
#include "Tests/Support/Sounds.h"

#include <QDeadlineTimer>
#include <QFile>
#include <QTemporaryDir>

#include <random>

namespace {
struct Kind {
    const char *name;
    QString extension;
    QStringList options;
    /// What ffmpeg may add to the sound, in frames.
    int slack;
    QList<int> sampleRates;
};

const QList<int> AllRates = {8000, 11025, 16000, 22050, 24000, 32000, 44100, 48000};
const QList<int> TwoRates = {11025, 48000};

// Noise substitution draws random numbers, so that no two decodings of it are the same.
const Kind kinds[] = {
    {"AAC", u"m4a"_s, {u"-c:a"_s, u"aac"_s, u"-aac_pns"_s, u"0"_s}, 0, AllRates},
    {"AACFragments", u"mp4"_s,
        {u"-c:a"_s, u"aac"_s, u"-aac_pns"_s, u"0"_s, u"-movflags"_s, u"frag_keyframe+empty_moov"_s,
            u"-frag_duration"_s, u"300000"_s},
        2048, TwoRates},
    {"AACStream", u"aac"_s, {u"-c:a"_s, u"aac"_s, u"-aac_pns"_s, u"0"_s}, 2048, TwoRates},
    {"Lossless", u"m4a"_s, {u"-c:a"_s, u"alac"_s}, 0, TwoRates},
    {"LosslessCAF", u"caf"_s, {u"-c:a"_s, u"alac"_s}, 0, TwoRates},
    {"LosslessFragments", u"mp4"_s,
        {u"-c:a"_s, u"alac"_s, u"-movflags"_s, u"frag_keyframe+empty_moov"_s, u"-frag_duration"_s,
            u"300000"_s},
        0, TwoRates},
    {"UncompressedFragments", u"mov"_s,
        {u"-c:a"_s, u"pcm_s16le"_s, u"-movflags"_s, u"frag_keyframe+empty_moov"_s, u"-frag_duration"_s,
            u"300000"_s},
        0, TwoRates},
    {"MP3", u"mp3"_s, {u"-b:a"_s, u"64k"_s}, 30, AllRates},
    {"MP3OfTheLowestRate", u"mp3"_s, {u"-b:a"_s, u"8k"_s}, 30, TwoRates},
    {"MP3OfVariableRate", u"mp3"_s, {u"-q:a"_s, u"5"_s}, 30, TwoRates},
    {"MP3WithoutLength", u"mp3"_s, {u"-q:a"_s, u"5"_s, u"-write_xing"_s, u"0"_s}, 2304, TwoRates},
    {"WAV16", u"wav"_s, {u"-c:a"_s, u"pcm_s16le"_s}, 0, AllRates},
    {"WAV24", u"wav"_s, {u"-c:a"_s, u"pcm_s24le"_s}, 0, TwoRates},
    {"WAVFloat", u"wav"_s, {u"-c:a"_s, u"pcm_f32le"_s}, 0, TwoRates},
    {"WAVCompressed", u"wav"_s, {u"-c:a"_s, u"adpcm_ms"_s}, 2048, TwoRates},
    {"AIFF", u"aiff"_s, {}, 0, TwoRates},
    {"CAF", u"caf"_s, {u"-c:a"_s, u"pcm_s16be"_s}, 0, TwoRates},
};

class AnyFile : public testing::TestWithParam<Kind> {
protected:
    static AudioFormat formatFor(int sampleRate) { return {sampleRate, sampleRate % 3 ? 2 : 1}; }
    QString pathFor(int sampleRate) {
        return folder.filePath(QString::number(sampleRate) + u'.' + GetParam().extension);
    }
    void SetUp() override {
        QStringList inputs, outputs;
        for (const int rate : GetParam().sampleRates) {
            const QString second = formatFor(rate).channels == 2 ? u"|0.3*sin(660*t*PI)"_s : QString();
            inputs += {u"-f"_s, u"lavfi"_s, u"-i"_s,
                u"aevalsrc=exprs=0.4*sin(880*t*PI)+0.1*random(0)%1:s=%2:d=2.7183"_s.arg(second).arg(rate)};
            outputs += {u"-map"_s, QString::number(inputs.size() / 4 - 1)};
            if (GetParam().extension == u"m4a")
                outputs += {u"-movie_timescale"_s, QString::number(rate)};
            outputs += GetParam().options + QStringList{pathFor(rate)};
        }
        ffmpeg(inputs + outputs);
    }
    QTemporaryDir folder;
};
} // namespace

TEST_P(AnyFile, AnyStretchEqualsThatOfTheWhole) {
    std::minstd_rand random(7);
    for (const int rate : GetParam().sampleRates) {
        SCOPED_TRACE(rate);
        Error error;
        const auto reader = AudioFileReader::open(pathFor(rate), &error);
        ASSERT_TRUE(reader) << error.localizedDescription().toStdString();
        ASSERT_EQ(reader->format(), formatFor(rate));
        const AudioBuffer whole = readAll(*reader);
        EXPECT_NEAR(double(whole.frames()), std::round(2.7183 * rate), GetParam().slack);
        if (rate == GetParam().sampleRates.first()) {
            AudioBuffer judged = heardByFfmpeg(pathFor(rate), reader->format());
            EXPECT_GE(judged.frames(), whole.frames());
            judged.resize(whole.frames());
            EXPECT_LT(difference(whole, judged), 1e-6);
        }

        for (int cut = 0; cut < 30; ++cut) {
            const qint64 start = qint64(random() % quint32(whole.frames()));
            const qint64 length = std::min<qint64>(qint64(random() % 5000), whole.frames() - start);
            AudioBuffer part(reader->format(), length);
            const auto fresh = cut % 5 == 0 ? AudioFileReader::open(pathFor(rate)) : nullptr;
            AudioFileReader &from = fresh ? *fresh : *reader;
            from.seek(start);
            ASSERT_EQ(from.read(part.samples(), length), length);
            ASSERT_TRUE(std::equal(part.samples(), part.samples(length), whole.samples(start)))
                << start << " + " << length;
        }
        reader->seek(whole.frames());
        float sample[2];
        EXPECT_EQ(reader->read(sample, 1), 0);
    }
}

INSTANTIATE_TEST_SUITE_P(
    Kinds, AnyFile, testing::ValuesIn(kinds), [](const auto &info) { return std::string(info.param.name); });

TEST(DamagedFile, IsReadOrRefused) {
    QTemporaryDir folder;
    const auto read = [&](const QByteArray &bytes) {
        const QString path = folder.filePath(u"damaged"_s);
        QFile file(path);
        ASSERT_TRUE(file.open(QFile::WriteOnly) && file.write(bytes) == bytes.size());
        file.close();
        const auto reader = AudioFileReader::open(path);
        if (!reader)
            return;
        std::vector<float> samples(size_t(3000 * reader->format().channels));
        reader->seek(reader->length() / 2);
        reader->read(samples.data(), 3000);
    };
    for (const QString &extension : {u"m4a"_s, u"mp3"_s, u"wav"_s, u"caf"_s}) {
        QFile file(folder.filePath(u"intact."_s + extension));
        ffmpeg({u"-f"_s, u"lavfi"_s, u"-i"_s, u"sine=d=0.3"_s, file.fileName()});
        ASSERT_TRUE(file.open(QFile::ReadOnly));
        QByteArray bytes = file.readAll();
        forEachMutation(bytes, 100, read);
        // Two thousand million channels.
        if (extension == u"caf")
            read(bytes.replace(bytes.indexOf("desc") + 36, 1, "\x76"));
    }
}

TEST(DamagedFile, IsRefusedWhenItClaimsMorePacketsThanItHasRoomFor) {
    const QTemporaryDir folder;
    const QString listed = folder.filePath("listed.m4a"), inPieces = folder.filePath("pieces.mp4");
    constexpr quint32 Claimed = 80'000'000;
    saveSound(listed, tone({44100, 1}, 1, 440));
    for (const quint32 frames : {1024, 1}) {
        Mpeg4Document document;
        ASSERT_TRUE(document.open(listed, DiskFile::Mode::Writing));
        Box &table = *sampleTableOf(*tracksOf(document.movie()).front());
        // Sound in frames comes in packets of a thousand.
        const quint32 count = frames == 1 ? Claimed * 20 : Claimed;
        table.find("stsz")->content = BigEndianWriter().u32(0).u32(1).u32(count);
        table.find("stts")->content = BigEndianWriter().u32(0).u32(1).u32(count).u32(frames);
        table.find("stsc")->content = BigEndianWriter().u32(0).u32(1).u32(1).u32(count).u32(1);
        writeChunkOffsets(table, std::vector<quint64>(50, 100));
        ASSERT_TRUE(document.commit());
        document.close();
        EXPECT_FALSE(AudioFileReader::open(listed)) << frames;
    }

    // The same claim where libav finds it, too.
    for (const char *place :
        {"udta", "mdia.minf.minf.stbl", "mdia.minf.dinf", "mdia.minf.stbl.stsd.mp4a.wave"}) {
        saveSound(listed, tone({44100, 1}, 1, 440));
        Mpeg4Document document;
        ASSERT_TRUE(document.open(listed, DiskFile::Mode::Writing));
        Box &track = *tracksOf(document.movie()).front();
        sampleTableOf(track)->removeChildren(fourCharCode("stsz"));
        track.findOrAdd(place).children.push_back(
            {fourCharCode("stsz"), BigEndianWriter().u32(0).u32(1).u32(Claimed), {}, {}});
        ASSERT_TRUE(document.commit());
        document.close();
        EXPECT_FALSE(AudioFileReader::open(listed)) << place;
    }

    // A film whose edits repeat a fair number of packets.
    saveSound(listed, tone({44100, 1}, 1, 440));
    Mpeg4Document document;
    ASSERT_TRUE(document.open(listed, DiskFile::Mode::Writing));
    Box film = *tracksOf(document.movie()).front();
    film.find("mdia.hdlr")->content.replace("soun", "vide");
    sampleTableOf(film)->find("stsz")->content = BigEndianWriter().u32(0).u32(1).u32(1'000'000);
    BigEndianWriter edits;
    edits.u32(0).u32(800);
    for (int edit = 0; edit < 800; ++edit)
        edits.u32(44100).u32(0).u32(1 << 16);
    film.findOrAdd("edts.elst").content = edits;
    document.movie().children.push_back(film);
    ASSERT_TRUE(document.commit());
    document.close();
    EXPECT_FALSE(AudioFileReader::open(listed));

    ffmpeg({u"-f"_s, u"lavfi"_s, u"-i"_s, u"sine=d=1"_s, u"-movflags"_s, u"frag_keyframe+empty_moov"_s,
        inPieces});
    QFile file(inPieces);
    ASSERT_TRUE(file.open(QFile::ReadWrite));
    const qint64 run = file.readAll().indexOf("trun");
    ASSERT_TRUE(run > 0 && file.seek(run + 4) && file.write(BigEndianWriter().u32(0).u32(Claimed).result()));
    file.close();
    EXPECT_FALSE(AudioFileReader::open(inPieces));
}

namespace {
QByteArray id3TagWith(const QByteArray &frames) {
    QByteArray tag("ID3\3\0\0", 6);
    for (int shift = 21; shift >= 0; shift -= 7)
        tag += char(frames.size() >> shift & 0x7f);
    return tag + frames;
}
} // namespace

TEST(DamagedFile, IsRefusedWhenItsTagsUnpackToFarMoreThanTheyAre) {
    const QTemporaryDir folder;
    // Both frames together are too much. Qt puts the size before what it packs, as the tag does.
    const QByteArray packed = qCompress(QByteArray(40 << 20, 'a'), 1);
    const auto tag = [&](int frames) {
        const QByteArray frame = "TXXX" + BigEndianWriter().u32(quint32(packed.size())).result() +
                                 QByteArray("\0\x80", 2) + packed;
        return id3TagWith(frame.repeated(frames));
    };
    for (const char *name : {"tagged.mp3", "tagged.aiff"}) {
        const QString path = folder.filePath(QString::fromLatin1(name));
        ffmpeg({u"-f"_s, u"lavfi"_s, u"-i"_s, u"sine=d=1"_s, u"-write_id3v2"_s, u"0"_s, path});
        QFile file(path);
        ASSERT_TRUE(file.open(QFile::ReadWrite));
        const QByteArray sound = file.readAll();
        for (const int frames : {1, 2}) {
            const QByteArray bytes = tag(frames);
            const QByteArray chunk = "ID3 " + BigEndianWriter().u32(quint32(bytes.size())).result() + bytes;
            ASSERT_TRUE(file.resize(0) && file.seek(0));
            file.write(path.endsWith(u"mp3") ? bytes + sound : sound + chunk);
            file.flush();
            EXPECT_EQ(bool(AudioFileReader::open(path)), frames == 1) << name;
        }
    }
}

// Each attempt is short, but there would be half a million.
TEST(DamagedFile, IsRefusedWhenItsTagsCanBeUnpackedFromThousandsOfPlaces) {
    const QTemporaryDir folder;
    const QString path = folder.filePath(u"tagged.mp3"_s);
    ffmpeg({u"-f"_s, u"lavfi"_s, u"-i"_s, u"sine=d=1"_s, u"-write_id3v2"_s, u"0"_s, path});
    QFile file(path);
    ASSERT_TRUE(file.open(QFile::ReadWrite));
    // What one frame packs is the beginning of the next one, and then empty blocks.
    const QByteArray frame("\0\x0c\0\xf3\xff"
                           "TXXX\0\0\0\0\0\x80\x78\x01",
        17),
        nothing("\x08\0\0\xff\xff", 5);
    const QByteArray bytes = id3TagWith(frame.repeated(1000) + nothing.repeated(20'000)) + file.readAll();
    ASSERT_TRUE(file.seek(0) && file.write(bytes) == bytes.size() && file.flush());
    EXPECT_FALSE(AudioFileReader::open(path));
}

TEST(AudioFileReaderTest, PlaysTheStretchesThatAFileNames) {
    const QTemporaryDir folder;
    const QString path = folder.filePath("cut.m4a");
    const AudioFormat format{44100, 1};
    saveSound(path, tone(format, 4, 440, 0.1f));
    const auto intact = AudioFileReader::open(path);
    const AudioBuffer whole = readAll(*intact);
    const qint64 priming = -intact->firstFrameOf(0);
    constexpr qint64 Silence = -1;
    struct Stretch {
        qint64 from, length;
    };
    const std::vector<Stretch> cases[] = {
        {{100'000, 30'001}, {5000, 70'000}, {75'000, 500}},
        {{Silence, 44'100}, {0, 50'000}},
        {{Silence, 1024}, {50'333, 20'000}, {Silence, 3000}, {0, 20'000}, {Silence, 5000}},
    };
    for (const std::vector<Stretch> &stretches : cases) {
        Mpeg4Document document;
        ASSERT_TRUE(document.open(path, DiskFile::Mode::Writing));
        setMovieTimescale(document.movie(), quint32(format.sampleRate));
        Box &track = *tracksOf(document.movie()).front();
        std::vector<Mpeg4Edit> edits;
        AudioBuffer expected(format);
        qint64 soundEnd = 0;
        for (const auto &[from, length] : stretches) {
            edits.push_back({quint64(length), from == Silence ? from : priming + from});
            const qint64 end = expected.frames();
            expected.resize(end + length);
            if (from == Silence)
                continue;
            std::copy_n(whole.samples(from), length, expected.samples(end));
            soundEnd = end + length;
        }
        expected.resize(soundEnd);
        setEdits(track, edits);
        ASSERT_TRUE(document.commit());
        document.close();

        const auto reader = AudioFileReader::open(path);
        ASSERT_TRUE(reader);
        const AudioBuffer heard = readAll(*reader);
        EXPECT_EQ(difference(heard, expected), 0);
        reader->seek(soundEnd - 1000);
        AudioBuffer end(format, 1000);
        ASSERT_EQ(reader->read(end.samples(), 1000), 1000);
        EXPECT_TRUE(std::equal(end.samples(), end.samples(1000), expected.samples(soundEnd - 1000)));
    }
}

TEST(AudioFileReaderTest, PlaysFragmentsAsItDoesOnceTheyAreJoined) {
    const QTemporaryDir folder;
    const QString path = folder.filePath("late.mp4");
    ffmpeg({u"-itsoffset"_s, u"1"_s, u"-f"_s, u"lavfi"_s, u"-i"_s, u"sine=r=44100:d=2"_s, u"-c:a"_s,
        u"alac"_s, u"-movflags"_s, u"frag_keyframe+delay_moov"_s, u"-frag_duration"_s, u"300000"_s, path});
    const auto read = [&] { return readAll(*AudioFileReader::open(path)); };
    const AudioBuffer before = read();
    EXPECT_EQ(before.frames(), 3 * 44100);
    Mpeg4Document document;
    ASSERT_TRUE(document.open(path, DiskFile::Mode::Writing));
    ASSERT_TRUE(document.commit());
    document.close();
    EXPECT_EQ(difference(before, read()), 0);
}

TEST(AudioFileReaderTest, ReadsAChangedFileAnewWhileWhatItWasIsKept) {
    const QTemporaryDir folder;
    const QString path = folder.filePath("a.m4a"), other = folder.filePath("b.m4a");
    saveSound(path, tone({44100, 1}, 1, 440));
    saveSound(other, tone({44100, 1}, 2, 440));
    const auto former = AudioFileReader::open(path);
    ASSERT_TRUE(former);
    QFile changed(path), longer(other);
    ASSERT_TRUE(changed.open(QFile::ReadWrite) && longer.open(QFile::ReadOnly));
    ASSERT_GT(changed.write(longer.readAll()), 0);
    changed.close();
    EXPECT_EQ(AudioFileReader::open(path)->length(), 2 * 44100);
}

TEST(AudioFileReaderTest, LooksForThePacketsOnceForAllWhoOpenAFileAtOnce) {
    struct SlowDisk final : FileWrites {
        SlowDisk() { replace(this); }
        ~SlowDisk() override { withdraw(); }
        ssize_t readAt(int file, void *data, size_t size, off_t offset) override {
            if (!isReading.exchange(true))
                otherReads.wait(0.3);
            else
                otherReads.signal();
            return FileWrites::readAt(file, data, size, offset);
        }
        std::atomic<bool> isReading = false;
        Semaphore otherReads;
    };
    const QTemporaryDir folder;
    const QString path = folder.filePath("a.m4a");
    saveSound(path, tone({44100, 1}, 1, 440));
    const auto contents = [&] { return AudioFileReader::open(path)->contents(); };
    // Until the file is old enough for that, every reader looks for itself.
    for (const QDeadlineTimer end(10000); contents() != contents();)
        ASSERT_FALSE(end.hasExpired());
    SlowDisk disk;
    std::shared_ptr<const void> other;
    std::thread thread = newThread([&] { other = contents(); });
    const auto own = contents();
    thread.join();
    EXPECT_EQ(own, other);
}

TEST(AudioFileReaderTest, KnowsACopyOfWhatItReadsUntilOneOfThemIsWritten) {
    const QTemporaryDir folder;
    const QString path = folder.filePath("a.m4a"), copied = folder.filePath("b.m4a");
    saveSound(path, tone({44100, 1}, 1, 440));
    ASSERT_TRUE(FileManager::defaultManager().copyItem(path, copied));
    std::unique_ptr<AudioFileReader> original;
    std::shared_ptr<const void> kept;
    // A file that was written a moment ago may have changed since.
    for (const QDeadlineTimer end(10000); !kept && !end.hasExpired();) {
        original = AudioFileReader::open(path);
        kept = AudioFileReader::keepOwnCopy(copied, *original);
    }
    ASSERT_TRUE(kept);
    EXPECT_EQ(AudioFileReader::open(copied)->contents(), AudioFileReader::open(copied)->contents());
    ASSERT_TRUE(QFile::resize(copied, 10));
    EXPECT_FALSE(AudioFileReader::open(copied));
    EXPECT_FALSE(AudioFileReader::keepOwnCopy(copied, *original));
}

TEST(AudioFileReaderTest, KnowsAnOwnFileUnderAnotherNameUntilItIsWritten) {
    const QTemporaryDir folder;
    const QString path = folder.filePath("a.m4a"), moved = folder.filePath("b.m4a");
    saveSound(path, tone({44100, 1}, 1, 440));
    const auto kept = AudioFileReader::keepOwnFile(path);
    ASSERT_TRUE(kept && QFile::rename(path, moved));
    EXPECT_EQ(AudioFileReader::open(moved)->contents(), AudioFileReader::open(moved)->contents());
    ASSERT_TRUE(QFile::resize(moved, 10));
    EXPECT_FALSE(AudioFileReader::open(moved));
}
