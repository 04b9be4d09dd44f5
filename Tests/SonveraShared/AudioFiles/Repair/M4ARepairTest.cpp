/*
 * Damages M4A files in known ways and checks what M4ARepair makes of them. The usual path is to
 * make memo.m4a, read its bytes, spoil some that findAtom has located, write them to damaged.m4a
 * and repair that file in place. The result is then compared with the memo by its packets, its
 * length or its chapters and titles. M4ARepair returns true only when it has repaired the file;
 * false stands for a healthy file as well as for a failure, and only the Error tells these apart.
 */
#include "SonveraShared/AudioFiles/Repair/M4ARepair.h"

#include "MPEG4/MP4File.h"
#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Audio/AudioFileWriter.h"
#include "Platform/Formats/BigEndian.h"
#include "Tests/SonveraShared/AudioFiles/Repair/Recordings.h"
#include "Tests/Support/FailingFileWrites.h"
#include "Tests/Support/Sounds.h"

#include <QBuffer>
#include <QImage>
#include <QRandomGenerator>

#include <map>

namespace {

class M4ARepairTest : public ::testing::Test {
protected:
    QString path(const QString &name) const { return folder.filePath(name); }
    QByteArray contents(const QString &name) const {
        QFile file(path(name));
        EXPECT_TRUE(file.open(QFile::ReadOnly));
        return file.readAll();
    }
    // Replaces what the file held before, so the loops below can use one name for all their cases.
    // A failed ASSERT_TRUE leaves this function only, not the test that calls it.
    void write(const QString &name, const QByteArray &bytes) const {
        QFile file(path(name));
        ASSERT_TRUE(file.open(QFile::WriteOnly));
        file.write(bytes);
    }

