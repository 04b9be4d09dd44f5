#include "Sonvera/Settings/LostPicturesViewController.h"
#include "Tests/Sonvera/ScreenTest.h"

#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Interface/NavigationController.h"

#include <QDir>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class LostPicturesTest : public ScreenTest {
protected:
    LostPicturesTest() {
        RecordingList::setSharedRecordingList(list);
        UserAlert::presenter() = [this](const UserAlert &alert) { alerts << alert.title; };
        Bookmark::createAbsoluteImagesFilePathIfNeeded();
        for (const char *name : {"used.jpg", "lost.jpg", "other.txt"})
            FileManager::defaultManager().writeFile("picture", pathOf(name));
        EXPECT_TRUE(QImage(4, 3, QImage::Format_RGB32).save(pathOf("lost.jpg"), "JPEG"));
        QDir().mkpath(pathOf("Folder"));

        // The first has no room for pictures in its file.
        for (const QString &format : {u"mp3"_s, u"wav"_s}) {
            const auto memo = newMemo(u"Memo"_s, format);
            saveSound(memo->currentURL().path(), tone({44100, 1}, 0.3, 440));
            if (format == u"mp3") {
                const auto bookmark = Bookmark::bookmarkWithPosition(0.1, u"Board"_s);
                bookmark->setImageFileName(u"used.jpg"_s);
                memo->setBookmarks(BookmarkList::listWithBookmarks({bookmark}));
            }
            memo->recalculateFileInfoData();
            EXPECT_TRUE(memo->commitSynchronously(true));
        }
        finishWork();
    }
    ~LostPicturesTest() override {
        hands.window->setRootViewController(nullptr);
        finishWork();
        RecordingList::setSharedRecordingList(nullptr);
        UserAlert::presenter() = {};
        QDir(Bookmark::absoluteImagesFilePath()).removeRecursively();
        Containers::reset();
    }
    static QString pathOf(const char *name) {
        return Bookmark::absoluteImageFilePathFromFileName(QString::fromLatin1(name));
    }
    void open() {
        screen = make<LostPicturesViewController>();
        hands.window->setRootViewController(make<NavigationController>(screen));
        EXPECT_FALSE(screen->canEditRow(nullptr, {0, 0})) << "it still searches";
        settle();
        ASSERT_TRUE(wait([&] { return screen->lostPictures().has_value(); }));
    }

    std::shared_ptr<LostPicturesViewController> screen;
    QStringList alerts;
};

TEST_F(LostPicturesTest, ListsFilesThatNoBookmarkHasAndDeletesThem) {
    open();
    EXPECT_THAT(*screen->lostPictures(), ElementsAre(pathOf("lost.jpg"), pathOf("other.txt")));

    // Out of reach, and then here again.
    const QString folder = Bookmark::absoluteImagesFilePath();
    ASSERT_TRUE(QFile::rename(folder, folder + u".away"_s));
    FileManager::defaultManager().writeFile("no folder", folder);
    screen->commitEditing(nullptr, EditingStyle::Delete, {0, 1});
    ASSERT_TRUE(wait([&] { return !alerts.isEmpty(); }));
    EXPECT_EQ(screen->lostPictures()->size(), 2);
    ASSERT_TRUE(QFile::remove(folder) && QFile::rename(folder + u".away"_s, folder));

    screen->commitEditing(nullptr, EditingStyle::Delete, {0, 1});
    ASSERT_TRUE(wait([&] { return screen->lostPictures()->size() == 1; }));
    EXPECT_FALSE(QFile::exists(pathOf("other.txt")));
    EXPECT_TRUE(QFile::exists(pathOf("used.jpg")));
    EXPECT_EQ(alerts.size(), 1);
}

TEST_F(LostPicturesTest, OnlyPicturesCanBeLookedAt) {
    open();
    const auto navigation = screen->navigationController();
    const auto opens = [&](int row) {
        screen->didSelectRow(screen->tableView(), {0, row});
        settle();
        return navigation->topViewController() != screen;
    };
    ASSERT_TRUE(wait([&] { return opens(0); }));
    navigation->pop();
    settle();
    EXPECT_FALSE(opens(1));
}

TEST_F(LostPicturesTest, NothingIsLostWhileMemosCannotBeRead) {
    // Loaded anew, they haven't read their bookmarks yet.
    list->reloadFromDatabase();
    finishWork();
    QString file;
    for (const auto &memo : list->arrayCopy())
        if (memo->format() == u"wav")
            file = memo->currentURL().path();
    ASSERT_TRUE(QFile::rename(file, file + u".away"_s));
    open();
    EXPECT_THAT(*screen->lostPictures(), IsEmpty());
    EXPECT_TRUE(screen->titleForFooter(nullptr, 0).startsWith(u"Some memos can’t be read now"));
    ASSERT_TRUE(QFile::rename(file + u".away"_s, file));

    open();
    EXPECT_EQ(screen->lostPictures()->size(), 2);
    list->closeDatabase();
    open();
    EXPECT_THAT(*screen->lostPictures(), IsEmpty());
}

} // namespace
