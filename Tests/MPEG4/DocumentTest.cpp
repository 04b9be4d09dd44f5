#include "MPEG4/Document.h"
#include "MPEG4/Track.h"
#include "Platform/Files/FileWrites.h"
#include "Platform/Formats/BigEndian.h"
#include "Tests/Support/SoundFiles.h"

#include <QFile>
#include <QTemporaryDir>

#include <random>

#include <unistd.h>

namespace {
/// Keeps every change to one file, so that a test can lay a disk's states together as a crash leaves them.
class RecordingFileWrites : public FileWrites {
public:
    struct Step {
        enum { Write, Truncate, Sync } kind;
        quint64 offset = 0;
        QByteArray bytes;
    };
    RecordingFileWrites() { replace(this); }
    ~RecordingFileWrites() override { withdraw(); }
    ssize_t writeAt(int file, const void *data, size_t size, off_t offset) override {
        steps.push_back(
            {Step::Write, quint64(offset), QByteArray(static_cast<const char *>(data), qsizetype(size))});
        return FileWrites::writeAt(file, data, size, offset);
    }
    int truncate(int file, off_t size) override {
        steps.push_back({Step::Truncate, quint64(size), {}});
        return FileWrites::truncate(file, size);
    }
    int sync(int) override {
        // The test's own disk needs no syncs, and they take time.
        steps.push_back({Step::Sync, 0, {}});
        return 0;
    }
    std::vector<Step> steps;
};

void apply(QByteArray &disk, const RecordingFileWrites::Step &step) {
    if (step.kind == step.Truncate)
        disk.resize(qsizetype(step.offset), '\0');
    if (step.kind != step.Write)
        return;
    auto end = qsizetype(step.offset) + step.bytes.size();
    if (disk.size() < end)
        disk.append(end - disk.size(), '\0');
    disk.replace(qsizetype(step.offset), step.bytes.size(), step.bytes);
}

QByteArray contentsOf(const QString &path) {
    QFile file(path);
    EXPECT_TRUE(file.open(QFile::ReadOnly));
    return file.readAll();
}

void setContents(const QString &path, const QByteArray &bytes) {
    QFile file(path);
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write(bytes);
}

QByteArray nameIn(const Mpeg4Document &document) {
    Box userData = document.userData();
    const Box *name = userData.find("name");
    return name ? name->content : QByteArray();
}

/// All samples of the sound track, one after another.
QByteArray soundIn(const Mpeg4Document &document) {
    QByteArray sound;
    const auto samples = document.samplesOf(*tracksOf(document.movie()).front());
    EXPECT_TRUE(samples);
    for (const Mpeg4Sample &sample : *samples)
        sound += document.readMedia(sample.offset, sample.size);
    return sound;
}

class DocumentTest : public testing::Test {
protected:
    void SetUp() override {
        makeSoundFile(path, 2);
        ASSERT_TRUE(document.open(path, DiskFile::Mode::Writing));
        sound = soundIn(document);
        ASSERT_GT(sound.size(), 10'000);
    }

    static void rename(Mpeg4Document &document, const QByteArray &name) {
        Box userData = document.userData();
        userData.findOrAdd("name").content = name;
        document.setUserData(userData);
    }
    void rename(const QByteArray &name) { rename(document, name); }

    /// Adds a second of silence-like packets at the end, as a recorder does.
    QByteArray addSamples(char filling) {
        Box &track = *tracksOf(document.movie()).front();
        auto samples = *document.samplesOf(track);
        QByteArray added;
        for (int i = 0; i < 40; ++i) {
            QByteArray packet(50 + i, filling);
            samples.push_back(
                {.offset = document.addMedia(packet), .size = quint32(packet.size()), .duration = 1024});
            added += packet;
        }
        setTrackSamples(document.movie(), track, samples);
        return added;
    }

    void expectContent(const QByteArray &name, const QByteArray &content) {
        Mpeg4Document reread;
        ASSERT_TRUE(reread.open(path, DiskFile::Mode::Reading));
        EXPECT_EQ(nameIn(reread), name);
        EXPECT_TRUE(soundIn(reread) == content);
    }

    QTemporaryDir folder;
    QString path = folder.filePath("memo.m4a");
    Mpeg4Document document;
    QByteArray sound;
};
} // namespace

TEST_F(DocumentTest, CommitsKeepSamplesAndTakeNewOnes) {
    rename("one");
    ASSERT_TRUE(document.commit());
    expectContent("one", sound);
    sound += addSamples('a');
    EXPECT_TRUE(soundIn(document) == sound);
    ASSERT_TRUE(document.flushMedia());
    sound += addSamples('b');
    EXPECT_TRUE(soundIn(document) == sound);
    ASSERT_TRUE(document.commit());
    expectContent("one", sound);
    sound += addSamples('c');
    ASSERT_TRUE(document.flushMedia());
    sound += addSamples('d');
    rename("two");
    ASSERT_TRUE(document.commitRewritten());
    expectContent("two", sound);
    EXPECT_TRUE(soundIn(document) == sound);

    // The movie first, then the media and nothing else.
    QByteArray order;
    DiskFile file;
    ASSERT_TRUE(file.open(path, DiskFile::Mode::Reading));
    const auto boxes = readBoxHeaders(file, nullptr).value();
    for (const BoxHeader &header : boxes)
        order += BigEndianWriter().u32(header.type).result();
    EXPECT_EQ(order, "ftypmoovmdat");
    EXPECT_EQ(file.size(), boxes.back().end());
}

TEST_F(DocumentTest, AFileInFragmentsIsOneAfterTheFirstChange) {
    document.close();
    for (const char *flags :
        {"empty_moov", "empty_moov+separate_moof+default_base_moof", "empty_moov+omit_tfhd_offset", "dash"}) {
        SCOPED_TRACE(flags);
        // Two tracks take turns.
        makeSoundFile(path, 3,
            {"-f", "lavfi", "-i", "sine=900:d=3", "-map", "0", "-map", "1", "-f", "mp4", "-frag_duration",
                "700000", "-movflags", flags});
        const auto heardTracks = [&] {
            return outputOf("ffmpeg", {"-v", "error", "-i", path, "-map", "0:a", "-f", "streamhash", "-"});
        };
        const QByteArray heard = heardTracks();
        const QByteArray before = contentsOf(path);
        ASSERT_TRUE(document.open(path, DiskFile::Mode::Writing));
        EXPECT_GT(movieDuration(document.movie()), movieTimescale(document.movie()) * 29 / 10);
        rename("one");
        ASSERT_TRUE(document.commit());
        EXPECT_FALSE(contentsOf(path).contains("moof"));
        EXPECT_EQ(heardTracks(), heard);
        document.close();

        // What another program has written meanwhile stays.
        setContents(path, before);
        ASSERT_TRUE(document.open(path, DiskFile::Mode::Writing));
        rename("mine");
        const QByteArray theirs = before + QByteArray::fromHex("00000008") + "free";
        setContents(path, theirs);
        Error error;
        EXPECT_FALSE(document.commit(&error));
        EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileLocking));
        EXPECT_TRUE(contentsOf(path) == theirs);
        document.close();

