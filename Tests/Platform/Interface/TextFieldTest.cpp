#include "Platform/Interface/TextField.h"
#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/TextView.h"
#include "Platform/Interface/ViewController.h"

#include "Tests/Support/InterfaceTest.h"

#include <QAccessible>
#include <QClipboard>
#include <QMenu>
#include <QScrollBar>
#include <QScroller>

namespace {

struct Guard : TextFieldDelegate, TextViewDelegate {
    QStringList edits;
    bool allows = true, begins = true;
    int changes = 0;

    bool note(qsizetype location, qsizetype length, const QString &replacement) {
        edits << u"%1+%2 %3"_s.arg(location).arg(length).arg(replacement);
        return allows;
    }
    bool textFieldShouldBeginEditing(TextField *) override { return begins; }
    bool textFieldShouldChangeCharacters(
        TextField *, qsizetype location, qsizetype length, const QString &replacement) override {
        return note(location, length, replacement);
    }
    void textFieldDidChange(TextField *) override { ++changes; }
    bool textViewShouldChangeText(
        TextView *, qsizetype location, qsizetype length, const QString &replacement) override {
        return note(location, length, replacement);
    }
    void textViewDidChange(TextView *) override { ++changes; }
};

template <typename View>
void replaceAll(View *view, const QString &text) {
    QGuiApplication::clipboard()->setText(text);
    view->selectAll();
    view->paste();
}

class TextFieldTest : public InterfaceTest {};

TEST_F(TextFieldTest, AShorterTextStandsWhereTheWholeHasNoRoom) {
    const auto picture = [this](const char *text, const char *shorter, int width) {
        auto *field = new TextField;
        show(field);
        field->setText(text);
        field->setShorterText(shorter);
        field->resize(width, 40);
        return field->grab().toImage();
    };
    EXPECT_EQ(picture("20 December 2026, 12:04", "2026", 80), picture("2026", "", 80));
    EXPECT_EQ(picture("20 December 2026, 12:04", "2026", 400), picture("20 December 2026, 12:04", "", 400));
}

TEST_F(TextFieldTest, ATextReadsItsOwnWayWhateverTheInterfaces) {
    const auto picture = [](Qt::LayoutDirection direction) {
        QImage image(80, 30, QImage::Format_RGB32);
        image.fill(Qt::white);
        QPainter painter(&image);
        painter.setLayoutDirection(direction);
        drawText(painter, image.rect(), u"שיחה עם סבתא על הכפר"_s, Theme::font(Theme::TextStyle::Value),
            Qt::black);
        return image;
    };
    EXPECT_EQ(picture(Qt::LeftToRight), picture(Qt::RightToLeft)) << "the dots are at its end";
}

TEST_F(TextFieldTest, EveryEditIsAskedForAndCanBeRefused) {
    auto guard = std::make_shared<Guard>();
    auto *field = new TextField;
    field->setDelegate(guard);
    show(field);
    field->setText("memo");
    EXPECT_TRUE(guard->edits.isEmpty());
    field->setFocus();
    QTest::keyClicks(field, "s");
    QTest::keyClick(field, Qt::Key_Backspace);
    replaceAll(field, "tag");
    EXPECT_EQ(guard->edits, (QStringList{"4+0 s", "4+1 ", "0+4 tag"}));
    EXPECT_EQ(guard->changes, 3);

    guard->allows = false;
    QTest::keyClicks(field, "s");
    QTest::keyClick(field, Qt::Key_Backspace);
    replaceAll(field, "other");
    field->undo();
    field->cut();
    EXPECT_EQ(field->text(), "tag");
    EXPECT_EQ(guard->changes, 3);
    guard->allows = true;
    field->end(false);
    QTest::keyClicks(field, "s");
    EXPECT_EQ(field->text(), "tags");
}

TEST_F(TextFieldTest, AClickBeginsEditingOnlyWhereItMay) {
    auto guard = std::make_shared<Guard>();
    auto *field = new TextField;
    field->setDelegate(guard);
    show(field);
    guard->begins = false;
    QTest::mouseClick(field, Qt::LeftButton);
    EXPECT_FALSE(field->hasFocus());
    guard->begins = true;
    QTest::mouseClick(field, Qt::LeftButton);
    EXPECT_TRUE(field->isEditing());
    field->endEditing();
    EXPECT_FALSE(field->isEditing());

    QTest::mouseClick(field, Qt::LeftButton);
    QWidget other;
    other.show();
    other.activateWindow();
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return !field->hasFocus(); }, 60));
    EXPECT_TRUE(field->isEditing());
    field->endEditing();
    EXPECT_FALSE(field->isEditing());
}

