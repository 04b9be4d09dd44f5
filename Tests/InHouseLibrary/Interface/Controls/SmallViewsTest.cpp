#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Interface/Controls/KTUIButton.h"
#include "InHouseLibrary/Interface/Controls/KTUILabel.h"
#include "InHouseLibrary/Interface/Controls/KTUIPageControl.h"
#include "InHouseLibrary/Interface/Controls/KTUIToolbarWithOverlay.h"
#include "InHouseLibrary/Interface/Controls/KTUITripleView.h"
#include "InHouseLibrary/Interface/Controls/Pickers/KTUICountDownPicker.h"
#include "InHouseLibrary/Interface/Controls/Pickers/KTUIDatePicker.h"
#include "InHouseLibrary/Interface/Controls/Progress/KTUICircularProgressView.h"
#include "Platform/Formats/DatePattern.h"
#include "Platform/Interface/TextScale.h"

#include "Tests/Support/InterfaceTest.h"

#include <QLineEdit>
#include <QScrollBar>
#include <QTableView>
#include <QTimeEdit>
#include <QToolButton>

#include <thread>

namespace {

class SmallViewsTest : public InterfaceTest {};

TEST_F(SmallViewsTest, AButtonCanBePressedBesideIt) {
    int pressed = 0;
    auto *button = KTUIButton::buttonWithTitle(
        "Mark", [&] { ++pressed; }, {100, 100, 40, 20}, {KTUIButton::Style::Outline});
    show(button);
    const auto click = [&](const QPoint &place) {
        QWidget *hit = window->childAt(place) ? window->childAt(place) : window.get();
        QTest::mouseClick(hit, Qt::LeftButton, {}, hit->mapFrom(window.get(), place));
        return std::exchange(pressed, 0);
    };
    EXPECT_EQ(click({91, 91}), 0);
    button->setTouchInsets({-10, -10, -10, -10});
    EXPECT_EQ(click({91, 91}), 1);
    EXPECT_EQ(click({120, 110}), 1);
    EXPECT_EQ(click({89, 110}), 0);
    button->setTouchInsets({10, 0, 0, 0});
    EXPECT_EQ(click({105, 110}), 0);
    EXPECT_EQ(click({115, 110}), 1);
    button->setTouchInsets({-10, -10, -10, -10});
    button->hide();
    EXPECT_EQ(click({91, 91}), 0);
}

TEST_F(SmallViewsTest, TheRingFollowsAProgressOfAnotherThread) {
    auto *ring = new KTUICircularProgressView;
    show(ring);
    auto progress = KTNSProgress::progress();
    progress->setMaxProgress(1000);
    ring->setProgress(progress);
    std::thread([&] {
        for (int step = 1; step <= 500; ++step)
            progress->setCurrentProgress(float(step));
    }).join();
    settle();
    EXPECT_EQ(ring->percentProgress(), 0.5);
    EXPECT_EQ(ring->accessibleValue(), "50%");
    // The half that is done is the right one.
    const QImage image = ring->grab().toImage();
    EXPECT_NE(image.pixelColor(image.width() - 2, image.height() / 2),
        image.pixelColor(image.width() / 2, image.height() / 2));

    auto other = KTNSProgress::progress();
    ring->setProgress(other);
    progress->setCurrentProgress(900);
    settle();
    EXPECT_EQ(ring->percentProgress(), 0);
    other->setCurrentProgress(1);
    delete ring; // With news on its way.
    settle();
    progress->setProgressFinishedWithError();
    other->setProgressFinishedWithError();
}

TEST_F(SmallViewsTest, PagesTurnByClickKeyAndSwipeUntilTheEnd) {
    auto *pages = new KTUIPageControl;
    pages->setNumberOfPages(3);
    pages->setGeometry(0, 0, 200, 44);
    show(pages);
    QList<int> turned;
    pages->addHandler(Control::ValueChanged, [&] { turned << pages->currentPage(); });
    QTest::mouseClick(pages, Qt::LeftButton, {}, {190, 22});
    QTest::keyClick(pages, Qt::Key_Right);
    QTest::keyClick(pages, Qt::Key_Right);
    drag(pages, {100, 22}, {20, 22});
    EXPECT_EQ(turned, (QList<int>{1, 2, 1}));
    pages->setNumberOfPages(1);
    EXPECT_EQ(pages->currentPage(), 0);
}

TEST_F(SmallViewsTest, BarsStandAboveAndBelow) {
    auto *label = new KTUILabel("Text");
    const QSize bare = label->sizeHint();
    label->setContentInset({1, 2, 3, 4});
    EXPECT_EQ(label->sizeHint(), bare + QSize(4, 6));

    auto *triple = new KTUITripleView;
    triple->setGeometry(0, 0, 300, 400);
    show(triple);
    triple->setTopView(new QWidget);
    triple->setMainView(label);
    triple->setBottomView(new QWidget);
    EXPECT_EQ(label->geometry(), QRect(0, 44, 300, 312));
    triple->resize(400, 300);
    EXPECT_EQ(label->geometry(), QRect(0, 32, 400, 224));
    EXPECT_TRUE(triple->isLoadingViewHidden());
    triple->setLoadingViewHidden(false);
    EXPECT_FALSE(triple->isLoadingViewHidden());

    auto *bar = new KTUIToolbarWithOverlay;
    auto *overlay = new QWidget;
    overlay->setMinimumHeight(30);
    const int low = bar->sizeHint().height();
    bar->setOverlay(overlay);
    EXPECT_EQ(bar->sizeHint().height(), low + 31);
    bar->resize(300, low + 31);
    show(bar);
    EXPECT_EQ(overlay->geometry(), QRect(0, 0, 300, 30));
    EXPECT_EQ(bar->toolbar()->y(), 31);
    bar->setOverlayHidden(true);
    EXPECT_EQ(bar->sizeHint().height(), low);
}

TEST_F(SmallViewsTest, LargeTextsLeaveTheWholeWeekInSight) {
    Theme::setTextScale(2);
    auto *picker = new KTUIDatePicker;
    picker->resize(326, 400);
    show(picker);
    auto *days = picker->findChild<QTableView *>("qt_calendar_calendarview");
    EXPECT_EQ(days->horizontalScrollBar()->maximum(), 0);
    Theme::setTextScale(1);
}

TEST_F(SmallViewsTest, TheCalendarCountsAsDatesDo) {
    QLocale::setDefault(QLocale(QLocale::Persian, QLocale::Iran));
    KTUIDatePicker picker;
    picker.setDate(Date::fromDateTime(QDateTime(QDate(2026, 12, 27), QTime(11, 30))));
    EXPECT_EQ(picker.findChild<QToolButton *>("qt_calendar_yearbutton")->text(), "۱۴۰۵");
}

TEST_F(SmallViewsTest, ThePickerWritesTimesAsDatesDoWhereNoLanguageIsSet) {
    QLocale::setDefault(QLocale::c());
    const Date evening = Date::fromDateTime(QDateTime(QDate(2026, 12, 27), QTime(18, 0)));
    KTUIDatePicker picker;
    picker.setDate(evening);
    EXPECT_EQ(picker.findChild<QTimeEdit *>()->text().simplified(),
        DatePattern::styled(DatePattern::Style::None, DatePattern::Style::Short).text(evening).simplified());
}

TEST_F(SmallViewsTest, ThePickerTakesATypedEvening) {
    QLocale::setDefault(QLocale(QLocale::English, QLocale::UnitedStates));
    auto *picker = new KTUIDatePicker;
    picker->setDate(Date::fromDateTime(QDateTime(QDate(2026, 11, 15), QTime(11, 30))));
    show(picker);
    auto *time = picker->findChild<QTimeEdit *>();
    time->setFocus();
    time->setSelectedSection(QTimeEdit::HourSection);
    QTest::keyClicks(time, "8:05 PM");
    EXPECT_EQ(picker->date().toDateTime().time(), QTime(20, 5));
}

TEST_F(SmallViewsTest, AWholeTimeCanBeTypedWhereverTheFieldWasClicked) {
    const QLocale german(QLocale::German), finnish(QLocale::Finnish),
        american(QLocale::English, QLocale::UnitedStates), canadian(QLocale::French, QLocale::Canada);
    const struct {
        QLocale language;
        QString typed;
        QTime time;
    } cases[] = {
        {german, u"14:05"_s, QTime(14, 5)},
        {german, u"9:30"_s, QTime(9, 30)},
        {german, u"14.05"_s, QTime(14, 5)},
        {german, u"14:0515:30"_s, QTime(15, 30)},
        {finnish, u"14.05"_s, QTime(14, 5)},
        {finnish, u"9.30"_s, QTime(9, 30)},
        {canadian, u"14 h 05"_s, QTime(14, 5)},
        {canadian, u"14h05"_s, QTime(14, 5)},
        {american, u"2:05 pm"_s, QTime(14, 5)},
        {american, u"12:15 am"_s, QTime(0, 15)},
    };
    for (const auto &[language, typed, time] : cases)
        for (const double place : {0.3, 0.5, 0.6, 0.75})
            for (const bool selectsAll : {false, true}) {
                QLocale::setDefault(language);
                auto *picker = new KTUIDatePicker;
                picker->setDate(Date::fromDateTime(QDateTime(QDate(2026, 11, 15), QTime(2, 47))));
                show(picker);
                auto *field = picker->findChild<QTimeEdit *>();
                auto *text = field->findChild<QLineEdit *>();
                QTest::mouseClick(
                    text, Qt::LeftButton, {}, QPoint(int(text->width() * place), text->height() / 2));
                settle();
                if (selectsAll)
                    QTest::keyClick(field, Qt::Key_A, Qt::ControlModifier);
                QTest::keyClicks(field, typed);
                EXPECT_EQ(picker->date().toDateTime().time(), time)
                    << qPrintable(typed) << " " << place << " " << selectsAll << " "
                    << qPrintable(field->text());
            }
}

TEST_F(SmallViewsTest, PickersTakeDigitsAfterOneClick) {
    // There the minutes stand right of the middle.
    QLocale::setDefault(QLocale(QLocale::German));
    auto *length = new KTUICountDownPicker;
    length->setCountDownDuration(3661);
    auto *date = new KTUIDatePicker;
    date->setDate(Date::fromDateTime(QDateTime(QDate(2026, 11, 15), QTime(11, 30))));
    date->move(0, 200);
    const auto clickAndType = [](QWidget *picker, const QString &name, const QString &digits) {
        for (auto *box : picker->findChildren<QAbstractSpinBox *>())
            if (box->accessibleName() == name) {
                auto *text = box->findChild<QLineEdit *>();
                QTest::mouseClick(
                    text, Qt::LeftButton, {}, QPoint(text->width() / 2 + 8, text->height() / 2));
                settle();
                QTest::keyClicks(box, digits);
            }
    };
    show(length);
    show(date);
    clickAndType(length, "Minutes", "24");
    EXPECT_EQ(length->countDownDuration(), 3600 + 24 * 60 + 1);
    clickAndType(date, "Time", "45");
    EXPECT_EQ(date->date().toDateTime().time(), QTime(11, 45));
    // The keyboard stays where it is, and with it a phone's.
    window->setFocusPolicy(Qt::ClickFocus);
    for (auto *widget : date->findChildren<QWidget *>())
        if (widget->accessibleName() == "More: Time")
            QTest::mouseClick(widget, Qt::LeftButton);
    EXPECT_EQ(date->date().toDateTime().time(), QTime(11, 46));
    EXPECT_TRUE(date->findChild<QTimeEdit *>()->hasFocus());
    for (auto *button : date->findChildren<QToolButton *>())
        EXPECT_FALSE(button->accessibleName().isEmpty() && button->text().isEmpty())
            << qPrintable(button->objectName());
}

} // namespace
