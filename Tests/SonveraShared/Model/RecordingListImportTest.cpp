// Labels: threads
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/Sounds.h"

#include <QDir>
#include <QTemporaryDir>

#include <gmock/gmock.h>

namespace {

class RecordingListImportTest : public testing::Test {
protected:
    Url sound(const QString &path) const {
        QDir().mkpath(QFileInfo(path).path());
        saveSound(path, tone({44100, 1}, 0.2, 440));
        return Url::fromFilePath(path, false);
    }
    static void settle() {
        for (int i = 0; i < 3; ++i) {
            Recording::fileOperationQueue()->drain();
            MainLoop::shared().runPending();
        }
    }
    int rows() const { return int(RecordingDatabase::open(path)->rows(false).size()); }

    const QTemporaryDir folder;
    const QString path = folder.filePath(u"recordingsdb.sql"_qs);
    const RecordingListWithDBStorage::Pointer list = make<RecordingListWithDBStorage>(path);
};

} // namespace

TEST_F(RecordingListImportTest, MovesAFileIntoTheFolder) {
    const Url url = sound(folder.filePath(u"2024-01-05 10_30.m4a"_qs));
    const auto first = list->addRecordingFromURL(url);
    ASSERT_TRUE(first);
    settle();
    EXPECT_EQ(first->title(), u"2024-01-05 10:30"_qs);
    EXPECT_GT(first->duration(), 0.1);
    EXPECT_FALSE(first->isDatabaseDirty());
    EXPECT_FALSE(QFile::exists(url.path()));
    EXPECT_TRUE(QFile::exists(first->currentURL().path()));

    // Its copy has the same uid, and its name is taken.
    first->setStar(1);
    ASSERT_TRUE(first->commitSynchronously(true));
    ASSERT_TRUE(QFile::copy(first->currentURL().path(), url.path()));
    const auto second = list->addRecordingFromURL(url);
    ASSERT_TRUE(second);
    settle();
    EXPECT_NE(second->uid(), first->uid());
    EXPECT_EQ(second->star(), 1);
    EXPECT_NE(second->fileName(), first->fileName());
    EXPECT_EQ(
        RecordingFile::recordingFileWithURL(second->currentURL())->loadMetadataAndReturnError()[u"uid"_qs],
        second->uid());

    EXPECT_EQ(list->addRecordingFromURL(first->currentURL()), nullptr);
    EXPECT_EQ(rows(), 2);
}

TEST_F(RecordingListImportTest, RefusesWhatIsNoMemo) {
    const Url thrownAway = sound(folder.filePath(u".Trash-1000/files/a.m4a"_qs));
    EXPECT_EQ(list->addRecordingFromURL(thrownAway), nullptr);
    EXPECT_EQ(list->addRecordingFromURL(Url::fromFilePath(folder.path(), true)), nullptr);
    EXPECT_EQ(list->addRecordingFromURL(Url::fromFilePath(folder.filePath(u"none.m4a"_qs), false)), nullptr);
    EXPECT_EQ(list->addRecordingFromLocalFileName({}), nullptr);
    EXPECT_TRUE(QFile::exists(thrownAway.path()));

    // The recordings folder is gone, as it were: the file can't be moved.
    const QString documents = Recording::documentsReferencePath();
    ASSERT_TRUE(QDir().rename(documents, documents + u" away"_qs));
    ASSERT_TRUE(QFile::link(u"/nowhere"_qs, documents));
    const Url url = sound(folder.filePath(u"b.m4a"_qs));
    EXPECT_EQ(list->addRecordingFromURL(url), nullptr);
    EXPECT_TRUE(QFile::exists(url.path()));
    EXPECT_EQ(rows(), 0);
    ASSERT_TRUE(QFile::remove(documents) && QDir().rename(documents + u" away"_qs, documents));
}

TEST_F(RecordingListImportTest, KeepsAFileThatCannotBeRead) {
    QFile file(Recording::absoluteFilePathFor(u"broken.m4a"_qs));
    ASSERT_TRUE(file.open(QFile::WriteOnly) && file.write("no sound") > 0);
    file.close();
    const auto memo = list->addRecordingFromLocalFileName(u"broken.m4a"_qs);
    ASSERT_TRUE(memo);
    settle();
    EXPECT_EQ(memo->title(), u"broken"_qs);
    EXPECT_TRUE(file.exists());
    EXPECT_EQ(list->count(), 1);
}