// The button that clears it comes with the first press.
TEST_F(TextFieldTest, ADoubleClickAtTheEndClearsNothing) {
    auto *field = new TextField;
    show(field);
    field->resize(300, 40);
    field->setClearButtonMode(TextField::ViewMode::WhileEditing);
    const QPoint place = field->mapTo(window.get(), QPoint(285, 20));
    for (const bool isFinger : {false, true}) {
        field->setText(u"Lecture"_s);
        if (isFinger) {
            swipe(place, place);
            swipe(place, place);
        } else {
            QTest::mouseDClick(window->windowHandle(), Qt::LeftButton, {}, place);
        }
        EXPECT_EQ(field->text(), u"Lecture") << isFinger;
        field->endEditing();
    }
}

TEST_F(TextFieldTest, EditingEndsWhenTheKeyboardGoesElsewhereDuringAnInterruption) {
    const auto screen = make<ViewController>();
    window->setRootViewController(screen);
    auto *all = new QWidget(screen->view());
    auto *field = new TextField(all);
    auto *view = new TextView(all);
    auto *list = new QLineEdit(all);
    view->move(0, 100);
    list->move(0, 300);
    all->resize(600, 600);
    all->show();
    settle();
    for (QWidget *edited : std::initializer_list<QWidget *>{field, view}) {
        const auto isEditing = [&] { return edited == field ? field->isEditing() : view->isEditing(); };
        const auto click = [&] {
            auto *area = edited == view ? view->viewport() : edited;
            QTest::mouseClick(area, Qt::LeftButton);
        };
        click();
        ASSERT_TRUE(isEditing());
        QWidget other;
        other.show();
        other.activateWindow();
        ASSERT_TRUE(MainLoop::shared().runUntil([&] { return !edited->hasFocus(); }, 60));
        list->setFocus(Qt::MouseFocusReason);
        window->activateWindow();
        ASSERT_TRUE(MainLoop::shared().runUntil([&] { return list->hasFocus(); }, 60));
        EXPECT_FALSE(isEditing());

        // So does a sheet, when what lies beneath chooses who is next.
        click();
        const auto sheet = make<ViewController>();
        window->rootViewController()->present(sheet, false);
        settle();
        EXPECT_TRUE(isEditing());
        list->setFocus();
        EXPECT_FALSE(isEditing());
        sheet->dismiss();
        settle();
        EXPECT_TRUE(list->hasFocus());
        click();
        EXPECT_TRUE(edited->hasFocus());
    }
}

TEST_F(TextFieldTest, TextViewsAskBeforeTypingPastingAndCutting) {
    auto guard = std::make_shared<Guard>();
    auto *view = new TextView;
    show(view);
    view->setPlainText("one two");
    view->setDelegate(guard);
    view->setFocus();
    for (bool allows : {false, true}) {
        view->moveCursor(QTextCursor::End);
        guard->allows = allows;
        guard->edits.clear();
        QTest::keyClicks(view, "!");
        QTest::keyClick(view, Qt::Key_Return);
        QTest::keyClick(view, Qt::Key_Backspace);
        QTest::keyClick(view, Qt::Key_Backspace, Qt::ControlModifier);
        view->selectAll();
        QTest::keyClick(view, Qt::Key_X, Qt::ControlModifier);
        replaceAll(view, "WEBVTT\nnew");
        EXPECT_EQ(guard->edits.size(), 6) << guard->edits.join('|').toStdString();
        EXPECT_EQ(guard->edits.last().mid(4), "WEBVTT\nnew");
        EXPECT_EQ(view->toPlainText(), allows ? "WEBVTT\nnew" : "one two");
    }
}

