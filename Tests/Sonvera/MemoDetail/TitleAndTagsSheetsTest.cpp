/*
 * Drives the title and tags sheets with simulated keys and clicks, then checks what reached the
 * memo, the suggested titles and the shared tag list. A test presents a sheet over the fixture's
 * root controller and usually hands over to one helper, which types, ends the sheet in a chosen
 * way and expects nothing to be presented afterwards. UserDefaults and the shared TagList outlive
 * a single case, so tests that compare their contents set them first.
 */
#include "Sonvera/MemoDetail/TitleAndTagsSheets.h"

#include "InHouseLibrary/Interface/Controls/KTUIItemsTextField.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Presentation.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Sonvera/MemoDetail/MemoDetailsViewController.h"
#include "SonveraShared/Model/TagList.h"
#include "SonveraShared/Settings/UserDefaults.h"
#include "Tests/Support/InterfaceTest.h"

namespace {

class SheetsTest : public InterfaceTest {
protected:
    // The member initializers below run before this body, so root already exists here.
    SheetsTest() { window->setRootViewController(root); }

    enum class Ending { Done, Return, SwipedAway, Escape, EscapeElsewhere, WindowClosed };
    /// Types into the sheet that stands, and leaves it.
    void typeAndEnd(const QString &text, Ending ending) {
        // The field is found through the keyboard focus, so the sheet must have taken it by now. A
        // failed ASSERT leaves only this helper; the calling test still runs its own expectations.
        settle();
        auto *field = dynamic_cast<TextField *>(QApplication::focusWidget());
        ASSERT_TRUE(field);
        QTest::keyClicks(field, text);
        const auto sheet = std::dynamic_pointer_cast<NavigationController>(root->presentedViewController());
        switch (ending) {
        case Ending::Done:
            sheet->topViewController()->navigationItem()->rightItems().at(0)->perform();
            break;
        case Ending::Return:
            // The title sheet is gone after one Return, the tags sheet needs two. Settling in
            // between lets the dismissal show, so the second key isn't sent to a field whose sheet
            // has ended.
            QTest::keyClick(field, Qt::Key_Return);
            settle();
            // The first one has only ended the tag.
            if (root->presentedViewController())
                QTest::keyClick(field, Qt::Key_Return);
            break;
        case Ending::SwipedAway:
            sheet->presentation()->endByUser();
            break;
        case Ending::Escape:
            QTest::keyClick(field, Qt::Key_Escape);
            break;
        case Ending::EscapeElsewhere:
            // Tab moves the focus off the field, and the assertion makes sure of it; otherwise
            // this would merely repeat the Escape case.
            QTest::keyClick(field, Qt::Key_Tab);
            settle();
            ASSERT_NE(QApplication::focusWidget(), field);
            QTest::keyClick(QApplication::focusWidget(), Qt::Key_Escape);
            break;
        case Ending::WindowClosed:
            window->close();
            break;
        }
        settle();
        EXPECT_FALSE(root->presentedViewController());
        // WindowClosed leaves the window hidden, and the next sheet needs it visible again to get
        // the focus.
        window->show();
    }

