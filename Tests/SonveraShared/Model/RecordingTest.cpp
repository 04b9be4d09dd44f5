/*
 * Checks one Recording by itself, built from a plain RecordingRow with neither a database nor a
 * list behind it, so a change stays in the object and can be read back as a flag. Setters are
 * called and the tests then look at the two dirty flags, the notices to observers, the names and
 * URLs the memo answers to, and the file names it keeps reserved. The rest covers conversions:
 * volume to slider position and back, and sample rate to quality level and back.
 */
#include "SonveraShared/Model/Recording.h"

#include "SonveraShared/Audio/RecordingQuality.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "Tests/Support/QtPrinters.h"

#include <gmock/gmock.h>

namespace {

// Fields that the caller leaves out of the row keep their defaults, so a case names just the
// values it is about.
Recording::Pointer recordingWithRow(const RecordingRow &row) {
    return make<Recording>(row, RecordingDatabase::Pointer(), std::shared_ptr<RecordingList>());
}

} // namespace

TEST(Recording, MarksWhatIsToBeSaved) {
    using Change = std::function<void(Recording &)>;
    const struct {
        const char *key;
        Change change;
        // Whether the change must also go into the sound file. The last position and the file name
        // concern the database alone.
        bool isInFile;
    } cases[] = {
        {"title", [](Recording &memo) { memo.setTitle(u"Talk"_s); }, true},
        {"date", [](Recording &memo) { memo.setDate(Date(5)); }, true},
        {"duration", [](Recording &memo) { memo.setDuration(2.5); }, true},
        {"downloaded", [](Recording &memo) { memo.setDownloaded(true); }, true},
        {"volume", [](Recording &memo) { memo.setVolume(0.5); }, true},
        {"star", [](Recording &memo) { memo.setStar(1); }, true},
        {"tags", [](Recording &memo) { memo.setTags(u"\"a\""_s); }, true},
        {"lastPosition", [](Recording &memo) { memo.setLastPosition(3); }, false},
        {"fileName", [](Recording &memo) { memo.setFileName(u"Talk.m4a"_s, false); }, false},
    };
    for (const auto &[key, change, isInFile] : cases) {
        const auto memo = recordingWithRow({});
        int notices = 0;
        // The leading colons are needed because the alias above hides the type that observers get.
        // The observation is held in a variable so that it lasts until the notices are counted.
        const Observation observation =
            memo->observe(QString::fromLatin1(key), [&](const ::Change &) { ++notices; });
        EXPECT_FALSE(memo->isDatabaseDirty() || memo->isFileDirty()) << key;
        const QVariant before = memo->valueForKey(QString::fromLatin1(key));
        change(*memo);
        EXPECT_NE(memo->valueForKey(QString::fromLatin1(key)), before) << key;
        EXPECT_TRUE(memo->isDatabaseDirty()) << key;
        EXPECT_EQ(memo->isFileDirty(), isInFile) << key;
        EXPECT_EQ(notices, 1) << key;
    }
    // Setting the value that is already there must not mark the memo, or it would be saved for
    // nothing.
    const auto memo = recordingWithRow({.star = 1});
    memo->setStar(1);
    EXPECT_FALSE(memo->isDatabaseDirty());
}

TEST(Recording, KnowsAnInterruptedSaveFromItsRow) {
    // No setter has run here: valuesBehind in the row is enough to make the file count as unsaved
    // after loading.
    EXPECT_TRUE(recordingWithRow({.valuesBehind = 1})->isFileDirty());
}

TEST(Recording, SegmentsFollowTheirFilesNewName) {
    QList<SoundPart> parts;
    // The other two names end in the same characters as "2.m4a", so a replacement by text instead
    // of by whole name would change them too.
    for (const QString &name : {u"2.m4a"_s, u"2 2.m4a"_s, u"12.m4a"_s})
        parts.append({MemoFolders::localReferenceURL().appendingPathComponent(name)});
    const auto memo = recordingWithRow({.fileName = u"2.m4a"_s, .editList = EditList(parts)});
    memo->setFileName(u"Two.m4a"_s, false);
    parts[0].file = memo->currentURL();
    EXPECT_EQ(memo->soundParts(), parts);

    EXPECT_TRUE(memo->containsFileName(u"12.m4a"_s));
    EXPECT_FALSE(memo->containsFileName(u"2.m4a"_s));
    EXPECT_TRUE(memo->containsURL(memo->localURL()));
    // The same last component in another folder is a different file.
    EXPECT_FALSE(memo->containsURL(Url::fromFilePath(u"/elsewhere/Two.m4a"_s, false)));
}