    QTemporaryDir folder;
};

/// The atom at a path such as "moov.trak", by its bytes in `file`.
struct Atom {
    // Stays -1 when there is no such atom.
    qsizetype offset = -1;
    qsizetype size = 0;
};
// Walks from atom to atom by their sizes, then goes into the one that matches and looks for the
// next name there. `index` picks among atoms with the last name: "moov.trak" with 1 is the second
// track. The sizes on the way must be intact and of 32 bits, so call this before doing damage.
Atom findAtom(const QByteArray &file, const QByteArray &path, int index = 0) {
    Atom found{0, file.size()};
    const QByteArrayList names = path.split('.');
    for (const QByteArray &name : names) {
        // Children begin behind the 8 bytes of size and name. The whole file, where the search
        // starts at offset 0, has no such header.
        qsizetype offset = found.offset ? found.offset + 8 : 0;
        const qsizetype end = found.offset + found.size;
        int left = name == names.last() ? index : 0;
        for (;; offset += qFromBigEndian<quint32>(file.constData() + offset)) {
            if (offset >= end)
                return {};
            if (file.sliced(offset + 4, 4) == name && left-- == 0)
                break;
        }
        found = {offset, qFromBigEndian<quint32>(file.constData() + offset)};
    }
    return found;
}

// Keeps the length of the file, so offsets found earlier stay valid. The stretch must lie inside
// the file.
void overwrite(QByteArray &file, qsizetype offset, qsizetype size, char with) {
    std::fill_n(file.begin() + offset, size, with);
}

TEST_F(M4ARepairTest, GivesBackWhatIsLeftOfTheSound) {
    enum Damage { CutEnd, LostMovie, LostMovieHeader, Interrupted, ZeroStretch, NoiseStretches, FullStretch };
    // With faststart the movie lies in front of the media, otherwise behind it. So cutting the end
    // takes the movie away from the first and third recording, but leaves it to the others.
    const struct {
        int sampleRate, channels;
        QStringList options;
    } recordings[] = {{8000, 1, {"-b:a", "24k"}}, {16000, 2, {"-movflags", "+faststart"}}, {44100, 1, {}},
        {48000, 2, {"-b:a", "160k", "-movflags", "+faststart"}}};
    for (const auto &recording : recordings) {
        makeRecording(path("memo.m4a"), recording.sampleRate, recording.channels, 4, recording.options);
        const QByteArray intact = contents("memo.m4a");
        const std::vector<Packet> packets = soundPackets(path("memo.m4a"));
        const Atom movie = findAtom(intact, "moov"), media = findAtom(intact, "mdat");
        for (Damage damage :
            {CutEnd, LostMovie, LostMovieHeader, Interrupted, ZeroStretch, NoiseStretches, FullStretch}) {
            SCOPED_TRACE(testing::Message() << recording.sampleRate << " Hz, damage " << damage);
            QByteArray file = intact;
            std::vector<Atom> holes;
            // `place` is a share of the media atom: 0.4 with a quarter of its size spoils the part
            // from 40 to 65 percent. Each stretch is noted, as the packets it touches cannot be
            // expected back.
            const auto punch = [&](double place, qsizetype size, auto byte) {
                const qsizetype offset = media.offset + qsizetype(double(media.size) * place);
                std::generate_n(file.begin() + offset, size, byte);
                holes.push_back({offset, size});
            };
            // Without the movie there are no tables of sizes and offsets, so frames have to be
            // found in the media itself.
            if (damage != CutEnd && damage != LostMovieHeader)
                overwrite(file, movie.offset, movie.size, '\0');
            // Only the name is lost here. The size in front of it and all that the movie holds
            // remain.
            if (damage == LostMovieHeader)
                overwrite(file, movie.offset + 4, 4, 'x');
            // A size of zero means that the atom goes on to the end of the file, as in a recording
            // that was never finished.
            if (damage == Interrupted)
                overwrite(file, media.offset, 4, '\0');
            if (damage == CutEnd || damage == Interrupted)
                file.truncate(media.offset + media.size * 7 / 10);
            // The fixed seed gives the same noise in every run.
            QRandomGenerator random(1);
            if (damage == ZeroStretch)
                punch(0.4, media.size / 4, [] { return '\0'; });
            if (damage == NoiseStretches)
                for (double place : {0.05, 0.3, 0.6})
                    punch(place, 1000, [&] { return char(random.bounded(256)); });
            if (damage == FullStretch)
                punch(0.3, 3000, [] { return '\xFF'; });
            // Packets are counted by their bytes, not their offsets, since a repair may move them.
            // Equal packets, as silence can give, need a count instead of a mere mark.
            std::map<QByteArray, int> left;
            int leftCount = 0;
            for (const Packet &packet : packets) {
                const qsizetype start = qsizetype(packet.offset), end = start + packet.size;
                // Ends are exclusive: a packet that ends at 200 is not hit by a hole that begins
                // at 200.
                const bool isHit = std::ranges::any_of(holes,
                    [&](const Atom &hole) { return start < hole.offset + hole.size && end > hole.offset; });
                if (isHit || end > file.size())
                    continue;
                ++left[intact.sliced(start, packet.size)];
                ++leftCount;
            }

            write("damaged.m4a", file);
            // The rate is passed because the sound alone does not settle it once the movie is
            // gone.
            EXPECT_TRUE(M4ARepair(path("damaged.m4a"), {}, quint32(recording.sampleRate)));
            EXPECT_EQ(complaintsAbout(path("damaged.m4a")), "");
            const QByteArray repaired = contents("damaged.m4a");
            int foreignCount = 0;
            for (const Packet &packet : soundPackets(path("damaged.m4a"))) {
                const auto found = left.find(repaired.sliced(qsizetype(packet.offset), packet.size));
                if (found == left.end() || found->second-- == 0)
                    ++foreignCount;
                else
                    --leftCount;
            }
            // At the edges of a stretch a frame may be lost, or seem to be there.
            EXPECT_LE(leftCount, int(holes.size()));
            // Without a hole both limits are 0, so exactly the packets that were left must come
            // back. Three stretches of noise allow 3 of each.
            EXPECT_LE(foreignCount, int(holes.size()));
            const auto reader = AudioFileReader::open(path("damaged.m4a"));
            ASSERT_TRUE(reader);
            EXPECT_EQ(reader->format().sampleRate, recording.sampleRate);
            // A repaired file must count as healthy, or it would be repaired again each time.
            EXPECT_FALSE(M4ARepair(path("damaged.m4a")));
        }
    }
}

// Adds chapters, a subtitle and a title to the memo. The same members are written by addContent
// and expected by expectContent, so a test that wants other chapters has to set them before it
// calls addContent.
class DamagedMemoTest : public M4ARepairTest {
protected:
    void SetUp() override {
        makeRecording(path("memo.m4a"), 44100, 1, 10);
        QByteArray picture;
        QBuffer buffer(&picture);
        QImage(40, 30, QImage::Format_RGB32).save(&buffer, "jpeg");
        // Tabs, a picture and a position between two seconds are in here because each has to
        // survive a repair unchanged.
        chapters = {{0, "Beginning", {}}, {4, "Tab\there", picture}, {7.5, "End", {}}};
        subtitle = MP4Subtitle({{1, 2, "Hello\tthere"}, {5, 1.5, "Good bye"}});
    }
    /// In place, what is new goes to the end of the file, behind the old movie.
    void addContent(bool inPlace) {
        const auto file = MP4File::fileForUpdatingURL(Url::fromFilePath(path("memo.m4a"), false));
        ASSERT_TRUE(file);
        file->setChapters(chapters);
        file->setSubtitle(subtitle);
        file->setMetadata({{"@nam", "itsk", u"My memo"_s}});
        // Decides whether the file is written anew or, as above, only added to.
        file->setOptimizeNeeded(!inPlace);
        ASSERT_TRUE(file->close());
    }
    // Reads damaged.m4a, while addContent changes memo.m4a; the memo must still be intact, as its
    // packets are counted for comparison.
    void expectContent() {
        const auto file = MP4File::fileForReadingFromURL(Url::fromFilePath(path("damaged.m4a"), false));
        ASSERT_TRUE(file);
        ASSERT_EQ(file->metadata().size(), 1);
        EXPECT_EQ(file->metadata().front().stringValue(), "My memo");
        const auto found = file->chapters();
        ASSERT_TRUE(found && found->size() == chapters.size());
        for (qsizetype i = 0; i < chapters.size(); ++i) {
            // Positions may differ by 2 ms, but titles and pictures must be the same.
            EXPECT_NEAR(found->at(i).position, chapters[i].position, 0.002);
            EXPECT_EQ(found->at(i).title, chapters[i].title);
            EXPECT_EQ(found->at(i).imageData, chapters[i].imageData);
        }
        EXPECT_EQ(file->subtitle(), subtitle);
        EXPECT_EQ(soundPackets(path("damaged.m4a")).size(), soundPackets(path("memo.m4a")).size());
    }

