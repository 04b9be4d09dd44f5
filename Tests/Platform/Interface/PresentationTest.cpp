#include "Platform/Interface/AlertController.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/SecondPress.h"
#include "Platform/Interface/TextField.h"
#include "Platform/Interface/TextScale.h"
#include "Platform/Interface/TextView.h"

#include "Tests/Support/Announcements.h"
#include "Tests/Support/InterfaceTest.h"

#include <QAccessible>
#include <QMenu>
#include <QScrollArea>
#include <QVBoxLayout>

namespace {

/// Writes down what happens to it.
class Screen : public ViewController {
public:
    void init(const QString &name, QStringList *log) {
        setTitle(name);
        m_log = log;
    }
    ~Screen() override { note("gone"); }
    void viewDidLoad() override {
        auto *layout = new QVBoxLayout(view());
        for (auto **button : {&first, &second}) {
            *button = new Button(title());
            layout->addWidget(*button);
        }
    }
    void viewWillAppear(bool) override { note("will appear"); }
    void viewDidAppear(bool) override { note("appeared"); }
    void viewWillDisappear(Departure departure, bool) override { note("will go", departure); }
    void viewDidDisappear(Departure departure, bool) override { note("went", departure); }

    Button *first = nullptr, *second = nullptr;

private:
    void note(const char *what) { *m_log << title() + ' ' + QString::fromLatin1(what); }
    void note(const char *what, Departure departure) {
        static const char *const reasons[] = {" covered", " popped", " dismissed", " removed"};
        *m_log << title() + ' ' + QString::fromLatin1(what) + QString::fromLatin1(reasons[int(departure)]);
    }
    QStringList *m_log = nullptr;
};

class PresentationTest : public InterfaceTest {
protected:
    PresentationTest() {
        window->setRootViewController(root);
        log.clear();
    }
    std::shared_ptr<Screen> makeScreen(const QString &name) {
        auto screen = make<Screen>(name, &log);
        screen->presentation()->addEndHandler([this, name](Presentation::End how) {
            static const char *const ways[] = {" answered", " swiped", " closed"};
            ends << name + QString::fromLatin1(ways[int(how)]);
        });
        return screen;
    }
    /// As the system does, which knows only the window; the time is in milliseconds.
    void send(QEvent::Type type, const QPoint &place, int time) const {
        const bool isLifted = type == QEvent::MouseButtonRelease;
        QMouseEvent event(type, place, window->mapToGlobal(QPointF(place)), Qt::LeftButton,
            isLifted ? Qt::NoButton : Qt::LeftButton, Qt::NoModifier);
        event.setTimestamp(quint64(time));
        QCoreApplication::sendEvent(window->windowHandle(), &event);
    }
    QStringList log, ends;
    std::shared_ptr<Screen> root = make<Screen>("Root", &log);
};

TEST_F(PresentationTest, ASheetComesGoesAndLetsItsControllerGo) {
    auto sheet = makeScreen("Sheet");
    int shown = 0;
    root->present(sheet, true, [&] { ++shown; });
    EXPECT_EQ(root->presentedViewController(), sheet);
    EXPECT_EQ(sheet->presentingViewController(), root);
    EXPECT_EQ(shown, 0);
    settle();
    EXPECT_EQ(shown, 1);
    EXPECT_TRUE(sheet->view()->isVisible());
    int dismissed = 0;
    sheet->dismiss(true, [&] { ++dismissed; });
    sheet->dismiss(true, [&] { ++dismissed; }); // It is on its way already.
    sheet.reset();
    settle();
    EXPECT_EQ(dismissed, 2);
    EXPECT_EQ(ends, (QStringList{"Sheet answered"}));
    EXPECT_EQ(log, (QStringList{"Sheet will appear", "Sheet appeared", "Sheet will go dismissed",
                       "Sheet went dismissed", "Sheet gone"}));
}

TEST_F(PresentationTest, AScreenReaderCanStillAskForWhatHadTheKeyboard) {
    const Announcements reader;
    auto sheet = makeScreen("Sheet");
    root->present(sheet);
    settle();
    sheet->dismiss();
    sheet.reset();
    settle();
    EXPECT_TRUE(log.contains("Sheet went dismissed"));
    settle(5);
    EXPECT_FALSE(log.contains("Sheet gone"));
    settle(6);
    EXPECT_TRUE(log.contains("Sheet gone"));
}

TEST_F(PresentationTest, EveryWayOutIsToldOnce) {
    const std::tuple<const char *, Presentation::Style, std::function<void(Screen &)>, const char *> ways[] =
        {
            {"Escape", Presentation::Style::Sheet,
                [](Screen &screen) { QTest::keyClick(screen.first, Qt::Key_Escape); }, "S swiped"},
            {"beside it", Presentation::Style::Popover,
                [](Screen &screen) {
                    QTest::mouseClick(
                        screen.view()->parentWidget()->parentWidget(), Qt::LeftButton, {}, {3, 3});
                },
                "S swiped"},
            {"window", Presentation::Style::Alert, [](Screen &screen) { screen.view()->window()->close(); },
                "S closed"},
            {"code", Presentation::Style::FullScreen, [](Screen &screen) { screen.dismiss(); }, "S answered"},
        };
    for (const auto &[name, style, leave, expected] : ways) {
        SCOPED_TRACE(name);
        ends.clear();
        window->show();
        auto screen = makeScreen("S");
        screen->presentation()->setStyle(style);
        root->present(screen);
        settle();
        leave(*screen);
        window->close();
        settle();
        EXPECT_EQ(ends, (QStringList{expected}));
        EXPECT_FALSE(root->presentedViewController());
    }
}

TEST_F(PresentationTest, AFingerPullsASheetAway) {
    auto sheet = makeScreen("Sheet");
    root->present(make<NavigationController>(sheet));
    settle();
    const QPoint bar = sheet->navigationController()->navigationBar()->mapTo(window.get(), QPoint(150, 20));
    swipe(bar, bar + QPoint(0, 60)); // Not far enough.
    settle();
    EXPECT_TRUE(root->presentedViewController());
    Presentation::End how{};
    sheet->navigationController()->presentation()->addEndHandler([&](Presentation::End end) { how = end; });
    swipe(bar, bar + QPoint(0, 300));
    settle();
    EXPECT_FALSE(root->presentedViewController());
    EXPECT_EQ(how, Presentation::End::SwipedAway);
}

TEST_F(PresentationTest, AScreenCanRefuseTheUserButNotCode) {
    auto sheet = makeScreen("Sheet");
    int asked = 0;
    sheet->presentation()->setShouldEnd([&] {
        ++asked;
        return false;
    });
    root->present(sheet, false);
    QTest::keyClick(sheet->first, Qt::Key_Escape);
    settle();
    EXPECT_EQ(asked, 1);
    EXPECT_TRUE(ends.isEmpty());
    sheet->dismiss(false);
    EXPECT_EQ(ends.size(), 1);
}

TEST_F(PresentationTest, OnlyQuittingReachesTheWindowBeneathASheet) {
    auto sheet = makeScreen("Sheet");
    root->present(sheet, false);
    QTest::keyClick(sheet->first, Qt::Key_W, Qt::ControlModifier);
    settle();
    EXPECT_TRUE(window->isVisible());
    auto other = makeScreen("Other");
    root->present(other, false);
    QTest::keyClick(other->first, Qt::Key_Q, Qt::ControlModifier);
    EXPECT_FALSE(window->isVisible());
    EXPECT_EQ(ends, (QStringList{"Sheet swiped", "Other closed"}));
    window->show();
    window->activateWindow();
    settle(0);
    QTest::keyClick(root->first, Qt::Key_W, Qt::ControlModifier);
    EXPECT_FALSE(window->isVisible());
}

TEST_F(PresentationTest, OneThatMeetsAClosingScreenWaitsForItsEnd) {
    auto first = makeScreen("First"), second = makeScreen("Second"), third = makeScreen("Third");
    root->present(first);
    settle();
    first->dismiss();
    first->present(second); // Its presenter is leaving.
    third->presentation()->addEndHandler([](Presentation::End) {});
    root->present(third);
    third->dismiss(); // Before it ever stood.
    EXPECT_FALSE(second->isViewInWindow());
    settle();
    EXPECT_TRUE(second->isViewInWindow());
    EXPECT_EQ(second->presentingViewController(), root);
    EXPECT_EQ(ends, (QStringList{"Third answered", "First answered"}));
    EXPECT_TRUE(second->presentation()->hasAppeared());
}

TEST_F(PresentationTest, WhatLiesAboveEndsToo) {
    auto lower = makeScreen("Lower"), upper = makeScreen("Upper");
    root->present(lower);
    root->present(upper); // Above what is there.
    settle();
    EXPECT_EQ(lower->presentedViewController(), upper);
    root->dismiss();
    settle();
    EXPECT_EQ(ends, (QStringList{"Upper answered", "Lower answered"}));
}

TEST_F(PresentationTest, ASheetTakesThePlaceOfTheOneBelow) {
    auto lower = makeScreen("Lower"), upper = makeScreen("Upper");
    lower->setPreferredContentSize({600, 300});
    upper->setPreferredContentSize({300, 600});
    for (const auto &screen : {lower, upper})
        screen->view()->setAutoFillBackground(true);
    const auto brightnessAt = [this](
                                  int x) { return window->grab().toImage().pixelColor(x, 400).lightness(); };
    root->present(lower);
    settle();
    const int beside = brightnessAt(10);
    EXPECT_GT(brightnessAt(350), beside);
    root->present(upper);
    settle();
    EXPECT_EQ(brightnessAt(10), beside);
    EXPECT_EQ(brightnessAt(350), beside);
    upper->dismiss();
    settle();
    EXPECT_GT(brightnessAt(350), beside);
    EXPECT_TRUE(lower->view()->isVisible());

    const auto question = make<AlertController>("Replace?", QString());
    question->addAction(make<AlertAction>(u"OK"_s, AlertAction::Style::Cancel));
    lower->present(question);
    settle();
    EXPECT_GT(brightnessAt(350), brightnessAt(10) + 20) << "the sheet can't be told from what is around it";
    question->dismiss();
    settle();

    // The window becomes so narrow meanwhile that each fills it.
    const auto next = makeScreen("Next");
    root->present(next);
    settle();
    window->resize(390, 800);
    settle();
    next->dismiss();
    settle();
    EXPECT_TRUE(lower->view()->isVisible());
}

TEST_F(PresentationTest, WithoutAWindowItEndsAtOnceAndSaysSo) {
    window->hide();
    auto screen = makeScreen("Screen");
    make<Screen>("Nowhere", &log)->present(screen);
    settle(0);
    EXPECT_EQ(ends, (QStringList{"Screen closed"}));
    EXPECT_FALSE(screen->isAppeared());
}

TEST_F(PresentationTest, TheKeyboardStaysInsideAndComesBack) {
    root->second->setFocus();
    auto sheet = makeScreen("Sheet");
    root->present(sheet);
    settle();
    sheet->first->setFocus(Qt::TabFocusReason);
    for (Button *expected : {sheet->second, sheet->first, sheet->second}) {
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Tab);
        EXPECT_EQ(QApplication::focusWidget(), expected);
    }
    QTest::mouseClick(sheet->first, Qt::LeftButton);
    EXPECT_EQ(QApplication::focusWidget(), sheet->second);
    TextField field(sheet->view());
    field.show();
    field.beginEditing();
    QTest::mouseClick(sheet->first, Qt::LeftButton);
    EXPECT_FALSE(field.isEditing());
    sheet->dismiss();
    settle();
    EXPECT_EQ(QApplication::focusWidget(), root->second);
}

