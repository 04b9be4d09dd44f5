#include "Platform/Audio/Riff.h"

#include "Tests/Support/FailingFileWrites.h"

#include <QFile>
#include <QTemporaryDir>
#include <QtEndian>

namespace {
constexpr quint32 Title = fourCharCode("SVif"), Bookmarks = fourCharCode("SVbl");

QByteArray little(quint32 value) {
    value = qToLittleEndian(value);
    return QByteArray(reinterpret_cast<const char *>(&value), 4);
}

QByteArray chunk(const char *name, const QByteArray &payload) {
    return name + little(quint32(payload.size())) + payload + QByteArray(payload.size() & 1, '\0');
}

const QByteArray Format =
    chunk("fmt ", QByteArray::fromHex("01000100803e0000007d000002001000")); // 16 kHz mono
const QByteArray Audio(3200, '\x90');

QByteArray wave(const QByteArray &chunks) {
    return "RIFF" + little(quint32(chunks.size() + 4)) + "WAVE" + chunks;
}

class RiffFileTest : public testing::Test {
protected:
    void write(const QByteArray &content) {
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(content);
    }
    QByteArray content() const {
        QFile file(path);
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    }
    QByteArray audio() {
        RiffFile riff;
        EXPECT_TRUE(riff.open(path, RiffFile::Access::Read));
        return content().mid(riff.dataOffset(), riff.dataSize());
    }
    QByteArray read(quint32 identifier) {
        RiffFile riff;
        return riff.open(path, RiffFile::Access::Read) ? riff.chunk(identifier) : QByteArray();
    }
    void set(quint32 identifier, const QByteArray &payload) {
        RiffFile riff;
        ASSERT_TRUE(riff.open(path, RiffFile::Access::ReadWrite));
        EXPECT_TRUE(riff.setChunk(identifier, payload));
        EXPECT_TRUE(riff.close());
    }

    QTemporaryDir folder;
    QString path = folder.filePath(u"memo.wav"_s);
};
} // namespace

TEST_F(RiffFileTest, ReadsFormatAndLength) {
    write(wave(Format + chunk("data", Audio)));
    RiffFile riff;
    ASSERT_TRUE(riff.open(path, RiffFile::Access::Read));
    EXPECT_EQ(riff.format().sampleRate, 16000u);
    EXPECT_EQ(riff.length(), 1600);
    EXPECT_FALSE(riff.isUnfinished());
    Error error;
    EXPECT_TRUE(riff.chunk(Title, &error).isNull());
    EXPECT_TRUE(error.is(OSStatusErrorDomain, fourCharCode("chk?")));
}

TEST_F(RiffFileTest, ReplacesChunksAndReclaimsTheirRoom) {
    const QByteArray before = wave(Format + chunk("data", Audio));
    write(before);
    set(Title, "first");
    set(Bookmarks, QByteArray(500, 'b'));
    set(Title, QByteArray(200, 't'));
    set(Bookmarks, QByteArray(100, 'c'));
    EXPECT_EQ(read(Title), QByteArray(200, 't'));
    EXPECT_EQ(read(Bookmarks), QByteArray(100, 'c'));
    EXPECT_EQ(audio(), Audio);
    for (int round = 0; round < 50; ++round)
        set(Title, QByteArray(100 + round % 7 * 10, char('a' + round % 20)));
    EXPECT_LT(content().size(), before.size() + 1000);
    set(Title, {});
    set(Bookmarks, {});
    EXPECT_EQ(content(), before);
}

TEST_F(RiffFileTest, FindsOutUnfinishedRecordings) {
    const struct {
        const char *name;
        QByteArray content;
        bool isUnfinished;
        qint64 length;
    } cases[] = {
        {"both sizes 0", "RIFF" + little(0) + "WAVE" + Format + "data" + little(0) + Audio, true, 0},
        {"silence", "RIFF" + little(0) + "WAVE" + Format + "data" + little(0) + QByteArray(3200, '\0'), true,
            0},
        {"empty but closed", wave(Format + chunk("data", {}) + chunk("SVif", "{}")), false, 0},
        {"no audio yet", wave(Format + chunk("data", {})), false, 0},
        {"cut short", wave(Format + chunk("data", Audio)).chopped(200), false, 1500},
        {"written to a pipe", "RIFF" + little(~0u) + "WAVE" + Format + "data" + little(~0u) + Audio, false,
            1600},
    };
    for (const auto &one : cases) {
        SCOPED_TRACE(one.name);
        write(one.content);
        {
            RiffFile riff;
            ASSERT_TRUE(riff.open(path, RiffFile::Access::Read));
            EXPECT_EQ(riff.isUnfinished(), one.isUnfinished);
            EXPECT_EQ(riff.length(), one.length);
        }
        // A chunk written into it loses none of the audio.
        set(Title, "{\"title\":1}");
        EXPECT_EQ(audio().size(), one.isUnfinished ? 3200 : one.length * 2);
        EXPECT_EQ(read(Title), "{\"title\":1}");
    }
}

