/*
 * Drives alerts and action sheets from the manager that builds them to the alert controller it
 * presents, in a test window whose root controller is usually the presenter. Handlers write to a
 * log in the fixture: an action adds its title, and the completion adds whether the alert ever
 * appeared. Presenting and dismissing need the event loop, which is why settle stands between a
 * step and the look at its outcome.
 */
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"

#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "Platform/Interface/TextField.h"
#include "Platform/Kernel/SystemLog.h"
#include "Tests/Support/InterfaceTest.h"

#include <QLabel>
#include <QScrollArea>
#include <QScrollBar>

namespace {

using Manager = KTUIAlertControllerManager;

class KTUIAlertControllerManagerTest : public InterfaceTest {
protected:
    KTUIAlertControllerManagerTest() { window->setRootViewController(root); }
    // Go is added before Cancel, so actions().front() is Go. The handlers hold the fixture by its
    // plain pointer and must not outlive it.
    Manager::Pointer ask(const QString &title, Manager::Style style = Manager::Style::Alert) {
        auto manager = Manager::alertControllerWithTitle(title, "Message", style);
        manager->addActionWithTitle(
            "Go", AlertAction::Style::Default, [this](const auto &action) { log << action->title(); });
        manager->addCancelActionWithTitle();
        manager->setCompletionHandler(
            [this](bool hasAppeared) { log << (hasAppeared ? u"gone"_s : u"never seen"_s); });
        return manager;
    }
    std::shared_ptr<ViewController> root = make<ViewController>();
    QStringList log;
};

TEST_F(KTUIAlertControllerManagerTest, AnAlertNeedsNoOwnerAndLetsGoOfItsHandlers) {
    std::weak_ptr<Manager> held;
    QString typed;
    {
        // The inner scope drops the test's own pointers to manager and alert, so that afterwards
        // the weak pointer shows whether anything else still holds the manager.
        auto manager = ask("Name?");
        held = manager;
        manager->addTextFieldWithConfigurationHandler([](TextField *field) { field->setText("Choir"); });
        manager->addTextFieldWithConfigurationHandler();
        // This handler owns the manager that owns it through its action. The cycle has to be
        // broken when the alert ends, or the manager would never be freed.
        manager->addActionWithTitle("Save", AlertAction::Style::Default,
            [&, manager](const auto &) { typed = manager->textFields().front()->text(); });
        const auto alert = manager->presentFromViewController(root);
        settle();
        // Actions keep the order in which they were added: Go, Cancel, Save. Cancel isn't moved to
        // the end.
        EXPECT_EQ(alert->actions()[1]->title(), "Cancel");
        alert->choose(alert->actions()[2]);
    }
    settle();
    EXPECT_EQ(typed, "Choir");
    EXPECT_EQ(log, (QStringList{"gone"}));
    // Objects given to deleteLater go only with this event, so it is sent by hand before asking
    // who still holds the manager.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    EXPECT_TRUE(held.expired());
}

TEST_F(KTUIAlertControllerManagerTest, OneThatMeetsAClosingScreenKeepsItsCompletion) {
    auto sheet = make<ViewController>();
    root->present(sheet);
    settle();
    sheet->dismiss();
    // The sheet is already leaving, so the alert can't appear at once. The empty log after
    // settling shows that this delay isn't reported as an alert that was never seen.
    const auto alert = ask("Wait")->presentFromViewController(sheet);
    EXPECT_FALSE(alert->isAppeared());
    settle();
    ASSERT_TRUE(alert->isAppeared());
    EXPECT_TRUE(log.isEmpty());
    alert->choose(alert->actions().front());
    settle();
    EXPECT_EQ(log, (QStringList{"Go", "gone"}));
}

TEST_F(KTUIAlertControllerManagerTest, WithoutAWindowItWaitsASecondForOne) {
    for (const bool comes : {true, false}) {
        SCOPED_TRACE(comes);
        log.clear();
        // Without a visible window there is nothing to present in. After half a second neither
        // outcome may be logged; then the window either comes back and the alert appears, or the
        // wait runs out and the completion gets false.
        window->hide();
        ask("Merged")->tryPresentInKeyWindow();
        settle(0.5);
        EXPECT_TRUE(log.isEmpty());
        if (comes)
            window->show();
        settle();
        ASSERT_EQ(bool(root->presentedViewController()), comes);
        // Dismissing from outside runs the completion but no action, so the first round logs just
        // gone. In the second round no alert is up.
        root->dismiss();
        settle();
        EXPECT_EQ(log, (QStringList{comes ? "gone" : "never seen"}));
    }
}

TEST_F(KTUIAlertControllerManagerTest, AnActionSheetWithoutAnAnchorIsShownAndWarnedOf) {
    QStringList lines;
    // The handler writes to a local list, so it has to be taken off again before the test returns.
    setSystemLogHandler([&](const QString &line) { lines << line; });
    ask("Source", Manager::Style::ActionSheet)->presentFromViewController(root);
    settle();
    EXPECT_TRUE(root->presentedViewController());
    root->dismiss();
    settle();
    // With a view as its anchor the sheet logs nothing, so the one expected line belongs to the
    // first sheet.
    ask("Source", Manager::Style::ActionSheet)->presentFromViewController(root, root->view());
    setSystemLogHandler({});
    EXPECT_EQ(lines,
        (QStringList{"KTLibrary: WARNING: action alert views should be presented from a button or a view"}));
}

TEST_F(KTUIAlertControllerManagerTest, ATitleViewHeadsASheetThatCanBeLeftWithoutAnAnswer) {
    const auto present = [&] {
        auto manager = Manager::alertControllerWithTitleView(new QLabel("Head"), Manager::Style::ActionSheet);
        manager->addTextFieldWithConfigurationHandler();
        // An action that prevents dismissal runs its handler and leaves the sheet standing; the
        // completion waits until the sheet really goes.
        manager->addActionWithTitle("Try", AlertAction::Style::Default, [&](const auto &) { log << "Try"; })
            ->setPreventsDismissal(true);
        manager->setCompletionHandler([&](bool hasAppeared) { log << QString::number(hasAppeared); });
        const auto alert = manager->presentFromViewController(root, root->view(), QRect(100, 100, 20, 20));
        settle();
        // The text field asked for above isn't there, because an action sheet gets none.
        EXPECT_TRUE(manager->textFields().isEmpty());
        return alert;
    };
    const auto alert = present();
    alert->choose(alert->actions().front());
    settle();
    EXPECT_TRUE(alert->isAppeared());
    // The click lands three pixels from the corner of the widget two levels up, beside the sheet.
    // That ends it without an action: the log gains 1 from the completion and no second Try.
    QTest::mouseClick(alert->view()->parentWidget()->parentWidget(), Qt::LeftButton, {}, {3, 3});
    settle();
    EXPECT_EQ(log, (QStringList{"Try", "1"}));
}

TEST_F(KTUIAlertControllerManagerTest, WhatIsTooLongScrollsAndKeepsCancelInView) {
    window->resize(360, 500);
    auto manager =
        Manager::alertControllerWithTitle("Long", QString("word ").repeated(600), Manager::Style::Alert);
    for (int i = 0; i < 12; ++i)
        manager->addActionWithTitle(QString::number(i));
    manager->addCancelActionWithTitle();
    const auto alert = manager->tryPresentInKeyWindow();
    settle();
    // Cancel is found as the button that has the focus once the alert stands, so this also checks
    // where the focus goes first.
    const QWidget *cancel = QApplication::focusWidget();
    ASSERT_TRUE(dynamic_cast<const Button *>(cancel));
    const QRect place(cancel->mapTo(window.get(), QPoint()), cancel->size());
    EXPECT_TRUE(window->rect().contains(place));
    EXPECT_TRUE(alert->view()->rect().contains(cancel->geometry()));
    // The keyboard reaches the text, too.
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Tab);
    // Tab has moved the focus from the button to the scroll area, so Page Down must scroll the
    // text.
    auto *text = qobject_cast<QScrollArea *>(QApplication::focusWidget());
    ASSERT_TRUE(text);
    QTest::keyClick(text, Qt::Key_PageDown);
    EXPECT_GT(text->verticalScrollBar()->value(), 0);
}