/// All that a screen reader finds from here on, by role and name.
QStringList thingsIn(QAccessibleInterface *thing) {
    QStringList names;
    if (thing->role() == QAccessible::Button && !thing->state().disabled)
        names << thing->text(QAccessible::Name);
    for (int index = 0; index < thing->childCount(); ++index) {
        EXPECT_EQ(thing->indexOfChild(thing->child(index)), index);
        names += thingsIn(thing->child(index));
    }
    return names;
}

TEST_F(PresentationTest, TheKeyboardGoesToTheScreenThatHasComeBeneath) {
    const auto list = make<Screen>("List", &log), detail = make<Screen>("Detail", &log);
    const auto navigation = make<NavigationController>(list);
    window->setRootViewController(navigation);
    list->first->setFocus();
    navigation->push(detail);
    const auto alert = makeScreen("Alert");
    navigation->present(alert);
    settle();
    alert->dismiss();
    settle();
    EXPECT_TRUE(detail->view()->hasFocus());
}

TEST_F(PresentationTest, WhatLiesBeneathIsOutOfReachUntilTheEnd) {
    const auto find = [&] { return thingsIn(QAccessible::queryAccessibleInterface(window.get())); };
    const auto press = [](QWidget *widget) {
        QAccessible::queryAccessibleInterface(widget)->actionInterface()->doAction(
            QAccessibleActionInterface::pressAction());
    };
    int presses = 0;
    root->first->addHandler(Control::PrimaryAction, [&] { ++presses; });
    root->first->setFocus();
    const auto sheet = makeScreen("Sheet"), question = makeScreen("Question");
    for (const auto &[screen, name] : {std::pair(sheet, "Sheet"), std::pair(question, "Question")}) {
        root->present(screen);
        settle();
        EXPECT_EQ(find(), (QStringList{name, name}));
        // Whoever remembers a button from before can't use it, either.
        press(root->first);
        screen->first->setFocus(Qt::TabFocusReason);
        root->second->setFocus();
        EXPECT_EQ(QApplication::focusWidget(), screen->first);
        screen->first->clearFocus();
        QTest::keyClick(window.get(), Qt::Key_Tab);
        EXPECT_TRUE(screen->view()->isAncestorOf(QApplication::focusWidget()));
    }
    EXPECT_EQ(presses, 0);
    question->dismiss();
    settle();
    EXPECT_EQ(find(), (QStringList{"Sheet", "Sheet"}));
    sheet->dismiss();
    settle();
    EXPECT_EQ(find(), (QStringList{"Root", "Root"}));
    // What asked for the keyboard meanwhile has it now.
    EXPECT_EQ(QApplication::focusWidget(), root->second);
    press(root->first);
    EXPECT_EQ(presses, 1);

    QMenu menu;
    menu.addAction("Star");
    menu.popup({});
    press(root->first);
    menu.close();
    EXPECT_EQ(presses, 1);
}