        // Cut off, it holds what it did.
        setContents(path, before.first(before.size() / 2));
        ASSERT_TRUE(document.open(path, DiskFile::Mode::Writing));
        rename("two");
        ASSERT_TRUE(document.commit());
        EXPECT_FALSE(decodedSoundOf(path).isEmpty());
        document.close();
    }
}

TEST_F(DocumentTest, LeavesAFileOfCountlessBoxesAlone) {
    document.close();
    // Behind them, a new movie wouldn't be found again.
    const QByteArray before = contentsOf(path) + QByteArray("\0\0\0\x8none", 8).repeated(99'000);
    setContents(path, before);
    ASSERT_TRUE(document.open(path, DiskFile::Mode::Writing));
    rename("one");
    Error error;
    EXPECT_FALSE(document.commit(&error));
    EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FeatureUnsupported));
    EXPECT_TRUE(contentsOf(path) == before);
}

TEST_F(DocumentTest, ManyCommitsGrowTheFileByTwoMoviesAtMost) {
    quint64 before = QFileInfo(path).size();
    for (int i = 0; i < 100; ++i) {
        // Half of them know more of the movie than the title.
        if (i % 20 == 0) {
            ASSERT_TRUE(document.open(path, DiskFile::Mode::Writing));
        }
        if (i % 20 == 10) {
            ASSERT_EQ(document.movie().type, fourCharCode("moov"));
        }
        rename("Title " + QByteArray::number(i * i * i));
        ASSERT_TRUE(document.commit());
    }
    expectContent("Title 970299", sound);
    EXPECT_LE(QFileInfo(path).size(), before + 2 * document.movie().size());
}