    QList<MP4Chapter> chapters;
    MP4Subtitle subtitle;
};

TEST_F(DamagedMemoTest, KeepsTracksAndTitles) {
    for (bool inPlace : {false, true}) {
        addContent(inPlace);
        // Shows that the added content alone is no reason for a repair, so each repair below is
        // due to the four bytes.
        EXPECT_FALSE(M4ARepair(path("memo.m4a")));
        const QByteArray intact = contents("memo.m4a");
        const Atom movie = findAtom(intact, "moov");
        const struct {
            const char *name;
            /// Of four bytes.
            qsizetype offset;
        } cases[] = {
            {"name of the movie header", findAtom(intact, "moov.mvhd").offset + 4},
            {"name of the sound", findAtom(intact, "moov.trak").offset + 4},
            {"size of the sound", findAtom(intact, "moov.trak").offset},
            {"name of the movie", movie.offset + 4},
            {"high bytes of the movie's size", movie.offset - 2},
            {"low bytes of the movie's size", movie.offset + 2},
        };
        for (const auto &[name, offset] : cases) {
            SCOPED_TRACE(testing::Message() << name << (inPlace ? ", changed in place" : ""));
            QByteArray file = intact;
            // Two cases cross a border. From movie.offset - 2 the last two bytes in front of the
            // movie are lost with the high half of its size; from movie.offset + 2 it is the low
            // half and the letters "mo".
            overwrite(file, offset, 4, 'x');
            write("damaged.m4a", file);
            EXPECT_TRUE(M4ARepair(path("damaged.m4a")));
            expectContent();
            EXPECT_EQ(complaintsAbout(path("damaged.m4a")), "");
        }
    }
}

TEST_F(DamagedMemoTest, FollowsMediaThatHasMoved) {
    addContent(false);
    const QByteArray intact = contents("memo.m4a");
    // The table of packet sizes has 20 bytes in front of its entries of 4 bytes, so 40 bytes in is
    // the start of the sixth entry.
    const qsizetype sizes = findAtom(intact, "moov.trak.mdia.minf.stbl.stsz").offset;
    for (int distance : {-8, -3, 4}) {
        SCOPED_TRACE(distance);
        QByteArray file = intact;
        // What lies behind this place moves, while the sizes and offsets written in the file stay
        // as they were. Losing 3 bytes also puts the remaining entries out of step, as 3 is no
        // multiple of 4.
        if (distance < 0)
            file.remove(sizes + 40, -distance);
        else
            file.insert(sizes + 40, distance, 'x');
        write("damaged.m4a", file);
        EXPECT_TRUE(M4ARepair(path("damaged.m4a")));
        expectContent();
        EXPECT_EQ(complaintsAbout(path("damaged.m4a")), "");
    }
}

TEST_F(M4ARepairTest, FinishesRecordingsThatWereInterrupted) {
    for (int sampleRate : {16000, 48000}) {
        AudioFileSettings settings;
        settings.format = {sampleRate, 1};
        const auto writer =
            AudioFileWriter::create(path("memo.m4a"), settings, AudioFileWriter::Placement::AtOnce);
        ASSERT_TRUE(writer);
        ASSERT_TRUE(writer->write(tone(settings.format, 5, 440).samples(), 5 * sampleRate));
        // The writer is still open, so these are the bytes that a crash at this moment would leave
        // behind.
        const QByteArray interrupted = contents("memo.m4a");
        QByteArray withoutNote = interrupted;
        // These four bytes let the repair find the right rate by itself. Without them it needs the
        // expected rate, or settles for one that fits: 44100 for 48000 and 11025 for 16000.
        overwrite(withoutNote, 12, 4, '\0');
        const struct {
            QByteArray file;
            int expectedRate, foundRate;
        } cases[] = {{interrupted, 0, sampleRate}, {withoutNote, sampleRate, sampleRate},
            // The sound itself fits several rates.
            {withoutNote, 0, sampleRate == 48000 ? 44100 : 11025}};
        for (const auto &[file, expectedRate, foundRate] : cases) {
            write("damaged.m4a", file);
            EXPECT_TRUE(M4ARepair(path("damaged.m4a"), {}, quint32(expectedRate)));
            const auto reader = AudioFileReader::open(path("damaged.m4a"));
            ASSERT_TRUE(reader);
            EXPECT_EQ(reader->format().sampleRate, foundRate);
            // The length is counted in samples, not seconds, so it holds even where another rate
            // was found. 4096 samples are four frames of 1024.
            EXPECT_NEAR(double(reader->length()), 5 * sampleRate, 4096);
            if (file != interrupted)
                continue;
            // What goes on in it begins without a gap.
            AudioBuffer start(reader->format(), 1024);
            // Reads only the first 1024 samples, where a gap would show as a missing tone. The
            // rate is right in this case, so the tone is still at 440 Hz.
            ASSERT_EQ(reader->read(start.samples(), start.frames()), start.frames());
            EXPECT_GT(strength(start, 440, 0, start.frames()), 0.3);
        }
    }
}

TEST_F(M4ARepairTest, FinishesAnInterruptedRecordingOfManyChannels) {
    for (const int channels : {4, 6}) {
        const AudioFileSettings settings{.format = {48000, channels}};
        const auto writer =
            AudioFileWriter::create(path("memo.m4a"), settings, AudioFileWriter::Placement::AtOnce);
        ASSERT_TRUE(writer);
        ASSERT_TRUE(writer->write(tone(settings.format, 5, 440).samples(), 5 * 48000));
        write("damaged.m4a", contents("memo.m4a"));
        // No rate is given, so rate and channels must both come from the file. The comparison of
        // formats below covers both.
        EXPECT_TRUE(M4ARepair(path("damaged.m4a"), {}, 0));
        const auto reader = AudioFileReader::open(path("damaged.m4a"));
        ASSERT_TRUE(reader);
        EXPECT_EQ(reader->format(), settings.format);
        EXPECT_NEAR(double(reader->length()), 5 * 48000, 4096);
    }
}

TEST_F(M4ARepairTest, TakesTheSampleRateFromWhatIsLeftOfTheMovie) {
    makeRecording(path("memo.m4a"), 48000, 1, 2);
    QByteArray file = contents("memo.m4a");
    // Cut inside the tables of the sound.
    file.truncate(findAtom(file, "moov.trak.mdia.minf.stbl.stsz").offset + 30);
    write("damaged.m4a", file);
    EXPECT_TRUE(M4ARepair(path("damaged.m4a")));
    EXPECT_EQ(AudioFileReader::open(path("damaged.m4a"))->format().sampleRate, 48000);
}

TEST_F(M4ARepairTest, FindsSizesThatWereOverwrittenFarBehind) {
    makeRecording(path("memo.m4a"), 44100, 1, 20);
    QByteArray memo = contents("memo.m4a");
    const Atom sizes = findAtom(memo, "moov.trak.mdia.minf.stbl.stsz");
    // The last 512 bytes are 128 sizes of 4 bytes, out of about 20 * 44100 / 1024 = 861. All sizes
    // before them are still right, so the damage shows only late in the table.
    overwrite(memo, sizes.offset + sizes.size - 512, 512, '\0');
    write("damaged.m4a", memo);
    EXPECT_TRUE(M4ARepair(path("damaged.m4a")));
    EXPECT_EQ(soundPackets(path("damaged.m4a")).size(), soundPackets(path("memo.m4a")).size());
}

TEST_F(M4ARepairTest, EndsWithAllSoundThatCanBePlayed) {
    makeRecording(path("memo.m4a"), 48000, 1, 14);
    const QByteArray intact = contents("memo.m4a");
    const size_t count = soundPackets(path("memo.m4a")).size();
    // Some programs write every size with 64 bits.
    const Atom movie = findAtom(intact, "moov");
    // The movie is the last atom here, so widening it moves no media and the offsets in its tables
    // stay right.
    Box wide = Box::parse(intact.sliced(movie.offset)).value();
    // A lambda cannot name itself, so it is handed to itself as `self` for the recursion.
    const auto widen = [](Box &box, auto &self) -> void {
        // Kept from before the recursion, to put the children back as they were. The box itself
        // still gets the wide size.
        const std::vector<Box> narrow = box.children;
        box.hasWideSize = true;
        for (Box &child : box.children)
            self(child, self);
        // Nobody does so inside of these.
        if (box.type == fourCharCode("stsd") || box.type == fourCharCode("udta"))
            box.children = narrow;
    };
    widen(wide, widen);

    // Each case either removes `lost` bytes, which shifts all that follows, or clears `zeroed`
    // bytes in place. In "stsz", 2200 bytes from the name are 16 bytes of header and 546 sizes, of
    // about 656 in 14 seconds. In "mdhd", 16 is where the time scale begins, and in "stco", 8 is
    // the number of offsets.
    const struct {
        const char *atom;
        /// From its name on.
        qsizetype offset;
        int lost, zeroed;
    } cases[] = {{"mvhd", 12, 8, 0}, {"tkhd", 20, 8, 0}, {"stsd", 40, 8, 0}, {"stsz", 2200, 8, 0},
        {"stsz", 2200, 0, 4}, {"elst", 12, 0, 4}, {"mdhd", 16, 0, 4}, {"stts", 12, 0, 4}, {"stco", 8, 0, 4},
        {"mdat", 60000, 4, 0}};
    for (const QByteArray &file : {intact, intact.first(movie.offset) + wide.toBytes()})
        for (const auto &[atom, offset, lost, zeroed] : cases) {
            SCOPED_TRACE(testing::Message() << atom << (file == intact ? "" : ", wide"));
            // A wide atom has its 64-bit size between name and content, which moves the content by
            // 8 bytes. The media lies outside the movie and was not widened.
            const qsizetype place =
                file.indexOf(atom) + offset + (file == intact || atom == QByteArray("mdat") ? 0 : 8);
            QByteArray damaged = file;
            overwrite(damaged, place, zeroed, '\0');
            write("damaged.m4a", damaged.remove(place, lost));
            EXPECT_TRUE(M4ARepair(path("damaged.m4a")));
            // Up to three packets may be lost around the damage.
            EXPECT_GE(soundPackets(path("damaged.m4a")).size() + 3, count);
            const auto reader = AudioFileReader::open(path("damaged.m4a"));
            ASSERT_TRUE(reader);
            // Divided by the rate that was found, so that a wrong rate shows as a wrong duration.
            EXPECT_NEAR(double(reader->length()) / reader->format().sampleRate, 14, 0.1);
        }
}

TEST_F(M4ARepairTest, KeepsTheSoundOfFragmentedFiles) {
    // The duration is in microseconds, so each fragment holds about one second.
    makeRecording(path("memo.m4a"), 44100, 1, 4, {"-movflags", "frag_keyframe", "-frag_duration", "1000000"});
    const size_t count = soundPackets(path("memo.m4a")).size();
    // Fragments count as something to repair even though nothing is damaged. The result must keep
    // every packet and then be left alone.
    EXPECT_TRUE(M4ARepair(path("memo.m4a")));
    EXPECT_EQ(soundPackets(path("memo.m4a")).size(), count);
    EXPECT_FALSE(M4ARepair(path("memo.m4a")));
}

TEST_F(M4ARepairTest, LeavesOtherFilesAlone) {
    makeRecording(path("memo.m4a"), 44100, 1, 1);
    const QByteArray memo = contents("memo.m4a");
    QByteArray video = memo;
    // Recording over a memo leaves such media behind.
    const QByteArray unused = BigEndianWriter().u32(108).bytes("mdat").zeros(100).result();
    const struct {
        QByteArray file;
        bool isHealthy;
    } cases[] = {{memo, true}, {memo + unused, true}, {video.replace("M4A ", "isom"), false},
        {memo.first(20), false}, {"", false}, {QByteArray(5000, '\0'), false}};
    for (const auto &[file, isHealthy] : cases) {
        write("damaged.m4a", file);
        Error error;
        EXPECT_FALSE(M4ARepair(path("damaged.m4a"), {}, 0, &error));
        // All these calls return false; a healthy file is told from a refused one only by the
        // empty error.
        EXPECT_EQ(!error, isHealthy);
        // Refused files must keep every byte as well.
        EXPECT_EQ(contents("damaged.m4a"), file);
    }
    Error error;
    EXPECT_FALSE(M4ARepair(path("missing.m4a"), {}, 0, &error));
    EXPECT_TRUE(error.isNoSuchFile());

    // 4 << 30 is 2^32, one more than 32 bits can hold, and would overflow an int. `error` still
    // holds the missing file here, so the next call has to replace it.
    ASSERT_TRUE(QFile::resize(path("memo.m4a"), qint64(4) << 30));
    EXPECT_FALSE(M4ARepair(path("memo.m4a"), {}, 0, &error));
    EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileReadTooLarge));
}