TEST_F(PresentationTest, TheBarBelowASheetIsUsedByKeyboardToo) {
    QWidget bar(window.get());
    root->view()->layout()->addWidget(&bar);
    QHBoxLayout row(&bar);
    Button play(u"Play"_s);
    row.addWidget(&play);
    const auto sheet = makeScreen("Sheet"), question = makeScreen("Question");
    sheet->presentation()->setBottomView(&bar);
    root->present(sheet);
    settle();
    const auto find = [&] { return thingsIn(QAccessible::queryAccessibleInterface(window.get())); };
    EXPECT_EQ(find(), (QStringList{"Sheet", "Sheet", "Play"}));
    sheet->second->setFocus(Qt::TabFocusReason);
    for (Button *expected : {&play, sheet->first, sheet->second, &play}) {
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Tab);
        EXPECT_EQ(QApplication::focusWidget(), expected);
    }
    sheet->present(question);
    settle();
    EXPECT_EQ(find(), (QStringList{"Question", "Question"}));
    question->dismiss();
    settle();
    EXPECT_TRUE(play.hasFocus());
    // The window's keys stay with the screens beneath.
    QTest::keyClick(&play, Qt::Key_W, Qt::ControlModifier);
    settle();
    EXPECT_EQ(ends, (QStringList{"Question answered", "Sheet swiped"}));
    EXPECT_TRUE(window->isVisible());
    EXPECT_TRUE(play.hasFocus());
}

TEST_F(PresentationTest, AnAlertIsNotAnsweredByWhoTypes) {
    auto *field = new TextField;
    root->view()->layout()->addWidget(field);
    field->show();
    field->setFocus();
    QTest::keyClicks(field, "No");
    const auto alert = make<AlertController>(u"No sound is heard"_s, QString());
    alert->addAction(make<AlertAction>(u"OK"_s, AlertAction::Style::Cancel));
    root->present(alert);
    const auto press = [](Qt::Key key) { QTest::keyClick(QApplication::focusWidget(), key); };
    settle(0.5);
    QTest::keyClicks(QApplication::focusWidget(), " one");
    press(Qt::Key_Return);
    settle(0.9);
    press(Qt::Key_Escape);
    EXPECT_EQ(field->text(), "No one");
    EXPECT_EQ(root->presentedViewController(), alert);
    settle(1.1);
    EXPECT_TRUE(alert->view()->isAncestorOf(QApplication::focusWidget()));
    press(Qt::Key_Space);
    settle();
    EXPECT_EQ(root->presentedViewController(), nullptr);
    EXPECT_EQ(QApplication::focusWidget(), field);

    // A word that an input method composes, for as long as its writer looks for the right signs.
    const auto compose = [](const QString &word, const QString &chosen) {
        QInputMethodEvent event(word, {});
        event.setCommitString(chosen);
        QApplication::sendEvent(QApplication::focusWidget(), &event);
    };
    compose(u"かい"_s, {});
    root->present(alert);
    settle(3);
    compose({}, u"会"_s);
    settle(0.5);
    EXPECT_EQ(field->text(), u"No one会"_s);
    EXPECT_EQ(QApplication::focusWidget(), field);
    settle(1.1);
    EXPECT_TRUE(alert->view()->isAncestorOf(QApplication::focusWidget()));
}

