/*
 * Checks how long copies of memos, made for the clipboard or for a mail, outlive the memos that
 * they came from. The fixture imports short tones, has them copied and returns the paths of the
 * copies in the order of the memos. The tests then delete memos from the list or from the trash
 * and look which files are still there. A copy stays while its memo is in the list or can be
 * restored, and goes when the memo is deleted for good. The list and the trash are shared objects,
 * so the fixture puts both back at its end.
 */
#include "Sonvera/MemoActions/MemoCopy.h"

#include "Sonvera/Import/MemoImport.h"
#include "Sonvera/Sending/MemoSending.h"
#include "Sonvera/Settings/TrashViewController.h"
#include "Tests/Sonvera/ScreenTest.h"

#include "InHouseLibrary/Accounts/SendCopies.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Interface/AlertController.h"
#include "Platform/Interface/NavigationController.h"

#include <QClipboard>
#include <QDirIterator>
#include <QFile>
#include <QGuiApplication>
#include <QMimeData>
#include <QUrl>

class MemoCopyTest : public ScreenTest {
protected:
    MemoCopyTest() { RecordingList::setSharedRecordingList(list); }
    ~MemoCopyTest() override {
        // Also needed when a test ends early at an ASSERT between turning the trash off and on
        // again.
        KTNSFileManagerTrash::defaultManager()->setTrashEnabled(true);
        RecordingList::setSharedRecordingList(nullptr);
    }
    Recording::Pointer imported(const QString &name) {
        const QString path = folder.filePath(name);
        saveSound(path, tone({44100, 1}, 0.3, 440));
        const auto memo = list->addRecordingFromURL(Url::fromFilePath(path, false));
        // The memo's own work ends here, before a test copies or deletes it.
        finishWork();
        return memo;
    }
    /// What other programs would paste.
    QStringList copiesOf(const QList<Recording::Pointer> &memos) {
        // Drives out the addresses of an earlier call. Two of them would otherwise satisfy the
        // wait below before the new copies are made.
        QGuiApplication::clipboard()->setText(u"before"_s);
        MemoCopy::toClipboard(memos, coordinator);
        const auto urls = [] { return QGuiApplication::clipboard()->mimeData()->urls(); };
        EXPECT_TRUE(wait([&] { return urls().size() == memos.size(); }));
        QStringList paths;
        for (const QUrl &url : urls())
            paths << url.toLocalFile();
        return paths;
    }
    /// What a mail program would attach.
    QStringList mailed(const QList<Recording::Pointer> &memos) {
        QStringList paths;
        const auto items = MemoSending::itemsForMemos(coordinator, memos);
        // The callback brings the paths, so an empty list means that the copies are not ready.
        // Called without memos, the wait below would fail.
        SendCopies::make(items, SendCopies::progressesForItems(items, nullptr), nullptr,
            [&](const SendCopies &copies) { paths = copies.paths; });
        EXPECT_TRUE(wait([&] { return !paths.isEmpty(); }));
        finishWork();
        return paths;
    }
    void remove(const Recording::Pointer &memo) {
        list->eraseAndRemoveRecording(memo);
        finishWork();
    }
    static void emptyTrash() {
        bool isEmpty = false;
        TrashViewController::emptyTrash([&] { isEmpty = true; });
        // A failed ASSERT leaves only this function; the test that called it goes on.
        ASSERT_TRUE(wait([&] { return isEmpty; }));
    }

    /// All that Sonvera keeps.
    QStringList filesWith(const QByteArray &text) const {
        // Looks for the text in the whole path and in the contents, hidden files included. A file
        // may be listed twice if the database lies below the home folder, which doesn't matter
        // where an empty list is expected.
        QStringList found;
        for (const QString &place : {Containers::home(), QFileInfo(list->databasePath()).path()})
            for (QDirIterator files(place, QDir::Files | QDir::Hidden, QDirIterator::Subdirectories);
                 files.hasNext();)
                if (const QString path = files.next();
                    path.contains(QString::fromUtf8(text)) ||
                    FileManager::defaultManager().contentsOfFile(path).contains(text))
                    found << path;
        return found;
    }

    const QTemporaryDir folder;
};

