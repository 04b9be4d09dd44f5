/*
 * Shows the bookmarks of the coordinator's memo in a list and checks that it follows the playing
 * position, the memo and changes made from elsewhere. From the list, tests go on to the details of
 * a bookmark or to the import screen, where the bookmarks are edited as text, and come back by
 * buttons, Escape, a press beside or closing the window. What was typed is judged by the lines of
 * the memo, not by what the screen shows. The coordinator is shared by test and screen, so setting
 * its position or recording stands in for playing.
 */
#include "Sonvera/Editing/BookmarksViewController.h"
#include "Tests/Sonvera/ScreenTest.h"

#include "Platform/Interface/NavigationController.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Sonvera/Editing/BookmarksImportViewController.h"
#include "Sonvera/PlayBar/BookmarkScreens.h"

#include <QClipboard>
#include <QMimeData>

namespace {

class BookmarksTest : public ScreenTest {
protected:
    /// A memo of a minute.
    Recording::Pointer memoWith(const QList<std::pair<double, QString>> &bookmarks) {
        const auto memo = memoOf(60);
        for (const auto &[position, text] : bookmarks)
            memo->bookmarks()->addObject(variantOf(Bookmark::bookmarkWithPosition(position, text)));
        return memo;
    }
    // Hands the memo to the coordinator before the screen is made, and replaces whatever the
    // window showed before. A test may call it again for a new screen on the same memo.
    std::shared_ptr<BookmarksViewController> show(const Recording::Pointer &memo) {
        coordinator->setRecording(memo);
        auto screen = make<BookmarksViewController>(coordinator);
        hands.window->setRootViewController(make<NavigationController>(screen));
        settle();
        return screen;
    }
    // A bookmark whose text has a line break takes more than one entry, and a memo without
    // bookmarks gives one empty entry rather than none, as split() does.
    static QStringList linesOf(const Recording::Pointer &memo) {
        return memo->bookmarks()->textRepresentationIncludingMilliseconds(true).split('\n');
    }
    // The row is -1 while nothing is selected.
    static int selectedRow(const std::shared_ptr<BookmarksViewController> &screen) {
        return screen->tableView()->indexPathForSelectedRow().row;
    }
};

TEST_F(BookmarksTest, ShowsWherePlayingIs) {
    const auto memo = memoWith({{5, "one"}, {10, "two"}});
    const auto screen = show(memo);
    // A bookmark counts as reached shortly before its time: at 9.95 the one at 10 is selected, at
    // 9.85 still the one at 5. Before the first there is none, and going back from 40 to 3 has to
    // clear the selection again.
    const std::pair<double, int> cases[] = {{3, -1}, {5.5, 0}, {9.85, 0}, {9.95, 1}, {40, 1}, {3, -1}};
    for (const auto &[position, row] : cases) {
        coordinator->setPosition(position);
        EXPECT_EQ(selectedRow(screen), row) << position;
    }
    screen->didSelectRow(screen->tableView(), {0, 0});
    EXPECT_EQ(coordinator->position(), 5);
    EXPECT_EQ(selectedRow(screen), 0);
    // Added to the memo directly, not through the screen, which has to notice it by itself.
    memo->bookmarks()->addBookmarkAtPosition(7);
    settle();
    EXPECT_EQ(screen->tableView()->numberOfRows(0), 3);
}

TEST_F(BookmarksTest, TheKeyboardBeginsWherePlayingIs) {
    const auto memo = memoWith({{5, "one"}, {10, "two"}, {15, "three"}});
    coordinator->setRecording(memo);
    // Set before the screen exists, and show() then sets the same memo once more, which must not
    // reset the position. At 12 the bookmark at 10 is the current one, so Return goes there.
    coordinator->setPosition(12);
    const auto screen = show(memo);
    screen->tableView()->setFocus(Qt::TabFocusReason);
    QTest::keyClick(screen->tableView(), Qt::Key_Return);
    EXPECT_EQ(coordinator->position(), 10);
}

TEST_F(BookmarksTest, AnEmptyOneOpensForTyping) {
    const auto memo = memoWith({{5, {}}});
    const auto screen = show(memo);
    press("Details");
    // Without a press on Edit, the keys must already reach the text, because the bookmark has none
    // yet.
    QTest::keyClicks(QApplication::focusWidget(), "one");
    press("Done");
    EXPECT_EQ(linesOf(memo), QStringList("0:05 one"));
    EXPECT_TRUE(screen->isViewInWindow()) << "the list is back";
    QTest::keyClick(screen->tableView(), Qt::Key_Return);
    EXPECT_EQ(coordinator->position(), 5) << "so is the keyboard";
    QTest::keyClick(screen->tableView(), Qt::Key_F2);
    QTest::keyClicks(QApplication::focusWidget(), "!");
    // Whatever is still pending after opening must not take the focus or select the text, or the
    // second "!" would get lost or replace the first.
    settle();
    QTest::keyClicks(QApplication::focusWidget(), "!");
    press("Done");
    EXPECT_EQ(linesOf(memo), QStringList("0:05 one!!"));
    // After a press, it's there.
    for (const double position : {6, 7})
        memo->bookmarks()->addBookmarkAtPosition(position);
    settle();
    TableView *table = screen->tableView();
    QTest::mouseClick(table->viewport(), Qt::LeftButton, {}, table->rectForRow({0, 2}).center());
    // The click puts the keyboard on 0:07, and the first Delete removes it. The second must not go
    // on to 0:06, although that one is empty too.
    for (int press = 0; press < 2; ++press) {
        QTest::keyClick(table, Qt::Key_Delete);
        settle();
    }
    EXPECT_EQ(linesOf(memo), QStringList({"0:05 one!!", "0:06"}));
}

TEST_F(BookmarksTest, TheDeleteKeyAsksWhereSomethingWouldBeLost) {
    const auto memo = memoWith({{5, "one"}, {10, {}}, {15, "two\nlines"}});
    const auto screen = show(memo);
    auto *table = screen->tableView();
    table->setFocus(Qt::OtherFocusReason);
    // While it plays, the highlighted one is another.
    for (const double position : {5, 10, 15})
        coordinator->setPosition(position);
    // Acts on the bookmark at 15, where playing has arrived, not on the one that was current when
    // the table got the focus. It has text, so there is a question first, with the focus on Cancel
    // so that a hasty key deletes nothing.
    QTest::keyClick(table, Qt::Key_Delete);
    settle();
    ASSERT_TRUE(control("Cancel"));
    EXPECT_TRUE(control("Cancel")->hasFocus());
    press("Cancel");
    EXPECT_EQ(memo->bookmarks()->count(), 3);
    QTest::keyClick(table, Qt::Key_Delete);
    settle();
    press("Delete");
    EXPECT_EQ(linesOf(memo), QStringList({"0:05 one", "0:10"}));
    table->setFocus();
    QTest::keyClick(table, Qt::Key_End);
    // The last row is now 0:10, which has no text, so it goes at once and without a question.
    QTest::keyClick(table, Qt::Key_Delete);
    EXPECT_EQ(linesOf(memo), QStringList({"0:05 one"}));
}

TEST_F(BookmarksTest, FollowsToTheNextMemo) {
    const auto first = memoWith({{5, "one"}, {10, "two"}}), next = memoWith({{20, "other"}, {30, "last"}});
    const auto screen = show(first);
    coordinator->setRecording(next);
    settle();
    // Row 0 must now mean the bookmark at 20 of the next memo. A list that still held the first
    // memo would delete "one" instead.
    screen->commitEditing(screen->tableView(), EditingStyle::Delete, {0, 0});
    EXPECT_EQ(linesOf(first), QStringList({"0:05 one", "0:10 two"}));
    EXPECT_EQ(linesOf(next), QStringList({"0:30 last"}));
    coordinator->setRecording(nullptr);
    settle();
    EXPECT_EQ(screen->tableView()->numberOfRows(0), 0);
    EXPECT_FALSE(control("Import")->isEnabled());
}

TEST_F(BookmarksTest, ImportingKeepsWhatDidNotChange) {
    // Two bookmarks lie within the same second, one has a line break and one has no text: all this
    // could get lost on the way through text and back.
    const auto memo = memoWith({{5.25, "two\nlines"}, {5.75, {}}, {10, "three"}, {20, "four"}});
    const auto bookmarks = memo->bookmarks();
    const auto before = bookmarks->array();
    show(memo);
    // The first press opens the text, the second on the import screen takes it over. Unchanged
    // text must leave the bookmarks as they were.
    press("Import");
    press("Import");
    EXPECT_EQ(bookmarks->array(), before);
    EXPECT_NE(control("Done"), nullptr) << "the list is back";

    press("Import");
    auto *text = find<TextView>();
    // Added after the text was filled, so the text doesn't mention it. Import must not take that
    // for a deletion.
    const auto added = bookmarks->addBookmarkAtPosition(15);
    text->setPlainText(text->toPlainText().replace("three", "3").replace("0:20", "0:22"));
    press("Import");
    const auto after = bookmarks->bookmarks();
    // Stops here if the number is wrong, since the lines below index up to 4. Sorted by time, the
    // late one at 15 comes between 10 and 22.
    ASSERT_EQ(after.size(), 5);
    EXPECT_EQ(after[0], objectOf<Bookmark>(before[0]));
    EXPECT_EQ(after[1], objectOf<Bookmark>(before[1]));
    EXPECT_EQ(after[2]->text(), "3");
    EXPECT_EQ(after[2]->uid(), objectOf<Bookmark>(before[2])->uid()) << "only a word was corrected";
    EXPECT_EQ(after[3], added) << "came while the text was open";
    EXPECT_EQ(after[4]->position(), 22);
}

TEST_F(BookmarksTest, WhatWasTypedStaysUnlessItIsCancelled) {
    const auto memo = memoWith({{5, "one"}});
    // An empty name stands for closing the window, which keeps what was typed. Cancel comes first
    // and leaves "one" for the second case.
    const std::pair<const char *, const char *> cases[] = {{"Cancel", "0:05 one"}, {"", "0:05 two"}};
    for (const auto &[button, result] : cases) {
        const auto screen = show(memo);
        press("Import");
        auto *text = find<TextView>();
        text->selectAll();
        QTest::keyClicks(text, "0:05 two");
        if (*button)
            press(button);
        else
            hands.window->close();
        settle();
        EXPECT_EQ(linesOf(memo), QStringList(result)) << button;
    }
}

TEST_F(BookmarksTest, EscapeLeavesOneScreenAfterTheOther) {
    const auto memo = memoWith({{5, "one"}});
    coordinator->setRecording(memo);
    const auto root = make<ViewController>();
    hands.window->setRootViewController(root);
    presentBookmarks(coordinator, {.view = root->view()});
    settle();
    const auto escape = [] {
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Escape);
        settle();
    };
    // Opens a text for typing at its end. Details of a bookmark that has text only shows it, so
    // Edit is pressed where there is such a button. In both texts the end is that of "one", so a
    // key typed there adds to the bookmark.
    const auto begin = [&](const char *button) {
        press(button);
        if (control("Edit"))
            press("Edit");
        auto *text = find<TextView>();
        text->moveCursor(QTextCursor::End);
        return text;
    };
    // Each row goes on from the one before: both Discards leave "one", then Keep on the import
    // screen gives "one!" and Keep in the details "one!!".
    const struct {
        const char *button, *answer, *result;
    } changes[] = {{"Import", "Discard", "0:05 one"}, {"Details", "Discard", "0:05 one"},
        {"Import", "Keep", "0:05 one!"}, {"Details", "Keep", "0:05 one!!"}};
    for (const auto &[button, answer, result] : changes) {
        SCOPED_TRACE(testing::Message() << button << ", " << answer);
        const QStringList before = linesOf(memo);
        QTest::keyClicks(begin(button), "!");
        escape();
        EXPECT_EQ(linesOf(memo), before) << "not before the answer";
        press(answer);
        EXPECT_EQ(linesOf(memo), QStringList(result));
        EXPECT_NE(control("Import"), nullptr) << "the list is back";
    }
    // Nothing to keep, nor a wish to delete all.
    begin("Details");
    escape();
    // Emptied text is left without a question and deletes nothing.
    begin("Import")->clear();
    escape();
    EXPECT_EQ(linesOf(memo), QStringList("0:05 one!!"));
    EXPECT_NE(control("Import"), nullptr);
    // Another window was in front meanwhile.
    QTest::keyClicks(begin("Details"), "?");
    // This saves the "?" while the text is still open. Discard must nevertheless go back to what
    // was there before typing, "one!!".
    NotificationCenter::defaultCenter().post(AppLifecycle::willResignActive);
    escape();
    press("Discard");
    EXPECT_EQ(linesOf(memo), QStringList("0:05 one!!"));
    // A press beside leaves all of them, and so does one on the button that has opened them.
    const auto pressButton = [&] { presentBookmarks(coordinator, {.view = root->view()}); };
    // Each way adds one "?" by Keep, so the second result has two. The corner at 3, 3 lies beside
    // the presented screens, and calling presentBookmarks() while they are open closes them.
    const std::pair<std::function<void()>, const char *> ways[] = {
        {[&] {
             QTest::mouseClick(hands.window->childAt(3, 3), Qt::LeftButton, {}, {3, 3});
         },
            "0:05 one!!?"},
        {pressButton, "0:05 one!!??"}};
    for (const auto &[leave, result] : ways) {
        QTest::keyClicks(begin("Import"), "?");
        leave();
        settle();
        press("Keep");
        EXPECT_EQ(linesOf(memo), QStringList(result));
        EXPECT_EQ(root->presentedViewController(), nullptr);
        // Opens the list again for the next round. After the last round it is still open, and the
        // Escape below closes it.
        pressButton();
        settle();
    }
    escape();
    EXPECT_EQ(root->presentedViewController(), nullptr);
}

