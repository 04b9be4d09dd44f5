#include "Sonvera/MemoActions/MemoCopy.h"

#include "Sonvera/Settings/TrashViewController.h"
#include "Tests/Sonvera/ScreenTest.h"

#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"

#include <QClipboard>
#include <QFile>
#include <QGuiApplication>
#include <QMimeData>
#include <QUrl>

class MemoCopyTest : public ScreenTest {
protected:
    MemoCopyTest() { RecordingList::setSharedRecordingList(list); }
    ~MemoCopyTest() override {
        KTNSFileManagerTrash::defaultManager()->setTrashEnabled(true);
        RecordingList::setSharedRecordingList(nullptr);
    }
    Recording::Pointer imported(const QString &name) {
        const QString path = folder.filePath(name);
        saveSound(path, tone({44100, 1}, 0.3, 440));
        const auto memo = list->addRecordingFromURL(Url::fromFilePath(path, false));
        finishWork();
        return memo;
    }
    /// What other programs would paste.
    QStringList copiesOf(const QList<Recording::Pointer> &memos) {
        QGuiApplication::clipboard()->setText(u"before"_s);
        MemoCopy::toClipboard(memos, coordinator);
        const auto urls = [] { return QGuiApplication::clipboard()->mimeData()->urls(); };
        EXPECT_TRUE(wait([&] { return urls().size() == memos.size(); }));
        QStringList paths;
        for (const QUrl &url : urls())
            paths << url.toLocalFile();
        return paths;
    }
    void remove(const Recording::Pointer &memo) {
        list->eraseAndRemoveRecording(memo);
        finishWork();
    }

    const QTemporaryDir folder;
};

TEST_F(MemoCopyTest, NothingIsLeftOfWhatIsDeletedForGood) {
    for (const QString &format : {u"m4a"_s, u"mp3"_s}) {
        SCOPED_TRACE(qPrintable(format));
        const auto secret = imported(u"Secret."_s + format), other = imported(u"Other."_s + format);
        const QStringList copies = copiesOf({secret, other});
        ASSERT_EQ(copies.size(), 2);
        remove(secret);
        EXPECT_TRUE(QFile::exists(copies[0])) << "it can still be restored";
        bool isEmpty = false;
        TrashViewController::emptyTrash([&] { isEmpty = true; });
        ASSERT_TRUE(wait([&] { return isEmpty; }));
        EXPECT_FALSE(QFile::exists(copies[0]));
        EXPECT_TRUE(QFile::exists(copies[1])) << "somebody may be about to paste it";

        KTNSFileManagerTrash::defaultManager()->setTrashEnabled(false);
        remove(other);
        EXPECT_FALSE(QFile::exists(copies[1]));
        KTNSFileManagerTrash::defaultManager()->setTrashEnabled(true);
    }
}
