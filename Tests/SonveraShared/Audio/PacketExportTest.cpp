// Labels: threads
#include "SonveraShared/Audio/PacketExport.h"
#include "Platform/Audio/AudioFileReader.h"
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "Tests/Support/Sounds.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

// As before a place that can't be read for a moment.
TEST(PacketExportTest, HearsAllOfASourceThatGivesLessThanAskedFor) {
    class Portions final : public AudioSource {
    public:
        AudioFormat format() const override { return {8000, 1}; }
        qint64 length() const override { return 40'000; }
        qint64 position() const override { return m_position; }
        void seek(qint64 frame) override { m_position = frame; }
        qint64 read(float *samples, qint64 frames, Error *) override {
            frames = std::min<qint64>(frames, 3000);
            for (qint64 frame = 0; frame < frames; ++frame)
                samples[frame] = float(0.5 * std::sin(double(m_position + frame) / 3));
            m_position += frames;
            return frames;
        }

    private:
        qint64 m_position = 0;
    } source;
    QTemporaryDir folder;
    const QString path = folder.filePath("a.m4a");
    const auto codec = PacketCodec::create({.type = AudioFileSettings::Type::M4a, .format = source.format()});
    ASSERT_TRUE(codec);
    ASSERT_TRUE(PacketExport(source, *codec, codec->priming()).run(path, *KTNSProgress::progress(), nullptr));
    const auto written = AudioFileReader::open(path);
    ASSERT_TRUE(written);
    const AudioBuffer sound = readAll(*written);
    ASSERT_EQ(sound.frames(), source.length());
    for (qint64 frame = 0; frame + 100 <= sound.frames(); frame += 100)
        EXPECT_GT(*std::max_element(sound.samples(frame), sound.samples(frame) + 100), 0.3f) << frame;
}

// Several exports, each on all cores, are asked for at once; half of them are cancelled at some moment.
TEST(PacketExportTest, WritesOneAfterTheOther) {
    QTemporaryDir folder;
    const QString path = folder.filePath("a.wav");
    const AudioFormat format{8000, 1};
    saveSound(path, tone(format, 300, 440));
    const auto asset = AudioFileConverter::assetMergingFiles({{Url::fromFilePath(path, false)}});
    ASSERT_TRUE(asset);
    QList<KTNSProgress::Pointer> all;
    std::atomic<int> written = 0, failed = 0;
    for (int index = 0; index < 6; ++index) {
        const bool isMp3 = index % 3 == 2;
        all.append(AudioFileConverter::convertAsset(*asset,
            Url::fromFilePath(folder.filePath(QString::number(index)), false),
            {.type = isMp3 ? AudioFileSettings::Type::Mp3 : AudioFileSettings::Type::M4a},
            [&](bool isWritten, const Error &error) {
                isWritten ? ++written : ++failed;
                EXPECT_EQ(isWritten, !error);
            }));
        EXPECT_FALSE(all.last()->name().isEmpty());
    }
    for (int index = 0; index < 6; ++index) {
        if (index % 2)
            all[index]->cancel();
        all[index]->waitForFinishWithTimeout(250);
        if (index % 2 == 0)
            EXPECT_TRUE(all[index]->isComplete());
    }
    EXPECT_EQ(written + failed, 6);
    EXPECT_GE(written, 3);
}
