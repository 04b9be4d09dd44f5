/*
 * Opens the editor of one bookmark, changes text, time or picture through controls, keys or direct
 * calls, and then reads the list itself, so that a neighbour moved or altered by mistake shows up
 * as well. The fixture owns the list, and open() puts the editor on screen in one of two ways:
 * presented alone and already editing, or pushed above another screen and only showing. Done,
 * going to the background and being popped write to the list, while Cancel returns to what was
 * there when editing began. Buttons are pressed by their names, so a renamed button breaks these
 * tests.
 */
#include "Sonvera/Editing/BookmarkEditingViewController.h"
#include "Tests/Sonvera/ScreenTest.h"

#include "InHouseLibrary/Interface/Controls/Sliders/KTUIScrubbingSlider.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/NotificationCenter.h"

namespace {

/// Edits the second of three bookmarks. The first one is at the same time.
class BookmarkEditingTest : public ScreenTest {
protected:
    // Filled back to front: a bookmark added at a time already taken lands before the one that has
    // it. Adding "second" and then "first", both at 10, gives first, second, last, so index 1 is
    // "second".
    BookmarkEditingTest() {
        for (const auto &[position, text] : {std::pair(20., "last"), {10., "second"}, {10., "first"}})
            bookmarks->addObject(variantOf(Bookmark::bookmarkWithPosition(position, text)));
        root->setTitle("Bookmarks");
    }
    // Alone, the editor is switched to editing before it is shown and sits in a navigation
    // controller that root presents. Otherwise it is pushed onto root's stack, not editing, and a
    // test has to press Edit before it types. The bookmark is looked up anew at index 1, so a
    // second call edits whatever is there by then.
    void open(bool isAlone, double duration = 60) {
        editor = make<BookmarkEditingViewController>(bookmarks, bookmarks->bookmarkAtIndex(1), duration);
        if (isAlone) {
            editor->setEditing(true);
            hands.window->setRootViewController(root);
            root->present(make<NavigationController>(editor));
        } else {
            auto stack = make<NavigationController>(root);
            stack->push(editor, false);
            hands.window->setRootViewController(stack);
        }
        settle();
    }
    // Replaces the whole text instead of adding to it.
    void type(const QString &text) const { find<TextView>()->setPlainText(text); }
    void moveTo(double seconds) const { find<KTUIScrubbingSlider>()->adjustTo(seconds); }
    // One line for each bookmark in list order, with a fraction only where there is one: 10 gives
    // 0:10 and 10.4 gives 0:10.400.
    QString lines() const { return bookmarks->textRepresentationIncludingMilliseconds(true); }

