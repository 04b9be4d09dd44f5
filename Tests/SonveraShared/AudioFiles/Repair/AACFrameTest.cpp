/*
 * Checks that readAACFrame, given the context of a stream, finds the exact end of a frame. Sound
 * is encoded by ffmpeg at each sampling frequency with several layouts, bit rates and profiles,
 * and the offsets and sizes that soundPackets lists for each file are what the reader must land
 * on. A second test sends tiny frames through frameLength, which writes them to a file first
 * because the reader works on a RepairStream.
 */
#include "SonveraShared/AudioFiles/Repair/AACFrame.h"
#include "SonveraShared/AudioFiles/Repair/AACTables.h"
#include "Tests/SonveraShared/AudioFiles/Repair/Recordings.h"

namespace {

class AACFrameTest : public ::testing::Test {
protected:
    QString path(const QString &name) const { return folder.filePath(name); }

    /// The length of the frame that `bytes` begin with, or -1.
    int frameLength(const QByteArray &bytes, int channelConfiguration) {
        QFile file(path("frame"));
        // ASSERT_TRUE returns without a value, so it would not compile in a function that returns
        // int.
        EXPECT_TRUE(file.open(QFile::WriteOnly));
        file.write(bytes);
        // The stream opens the file by its name, so the bytes must be flushed before.
        file.close();
        RepairStream stream;
        EXPECT_TRUE(stream.open(file.fileName()));
        BitReader reader(stream);
        AACContext context{.channelConfiguration = channelConfiguration, .samplingFrequencyIndex = 4};
        return readAACFrame(reader, &context) ? int(reader.position() / 8) : -1;
    }

    QTemporaryDir folder;
};

struct Encoding {
    QStringList options;
    AACContext context;
};

TEST_F(AACFrameTest, MeasuresEveryFrameOfEncodedSound) {
    for (int index = 0; index < AACSamplingFrequencyCount; ++index) {
        const int rate = int(AACSamplingFrequencies[index]);
        std::vector<Encoding> encodings;
        for (int channels : {1, 2})
            for (const char *bitRate : {"16k", "200k"})
                encodings.push_back({{"-ac", QString::number(channels), "-b:a", bitRate},
                    {.channelConfiguration = channels, .samplingFrequencyIndex = index}});
        if (rate == 44100) {
            // The encodings above leave out the object type, these name it. With them 44100 Hz has
            // 4 + 8 = 12 encodings.
            const auto add = [&](const QStringList &options, int objectType, int configuration) {
                encodings.push_back({options, {objectType, configuration, index}});
            };
            add({"-ac", "2", "-profile:a", "aac_main"}, AACMain, 2);
            add({"-ac", "2", "-profile:a", "aac_ltp", "-strict", "-2"}, AACLongTermPrediction, 2);
            // The encoder writes a program configuration for layouts without a number.
            add({"-af", "aformat=channel_layouts=2.1"}, AACLowComplexity, 0);
            add({"-af", "aformat=channel_layouts=3.0"}, AACLowComplexity, 3);
            add({"-af", "aformat=channel_layouts=4.0"}, AACLowComplexity, 4);
            add({"-af", "aformat=channel_layouts=5.0"}, AACLowComplexity, 5);
            add({"-af", "aformat=channel_layouts=5.1"}, AACLowComplexity, 6);
            add({"-af", "aformat=channel_layouts=7.1"}, AACLowComplexity, 7);
        }

        QStringList arguments{"-f", "lavfi", "-i", recordedSound.arg(rate).arg(2)};
        // One run of ffmpeg makes all files from the same input, since options in front of a path
        // hold for that output only.
        for (size_t i = 0; i < encodings.size(); ++i)
            arguments += encodings[i].options + QStringList{path(u"%1.m4a"_s.arg(i))};
        ASSERT_EQ(runFfmpeg(arguments), "");

        for (size_t i = 0; i < encodings.size(); ++i) {
            SCOPED_TRACE(
                testing::Message() << rate << " Hz " << encodings[i].options.join(' ').toStdString());
            const QString file = path(u"%1.m4a"_s.arg(i));
            const std::vector<Packet> packets = soundPackets(file);
            // An empty list would pass the loop below unnoticed. At 44100 Hz two seconds must give
            // more than 88200 / 1024 = 86 packets.
            ASSERT_GT(packets.size(), size_t(2 * rate / 1024));
            RepairStream stream;
            ASSERT_TRUE(stream.open(file));
            BitReader reader(stream);
            for (const Packet &packet : packets) {
                // Packets are measured in bytes, the reader counts in bits.
                ASSERT_TRUE(reader.setPosition(packet.offset * 8));
                ASSERT_TRUE(readAACFrame(reader, &encodings[i].context)) << "at " << packet.offset;
                ASSERT_EQ(reader.position(), (packet.offset + quint64(packet.size)) * 8);
            }
        }
    }
}

TEST_F(AACFrameTest, MeasuresOnlyWholeFramesOfItsChannels) {
    // The length is given because a C string would end at the first zero byte.
    const QByteArray silentChannel("\0\0\0\x06\x0E", 5); // with an empty fill element behind it
    // The same five bytes are a whole frame for one channel, but not for two, and not without
    // their last byte.
    const struct {
        QByteArray bytes;
        int channels;
        int length;
    } cases[] = {
        {"\xE0", 1, 1}, {silentChannel, 1, 5}, {silentChannel, 2, -1}, {silentChannel.chopped(1), 1, -1},
        {"\xC1\xC0", 1, -1}, // begins with the empty fill element
        {"\x20", 1, -1},     // a channel pair
    };
    for (const auto &[bytes, channels, length] : cases)
        EXPECT_EQ(frameLength(bytes, channels), length) << bytes.toHex().toStdString();
}

} // namespace