TEST_F(M4ARepairTest, ReportsProgressAndStops) {
    makeRecording(path("memo.m4a"), 44100, 2, 4);
    QByteArray memo = contents("memo.m4a");
    memo.truncate(findAtom(memo, "moov").offset);
    write("damaged.m4a", memo);
    std::vector<double> progress;
    const auto note = [&](quint64 completed, quint64 total) {
        progress.push_back(double(completed) / double(total));
        return true;
    };
    EXPECT_TRUE(M4ARepair(path("damaged.m4a"), note));
    EXPECT_TRUE(std::ranges::is_sorted(progress));
    // Progress may stand still but never go back, and has to end at exactly 1.
    EXPECT_EQ(progress.back(), 1);

    for (double limit : {0.0, 0.2, 0.5, 0.85}) {
        write("damaged.m4a", memo);
        int callsAfterStop = -1;
        EXPECT_FALSE(M4ARepair(path("damaged.m4a"), [&](quint64 completed, quint64 total) {
            // Stays at -1 until the limit is passed. That call makes it 0 and asks to stop by
            // returning false; each later call adds 1. So a repair may ask at most three more
            // times before it gives up.
            callsAfterStop += callsAfterStop >= 0 || double(completed) > limit * double(total);
            return callsAfterStop < 0;
        }));
        EXPECT_LE(callsAfterStop, 3);
    }
}