TEST(Recording, ItsNameIsTakenBeforeItsFileIsThere) {
    auto memo = recordingWithRow({});
    memo->setFileName(u"Café.m4a"_s, false);
    // One é and an e with a combining accent are the same name here, so the second spelling is
    // refused while the memo holds the first.
    EXPECT_FALSE(reserveFileName(u"Cafe\u0301.m4a"_s));
    memo->setFileName(u"Bar.m4a"_s, false);
    // A rename gives the old name back, and so does the end of the memo below for its last name.
    EXPECT_TRUE(reserveFileName(u"Café.m4a"_s));
    memo.reset();
    EXPECT_TRUE(reserveFileName(u"Bar.m4a"_s));
}

TEST(Recording, SoundSettlesRateAndChannels) {
    // The first memo has no sound yet and takes the new rate. The second has a second of sound at
    // 8000, which must keep describing what was recorded.
    const auto empty = recordingWithRow({}), recorded = recordingWithRow({.duration = 1, .sampleRate = 8000});
    for (const auto &memo : {empty, recorded}) {
        memo->setSampleRate(48000);
        memo->setNumberOfChannels(2);
        EXPECT_FALSE(memo->isFileDirty());
    }
    EXPECT_EQ(empty->sampleRate(), 48000);
    EXPECT_EQ(empty->numberOfChannels(), 2U);
    EXPECT_EQ(recorded->sampleRate(), 8000);
    EXPECT_FALSE(recorded->isDatabaseDirty());
}

TEST(Recording, ConvertsVolumesAndQualities) {
    const auto memo = recordingWithRow({});
    EXPECT_EQ(memo->dBIVolume(), 0);
    const struct {
        // The slider shows 0.0088 divided by the volume: 0.0088 / 0.0044 is 2, the upper end,
        // where 5 lands as well. At the lower end the volume stops at 580: 0.0088 / 1e-5 would be
        // 880, and 0 could not be divided by at all.
        double slider, volume, shown;
    } cases[] = {
        {1, 0.0088, 1}, {2, 0.0044, 2}, {5, 0.0044, 2}, {0, 580, 0.0088 / 580}, {1e-5, 580, 0.0088 / 580}};
    for (const auto &[slider, volume, shown] : cases) {
        memo->setDBIVolume(slider);
        EXPECT_DOUBLE_EQ(memo->volume(), volume) << slider;
        EXPECT_DOUBLE_EQ(memo->dBIVolume(), shown) << slider;
    }
    EXPECT_EQ(volumeBoostFromVolume(0), 0);
    EXPECT_DOUBLE_EQ(volumeBoostFromVolume(0.58), 2);

    for (const auto &[quality, rate] : {std::pair(0, 8000.0), {1, 16000.0}, {2, 44100.0}, {3, 48000.0}}) {
        EXPECT_EQ(sampleRateFromQuality(quint64(quality)), rate);
        EXPECT_EQ(qualityFromSampleRate(rate), quint64(quality));
    }
    // Rates between the levels go to the nearest: 32000 is 12100 away from 44100 but 16000 away
    // from 16000, hence level 2.
    for (const auto &[rate, quality] : {std::pair(11025.0, 0U), {22050, 1U}, {32000, 2U}, {96000, 3U}})
        EXPECT_EQ(qualityFromSampleRate(rate), quality) << rate;
    // A level that doesn't exist gives the lowest rate.
    EXPECT_EQ(sampleRateFromQuality(9), 8000);
}

TEST(Recording, ContainsAudioOnceThereIsSome) {
    EXPECT_FALSE(make<Recording>()->containsAudio());
    // A file name is not enough to count as audio; the size in the row decides, as the next memo
    // shows.
    EXPECT_FALSE(recordingWithRow({.fileName = u"Gone.WAV"_s})->containsAudio());
    const auto memo = recordingWithRow({.fileName = u"Here.WAV"_s, .fileSize = 100});
    EXPECT_TRUE(memo->containsAudio());
    EXPECT_EQ(memo->format(), u"wav"_s);
    EXPECT_TRUE(make<Recording>()->uid().isNull());
}