    const std::shared_ptr<ViewController> root = make<ViewController>();
    const BookmarkList::Pointer bookmarks = make<BookmarkList>();
    // Held by the fixture too, so that it can still be asked for its parent after it has left the
    // screen.
    std::shared_ptr<BookmarkEditingViewController> editor;
};

TEST_F(BookmarkEditingTest, AKeyOnTheTextLetsItBeTyped) {
    open(false);
    editor->tableView()->setFocus(Qt::TabFocusReason);
    QTest::keyClick(editor->tableView(), Qt::Key_Return);
    EXPECT_TRUE(editor->isEditing());
    EXPECT_TRUE(find<TextView>()->hasFocus());
}

TEST_F(BookmarkEditingTest, KeysMoveItByASecond) {
    // Five hours, so that a step measured by the length of the memo would show: the two presses of
    // Right must give 10 + 1 + 1 = 12.
    open(true, 5 * 3600);
    QTest::keyClick(find<KTUIScrubbingSlider>(), Qt::Key_Right);
    // From its row, too.
    editor->tableView()->setFocus(Qt::TabFocusReason);
    QTest::keyClick(editor->tableView(), Qt::Key_Home);
    QTest::keyClick(editor->tableView(), Qt::Key_Down);
    QTest::keyClick(editor->tableView(), Qt::Key_Right);
    press("Done");
    EXPECT_EQ(lines(), "0:10 first\n0:12 second\n0:20 last");
}

TEST_F(BookmarkEditingTest, ChangesNoOtherBookmark) {
    // The cases share one list, and each begins with the result of the one before. Moved to 30,
    // the bookmark is last; moved back to 10, it is inserted anew and lands before "first". Cancel
    // therefore has to leave that order, not the one of the fixture.
    const struct {
        const char *name;
        std::function<void()> changes;
        const char *button, *result;
    } cases[] = {
        {"nothing", [] {}, "Done", "0:10 first\n0:10 second\n0:20 last"},
        {"the text", [&] { type("2nd"); }, "Done", "0:10 first\n0:10 2nd\n0:20 last"},
        {"the time", [&] { moveTo(30); }, "Done", "0:10 first\n0:20 last\n0:30 2nd"},
        {"and back", [&] { moveTo(10); }, "Done", "0:10 2nd\n0:10 first\n0:20 last"},
        {"nothing in the end", [&] { type("other"), moveTo(40); }, "Cancel",
            "0:10 2nd\n0:10 first\n0:20 last"},
    };
    // The index changes from 1 to 2 to 0 as the cases go on, but the uid outlives the edits, so
    // the bookmark is found by it.
    QString uid = bookmarks->bookmarkAtIndex(1)->uid();
    const auto place = [&] {
        for (qint64 i = 0; i < bookmarks->count(); ++i)
            if (bookmarks->bookmarkAtIndex(i)->uid() == uid)
                return i;
        return NotFound;
    };
    for (const auto &[name, changes, button, result] : cases) {
        SCOPED_TRACE(name);
        ASSERT_NE(place(), NotFound);
        editor = make<BookmarkEditingViewController>(bookmarks, bookmarks->bookmarkAtIndex(place()), 60);
        editor->setEditing(true);
        hands.window->setRootViewController(root);
        root->present(make<NavigationController>(editor));
        settle();
        changes();
        press(button);
        EXPECT_EQ(lines(), result);
        EXPECT_EQ(root->presentedViewController(), nullptr) << "alone, it leaves";
    }
}

TEST_F(BookmarkEditingTest, SaysWhereTheBookmarkIs) {
    open(false);
    EXPECT_NE(find<TableViewCell>("10 seconds of 1 minute"), nullptr);
}

TEST_F(BookmarkEditingTest, DeletesForGood) {
    open(false);
    EXPECT_EQ(editor->numberOfSections(nullptr), 2) << "nothing to delete, no picture";
    press("Edit");
    type("2nd");
    // While editing there are more sections than the two counted above: 2 holds the picture and 3
    // deletes. The typed "2nd" must not be saved as the screen leaves, or the bookmark would come
    // back.
    editor->didSelectRow(editor->tableView(), {3, 0});
    settle();
    EXPECT_EQ(lines(), "0:10 first\n0:20 last");
    EXPECT_EQ(editor->parentViewController(), nullptr);
}

TEST_F(BookmarkEditingTest, SavesInTheBackgroundAndWhenItLeaves) {
    open(false);
    press("Edit");
    EXPECT_TRUE(find<TextView>()->hasFocus()) << "typing goes into the text";
    type("2nd");
    NotificationCenter::defaultCenter().post(AppLifecycle::willResignActive);
    EXPECT_EQ(lines(), "0:10 first\n0:10 2nd\n0:20 last");
    type("third");
    // Emitted by hand, as the application doesn't really change its state here. It has to save
    // just as the notification above does.
    Q_EMIT qApp->applicationStateChanged(Qt::ApplicationInactive);
    EXPECT_EQ(lines(), "0:10 first\n0:10 third\n0:20 last") << "the system may end what isn't in front";
    // Goes back past both saves, to "second" and not to "2nd". Since the editor was pushed, it
    // stays on screen and only stops editing.
    press("Cancel");
    EXPECT_EQ(lines(), "0:10 first\n0:10 second\n0:20 last");
    EXPECT_FALSE(editor->isEditing());
    EXPECT_NE(editor->parentViewController(), nullptr);

    press("Edit");
    type("2nd");
    // Leaving without Done counts as keeping.
    editor->navigationController()->pop();
    settle();
    EXPECT_EQ(lines(), "0:10 first\n0:10 2nd\n0:20 last");
}

TEST_F(BookmarkEditingTest, KeepsAPictureThatCannotBeRead) {
    const auto bookmark = bookmarks->bookmarkAtIndex(1);
    // Only the name is set and no picture is written, so saving the text must carry the name over
    // without needing the data.
    bookmark->setImageFileName("away.jpg");
    open(true);
    type("2nd");
    press("Done");
    EXPECT_EQ(bookmarks->bookmarkAtIndex(1)->text(), "2nd");
    EXPECT_EQ(bookmarks->bookmarkAtIndex(1)->imageFileName(), "away.jpg");

    open(true);
    editor->setPicture("picture");
    press("Done");
    EXPECT_EQ(bookmarks->bookmarkAtIndex(1)->imageData(), "picture");
    open(true);
    editor->commitEditing(nullptr, EditingStyle::Delete, {2, 0});
    press("Done");
    EXPECT_FALSE(bookmarks->bookmarkAtIndex(1)->isImageAvailable());
}

TEST_F(BookmarkEditingTest, LeavesABookmarkWhereItHasMovedMeanwhile) {
    open(true);
    type("2nd");
    // Swaps the bookmark in the list while the editor still has the one at 10. Only the text was
    // changed there, so both saves must write "2nd" and leave the time at 15.
    bookmarks->replaceObjectAtIndex(
        1, variantOf(bookmarks->bookmarkAtIndex(1)->bookmarkByChangingPosition(15)));
    NotificationCenter::defaultCenter().post(AppLifecycle::willResignActive);
    press("Done");
    EXPECT_EQ(lines(), "0:10 first\n0:15 2nd\n0:20 last");
}

TEST_F(BookmarkEditingTest, CancelBringsBackAPictureWhoseFileWentWithIt) {
    ASSERT_TRUE(Bookmark::createAbsoluteImagesFilePathIfNeeded());
    const auto bookmark = bookmarks->bookmarkAtIndex(1);
    bookmark->setImageFileName("old.jpg");
    const QString file = bookmark->absoluteImageFilePath();
    ASSERT_TRUE(FileManager::defaultManager().writeFile("old", file));
    open(true);
    editor->setPicture("new");
    NotificationCenter::defaultCenter().post(AppLifecycle::willResignActive);
    EXPECT_EQ(bookmarks->bookmarkAtIndex(1)->imageData(), "new");
    // The new picture is already saved and the old file is now gone, so Cancel can't read it
    // again: the old bytes must have been kept from earlier.
    ASSERT_TRUE(FileManager::defaultManager().removeItem(file));
    press("Cancel");
    EXPECT_EQ(bookmarks->bookmarkAtIndex(1)->imageData(), "old");
}

// How long a memo is may not be known yet.
TEST_F(BookmarkEditingTest, LeavesATimeThatLiesBeyondTheMemo) {
    // With a length of 0, the time 10 lies past the end. Limiting it to the length on saving would
    // move the bookmark to 0:00.
    open(true, 0);
    type("2nd");
    press("Done");
    EXPECT_EQ(lines(), "0:10 first\n0:10 2nd\n0:20 last");
}

TEST_F(BookmarkEditingTest, PicksWholeSecondsOnlyWhenTheyDiffer) {
    QLocale::setDefault(QLocale(QLocale::English, QLocale::UnitedStates));
    bookmarks->replaceObjectAtIndex(1, variantOf(Bookmark::bookmarkWithPosition(10.4, "second")));
    // The picker knows whole seconds and shows 10 for 10.4. Picking 10 is thus no change and .400
    // stays, while 12 replaces the time, fraction included. The first case leaves 10.4 in place
    // for the second.
    const std::pair<double, const char *> cases[] = {{10, "0:10.400 second"}, {12, "0:12 second"}};
    for (const auto &[seconds, line] : cases) {
        open(true);
        editor->didSelectRow(editor->tableView(), {1, 0});
        settle();
        auto *picker = find<KTUIDismissableDatePicker>();
        ASSERT_NE(picker, nullptr);
        EXPECT_EQ(picker->countDownDuration(), 10);
        picker->setCountDownDuration(seconds);
        picker->dismissAction();
        settle();
        press("Done");
        EXPECT_EQ(lines().section('\n', 1, 1), line);
    }
}

} // namespace