TEST_F(PresentationTest, TypingPressesNothing) {
    int presses = 0;
    root->first->addHandler(Control::PrimaryAction, [&] { ++presses; });
    root->first->setFocus(Qt::MouseFocusReason);
    const auto type = [](const QString &text) { QTest::keyClicks(QApplication::focusWidget(), text); };
    const auto press = [](Qt::Key key) { QTest::keyClick(QApplication::focusWidget(), key); };
    type(u"no one "_s);
    press(Qt::Key_Shift);
    press(Qt::Key_Return);
    settle(0.9);
    press(Qt::Key_Backspace);
    settle(0.9);
    press(Qt::Key_Space);
    EXPECT_EQ(presses, 0);
    const auto alert = make<AlertController>(u"No sound is heard"_s, QString());
    alert->addAction(make<AlertAction>(u"OK"_s, AlertAction::Style::Cancel));
    root->present(alert);
    settle(0.5);
    type(u" hears"_s);
    settle(0.9);
    EXPECT_TRUE(root->first->hasFocus());
    settle(0.2);
    EXPECT_TRUE(alert->view()->isAncestorOf(QApplication::focusWidget()));
    alert->dismiss();
    settle();
    press(Qt::Key_Space);
    EXPECT_EQ(presses, 1) << "on purpose";
    // So is what follows another key.
    type(u"x"_s);
    press(Qt::Key_Tab);
    press(Qt::Key_Backtab);
    press(Qt::Key_Space);
    EXPECT_EQ(presses, 2);

    // The Return that ends a name, pressed twice.
    auto *field = new TextField;
    root->view()->layout()->addWidget(field);
    field->show();
    for (const bool isSeen : {false, true}) {
        field->setFocus();
        type(u"Talk"_s);
        QTest::keyClick(window->windowHandle(), Qt::Key_Return);
        root->first->setFocus(isSeen ? Qt::TabFocusReason : Qt::MouseFocusReason);
        QTest::keyClick(window->windowHandle(), Qt::Key_Return);
        EXPECT_EQ(presses, isSeen ? 3 : 2);
        settle();
    }
}

TEST_F(PresentationTest, KeysFollowTheDecisionWhileASheetComesOrGoes) {
    auto *beneath = new TextField;
    root->view()->layout()->addWidget(beneath);
    beneath->show();
    beneath->setFocus();
    int presses = 0;
    // As from the system, which knows only the window.
    const auto press = [this](Qt::Key key) { QTest::keyClick(window->windowHandle(), key); };
    for (const bool hasText : {true, false}) {
        SCOPED_TRACE(hasText);
        const auto sheet = makeScreen("Sheet");
        sheet->view();
        TextField field(sheet->view());
        sheet->first->addHandler(Control::PrimaryAction, [&] { ++presses; });
        root->present(sheet, true,
            [&] { hasText ? field.beginEditing() : sheet->first->setFocus(Qt::TabFocusReason); });
        press(Qt::Key_Return); // What has opened it, pressed twice.
        press(Qt::Key_A);
        QKeyEvent held(QEvent::KeyPress, Qt::Key_B, {}, u"b"_s, true);
        QApplication::sendEvent(window->windowHandle(), &held);
        press(Qt::Key_Space);
        press(Qt::Key_C);
        press(Qt::Key_Return);
        settle();
        EXPECT_EQ(field.text(), hasText ? u"a c"_s : QString());
        EXPECT_EQ(presses, 0);

        beneath->clear();
        bool isDone = false;
        sheet->dismiss(true, [&] { isDone = true; });
        press(Qt::Key_Return);
        EXPECT_FALSE(isDone);
        press(Qt::Key_D);
        EXPECT_TRUE(isDone) << "the key acts on what that has changed";
        EXPECT_EQ(beneath->text(), u"d"_s);
        settle();
    }
}

TEST_F(PresentationTest, TheSecondPressOfADoubleClickMeetsNothingNew) {
    const auto doubleClick = [this] {
        const QPoint place = root->first->mapTo(window.get(), root->first->rect().center());
        QTest::mouseDClick(window->windowHandle(), Qt::LeftButton, {}, place);
        settle();
    };
    int presses = 0;
    bool isOther = false;
    auto sheet = makeScreen("Sheet");
    sheet->setPreferredContentSize({100, 100});
    root->first->addHandler(Control::PrimaryAction, [&] {
        ++presses;
        if (isOther)
            SecondPress::ignore();
    });
    doubleClick();
    EXPECT_EQ(presses, 2);
    isOther = true; // It acts on the next thing now.
    doubleClick();
    EXPECT_EQ(presses, 3);
    root->first->addHandler(Control::PrimaryAction, [&] { root->present(sheet); });
    doubleClick();
    EXPECT_EQ(presses, 4);
    EXPECT_EQ(root->presentedViewController(), sheet);
}