TEST_F(DocumentTest, ACrashLeavesTheOldOrTheNewMovie) {
    // Capital names change more than the name. The places are the end of the file, that of an earlier movie,
    // joined free boxes and, for small names, the two inside the movie.
    const QByteArray names[] = {"First", "small", "other", "small again", "Second", QByteArray(1700, 'l'),
        "small", QByteArray(4500, 'M'), "Short", "last"};
    QByteArray oldName;
    std::mt19937 random(7);
    for (const QByteArray &name : names) {
        QByteArray disk = contentsOf(path);
        QByteArray oldSound = sound;
        ASSERT_TRUE(document.open(path, DiskFile::Mode::Writing));
        rename(name);
        if (QChar(name.front()).isUpper())
            sound += addSamples(name.front());
        std::vector<RecordingFileWrites::Step> steps;
        {
            RecordingFileWrites writes;
            ASSERT_TRUE(document.commit());
            steps = writes.steps;
        }
        if (name.startsWith("small") || name == "other") {
            EXPECT_EQ(steps.size(), 5);
        }
        RecordingFileWrites unsynced;
        auto check = [&](const QByteArray &state) {
            setContents(folder.filePath("crashed.m4a"), state);
            Mpeg4Document crashed;
            ASSERT_TRUE(crashed.open(folder.filePath("crashed.m4a"), DiskFile::Mode::Writing));
            bool isNew = nameIn(crashed) == name;
            EXPECT_TRUE(isNew || nameIn(crashed) == oldName);
            EXPECT_TRUE(soundIn(crashed) == (isNew ? sound : oldSound));
            // The next save copes with what was left.
            rename(crashed, "after");
            ASSERT_TRUE(crashed.commit());
            ASSERT_TRUE(crashed.open(folder.filePath("crashed.m4a"), DiskFile::Mode::Reading));
            EXPECT_EQ(nameIn(crashed), "after");
            EXPECT_TRUE(soundIn(crashed) == (isNew ? sound : oldSound));
        };
        // The program dies: every step up to some moment is there, the last one perhaps in part.
        QByteArray state = disk;
        for (const auto &step : steps) {
            if (step.bytes.size() > 8) {
                QByteArray partly = state;
                apply(partly, {step.kind, step.offset, step.bytes.first(step.bytes.size() / 2)});
                check(partly);
            }
            apply(state, step);
            check(state);
        }
        // The power fails: everything up to some sync is there, and any of the steps after it.
        auto syncCount = std::count_if(
            steps.begin(), steps.end(), [](const auto &step) { return step.kind == step.Sync; });
        for (int round = 0; round < 16; ++round) {
            state = disk;
            auto syncs = round % (syncCount + 1);
            for (const auto &step : steps) {
                if (step.kind == step.Sync && syncs-- == 0)
                    break;
                if (syncs > 0 || random() % 2)
                    apply(state, step);
            }
            check(state);
        }
        ASSERT_FALSE(HasFailure()) << name.toStdString();
        oldName = name;
        expectContent(name, sound);
    }
}