TEST_F(M4ARepairTest, FailsWhenTheDiskDoes) {
    makeRecording(path("memo.m4a"), 16000, 1, 1);
    QByteArray memo = contents("memo.m4a");
    memo.truncate(findAtom(memo, "moov").offset);
    write("damaged.m4a", memo);
    int count = 0;
    {
        // With 0 the repair succeeds, and its writes are only counted. The block ends the counting
        // before the loop sets up its own failures.
        FailingFileWrites writes(0);
        EXPECT_TRUE(M4ARepair(path("damaged.m4a")));
        count = writes.count();
    }
    for (int n = 1; n <= count; ++n) {
        // Must come before the failing writes are set up, or the test's own file could be the one
        // to fail. Each round then fails another write, from the first to the last, and none of
        // these failures may be reported as a repair.
        write("damaged.m4a", memo);
        FailingFileWrites writes(n);
        EXPECT_FALSE(M4ARepair(path("damaged.m4a"))) << n;
    }
}

TEST_F(DamagedMemoTest, KeepsTitlesOfAnyCharacters) {
    // A title of nothing but a tab must not be taken for damage.
    chapters = {{0, "\t", {}}};
    addContent(false);
    EXPECT_FALSE(M4ARepair(path("memo.m4a")));
}

TEST_F(DamagedMemoTest, RepairsForGood) {
    // Replaces the memo from SetUp by a shorter one.
    makeRecording(path("memo.m4a"), 8000, 1, 1, {"-b:a", "16k"});
    addContent(true);
    const QByteArray intact = contents("memo.m4a");
    // The fixed seed makes a failing round happen again in the next run. Adding or removing a draw
    // changes all rounds behind it.
    QRandomGenerator random(5);
    for (int round = 0; round < 200; ++round) {
        QByteArray file = intact;
        // The upper bound is exclusive: there are 1 to 5 changes of 1 to 8 bytes each. The first
        // 28 bytes are spared, as a file with another brand would be refused anyway.
        for (quint32 changes = random.bounded(1, 6); changes > 0; --changes) {
            const qsizetype size = random.bounded(1, 9);
            const qsizetype offset = random.bounded(28, int(file.size() - size));
            overwrite(file, offset, size, char(random.bounded(256)));
        }
        // Every fourth round also loses its end, which makes 50 of the 200.
        if (round % 4 == 0)
            file.truncate(random.bounded(28, int(file.size())));
        write("damaged.m4a", file);
        // Nothing can be asked of a file that was still healthy or beyond repair. Where a repair
        // is reported, a second one must find nothing to do and there must be sound.
        if (!M4ARepair(path("damaged.m4a")))
            continue;
        EXPECT_FALSE(M4ARepair(path("damaged.m4a"))) << "round " << round;
        EXPECT_FALSE(soundPackets(path("damaged.m4a")).empty()) << "round " << round;
    }
}

} // namespace
