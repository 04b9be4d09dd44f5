/*
 * Leads through a chain of messages in one presented controller, by its buttons, by swipes or by
 * the end of an operation, and reads the current title to see where that led. A message is a map,
 * and its place in the list is the number by which others refer to it. Without such a reference
 * the next one follows, and after the last the controller closes. The descriptions and the page
 * count have to be set before presenting, which show does.
 */
#include "InHouseLibrary/Interface/Controllers/KTUIMessageViewController.h"

#include "InHouseLibrary/Interface/Controllers/KTUIMessageView.h"
#include "Platform/Interface/AlertController.h"
#include "Platform/Interface/Presentation.h"
#include "Platform/Interface/ProgressBar.h"
#include "Tests/Support/InterfaceTest.h"

#include <QLabel>

namespace {

using Messages = KTUIMessageViewController;
using Type = Messages::MessageType;

Messages::Description message(const char *title, Type type, const QVariantMap &more = {}) {
    QVariantMap description{{"title", title}, {"type", type}};
    // Entries in more replace those of the same key, so a test can override even title and type.
    description.insert(more);
    return description;
}
QVariantMap waitingFor(const KTNSProgress::Pointer &progress) {
    // A QVariant remembers the exact type it was given, so the progress is stored as the general
    // ObjectPointer and not under its own class.
    return {{"progress", QVariant::fromValue(ObjectPointer(progress))}};
}

class MessagesTest : public InterfaceTest {
protected:
    void show(const QList<Messages::Description> &descriptions, int pages = 0) {
        window->setRootViewController(root);
        messages->setMessageDescriptions(descriptions);
        messages->setNumberOfPages(pages);
        root->present(messages);
        settle();
    }
    QString title() { return messages->currentMessageView()->titleLabel()->text(); }
    void press(Button *button) {
        QTest::mouseClick(button, Qt::LeftButton);
        settle();
    }
    bool isShown() { return root->presentedViewController() != nullptr; }
    KTUIMessageView *view() { return messages->currentMessageView(); }
    std::shared_ptr<ViewController> root = make<ViewController>();
    std::shared_ptr<Messages> messages = make<Messages>();
};

TEST_F(MessagesTest, AnswersLeadToTheNextMessage) {
    // Counting from 0, accepting Cloud? leads to 3 by action1, while declining it has no entry and
    // goes on to 2. There action2 leads Cancel back to 0, so the test passes through Welcome
    // twice.
    show({message("Welcome", Type::Information), message("Cloud?", Type::Question, {{"action1", 3}}),
        message("Declined", Type::Information, {{"action2", 0}}), message("Accepted", Type::Information)});
    EXPECT_EQ(title(), "Welcome");
    // isHidden asks about the button's own setting and doesn't depend on whether its parents are
    // visible.
    EXPECT_TRUE(view()->acceptButton()->isHidden());
    press(view()->cancelButton());
    EXPECT_EQ(title(), "Cloud?");
    EXPECT_TRUE(view()->cancelButton()->isHidden());
    press(view()->declineButton());
    EXPECT_EQ(title(), "Declined");
    press(view()->cancelButton());
    EXPECT_EQ(title(), "Welcome");
    // Sending it away counts as the answer while that leads on.
    messages->presentation()->endByUser();
    settle();
    EXPECT_EQ(title(), "Cloud?");
    press(view()->acceptButton());
    EXPECT_EQ(title(), "Accepted");
    press(view()->cancelButton());
    EXPECT_FALSE(isShown());
}

TEST_F(MessagesTest, ALowWindowCutsNothingOff) {
    window->resize(720, 330);
    show({message("Welcome", Type::Question)});
    QImage picture(200, 200, QImage::Format_RGB32);
    picture.fill(Qt::blue);
    view()->setImage(picture);
    view()->setMessage(QString("Two lines of words. ").repeated(8));
    settle();
    // The picture is a plain blue square, so the blue pixels in the grab show which part of it
    // arrived. Their bounding rectangle must still be a square: cropping or stretching would make
    // the sides differ. One pixel is allowed for edges that were blended and no longer equal blue.
    const QImage seen = view()->imageView()->grab().toImage();
    QRect shown;
    for (int y = 0; y < seen.height(); ++y)
        for (int x = 0; x < seen.width(); ++x)
            if (seen.pixelColor(x, y) == Qt::blue)
                shown |= QRect(x, y, 1, 1);
    EXPECT_GT(shown.height(), 20);
    EXPECT_NEAR(shown.width(), shown.height(), 1);
    const QWidget *last = view()->declineButton();
    // The button's position is relative to its parent, so it is mapped to the window before the
    // comparison.
    EXPECT_TRUE(window->rect().contains({last->mapTo(window.get(), QPoint()), last->size()}));
}

TEST_F(MessagesTest, AWaitEndsWithItsOperation) {
    auto progress = KTNSProgress::progress();
    // The second message waits without an operation and is passed over by itself, so the end of
    // the first leads to Done without a press.
    show({message("Moving", Type::Wait, waitingFor(progress)), message("Nothing to wait for", Type::Wait),
        message("Done", Type::Information)});
    progress->setCurrentProgress(0.5);
    settle(0.1);
    EXPECT_EQ(view()->progressView()->progress(), 0.5);
    // A wait can't be sent away by the user: the attempt is refused and reports false.
    EXPECT_FALSE(messages->presentation()->endByUser());
    // Without an argument this is a success, so no alert comes between the messages.
    progress->setProgressFinishedWithError();
    // Two messages are left one after the other, and each change gets its own time to settle.
    settle();
    settle();
    EXPECT_EQ(title(), "Done");
}

TEST_F(MessagesTest, AFailureIsSeenBeforeItGoesOn) {
    auto progress = KTNSProgress::progress();
    show({message("Moving", Type::Wait, waitingFor(progress)), message("Next", Type::Information)});
    progress->setProgressFailedWithError(Error("Test", 1, "The disk is full."));
    settle();
    const auto alert = std::dynamic_pointer_cast<AlertController>(messages->presentedViewController());
    ASSERT_TRUE(alert);
    EXPECT_EQ(alert->message(), "The disk is full.");
    // The failed message stays beneath the alert until that is answered. Only then does the chain
    // go on, and it does so in spite of the failure.
    EXPECT_EQ(title(), "Moving");
    alert->choose(alert->actions().front());
    settle();
    EXPECT_EQ(title(), "Next");
}

TEST_F(MessagesTest, PagesAreTurnedByHand) {
    show({message("One", Type::Bare), message("Two", Type::Bare), message("Three", Type::Bare)}, 3);
    // Starts on the second page, so that a turn in either direction would show in the title.
    messages->setCurrentMessageIdentifier(1);
    const QPoint middle = window->rect().center();
    const auto turn = [&](int way) {
        // Swipes leftwards across the middle of the window, over the given distance.
        swipe(middle + QPoint(way / 2, 0), middle - QPoint(way / 2, 0));
        settle();
    };
    // 100 is too short to turn the page. 400 turns it, and the same swipe on the last page neither
    // wraps round nor closes the controller.
    turn(100);
    EXPECT_EQ(title(), "Two");
    turn(400);
    EXPECT_EQ(title(), "Three");
    turn(400);
    EXPECT_EQ(title(), "Three");
    EXPECT_TRUE(isShown());
}

} // namespace
