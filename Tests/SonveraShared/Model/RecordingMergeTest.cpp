// Labels: threads
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Files/Containers.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/ModelAlert.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "SonveraShared/Model/SourceDescriptions.h"
#include "Tests/Support/FailingFileWrites.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/SoundFiles.h"

#include <QDir>
#include <QTemporaryDir>

#include <gmock/gmock.h>

using namespace SourceDescription;

namespace {

class RecordingMergeTest : public testing::Test {
protected:
    void SetUp() override {
        makeSoundFile(sound, 1);
        ModelAlert::presenter() = [this](const ModelAlert &alert) { alerts.append(alert); };
    }
    void TearDown() override {
        drain();
        ModelAlert::presenter() = {};
        QDir(Recording::documentsReferencePath()).removeRecursively();
        Containers::reset();
    }
    static void drain() {
        for (int i = 0; i < 3; ++i) {
            Recording::fileOperationQueue()->drain();
            RecordingList::listOperationQueue()->drain();
            MainLoop::shared().runPending();
        }
    }
    Recording::Pointer memo(const QString &title, const QString &extension = u"m4a"_qs) const {
        const auto memo = list->addRecording();
        memo->setTitle(title);
        const ReservedFileName name = Recording::reserveUniqueFileName(extension, title);
        EXPECT_TRUE(QFile::copy(sound, Recording::absoluteFilePathFor(*name)));
        memo->setFileName(*name, false);
        memo->recalculateFileInfoData();
        EXPECT_TRUE(memo->commitSynchronously(true));
        return memo;
    }
    /// A second file, played after the first.
    static void append(const Recording::Pointer &memo, const QString &file) {
        const qint64 index = memo->insertFileDescriptionAtPosition(99);
        QVariantList segments = memo->sourceFileDescriptions();
        EXPECT_TRUE(QFile::copy(file, url(segments[index]).path()));
        setLength(segments[index], 1);
        memo->setSourceFileDescriptions(segments);
        memo->recalculateFileInfoData();
        EXPECT_TRUE(memo->commitSynchronously(true));
    }
    static QStringList files() {
        return QDir(Recording::documentsReferencePath()).entryList(QDir::Files | QDir::Hidden, QDir::Name);
    }
    static QVariantMap metadataOf(const QString &name) {
        return RecordingFile::recordingFileWithURL(
            Recording::localReferenceURL().appendingPathComponent(name))
            ->loadMetadataAndReturnError();
    }

    const QTemporaryDir folder;
    const QString sound = folder.filePath(u"sound.m4a"_qs);
    const QString path = folder.filePath(u"recordingsdb.sql"_qs);
    RecordingListWithDBStorage::Pointer list = make<RecordingListWithDBStorage>(path);
    QList<ModelAlert> alerts;
};

} // namespace

TEST_F(RecordingMergeTest, AnEditListBecomesOneFile) {
    const auto memo = this->memo(u"Memo"_qs);
    memo->setTags(u"\"tag\""_qs);
    append(memo, sound);
    ASSERT_EQ(files().size(), 2);
    memo->convertSourceFileDescriptionsToFileWithExtension(u"wav"_qs);
    EXPECT_FALSE(memo->convertToAAC(0));
    drain();
    EXPECT_TRUE(alerts.isEmpty()) << qPrintable(alerts.value(0).message);
    EXPECT_EQ(files(), QStringList{u"Memo.wav"_qs});
    EXPECT_EQ(memo->fileName(), u"Memo.wav"_qs);
    EXPECT_FALSE(memo->containsSourceFileDescriptions() || memo->isFileDirty() || memo->isDatabaseDirty());
    EXPECT_NEAR(memo->duration(), 2, 0.01);
    EXPECT_EQ(metadataOf(u"Memo.wav"_qs)[u"uid"_qs], memo->uid());
    EXPECT_EQ(metadataOf(u"Memo.wav"_qs)[u"tags"_qs], memo->tags());
    const auto next = make<RecordingListWithDBStorage>(path)->recordingForUid(memo->uid());
    EXPECT_EQ(next->fileName(), u"Memo.wav"_qs);
    EXPECT_TRUE(RecordingDatabase::open(path)->removals().isEmpty());
}

TEST_F(RecordingMergeTest, TenMemosOfOneTitleAtOnce) {
    QList<Recording::Pointer> memos;
    QStringList sounds;
    for (int i = 0; i < 10; ++i) {
        const QString other = folder.filePath(u"%1.wav"_qs.arg(i));
        makeSoundFile(other, 1 + i * 0.1);
        sounds.append(other);
        memos.append(memo(u"Memo"_qs));
        append(memos.last(), other);
    }
    for (const auto &memo : memos)
        memo->convertSourceFileDescriptionsToFileWithExtension(u"wav"_qs);
    drain();
    EXPECT_EQ(files().size(), 10);
    QSet<QString> uids;
    for (const auto &memo : memos) {
        EXPECT_EQ(metadataOf(memo->fileName())[u"uid"_qs], memo->uid());
        EXPECT_NEAR(memo->duration(), 2, 0.01);
        uids.insert(memo->uid());
    }
    EXPECT_EQ(uids.size(), 10);
}

TEST_F(RecordingMergeTest, AFullDiskCostsNothing) {
    const auto memo = this->memo(u"Memo"_qs);
    append(memo, sound);
    const QVariantList segments = memo->sourceFileDescriptions();
    int count = 0;
    {
        const FailingFileWrites counting(0);
        auto copy = list->addRecordingMergingRecordingDescriptions(segments, {.format = u"m4a"_qs}, u"x"_qs);
        drain();
        count = counting.count();
    }
    const QStringList before = files();
    for (int n = 1; n < 60; ++n) {
        {
            const FailingFileWrites full(n);
            memo->convertSourceFileDescriptionsToFileWithExtension(u"m4a"_qs);
            drain();
        }
        if (memo->sourceFileDescriptions().isEmpty())
            break;
        ASSERT_EQ(memo->sourceFileDescriptions(), segments) << n;
        ASSERT_EQ(files(), before) << n;
    }
    Q_UNUSED(count)
}
