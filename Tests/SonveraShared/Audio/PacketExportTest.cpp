// Labels: threads
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "Tests/Support/Sounds.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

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