// The ground of a sheet is dark, and nobody has read yet what is asked.
TEST_F(PresentationTest, APressBesideAPopoverIsMeantForWhatLiesThere) {
    constexpr QPoint Place(600, 250);
    int presses = 0, answers = 0;
    root->first->setFixedSize(1100, 500);
    root->first->addHandler(Control::PrimaryAction, [&] { ++presses; });
    const auto click = [&](int pause) {
        QTest::mouseClick(window->windowHandle(), Qt::LeftButton, {}, Place, pause);
        settle();
    };
    for (const auto &[isPopover, asks] : {std::pair(true, false), {false, false}, {true, true}}) {
        const auto screen = makeScreen("Screen"), question = makeScreen("Keep the changes?");
        screen->setPreferredContentSize({100, 100});
        if (isPopover) {
            screen->presentation()->setStyle(Presentation::Style::Popover);
            screen->presentation()->setAnchor(root->view(), {0, 0, 10, 10});
        }
        screen->presentation()->setShouldEnd([&, asks = asks] {
            if (asks)
                screen->present(question);
            return !asks;
        });
        root->present(screen);
        settle();
        question->view();
        presses = 0;
        question->first->setFixedSize(500, 500);
        question->first->addHandler(Control::PrimaryAction, [&] { ++answers; });
        click(5000);
        EXPECT_EQ(presses, 0);
        EXPECT_EQ(screen->presentedViewController() == question, asks);
        click(100);
        EXPECT_EQ(presses, isPopover && !asks);
        EXPECT_EQ(answers, 0);
        click(5000);
        EXPECT_EQ(answers, asks);
    }
}

TEST_F(PresentationTest, WhatHasOpenedAPopoverAlsoClosesItWithADoubleClick) {
    root->first->addHandler(Control::PrimaryAction, [&] {
        const auto popover = makeScreen("Popover");
        popover->setPreferredContentSize({100, 100});
        popover->presentation()->setStyle(Presentation::Style::Popover);
        popover->presentation()->setAnchor(root->first);
        root->present(popover);
    });
    const QPoint place = root->first->mapTo(window.get(), root->first->rect().center());
    for (const bool opens : {true, false}) {
        for (const int pause : {5000, 100}) {
            QTest::mouseClick(window->windowHandle(), Qt::LeftButton, {}, place, pause);
            settle();
            EXPECT_EQ(bool(root->presentedViewController()), opens) << pause;
        }
    }
}

// Some desktops call every second tap one.
TEST_F(PresentationTest, ALateSecondPressIsAFirstOne) {
    auto *text = new TextView(root->view());
    text->setPlainText(u"words"_s);
    text->setGeometry(0, 300, 200, 100);
    text->show();
    const QPoint place = text->viewport()->mapTo(window.get(), QPoint(20, 10));
    for (const auto &[pause, selected] : {std::pair(5000, ""), {100, "words"}}) {
        static int time = 0;
        time += 10000;
        send(QEvent::MouseButtonPress, place, time);
        send(QEvent::MouseButtonRelease, place, time);
        send(QEvent::MouseButtonDblClick, place, time += pause);
        send(QEvent::MouseButtonRelease, place, time);
        EXPECT_EQ(text->textCursor().selectedText(), selected);
    }
}

// Who isn't sure that the first press was taken presses again before looking.
TEST_F(PresentationTest, AnotherPressMeetsNothingThatHasComeMeanwhile) {
    auto *opener = new Button(u"Open"_s, Button::Look::Plain, root->view());
    opener->setGeometry(500, 200, 200, 200);
    opener->show();
    std::shared_ptr<Screen> sheet;
    TextField *field = nullptr;
    int presses = 0;
    opener->addHandler(Control::PrimaryAction, [&] {
        sheet = makeScreen("Sheet");
        sheet->view()->layout()->addWidget(field = new TextField);
        sheet->first->setMinimumSize(400, 400);
        sheet->first->addHandler(Control::PrimaryAction, [&] { ++presses; });
        root->present(sheet);
        field->setFocus();
    });
    constexpr QPoint Place(600, 300);
    const auto click = [&](int pause) {
        // Half a second lies between any two of them.
        QTest::mouseClick(window->windowHandle(), Qt::LeftButton, {}, Place, pause - 500);
        settle();
    };
    const auto turnWheel = [&] {
        QWheelEvent wheel(Place, Place, {}, {0, -120}, {}, {}, Qt::NoScrollPhase, false);
        QCoreApplication::sendEvent(window->windowHandle(), &wheel);
    };
    for (const auto &[pause, turns, isMeant] :
        {std::tuple(550, false, false), {950, false, false}, {1050, false, true}, {550, true, true}}) {
        SCOPED_TRACE(pause);
        presses = 0;
        click(5000);
        ASSERT_TRUE(sheet->first->geometry().contains(sheet->view()->mapFrom(window.get(), Place)));
        if (turns)
            turnWheel();
        click(pause);
        EXPECT_EQ(presses, isMeant);
        // Else what is typed now would go nowhere.
        EXPECT_EQ(field->hasFocus(), !isMeant);
        click(1050);
        EXPECT_EQ(presses, isMeant + 1);
        sheet->dismiss();
        settle();
    }

    // A finger scrolls at once what it has opened.
    presses = 0;
    click(5000);
    QTest::mousePress(window->windowHandle(), Qt::LeftButton, {}, Place, 50);
    EXPECT_FALSE(sheet->first->isTracking());
    QTest::mouseMove(window->windowHandle(), Place + QPoint(0, 30));
    EXPECT_TRUE(sheet->first->isTracking());
    QTest::mouseRelease(window->windowHandle(), Qt::LeftButton, {}, Place + QPoint(0, 30));
    sheet->dismiss();
    settle();

    quint64 time = 0;
    const auto type = [&](Qt::Key key, quint64 pause) {
        time += pause;
        for (const auto type : {QEvent::KeyPress, QEvent::KeyRelease}) {
            QKeyEvent event(type, key, {});
            event.setTimestamp(time);
            QCoreApplication::sendEvent(window->windowHandle(), &event);
        }
        settle();
    };
    opener->addHandler(Control::PrimaryAction, [&] { sheet->first->setFocus(Qt::TabFocusReason); });
    for (const Qt::Key key : {Qt::Key_Space, Qt::Key_Return}) {
        presses = 0;
        opener->setFocus(Qt::TabFocusReason);
        type(key, 10000);
        type(key, 900);
        EXPECT_EQ(presses, 0);
        type(key, 200);
        EXPECT_EQ(presses, 1);
        // Who has done something else meanwhile knows what is there.
        sheet->dismiss();
        settle();
        opener->setFocus(Qt::TabFocusReason);
        type(key, 10000);
        type(Qt::Key_Tab, 200);
        type(Qt::Key_Backtab, 200);
        type(key, 200);
        EXPECT_EQ(presses, 2);
        sheet->dismiss();
        settle();
        // A remote keyboard may tell no time.
        opener->setFocus(Qt::TabFocusReason);
        time = 0;
        type(key, 0);
        type(key, 0);
        EXPECT_EQ(presses, 3);
        sheet->dismiss();
        settle();
    }
}