TEST_F(MemoCopyTest, NothingIsLeftOfWhatIsDeletedForGood) {
    for (const QString &format : {u"m4a"_s, u"mp3"_s}) {
        SCOPED_TRACE(qPrintable(format));
        const auto secret = imported(u"Secret."_s + format), other = imported(u"Other."_s + format);
        const QStringList copies = copiesOf({secret, other});
        ASSERT_EQ(copies.size(), 2);
        // The titles of deleted memos must not live on as suggestions either.
        UserDefaults::setSuggestedTitles({u"Secret"_s, u"Other"_s});
        remove(secret);
        EXPECT_TRUE(QFile::exists(copies[0])) << "it can still be restored";
        emptyTrash();
        finishWork();
        EXPECT_FALSE(QFile::exists(copies[0]));
        EXPECT_TRUE(QFile::exists(copies[1])) << "somebody may be about to paste it";
        EXPECT_EQ(UserDefaults::suggestedTitles(), QStringList{u"Other"_s});
        EXPECT_EQ(filesWith("Secret"), QStringList());

        // Without a trash, deleting is final at once, so the copy of the other memo goes without
        // emptyTrash().
        KTNSFileManagerTrash::defaultManager()->setTrashEnabled(false);
        remove(other);
        EXPECT_FALSE(QFile::exists(copies[1]));
        EXPECT_EQ(UserDefaults::suggestedTitles(), QStringList());
        EXPECT_EQ(filesWith("Other"), QStringList());
        KTNSFileManagerTrash::defaultManager()->setTrashEnabled(true);
    }
}

// Deletes just one of two memos in the trash, through the screen as a user does, and then the
// rest.
TEST_F(MemoCopyTest, DeletingOneForGoodKeepsTheCopiesOfOthersInTheTrash) {
    for (const QString &format : {u"m4a"_s, u"mp3"_s, u"wav"_s}) {
        SCOPED_TRACE(qPrintable(format));
        const auto secret = imported(u"Secret."_s + format), other = imported(u"Other."_s + format);
        const QStringList copies = copiesOf({secret, other});
        ASSERT_EQ(copies.size(), 2);
        remove(secret);
        remove(other);
        const auto screen = make<TrashViewController>();
        hands.window->setRootViewController(make<NavigationController>(screen));
        auto *table = screen->tableView();
        ASSERT_TRUE(wait([&] { return table->numberOfRows(0) == 2; }));
        // The order of the two rows is not taken for granted; the title of the first one tells
        // where the memo is.
        const int row = table->cellForRow({0, 0})->text() == u"Secret" ? 0 : 1;
        QTest::mouseClick(table->viewport(), Qt::LeftButton, {}, table->rectForRow({0, row}).center());
        settle();
        // This item acts on the selected row, so the click has to come before it, and it asks
        // before it deletes.
        screen->navigationItem()->toolbarItems()[2]->perform();
        settle();
        const auto question = std::dynamic_pointer_cast<AlertController>(hands.window->topViewController());
        ASSERT_TRUE(question);
        // The first action is the one that confirms.
        question->choose(question->actions()[0]);
        settle();
        ASSERT_TRUE(wait([&] { return table->numberOfRows(0) == 1; }));
        EXPECT_FALSE(QFile::exists(copies[0]));
        EXPECT_TRUE(QFile::exists(copies[1])) << "it can still be restored";
        emptyTrash();
        EXPECT_FALSE(QFile::exists(copies[1]));
    }
}

TEST_F(MemoCopyTest, AMailKeepsWhatIsStillInTheList) {
    for (const QString &format : {u"m4a"_s, u"mp3"_s, u"wav"_s}) {
        SCOPED_TRACE(qPrintable(format));
        // Mails have them under other names, and one's looks like a part of the other's.
        const auto first = imported(u"Ann & Bob."_s + format), second = imported(u"Ann & Bob-2."_s + format);
        const QStringList copies = mailed({first, second});
        ASSERT_EQ(copies.size(), 2);
        // The trash holds neither memo, so emptying it must leave the copies of both.
        emptyTrash();
        EXPECT_TRUE(QFile::exists(copies[0]));
        EXPECT_TRUE(QFile::exists(copies[1]));

        // Restored, it's the same memo.
        const QString uid = first->uid();
        remove(first);
        const Url trash = KTNSFileManagerTrash::defaultManager()->baseURL();
        // Has no value until the import answers, which keeps an import still under way apart from
        // one that brought nothing.
        std::optional<QList<Recording::Pointer>> restored;
        MemoImport::importFiles(list, {trash.appendingPathComponent(first->fileName())},
            [&](const QList<Recording::Pointer> &memos) { restored = memos; });
        ASSERT_TRUE(wait([&] { return restored.has_value(); }));
        finishWork();
        ASSERT_EQ(restored->size(), 1);
        // The uid has to survive the way through the trash, since the next deletion must still
        // find the copy mailed before.
        EXPECT_EQ(restored->first()->uid(), uid);
        emptyTrash();
        EXPECT_TRUE(QFile::exists(copies[0]));

        // Now the first copy goes, while that of "Ann & Bob-2" stays although its name begins with
        // the other's title.
        remove(restored->first());
        emptyTrash();
        EXPECT_FALSE(QFile::exists(copies[0]));
        EXPECT_TRUE(QFile::exists(copies[1]));

        KTNSFileManagerTrash::defaultManager()->setTrashEnabled(false);
        remove(second);
        EXPECT_FALSE(QFile::exists(copies[1]));
        KTNSFileManagerTrash::defaultManager()->setTrashEnabled(true);
    }
}