TEST_F(RiffFileTest, AddsChunksBehindStrayBytes) {
    for (int stray = 0; stray < 20; ++stray) {
        write(wave(Format + chunk("data", Audio) + QByteArray(stray, '\1')));
        set(Title, "title");
        EXPECT_EQ(read(Title), "title") << stray;
        EXPECT_EQ(audio(), Audio);
    }
    // Where the audio isn't found, nothing is called saved.
    write(wave(Format + QByteArray(20, '\1')));
    RiffFile riff;
    ASSERT_TRUE(riff.open(path, RiffFile::Access::ReadWrite));
    EXPECT_FALSE(riff.setChunk(Title, "title"));
}

TEST_F(RiffFileTest, FindsChunksBehindAForgottenPadByte) {
    const QByteArray odd(3201, '\x90'), artist = chunk("LIST", "INFO" + chunk("IART", "Somebody"));
    // One byte off, the header of the filler looks like one, too.
    const QByteArray filler = chunk("JUNK", QByteArray(43, '\0'));
    for (const QByteArray &behind : {artist, chunk("SVbl", "old") + artist, filler + artist, QByteArray()}) {
        write(wave(Format + "data" + little(3201) + odd + behind));
        set(Title, "title");
        set(Bookmarks, "one");
        set(Title, "a longer title");
        EXPECT_EQ(read(Title), "a longer title");
        EXPECT_EQ(read(Bookmarks), "one");
        EXPECT_EQ(read(fourCharCode("LIST")), behind.isEmpty() ? QByteArray() : artist.mid(8));
        EXPECT_EQ(audio(), odd);
    }
}

TEST_F(RiffFileTest, KeepsChunksThatOthersDidNotCount) {
    const QByteArray before = Format + chunk("data", Audio),
                     artist = chunk("LIST", "INFO" + chunk("IART", "A"));
    for (const qsizetype missing : {artist.size(), qsizetype(8)}) {
        write(
            "RIFF" + little(quint32(4 + before.size() + artist.size() - missing)) + "WAVE" + before + artist);
        set(Title, "title");
        EXPECT_EQ(read(fourCharCode("LIST")), artist.mid(8)) << missing;
        EXPECT_EQ(read(Title), "title");
        EXPECT_EQ(audio(), Audio);
    }
}

TEST_F(RiffFileTest, CutsNothingOffBehindTheNamedEnd) {
    const QByteArray artist = chunk("LIST", "INFO" + chunk("IART", "A")), unknown(21, '\1');
    const auto named = [](qsizetype size, const QByteArray &content) {
        return "RIFF" + little(quint32(size)) + "WAVE" + Format + content;
    };
    const qsizetype start = 4 + Format.size() + 8;
    const QByteArray whole = Format + chunk("data", Audio);
    const struct {
        const char *name;
        QByteArray content;
        qsizetype audio;
        QByteArray kept;
    } cases[] = {
        // As of pipes, of more than 4 GiB, and of recordings that lost power.
        {"sound", named(start + 1000, "data" + little(1000) + Audio), 3200, {}},
        {"a little sound", named(start + 3196, "data" + little(3196) + Audio), 3200, {}},
        {"sound and a chunk", named(start + 1000 + artist.size(), "data" + little(1000) + Audio + artist),
            3200 + artist.size(), artist},
        {"unknown bytes", wave(whole + artist) + unknown, 3200, unknown.sliced(8)},
        {"a pad byte", wave(whole) + '\0', 3200, {}},
        {"an interrupted change", wave(whole) + chunk("JUNK", "left"), 3200, {}},
        {"half of one", wave(whole) + chunk("JUNK", QByteArray(500, 'l')).first(300), 3200, {}},
    };
    for (const auto &one : cases) {
        SCOPED_TRACE(one.name);
        write(one.content);
        EXPECT_EQ(audio().size(), one.audio);
        for (const char *title : {"title", "a longer title", ""})
            set(Title, title);
        EXPECT_EQ(audio().size(), one.audio);
        EXPECT_TRUE(audio().startsWith(Audio));
        EXPECT_TRUE(content().contains(one.kept));
        EXPECT_FALSE(content().contains("ll"));
    }
}