TEST_F(PresentationTest, AFingerThatTheDesktopTakesAwayPressesNothing) {
    int presses = 0;
    root->first->addHandler(Control::PrimaryAction, [&] { ++presses; });
    auto *field = new TextField(root->view());
    field->setGeometry(0, 300, 200, 40);
    field->show();
    for (const bool isTakenAway : {true, false}) {
        for (const QWidget *touched : {static_cast<QWidget *>(root->first), static_cast<QWidget *>(field)}) {
            const QPoint place = touched->mapTo(window.get(), touched->rect().center());
            swipe(place, place, true);
            if (isTakenAway) {
                QTouchEvent event(QEvent::TouchCancel, finger());
                QCoreApplication::sendEvent(window->windowHandle(), &event);
            }
            lift(place);
        }
        EXPECT_EQ(presses, isTakenAway ? 0 : 1);
        EXPECT_EQ(field->hasFocus(), !isTakenAway);
    }
}

TEST_F(PresentationTest, TabGoesThroughTheWindowAsOneReads) {
    auto screen = make<ViewController>();
    // Two columns, with a bar below both.
    auto *bar = new QWidget(screen->view()), *right = new QWidget(screen->view()),
         *left = new QWidget(screen->view());
    left->setGeometry(0, 0, 100, 200);
    right->setGeometry(100, 0, 200, 200);
    bar->setGeometry(0, 200, 300, 50);
    const auto add = [](QWidget *around, const char *name, int x, int y) {
        auto *button = new Button(QString::fromLatin1(name), Button::Look::Plain, around);
        button->setGeometry(x, y, 44, 44);
    };
    add(bar, "6", 0, 3);
    add(right, "5", 60, 100);
    add(right, "4", 0, 104);
    add(left, "3", 0, 140);
    add(left, "2", 50, 0);
    add(left, "1", 0, 0);
    window->setRootViewController(screen);
    settle();
    QString order;
    for (int i = 0; i < 7; ++i) {
        QTest::keyClick(
            QApplication::focusWidget() ? QApplication::focusWidget() : window.get(), Qt::Key_Tab);
        order += static_cast<Button *>(QApplication::focusWidget())->currentTitle();
    }
    EXPECT_EQ(order, u"1234561");
}

TEST_F(PresentationTest, NavigationTellsWhyAScreenGoes) {
    auto navigation = make<NavigationController>(make<Screen>("A", &log));
    window->setRootViewController(navigation);
    log.clear();
    navigation->push(make<Screen>("B", &log));
    settle();
    EXPECT_EQ(log, (QStringList{"A will go covered", "B will appear", "A went covered", "B appeared"}));
    log.clear();
    EXPECT_EQ(navigation->pop()->title(), "B");
    EXPECT_FALSE(navigation->pop());
    settle();
    EXPECT_EQ(
        log, (QStringList{"B will go popped", "A will appear", "B went popped", "A appeared", "B gone"}));
}

TEST_F(PresentationTest, TheKeyboardGoesBackOnlyWhereAButtonDoes) {
    const auto navigation = make<NavigationController>(make<Screen>("A", &log));
    window->setRootViewController(navigation);
    for (const auto &[hasBackButton, keys] : {std::pair(false, QKeyCombination(Qt::ALT, Qt::Key_Left)),
             {true, Qt::ALT | Qt::Key_Left}, {false, Qt::Key_Escape}, {true, Qt::Key_Escape}}) {
        const auto screen = make<Screen>("B", &log);
        screen->navigationItem()->setHidesBackButton(!hasBackButton);
        navigation->push(screen, false);
        QTest::keyClick(navigation->view(), keys.key(), keys.keyboardModifiers());
        settle();
        EXPECT_EQ(navigation->topViewController() == screen, !hasBackButton);
        navigation->popToRoot(false);
    }
}

TEST_F(PresentationTest, OnlyEscapeGoesBackInsideASheet) {
    const auto sheet = make<NavigationController>(make<Screen>("A", &log));
    for (const auto keys : {QKeyCombination(Qt::Key_Escape), Window::CloseKeys}) {
        root->present(sheet);
        const auto screen = make<Screen>("B", &log);
        sheet->push(screen);
        settle();
        screen->first->setFocus(Qt::TabFocusReason);
        QTest::keyClick(screen->first, keys.key(), keys.keyboardModifiers());
        settle();
        EXPECT_EQ(root->presentedViewController() == sheet, keys.key() == Qt::Key_Escape);
        sheet->popToRoot(false);
        root->dismiss(false);
        settle();
    }
}

TEST_F(PresentationTest, AHastyOrHeldEscapeDoesNotCloseTheSheet) {
    const auto sheet = make<NavigationController>(make<Screen>("A", &log));
    root->present(sheet);
    const auto screen = make<Screen>("B", &log);
    sheet->push(screen);
    settle();
    screen->first->setFocus(Qt::TabFocusReason);
    const auto press = [](bool isHeld) {
        QKeyEvent escape(QEvent::KeyPress, Qt::Key_Escape, Qt::NoModifier, {}, isHeld);
        QApplication::sendEvent(QApplication::focusWidget(), &escape);
    };
    press(false);
    press(false);
    settle();
    press(true);
    settle();
    EXPECT_EQ(sheet->topViewController()->title(), "A");
    EXPECT_EQ(root->presentedViewController(), sheet);
    press(false);
    settle();
    EXPECT_FALSE(root->presentedViewController());
}