TEST_F(KTUIAlertControllerManagerTest, AKeyboardOnTheScreenLeavesAnswersBelowTheText) {
    // A height of 190 stands for what a keyboard on the screen leaves free. The text has to give
    // way and scroll, so that it neither pushes Cancel out of the alert nor reaches beneath it.
    window->resize(720, 190);
    auto manager =
        Manager::alertControllerWithTitle("Long", QString("word ").repeated(40), Manager::Style::Alert);
    manager->addActionWithTitle("Yes");
    manager->addCancelActionWithTitle();
    const auto alert = manager->tryPresentInKeyWindow();
    settle();
    const QWidget *cancel = QApplication::focusWidget();
    const auto *text = alert->view()->findChild<QScrollArea *>();
    ASSERT_TRUE(dynamic_cast<const Button *>(cancel) && text);
    EXPECT_LT(text->geometry().bottom(), cancel->y());
    EXPECT_TRUE(alert->view()->rect().contains(cancel->geometry()));
}

TEST_F(KTUIAlertControllerManagerTest, WhatStillStandsIsntToldAgain) {
    // Answers the alert that is up, if there is one, and tells whether there was.
    const auto dismiss = [&] {
        const auto alert = std::dynamic_pointer_cast<AlertController>(root->presentedViewController());
        if (alert)
            alert->choose(alert->actions().front());
        settle();
        return bool(alert);
    };
    const UserAlert alert = UserAlert::ofFailure("Not saved", Error::cocoa(CocoaError::FileWriteOutOfSpace));
    // The second present meets the first alert still standing and is dropped, not queued, so only
    // one dismissal finds something. The second round shows that the same alert may come again
    // once it has been answered.
    for (int time = 0; time < 2; ++time) {
        alert.present();
        settle();
        alert.present();
        settle();
        EXPECT_TRUE(dismiss());
        EXPECT_FALSE(dismiss());
    }
}

TEST_F(KTUIAlertControllerManagerTest, TheMemoModelsQuestionsEndHere) {
    // The UserAlert is a temporary and gone before the choice, so its handler has to live on in
    // the presented alert. Its single action comes first, and a second one is added behind it.
    UserAlert{"Failed", "No room", {{"Keep converting", [&] { log << "kept"; }}}}.present();
    settle();
    const auto alert = std::dynamic_pointer_cast<AlertController>(root->presentedViewController());
    ASSERT_TRUE(alert);
    EXPECT_EQ(alert->actions().size(), 2);
    alert->choose(alert->actions().front());
    settle();
    EXPECT_EQ(log, (QStringList{"kept"}));
}

} // namespace
