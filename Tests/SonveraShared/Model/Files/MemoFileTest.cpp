/*
 * Pins down what free functions tell about a memo's file from its place, its bytes and its name.
 * Each case sets up its own input, partly in a temporary folder, and compares answers; no state is
 * shared between them. The titles and fingerprints are fixed results, so a change of the rules
 * behind them shows here.
 */
#include "SonveraShared/Model/Files/MemoFile.h"

#include "Platform/Files/FileManager.h"

#include <QDir>
#include <QTemporaryDir>

TEST(MemoFileTest, OnlyAFolderThatIsThereSaysThatAFileHasGone) {
    const QTemporaryDir folder;
    ASSERT_TRUE(QDir(folder.path()).mkdir(u"folder"_s));
    ASSERT_TRUE(QFile::link(folder.filePath(u"folder"_s), folder.filePath(u"link"_s)));
    // Nothing is ever made at the link's target, so a file below it counts as out of reach, not as
    // gone.
    ASSERT_TRUE(QFile::link(folder.filePath(u"unmounted"_s), folder.filePath(u"dangling"_s)));
    for (const auto &[name, hasGone] :
        {std::pair(u"folder"_s, true), {u"link"_s, true}, {u"dangling"_s, false}, {u"unmounted"_s, false}})
        EXPECT_EQ(hasMemoFileGone(Url::fromFilePath(folder.filePath(name + u"/a.m4a"_s), false)), hasGone)
            << name.toStdString();
}

// What is stored of files that were lost tells them by it.
TEST(MemoFileTest, FingerprintsStayTheSame) {
    const QTemporaryDir folder;
    const QString path = folder.filePath(u"a"_s);
    QByteArray bytes;
    // The largest product, 199999 * 7919, is about 1.58 billion and still fits an int. The bytes
    // are thus the same in each run.
    for (int i = 0; i < 200'000; ++i)
        bytes.append(char(i * 7919 >> 3));
    for (const auto &[size, fingerprint] : {std::pair(200'000, 8792791216118012137u),
             {100'000, 2831230905786548167u}, {10, 9047442252453760113u}}) {
        ASSERT_TRUE(FileManager::defaultManager().writeFile(bytes.first(size), path));
        EXPECT_EQ(fingerprintOfFile(Url::fromFilePath(path, false)), fingerprint);
    }
}

TEST(MemoFileTest, AFileNameGivesATitle) {
    const struct {
        QString name, title;
    } cases[] = {
        {u"Locus_iste_Alt.mp3"_s, u"Locus_iste_Alt"_s},
        {u"2024-01-05 10_30.m4a"_s, u"2024-01-05 10:30"_s},
        {u"Talk 9_05_30 (2).m4a"_s, u"Talk 9:05:30 (2)"_s},
        {u"2024_01_05_10_30.m4a"_s, u"2024_01_05_10_30"_s},
        {u"Choir_ Übung_1.wav"_s, u"Choir: Übung_1"_s},
    };
    for (const auto &[name, title] : cases)
        EXPECT_EQ(titleForFileName(name).toStdString(), title.toStdString());
    EXPECT_EQ(distinctTitle(u"One:two"_s, u"One_two (conflicted copy 2026-01-05).m4a"_s),
        u"One:two (conflicted copy 2026-01-05)"_s);
}