TEST_F(BookmarksTest, AsksHowToPasteTimes) {
    QLocale::setDefault(QLocale(QLocale::English, QLocale::UnitedStates));
    const auto memo = memoWith({{5, "one"}});
    show(memo);
    const QString transcript = "WEBVTT\n\n00:02.500 --> 00:04.000\nearly\n";
    // As text, the transcript goes in unchanged at the start, and its final line break keeps "0:05
    // one" on a line of its own. With times, the cue becomes one line from its start and its text:
    // 00:02.500 and "early" give "0:02.500 early", and the end at 4 seconds is dropped.
    const std::pair<const char *, QString> cases[] = {
        {"Cancel", "0:05 one"},
        {"Paste as text", transcript + "0:05 one"},
        {"Paste with times", "0:02.500 early\n0:05 one"},
    };
    for (const auto &[answer, result] : cases) {
        press("Import");
        auto *text = find<TextView>();
        QGuiApplication::clipboard()->setText(transcript);
        text->moveCursor(QTextCursor::Start);
        text->paste();
        settle();
        // The one of the alert lies above that of the screen.
        for (auto *widget : hands.window->findChildren<QWidget *>())
            if (auto *found = dynamic_cast<Control *>(widget);
                found && found->isVisible() && found->accessibleName() == answer &&
                found->window()->childAt(found->mapTo(found->window(), found->rect().center())) == found) {
                // The screen has a Cancel of its own. Only a control that childAt() finds at its
                // own centre is uncovered, so the one beneath the alert is passed over.
                found->activate();
                break;
            }
        settle();
        EXPECT_EQ(text->toPlainText(), result) << answer;
        // This is the Cancel of the import screen. It drops the pasted text, so the next answer
        // starts from "0:05 one" again.
        press("Cancel");
    }
    EXPECT_EQ(linesOf(memo), QStringList("0:05 one"));
}

} // namespace