TEST_F(PresentationTest, APopFromABackButtonOutlivesThePress) {
    auto navigation = make<NavigationController>(make<Screen>("A", &log));
    window->setRootViewController(navigation);
    navigation->push(make<Screen>("B", &log), false);
    settle();
    auto *back = window->childAt(30, 26);
    ASSERT_TRUE(dynamic_cast<Button *>(back));
    QTest::mouseClick(back, Qt::LeftButton);
    settle();
    EXPECT_EQ(navigation->topViewController()->title(), "A");
}

TEST_F(PresentationTest, ABarThatChangesKeepsTheKeyboard) {
    auto screen = make<Screen>("A", &log);
    window->setRootViewController(make<NavigationController>(screen));
    screen->navigationItem()->setRightItems({screen->editButtonItem()});
    settle();
    QTest::keyClick(window.get(), Qt::Key_Tab);
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Space);
    settle();
    const auto *button = dynamic_cast<Button *>(QApplication::focusWidget());
    ASSERT_TRUE(button);
    EXPECT_EQ(button->currentTitle(), "Done");

    // Another title leaves the buttons as they are.
    screen->navigationItem()->setToolbarItems({make<BarButtonItem>("Send", [] {})});
    screen->setTitle("B");
    EXPECT_EQ(QApplication::focusWidget(), button);
    QTest::keyClick(window.get(), Qt::Key_Backtab);
    const QWidget *below = QApplication::focusWidget();
    EXPECT_EQ(below->accessibleName(), "Send");
    screen->setTitle("C");
    EXPECT_EQ(QApplication::focusWidget(), below);
}

TEST_F(PresentationTest, AFingerFromTheEdgeGoesBack) {
    auto navigation = make<NavigationController>(make<Screen>("A", &log));
    window->setRootViewController(navigation);
    const auto begin = [&] {
        navigation->push(make<Screen>("B", &log), false);
        settle();
        log.clear();
    };
    for (const auto direction : {Qt::LeftToRight, Qt::RightToLeft}) {
        window->setLayoutDirection(direction);
        const int way = direction == Qt::LeftToRight ? 1 : -1, edge = way > 0 ? 5 : window->width() - 5;
        begin();
        QWidget *top = navigation->topViewController()->view();
        swipe({edge, 400}, {edge + way * 900, 400}, true);
        EXPECT_EQ(top->x(), way * 900); // It follows the finger.
        lift({edge + way * 900, 400});
        settle();
        EXPECT_EQ(navigation->topViewController()->title(), "A");
        EXPECT_EQ(
            log, (QStringList{"B will go popped", "A will appear", "B went popped", "A appeared", "B gone"}));
        EXPECT_EQ(navigation->topViewController()->view()->x(), 0);

        // Back again, upwards, from elsewhere, or where there is no way back.
        begin();
        swipe({edge, 400}, {edge + way * 900, 400}, true);
        swipe({edge + way * 900, 400}, {edge + way * 100, 400});
        swipe({edge, 400}, {edge + way * 50, 100});
        swipe({600, 400}, {600 + way * 500, 400});
        navigation->topViewController()->navigationItem()->setHidesBackButton(true);
        swipe({edge, 400}, {edge + way * 900, 400});
        settle();
        EXPECT_EQ(navigation->topViewController()->title(), "B");
        EXPECT_EQ(navigation->topViewController()->view()->x(), 0);
        EXPECT_TRUE(log.isEmpty());
        navigation->pop(false);
        settle();
    }
}

TEST_F(PresentationTest, BarsComeAndGoWithTheirScreen) {
    const auto list = make<Screen>("A", &log), memo = make<Screen>("B", &log);
    memo->navigationItem()->setToolbarItems({make<BarButtonItem>("Delete", [] {})});
    auto *title = new Button("Recording");
    memo->navigationItem()->setTitleView(title);
    const auto navigation = make<NavigationController>(std::shared_ptr<ViewController>(list));
    window->setRootViewController(navigation);
    settle();
    const int listHeight = list->view()->height(), memoHeight = listHeight - Theme::toolbarHeight();
    const auto check = [&](const char *when) {
        MainLoop::shared().advance(Theme::ScreenDuration / 2);
        EXPECT_EQ(list->view()->height(), listHeight) << when;
        EXPECT_EQ(memo->view()->height(), memoHeight) << when;
        settle();
    };
    navigation->push(memo);
    check("on the way there");
    EXPECT_EQ(memo->view()->parentWidget()->height(), memoHeight);
    EXPECT_TRUE(title->isVisible());
    navigation->pop();
    check("on the way back");
    EXPECT_FALSE(title->isVisible());
}

TEST_F(PresentationTest, ALongWayBackLeavesRoomForTheBar) {
    window->resize(390, 844);
    auto navigation = make<NavigationController>(make<Screen>(QString("long ").repeated(30), &log));
    window->setRootViewController(navigation);
    auto screen = make<Screen>("Bookmarks", &log);
    screen->navigationItem()->setRightItems({make<BarButtonItem>("Edit", [] {})});
    navigation->push(screen, false);
    settle();
    auto *back = window->childAt(20, 26);
    ASSERT_TRUE(dynamic_cast<Button *>(back));
    EXPECT_LT(back->geometry().right(), 390 / 2);
    QTest::mouseClick(back, Qt::LeftButton);
    settle();
    EXPECT_EQ(navigation->viewControllers().size(), 1);
}

