#include "SonveraShared/AudioFiles/Repair/RIFFRepair.h"

#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Audio/AudioFileWriter.h"
#include "Tests/Support/Sounds.h"

#include <QFile>
#include <QTemporaryDir>
#include <QtEndian>

namespace {

QByteArray chunk(const char (&identifier)[5], const QByteArray &content, qint64 statedSize = -1) {
    QByteArray size(4, '\0');
    qToLittleEndian(quint32(statedSize < 0 ? content.size() : statedSize), size.data());
    return identifier + size + content + QByteArray(statedSize < 0 ? content.size() & 1 : 0, '\0');
}

const QByteArray format =
    chunk("fmt ", QByteArray::fromHex("01000100803E0000007D000002001000")); // 16 bits, 16 kHz
const QByteArray longFormat = chunk("fmt ",
    QByteArray::fromHex("FEFF0100803E0000007D000002001000160010000400000001000000000010008000 00AA00389B71"));
const QByteArray sound = [] {
    QByteArray samples;
    for (int i = 0; i < 40000; ++i)
        samples.append(char(i * i >> 3)).append(char(i >> 7));
    return samples;
}();

struct Case {
    const char *name;
    QByteArray damaged;
    /// Empty where the repair has to refuse or to change nothing.
    QByteArray repaired;
};

QByteArray wave(const QByteArray &chunks) {
    return chunk("RIFF", "WAVE" + chunks);
}

TEST(RIFFRepairTest, RepairsDamagedFiles) {
    const QByteArray data = chunk("data", sound), openData = chunk("data", sound, 0), noise(22, '\x03');
    const QByteArray intact = wave(format + data);
    const auto unsized = [](QByteArray file) { return file.replace(4, 4, QByteArray(4, '\0')); };
    const Case cases[] = {
        {"healthy", intact, {}},
        {"healthy, with chunks of others",
            wave(chunk("bext", "someone") + format + chunk("fact", "1234") + data + chunk("id3 ", "title") +
                 chunk("cue ", "1")),
            {}},
        {"healthy, with a forgotten pad byte",
            wave(format + chunk("data", sound.chopped(1)).chopped(1) + chunk("SVif", "title ")), {}},
        {"not finished", unsized(wave(format + openData)), intact},
        {"not finished, with chunks of others", unsized(wave(chunk("bext", "someone") + format + openData)),
            wave(chunk("bext", "someone") + format + data)},
        {"size written half-way", unsized(wave(format + chunk("data", sound, 1000))), intact},
        {"end lost", intact.chopped(1000), wave(format + chunk("data", sound.chopped(1000)))},
        {"garbage behind the sound", wave(format + data + noise),
            wave(format + chunk("data", sound + noise))},
        {"chunk behind the sound not finished", wave(format + data + chunk("SVif", noise, 0)),
            wave(format + data + chunk("SVif", noise))},
        {"garbage before the sound", wave(format + noise + data),
            wave(format + chunk("FLLR", noise.sliced(8), noise.size() - 8) + data)},
        {"format inside a filler",
            wave(chunk("JUNK", QByteArray(30, '\1') + format + QByteArray(20, '\2')) + openData),
            wave(chunk("FLLR", QByteArray(30, '\1')) + format + chunk("FLLR", QByteArray(12, '\2')) + data)},
        {"long format inside a filler", wave(chunk("JUNK", QByteArray(30, '\1') + longFormat) + data),
            wave(chunk("FLLR", QByteArray(30, '\1')) + longFormat + data)},
        {"no room behind the format", wave(chunk("JUNK", format + "1234") + data),
            wave(chunk("FLLR", {}) + chunk("fmt ", format.sliced(8) + "1234") + data)},
        {"size of the format lost", wave(QByteArray(format).replace(4, 4, QByteArray(4, '\0')) + data),
            intact},
        {"size of the format too large", wave(QByteArray(format).replace(4, 4, "1234") + data), intact},
        {"name of the format lost", wave("xxxx" + format.sliced(4) + data), intact},
        {"size of a frame lost", wave(QByteArray(format).replace(20, 2, "12") + data), intact},
        {"name of the sound lost", wave(format + "xxxx" + data.sliced(4)), intact},
        {"size of the sound lost before other chunks", wave(format + openData + chunk("SVif", "title ")),
            wave(format + data + chunk("SVif", "title "))},
        {"bytes added before the format", wave("1234" + format + data),
            wave(chunk("fmt ", format.sliced(8) + format.last(4)) + data)},
        {"no format", wave(data), {}},
        {"format beyond measure",
            wave(chunk("fmt ", QByteArray::fromHex("0100FFFF803E0000007D00000200FFFF")) + data), {}},
        {"no sound", wave(format + noise), {}},
        {"no RIFF file", "RIFX" + intact.sliced(4), {}},
        {"only a header", intact.first(12), {}},
    };
    QTemporaryDir folder;
    for (const Case &test : cases) {
        SCOPED_TRACE(test.name);
        QFile file(folder.filePath("memo.wav"));
        ASSERT_TRUE(file.open(QFile::ReadWrite | QFile::Truncate));
        file.write(test.damaged);
        file.close();
        EXPECT_EQ(RIFFRepair(file.fileName()), !test.repaired.isEmpty());
        if (test.repaired.isEmpty())
            continue;
        ASSERT_TRUE(file.open(QFile::ReadOnly));
        EXPECT_EQ(file.readAll().toHex(), test.repaired.toHex());
        EXPECT_FALSE(RIFFRepair(file.fileName()));
    }
}

TEST(RIFFRepairTest, FinishesRecordingsThatWereInterrupted) {
    QTemporaryDir folder;
    AudioFileSettings settings;
    settings.type = AudioFileSettings::Type::Wav;
    settings.format = {48000, 2};
    settings.bitDepth = 24;
    const auto writer =
        AudioFileWriter::create(folder.filePath("memo.wav"), settings, AudioFileWriter::Placement::AtOnce);
    ASSERT_TRUE(writer);
    const AudioBuffer written = tone(settings.format, 2, 440);
    ASSERT_TRUE(writer->write(written.samples(), written.frames()));
    const QString copy = folder.filePath("copy.wav");
    ASSERT_TRUE(QFile::copy(folder.filePath("memo.wav"), copy));
    EXPECT_TRUE(RIFFRepair(copy));
    const auto reader = AudioFileReader::open(copy);
    ASSERT_TRUE(reader);
    EXPECT_LT(difference(readAll(*reader), written), 1e-6);
}

TEST(RIFFRepairTest, LeavesHugeFilesAlone) {
    QTemporaryDir folder;
    QFile file(folder.filePath("memo.wav"));
    ASSERT_TRUE(file.open(QFile::ReadWrite));
    file.write("RIFF");
    ASSERT_TRUE(file.resize(qint64(4) << 30));
    Error error;
    EXPECT_FALSE(RIFFRepair(file.fileName(), {}, &error));
    EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileReadTooLarge));
}

} // namespace