    Recording::Pointer memo = make<Recording>(RecordingRow{.title = "Talk", .tags = "\"b\", \"a\""},
        RecordingDatabase::Pointer(), std::shared_ptr<RecordingList>());
    std::shared_ptr<ViewController> root = make<ViewController>();
};

TEST_F(SheetsTest, OnlyCancellingLosesWhatWasEntered) {
    const struct {
        Ending ending;
        bool isTaken;
    } cases[] = {{Ending::Done, true}, {Ending::Return, true}, {Ending::SwipedAway, true},
        {Ending::Escape, false}, {Ending::EscapeElsewhere, false}, {Ending::WindowClosed, true}};
    for (const auto &[ending, isTaken] : cases) {
        SCOPED_TRACE(int(ending));
        // All cases share one memo, so each starts from the same values; without this, "Speech"
        // from Done would still stand when Escape expects "Talk".
        memo->setTitle("Talk");
        memo->setTags("\"b\", \"a\"");
        UserDefaults::setSuggestedTitles({"Old"});
        TagList::sharedList()->setTags({"a", "b"});

        presentTitleSheet(root, memo);
        typeAndEnd("Speech", ending);
        // "Speech", not "TalkSpeech": typing has to replace the title the field opened with.
        EXPECT_EQ(memo->title(), isTaken ? "Speech" : "Talk");
        EXPECT_EQ(
            UserDefaults::suggestedTitles(), isTaken ? (QStringList{"Speech", "Old"}) : QStringList{"Old"});

        presentTagsSheet(root, memo);
        typeAndEnd("new", ending);
        // The memo gets the new tag at its end, while the shared list gets it at the front.
        EXPECT_EQ(memo->tags(), isTaken ? "\"b\", \"a\", \"new\"" : "\"b\", \"a\"");
        EXPECT_EQ(TagList::sharedList()->tags(),
            isTaken ? (QStringList{"new", "a", "b"}) : (QStringList{"a", "b"}));
    }
}

TEST_F(SheetsTest, AnEmptyTitleChangesNothing) {
    presentTitleSheet(root, memo);
    settle();
    // The field is emptied and then given a single space, so a blank title has to count as empty
    // too.
    dynamic_cast<TextField *>(QApplication::focusWidget())->setText({});
    typeAndEnd(" ", Ending::Done);
    EXPECT_EQ(memo->title(), "Talk");
}

TEST_F(SheetsTest, AnUntouchedTitleLeavesWhatCameMeanwhile) {
    presentTitleSheet(root, memo);
    settle();
    // The sheet opened with "Talk". Writing the untouched field back on Done would undo this
    // change.
    memo->setTitle("Lecture");
    typeAndEnd({}, Ending::Done);
    EXPECT_EQ(memo->title(), "Lecture");
}

TEST_F(SheetsTest, TagsChangeOnlyByWhatWasEntered) {
    presentTagsSheet(root, memo);
    settle();
    memo->setTags("\"a\", \"c\"");
    typeAndEnd("new", Ending::Done);
    // The sheet opened with b, a and had "new" typed after a. The removed b doesn't return, the
    // added c stays, and "new" still follows a.
    EXPECT_EQ(memo->tags(), "\"a\", \"new\", \"c\"");
}

TEST_F(SheetsTest, TheRowsOfTheDetailsOpenThem) {
    const auto details = make<MemoDetailsViewController>();
    details->setRecording(memo);
    window->setRootViewController(details);
    settle();
    for (const int row : {0, 1}) {
        QTest::mouseClick(details->tableView()->viewport(), Qt::LeftButton, {},
            details->tableView()->rectForRow({0, row}).center());
        settle();
        EXPECT_TRUE(details->presentedViewController()) << row;
        // The sheet must be gone before the next pass clicks the table beneath it.
        details->dismiss();
        settle();
    }
}

TEST_F(SheetsTest, TheNextStartBeginsWithTheNextTip) {
    UserDefaults::setNextTipIndex(0);
    const auto details = make<MemoDetailsViewController>();
    details->setRecording(memo);
    window->setRootViewController(details);
    settle(25);
    NotificationCenter::defaultCenter().post(AppLifecycle::willTerminate, nullptr);
    EXPECT_EQ(UserDefaults::nextTipIndex(), 3);
}

TEST_F(SheetsTest, TagsThatComeMeanwhileStay) {
    TagList::sharedList()->setTags({"a"});
    presentTagsSheet(root, memo);
    settle();
    TagList::sharedList()->persistTagsToAllTags({"imported"});
    typeAndEnd("new", Ending::Done);
    // Writing back the list as it was on opening would drop "imported". The memo's own b isn't
    // added either, since only "new" was entered.
    EXPECT_EQ(TagList::sharedList()->tags(), (QStringList{"new", "a", "imported"}));
}

} // namespace
