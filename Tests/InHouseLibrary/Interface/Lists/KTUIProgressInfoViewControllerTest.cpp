/*
 * Checks the list of running operations and the sheet for a single one. The tests change a
 * KTNSProgress, in one case from another thread, let the interface settle and then read the cells
 * or widgets; clicks and Escape go the other way and must arrive at the progress as a
 * cancellation. Canceling is only a request: the row or sheet stays until its owner ends it. The
 * progresses that are alive form one list shared by the whole process, so how long a test holds
 * its pointers decides what the list of all shows.
 */
#include "InHouseLibrary/Interface/Lists/KTUIProgressInfoViewController.h"

#include "InHouseLibrary/Interface/Controllers/KTUIProgressViewController.h"
#include "InHouseLibrary/Interface/Lists/KTUIProgressInfoCell.h"
#include "Platform/Interface/ActivityIndicator.h"
#include "Platform/Interface/AlertController.h"
#include "Platform/Interface/Button.h"
#include "Platform/Interface/Presentation.h"
#include "Platform/Interface/ProgressBar.h"
#include "Tests/Support/InterfaceTest.h"

#include <thread>

namespace {

using Screen = KTUIProgressInfoViewController;

class ProgressScreensTest : public InterfaceTest {
protected:
    // The test has to keep what it gets: the list of all progresses drops one when its last owner
    // lets go.
    static KTNSProgress::Pointer progress(const QString &name, bool isCancelable = false) {
        auto made = KTNSProgress::progress();
        made->setName(name);
        made->setCancelable(isCancelable);
        return made;
    }
    void show(const std::shared_ptr<ViewController> &controller) {
        window->setRootViewController(controller);
        settle();
    }
    // Searches the whole tree below the view and returns the first widget whose dynamic type fits,
    // or null. With several of one type, the order of findChildren decides.
    template <typename T>
    static T *find(QWidget *view) {
        for (auto *child : view->findChildren<QWidget *>()) {
            if (auto *found = dynamic_cast<T *>(child))
                return found;
        }
        return nullptr;
    }
};

TEST_F(ProgressScreensTest, RowsFollowTheirOperations) {
    auto running = progress("Transcribing", true), failing = progress("Uploading");
    auto screen = make<Screen>(QList{running, failing});
    show(screen);
    // The cells are fetched once and read after each change, so the test relies on rows being
    // updated in place.
    auto *first = screen->tableView()->cellForRow({0, 0}), *second = screen->tableView()->cellForRow({0, 1});
    // 0.625 is 62.5 percent and is shown rounded, as 63%. The thread has ended before the screen
    // gets its turn.
    std::thread([&] { running->setCurrentProgress(0.625); }).join();
    settle(0.1);
    EXPECT_EQ(first->accessibleName(), "Transcribing, 63%");
    // This one can't be canceled and hasn't failed, so it has no button.
    EXPECT_EQ(second->accessoryView(), nullptr);
    // The error's text takes the place of the percentage, and the disclosure mark tells that the
    // row can be opened.
    failing->setProgressFailedWithError(Error("Test", 1, "No answer."));
    settle(0.1);
    EXPECT_EQ(second->accessibleName(), "Uploading, No answer.");
    EXPECT_EQ(second->accessory(), TableViewCell::Accessory::Disclosure);

    QTest::mouseClick(screen->tableView()->viewport(), Qt::LeftButton, {},
        screen->tableView()->rectForRow({0, 1}).center());
    settle();
    const auto alert = std::dynamic_pointer_cast<AlertController>(screen->presentedViewController());
    ASSERT_TRUE(alert);
    EXPECT_EQ(alert->message(), "No answer.");
    // The alert has to go first, as the next click is meant for the list behind it.
    screen->dismiss();
    settle();

    // The progress knows of the cancellation at once, the row only after its turn. The button then
    // stays, disabled, until the operation itself reports its end.
    QTest::mouseClick(first->accessoryView(), Qt::LeftButton);
    EXPECT_TRUE(running->isCanceled());
    settle(0.1);
    EXPECT_FALSE(first->accessoryView()->isEnabled());
    running->progressFinished();
    settle(0.1);
    EXPECT_EQ(first->accessoryView(), nullptr);
}

TEST_F(ProgressScreensTest, TheListOfAllFollowsWhatBeginsAndEnds) {
    // The rows of earlier tests hold theirs until they are deleted.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    auto screen = Screen::allProgressesInfoViewController();
    show(screen);
    auto *table = screen->tableView();
    // The message takes up a row, so a count of 1 can mean none or one in progress; the text tells
    // which.
    EXPECT_EQ(table->numberOfRows(0), 1);
    EXPECT_EQ(table->cellForRow({0, 0})->text(), "Nothing is in progress");
    auto first = progress("First"), second = progress("Second", true);
    settle();
    EXPECT_EQ(table->numberOfRows(0), 2);
    EXPECT_EQ(table->cellForRow({0, 1})->accessibleName(), "Second, 0%");
    // The name is now taken from the user info under this key, so "memo.m4a" replaces "Second"
    // once the rows are loaded again.
    screen->setUserInfoKeyForName("File");
    second->setUserInfo({{"File", "memo.m4a"}});
    screen->tableView()->reloadData();
    settle();
    EXPECT_EQ(table->cellForRow({0, 1})->accessibleName(), "memo.m4a, 0%");
    EXPECT_FALSE(screen->canEditRow(table, {0, 1}));
    // A given list and a followed one take each other's place.
    screen->setProgresses({first});
    EXPECT_EQ(table->numberOfRows(0), 1);
    // Both ways of filling the list work at once, without a turn in between; changes to a followed
    // list do need one.
    screen->displayArrayForKeyPath("allProgresses", KTNSProgress::allProgressesObject());
    EXPECT_EQ(table->numberOfRows(0), 2);
    // The screen keeps neither alive, so both rows go and the message row is the one left.
    second.reset();
    first.reset();
    settle();
    EXPECT_EQ(table->numberOfRows(0), 1);
}

TEST_F(ProgressScreensTest, TheSheetShowsWhatIsKnown) {
    auto running = progress("Uploading", true);
    // With a maximum of 0 there is no fraction to show, so the ring stands in for the bar.
    running->setMaxProgress(0);
    auto screen = make<KTUIProgressViewController>(running);
    show(screen);
    auto *bar = find<ProgressBar>(screen->view());
    auto *ring = find<ActivityIndicator>(screen->view());
    auto *cancel = find<Button>(screen->view());
    EXPECT_TRUE(bar->isHidden());
    EXPECT_TRUE(ring->isVisible());
    running->setMaxProgress(4);
    // 1 of 4 gives 0.25, and now that a fraction is known, bar and ring change places.
    running->setCurrentProgress(1);
    settle(0.1);
    EXPECT_EQ(bar->progress(), 0.25);
    EXPECT_TRUE(bar->isVisible());
    EXPECT_TRUE(ring->isHidden());
    QTest::mouseClick(cancel, Qt::LeftButton);
    EXPECT_TRUE(running->isCanceled());
    // The new progress can't be canceled, so the button hides, here without waiting for a turn.
    screen->setProgress(progress("Other"));
    EXPECT_TRUE(cancel->isHidden());
}

// Escape asks the operation to stop but leaves the sheet up. endSheet takes it down, and waits
// while an alert stands on it.
TEST_F(ProgressScreensTest, EscapeCancelsAndLeavesTheSheetToItsOwner) {
    const auto running = progress("Packing", true);
    const auto behind = make<ViewController>();
    show(behind);
    const auto sheet = KTUIProgressViewController::presentSheet(running, "Send", behind);
    settle();
    sheet->presentation()->escapePressed();
    settle();
    EXPECT_TRUE(running->isCanceled());
    EXPECT_EQ(behind->presentedViewController(), sheet);

    // What tells of something else meanwhile is read first.
    const auto alert = make<AlertController>(u"The disk is full"_s, QString());
    alert->addAction(make<AlertAction>(u"OK"_s, AlertAction::Style::Cancel));
    sheet->present(alert);
    settle();
    bool hasEnded = false;
    // `hasEnded` is captured by reference and set in a later turn, so the test has to stay in this
    // scope until the callback has run.
    KTUIProgressViewController::endSheet(sheet, [&] { hasEnded = true; });
    settle();
    EXPECT_EQ(sheet->presentedViewController(), alert);
    EXPECT_FALSE(hasEnded);
    // Choosing an action closes the alert, which lets the waiting sheet go and then runs the
    // callback.
    alert->choose(alert->actions().first());
    settle();
    EXPECT_TRUE(hasEnded);
    EXPECT_EQ(behind->presentedViewController(), nullptr);
}

} // namespace