TEST_F(TextFieldTest, UndoTakesBackAWord) {
    auto *view = new TextView;
    show(view);
    view->setFocus();
    const auto compose = [view](const QString &text) {
        QInputMethodEvent event;
        event.setCommitString(text);
        QApplication::sendEvent(view, &event);
    };
    const auto paste = [view](const QString &text) {
        QGuiApplication::clipboard()->setText(text);
        view->paste();
    };
    const struct {
        std::function<void()> edit;
        QStringList steps;
    } cases[] = {
        {[&] { QTest::keyClicks(view, "one two three"); }, {"one two", "one", ""}},
        {[&] {
             QTest::keyClicks(view, "one two");
             view->selectAll();
             QTest::keyClicks(view, " three");
         },
            {"one two", "one", ""}},
        {[&] {
             QTest::keyClicks(view, "one two");
             QTest::keyClick(view, Qt::Key_Backspace);
             QTest::keyClicks(view, "x y");
         },
            {"one twx", "one tw", "one two", "one", ""}},
        {[&] {
             QTest::keyClicks(view, "one ");
             compose(u"会"_s);
             QTest::keyClicks(view, " two");
         },
            {u"one 会"_s, "one ", "one", ""}},
        {[&] {
             QTest::keyClicks(view, "one");
             paste(u" or two"_s);
             QTest::keyClicks(view, " three");
         },
            {"one or two", "one", ""}},
    };
    for (const auto &[edit, steps] : cases) {
        view->setPlainText({});
        edit();
        const QString text = view->toPlainText();
        SCOPED_TRACE(text.toStdString());
        QStringList undone;
        while (view->document()->isUndoAvailable() && undone.size() < 20) {
            QTest::keyClick(view, Qt::Key_Z, Qt::ControlModifier);
            undone << view->toPlainText();
        }
        EXPECT_EQ(undone, steps);
        for (qsizetype step = 0; step < undone.size(); ++step)
            view->redo();
        EXPECT_EQ(view->toPlainText(), text);
    }
}

TEST_F(TextFieldTest, ATabIsTypedOnlyByWhoTypes) {
    auto *around = new QWidget;
    show(around);
    auto *view = new TextView(around);
    auto *next = new Button(u"Delete"_s, Button::Look::Plain, around);
    next->move(0, 300);
    view->show();
    next->show();
    const std::pair<const char *, std::function<void()>> ways[] = {
        {"nothing", [] {}},
        {"a letter", [&] { QTest::keyClick(view, 'x'); }},
        {"an input method",
            [&] {
                QInputMethodEvent event;
                event.setCommitString(u"会"_s);
                QApplication::sendEvent(view, &event);
            }},
    };
    for (const auto &[name, type] : ways) {
        SCOPED_TRACE(name);
        const bool isTyped = &type != &ways[0].second;
        view->clear();
        view->setFocus();
        type();
        // A menu or an alert only interrupts.
        next->setFocus(Qt::PopupFocusReason);
        view->setFocus(Qt::PopupFocusReason);
        QTest::keyClick(view, Qt::Key_Tab);
        EXPECT_EQ(view->hasFocus(), isTyped);
        EXPECT_EQ(view->toPlainText().endsWith('\t'), isTyped);
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Backtab);
        EXPECT_EQ(next->hasFocus(), isTyped);
        next->setFocus();
    }
}

TEST_F(TextFieldTest, AFingerThatScrollsATextSelectsNothing) {
    auto *view = new TextView;
    show(view);
    view->setPlainText(u"These are words.\n"_s.repeated(200));
    view->resize(400, 600);
    settle();
    swipe({100, 500}, {130, 100}, true);
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return view->verticalScrollBar()->value() > 0; }, 60));
    lift({130, 100});
    EXPECT_FALSE(view->textCursor().hasSelection());
    EXPECT_FALSE(view->hasFocus());
    ASSERT_TRUE(MainLoop::shared().runUntil(
        [&] { return QScroller::scroller(view->viewport())->state() == QScroller::Inactive; }, 60));
    swipe({100, 300}, {100, 300});
    EXPECT_TRUE(view->hasFocus());
    EXPECT_EQ(view->textCursor().position(), view->cursorForPosition({100, 300}).position());
    // Where the caret was set, the finger rests next.
    swipe({100, 300}, {100, 300}, true);
    settle();
    lift({100, 300});
    QWidget *menu = QApplication::activePopupWidget();
    ASSERT_TRUE(menu);
    menu->close();

    auto *field = new TextField;
    show(field);
    field->setGeometry(0, 700, 400, 40);
    field->setText(u"These are words."_s);
    field->setFocus();
    swipe({20, 720}, {60, 600});
    EXPECT_FALSE(field->hasSelectedText());
}