TEST_F(RiffFileTest, UsesNoRoomBehindAFillerWithoutPadByte) {
    write(wave(
        Format + chunk("data", {}) + chunk("LIST", "INFO") + chunk("JUNK", QByteArray(33, '\0')).chopped(1)));
    set(Title, "t");
    EXPECT_EQ(read(Title), "t");
}

TEST_F(RiffFileTest, BringsNoInterruptedChangeBack) {
    const QByteArray before = wave(Format + chunk("data", Audio) + chunk("SVif", "old") +
                                   chunk("SVif", "interrupted") + chunk("SVbl", "one"));
    for (int failing = 1; read(Title) != "new one"; ++failing) {
        write(before);
        {
            RiffFile riff;
            ASSERT_TRUE(riff.open(path, RiffFile::Access::ReadWrite));
            FailingFileWrites interrupted(failing);
            riff.setChunk(Title, "new one");
        }
        EXPECT_TRUE(read(Title) == "old" || read(Title) == "new one") << failing;
    }
}

TEST_F(RiffFileTest, KeepsMarkers) {
    write(wave(Format + chunk("data", Audio) + chunk("LIST", "INFO" + chunk("INAM", "Title "))));
    const QList<RiffMarker> markers = {
        {42, 800, u"Ärger"_s}, {7, 100, {}}, {3, 300, u"a"_s}, {3, 400, {}}, {3, 500, u"c"_s}};
    RiffFile riff;
    ASSERT_TRUE(riff.open(path, RiffFile::Access::ReadWrite));
    ASSERT_TRUE(riff.setMarkers(markers));
    ASSERT_TRUE(riff.open(path, RiffFile::Access::ReadWrite));
    EXPECT_EQ(riff.markers(), markers);
    ASSERT_TRUE(riff.setMarkers({}));
    EXPECT_EQ(riff.markers(), QList<RiffMarker>());
    EXPECT_EQ(riff.chunk(fourCharCode("LIST")), "INFO" + chunk("INAM", "Title "));
    riff.close();
    EXPECT_EQ(audio(), Audio);
}

TEST_F(RiffFileTest, NeverGrowsPastFourGigabytes) {
    write("RIFF" + little(0xfffffff0) + "WAVE" + Format + "data" + little(0xfffffff0 - 36));
    ASSERT_TRUE(QFile::resize(path, 0xfffffff8));
    RiffFile riff;
    ASSERT_TRUE(riff.open(path, RiffFile::Access::ReadWrite));
    EXPECT_EQ(riff.dataSize(), 0xfffffff0 - 36);
    Error error;
    EXPECT_FALSE(riff.setChunk(Title, "a longer title", &error));
    EXPECT_TRUE(error);
    riff.close();
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::ReadOnly) && file.seek(0xfffffff8 - 8));
    EXPECT_EQ(file.readAll(), QByteArray(8, '\0'));
    EXPECT_TRUE(riff.open(path, RiffFile::Access::Read));
    EXPECT_EQ(riff.dataSize(), 0xfffffff0 - 36);
}

TEST_F(RiffFileTest, RefusesWhatIsNoWaveFile) {
    write("RIFF    AVI LIST");
    RiffFile riff;
    Error error;
    EXPECT_FALSE(riff.open(path, RiffFile::Access::Read, &error));
    EXPECT_TRUE(error.is(OSStatusErrorDomain, fourCharCode("typ?")));
    // Nor one that is there to stall the program.
    write(wave(Format + chunk("data", Audio) + chunk("none", {}).repeated(20'000)));
    EXPECT_FALSE(riff.open(path, RiffFile::Access::Read));
}