TEST_F(PresentationTest, LongAnswersStandBelowEachOther) {
    const auto places = [&](const QString &answer) {
        auto alert = make<AlertController>("Replace?", QString());
        alert->addAction(make<AlertAction>(answer));
        alert->addAction(make<AlertAction>("Cancel", AlertAction::Style::Cancel));
        root->present(alert, false);
        settle();
        QList<int> tops;
        for (QWidget *widget : alert->view()->findChildren<QWidget *>()) {
            if (auto *button = dynamic_cast<Button *>(widget)) {
                EXPECT_GE(button->width(), button->sizeHint().width());
                tops << button->mapTo(window.get(), QPoint()).y();
            }
        }
        alert->dismiss(false);
        settle();
        return tops;
    };
    const auto shortOnes = places("Replace"), longOnes = places("Replace the whole recording");
    EXPECT_EQ(shortOnes.value(0), shortOnes.value(1));
    EXPECT_NE(longOnes.value(0), longOnes.value(1));
}

TEST_F(PresentationTest, AnAlertGrowsWithItsText) {
    const auto alert =
        make<AlertController>("Delete?", QString(u"It stays in the trash for thirty days. "_s).repeated(4));
    alert->addAction(make<AlertAction>("Cancel", AlertAction::Style::Cancel));
    root->present(alert);
    settle();
    const auto *text = alert->view()->findChild<QScrollArea *>();
    const int before = text->height();
    for (const double scale : {1.5, 1.0}) {
        Theme::setTextScale(scale);
        Theme::setAppearance({});
        QCoreApplication::sendPostedEvents();
        settle();
        EXPECT_EQ(text->widget()->height(), text->height()) << "a part of it is hidden";
        EXPECT_EQ(text->height() > before, scale > 1);
    }
}

TEST_F(PresentationTest, AlertsAnswerAfterTheyHaveGone) {
    QStringList chosen;
    const auto answer = [&](const std::shared_ptr<AlertAction> &action) {
        chosen << action->title();
        EXPECT_FALSE(root->presentedViewController());
    };
    const auto ask = [&] {
        auto alert = make<AlertController>("Delete?", "It stays in the trash.");
        alert->addAction(make<AlertAction>("Delete", AlertAction::Style::Destructive, answer));
        alert->addAction(make<AlertAction>("Cancel", AlertAction::Style::Cancel, answer));
        root->present(alert);
        settle();
        return alert;
    };
    ask();
    // Cancel has the focus, so that Return and Escape harm nothing.
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    settle();
    ask();
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Escape);
    settle();
    auto alert = ask();
    alert->actions().front()->setEnabled(false);
    alert->choose(alert->actions().front());
    EXPECT_TRUE(root->presentedViewController());
    alert->actions().front()->setEnabled(true);
    alert->choose(alert->actions().front());
    settle();
    EXPECT_EQ(chosen, (QStringList{"Cancel", "Cancel", "Delete"}));
}

TEST_F(PresentationTest, NoFieldHasTheFocusBeforeItIsChosen) {
    Window other;
    other.setRootViewController(make<Screen>("Other", &log));
    new TextField(other.rootViewController()->view());
    const auto sheet = makeScreen("Sheet");
    other.rootViewController()->present(sheet, false);
    other.show();
    other.activateWindow();
    EXPECT_FALSE(dynamic_cast<TextField *>(other.focusWidget()));
    sheet->dismiss(false);
    EXPECT_FALSE(dynamic_cast<TextField *>(other.focusWidget()));
}

TEST_F(PresentationTest, AlertsFocusTheirTextField) {
    auto alert = make<AlertController>("Password", QString());
    QString name;
    alert->addTextField([](TextField *field) { field->setPlaceholderText("Password"); });
    alert->addAction(make<AlertAction>("Open", AlertAction::Style::Default,
        [&, fields = alert->textFields()](const auto &) { name = fields.front()->text(); }));
    alert->addAction(make<AlertAction>("Cancel", AlertAction::Style::Cancel));
    root->present(alert);
    settle();
    ASSERT_EQ(QApplication::focusWidget(), alert->textFields().front());
    QTest::keyClicks(QApplication::focusWidget(), "sesame");
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    settle();
    EXPECT_EQ(name, "sesame");
}

TEST_F(PresentationTest, AnAlertHasTheKeyboardThoughItCameWhileAnotherWindowHadIt) {
    Window other;
    other.show();
    other.activateWindow();
    settle();
    ASSERT_FALSE(window->isActiveWindow());
    const auto alert = make<AlertController>("News", "", AlertController::Style::Alert);
    alert->addAction(make<AlertAction>("Cancel", AlertAction::Style::Cancel));
    root->present(alert);
    settle();
    window->activateWindow();
    settle();
    ASSERT_TRUE(QApplication::focusWidget());
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    settle();
    EXPECT_FALSE(root->presentedViewController());
}

TEST_F(PresentationTest, OneAlertIsSeenAtATime) {
    const auto show = [&](const QString &title) {
        auto alert = make<AlertController>(title, QString());
        if (title.isEmpty())
            alert->addTextField([](TextField *) {});
        alert->addAction(make<AlertAction>("OK", AlertAction::Style::Cancel));
        root->present(alert);
        return alert;
    };
    const auto first = show({});
    settle();
    // Painted upon each other, so many would take hours.
    QList<std::shared_ptr<AlertController>> others;
    for (int number = 0; number < 40; ++number)
        others << show(QString::number(number));
    settle();
    window->grab();
    EXPECT_TRUE(others.last()->view()->isVisible());
    EXPECT_FALSE(others.first()->view()->isVisible());
    EXPECT_FALSE(first->view()->isVisible());
    for (int number = 0; number < 40; ++number) {
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
        settle();
    }
    EXPECT_TRUE(first->view()->isVisible());
    EXPECT_EQ(QApplication::focusWidget(), first->textFields().front());
}

} // namespace