TEST_F(TextFieldTest, APressBetweenTwoLinesFindsItsLetter) {
    auto *view = new TextView;
    show(view);
    view->resize(400, 300);
    view->setPlainText(u"These are words.\nThese are words."_s);
    QTextCursor all(view->document());
    all.select(QTextCursor::Document);
    QTextBlockFormat format;
    format.setLineHeight(60, QTextBlockFormat::MinimumHeight);
    all.setBlockFormat(format);
    for (int y = 10; y < 110; y += 10) {
        QTest::mouseClick(view->viewport(), Qt::LeftButton, {}, {60, y});
        EXPECT_NEAR(view->textCursor().positionInBlock(), 6, 3) << y;
    }
}

TEST_F(TextFieldTest, AFingerThatRestsOnATextOpensItsMenu) {
    auto *field = new TextField;
    auto *view = new TextView;
    show(field);
    show(view);
    field->setGeometry(0, 0, 400, 40);
    view->setGeometry(0, 100, 400, 300);
    field->setText(u"secret"_s);
    view->setPlainText(u"secret"_s);
    for (QWidget *text : std::initializer_list<QWidget *>{field, view}) {
        const auto hold = [&](int x) {
            const QPoint place = text->pos() + QPoint(x, 20);
            swipe(place, place, true);
            settle();
            lift(place);
            const QPointer menu = qobject_cast<QMenu *>(QApplication::activePopupWidget());
            return menu;
        };
        auto menu = hold(20);
        ASSERT_TRUE(menu);
        menu->close();
        EXPECT_TRUE(text->hasFocus()) << "it is pasted where the finger was";
        QTest::keyClick(text, Qt::Key_A, Qt::ControlModifier);
        menu = hold(60);
        ASSERT_TRUE(menu);
        menu->close();
        EXPECT_EQ(text->inputMethodQuery(Qt::ImCurrentSelection), u"secret"_s);
    }
}

TEST_F(TextFieldTest, WhatIsTypedIntoStaysInSightOfAKeyboard) {
    auto *view = new TextView;
    show(view);
    view->resize(400, 600);
    view->setPlainText(u"These are words.\n"_s.repeated(200));
    view->setFocus();
    view->setTextCursor(view->cursorForPosition({100, 500}));
    view->resize(400, 300);
    EXPECT_TRUE(view->viewport()->rect().contains(view->cursorRect()));
    // Nobody looks there.
    view->verticalScrollBar()->setValue(view->verticalScrollBar()->maximum());
    view->resize(400, 250);
    EXPECT_FALSE(view->viewport()->rect().contains(view->cursorRect()));
}

TEST_F(TextFieldTest, WhoReadsStaysAtTheLineWhereverThePhoneTurns) {
    auto *view = new TextView;
    show(view);
    view->resize(390, 570);
    view->setPlainText(u"On the outer bank of a bend, the water is fast. "_s.repeated(500));
    const auto firstSeen = [&] { return view->cursorForPosition({}).position(); };
    view->verticalScrollBar()->setValue(view->verticalScrollBar()->maximum() / 2);
    const int place = firstSeen();
    for (int turn = 0; turn < 3; ++turn) {
        view->resize(720, 140);
        EXPECT_LE(std::abs(firstSeen() - place), 100);
        view->resize(390, 570);
        EXPECT_EQ(firstSeen(), place);
    }
}

TEST_F(TextFieldTest, FollowsTheDesktopIntoTheDark) {
    auto *field = new TextField;
    show(field);
    for (const bool isDark : {true, false}) {
        Theme::setAppearance({isDark});
        settle();
        EXPECT_EQ(field->palette().color(QPalette::Text), Theme::color(Theme::Color::Label));
    }
}

// Orca reads as far as the last stretch of equal looks goes.
TEST_F(TextFieldTest, IsReadToItsLastCharacter) {
    auto *field = new TextField;
    show(field);
    field->setText("10.0.0.12");
    auto *text = QAccessible::queryAccessibleInterface(field)->textInterface();
    int start = -1, end = -1;
    text->attributes(3, &start, &end);
    EXPECT_EQ(text->text(start, end), "10.0.0.12");
    EXPECT_EQ(text->offsetAtPoint(text->characterRect(4).center()), 4);
    field->setEchoMode(QLineEdit::Password);
    EXPECT_EQ(text->text(start, end), QString());
}

} // namespace
