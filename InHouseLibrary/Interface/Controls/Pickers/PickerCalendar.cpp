#include "InHouseLibrary/Interface/Controls/Pickers/PickerCalendar.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Formats/DatePattern.h"
#include "Platform/Interface/Accessibility.h"
#include "Platform/Interface/Control.h"
#include "Platform/Interface/DeviceIdiom.h"
#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/Icon.h"
#include "Platform/Interface/TextScale.h"
#include "Platform/Interface/Theme.h"

#include <QAbstractSpinBox>
#include <QEvent>
#include <QHeaderView>
#include <QKeyEvent>
#include <QMenu>
#include <QMouseEvent>
#include <QTableView>
#include <QTextCharFormat>
#include <QToolButton>

using Theme::Color;

namespace {
constexpr double MostTextSize = 17, MostDaySize = 24;
constexpr int Height = 276, Rows = 8, DaySize = 32;

/// How much more room each day has for enlarged texts.
double extraSize() {
    return 8 * std::max(0.0, Theme::textScale() - 1);
}
} // namespace

PickerCalendar::PickerCalendar() {
    setCalendar(DatePattern::calendar());
    setVerticalHeaderFormat(NoVerticalHeader);
    setHorizontalHeaderFormat(ShortDayNames);
    setFirstDayOfWeek(locale().firstDayOfWeek());
    // After a press, keys that are meant to scroll on would choose another day.
    setFocusPolicy(Qt::TabFocus);
    if (auto *days = findChild<QTableView *>(u"qt_calendar_calendarview"_s)) {
        days->viewport()->installEventFilter(this);
        // The days themselves are only numbers.
        const auto name = [this, days] {
            days->setAccessibleName(locale().toString(selectedDate(), QLocale::LongFormat, calendar()));
            if (days->hasFocus())
                Accessibility::announce(days->accessibleName());
        };
        connect(this, &QCalendarWidget::selectionChanged, days, name);
        name();
    }
    // Qt's own only turn the page, like the arrows, and the date would stay what it was.
    if (const auto *year = findChild<QAbstractSpinBox *>(u"qt_calendar_yearedit"_s))
        connect(year, &QAbstractSpinBox::editingFinished, this, [this] {
            // Who has only leafed through, and typed no year, has chosen nothing.
            if (yearShown() != selectedDate().year(calendar()))
                chooseShownMonth();
        });
    if (const auto *month = findChild<QToolButton *>(u"qt_calendar_monthbutton"_s); month && month->menu())
        connect(month->menu(), &QMenu::triggered, this, &PickerCalendar::chooseShownMonth);
    dress();
}

void PickerCalendar::chooseShownMonth() {
    const int day =
        std::min(selectedDate().day(calendar()), calendar().daysInMonth(monthShown(), yearShown()));
    setSelectedDate(QDate(yearShown(), monthShown(), day, calendar()));
}

void PickerCalendar::dress() {
    // A finger needs more room.
    const bool isPhone = deviceIdiom() == DeviceIdiom::Phone;
    setFixedHeight((isPhone ? Rows * Theme::TouchSize : Height) + int(Rows * extraSize()));
    for (const char *name : {"qt_calendar_prevmonth", "qt_calendar_nextmonth", "qt_calendar_monthbutton",
             "qt_calendar_yearbutton"})
        if (auto *button = findChild<QToolButton *>(QString::fromLatin1(name)); button && isPhone)
            button->setMinimumSize(Theme::TouchSize, Theme::TouchSize);
    // Seven names of days stand side by side even on a phone.
    setFont(Theme::font(std::min(14.0, MostTextSize / Theme::textScale())));
    fitNamesOfDays();
    // The bar would have the colours of what is selected, and the days a square behind the chosen one.
    if (auto *bar = findChild<QWidget *>(u"qt_calendar_navigationbar"_s)) {
        bar->setBackgroundRole(QPalette::Base);
        QPalette palette = bar->palette();
        palette.setColor(QPalette::HighlightedText, Theme::color(Color::Label));
        bar->setPalette(palette);
    }
    if (auto *days = findChild<QTableView *>(u"qt_calendar_calendarview"_s)) {
        // Else it follows the font, and the week is wider than a phone.
        days->horizontalHeader()->setMinimumSectionSize(1);
        QPalette palette = days->palette();
        palette.setColor(QPalette::Highlight, Qt::transparent);
        days->setPalette(palette);
    }
    // The month's arrow would look like a comma behind it.
    if (auto *month = findChild<QToolButton *>(u"qt_calendar_monthbutton"_s))
        month->setStyleSheet(
            u"QToolButton { color: %1; border: none; padding: 0 6px }"
            "QToolButton::menu-indicator { image: none }"_s.arg(Theme::color(Color::Label).name()));
    QTextCharFormat day;
    day.setForeground(Theme::color(Color::SecondaryLabel));
    day.setBackground(Theme::color(Color::Background));
    setHeaderTextFormat(day);
    for (int weekday = Qt::Monday; weekday <= Qt::Sunday; ++weekday)
        setWeekdayTextFormat(Qt::DayOfWeek(weekday), day);
    const bool isMirrored = layoutDirection() == Qt::RightToLeft;
    const std::tuple<const char *, const char *, bool> arrows[] = {
        {"qt_calendar_prevmonth", "PickerPreviousMonth", !isMirrored},
        {"qt_calendar_nextmonth", "PickerNextMonth", isMirrored}};
    for (const auto &[name, words, isLeft] : arrows) {
        auto *button = findChild<QToolButton *>(QString::fromLatin1(name));
        if (!button)
            continue;
        button->setIcon(Icon::icon(isLeft ? u"chevron-left"_s : u"chevron-right"_s));
        button->setAccessibleName(localizedText(QString::fromLatin1(words)));
    }
}

// Only what has the keyboard turns with the wheel: who scrolls past it doesn't mean it.
bool PickerCalendar::eventFilter(QObject *watched, QEvent *event) {
    const auto *days = findChild<QTableView *>(u"qt_calendar_calendarview"_s);
    if (event->type() == QEvent::Wheel && days && !days->hasFocus()) {
        event->ignore();
        return true;
    }
    const auto type = event->type();
    if ((type == QEvent::MouseButtonPress || type == QEvent::MouseMove ||
            type == QEvent::MouseButtonRelease) &&
        scrollsList(static_cast<QMouseEvent *>(event))) {
        event->ignore();
        return true;
    }
    // The press that ends the typing of a year is meant for what it meets.
    return QCalendarWidget::eventFilter(watched, event) && event->type() != QEvent::MouseButtonPress;
}

bool PickerCalendar::scrollsList(const QMouseEvent *event) {
    if (event->type() == QEvent::MouseButtonPress) {
        m_pressPlace = event->position();
        m_isScrolling = false;
    }
    const QPointF way = event->position() - m_pressPlace;
    if (event->type() == QEvent::MouseMove && Control::isFinger(event) && std::abs(way.y()) > Touch::Slop &&
        std::abs(way.y()) > std::abs(way.x()))
        m_isScrolling = true;
    return m_isScrolling;
}

// The days ignore the keys that have moved them, and a list around would move its rows by them, too.
void PickerCalendar::keyPressEvent(QKeyEvent *event) {
    const bool isWay = event->key() >= Qt::Key_Home && event->key() <= Qt::Key_PageDown;
    if (!isWay || (event->modifiers() & ~Qt::KeypadModifier))
        QCalendarWidget::keyPressEvent(event);
}

void PickerCalendar::resizeEvent(QResizeEvent *event) {
    QCalendarWidget::resizeEvent(event);
    fitNamesOfDays();
}

/// Names that would be cut off have their first letter alone.
void PickerCalendar::fitNamesOfDays() {
    constexpr int Days = 7, Margins = 8;
    const QFontMetrics metrics(font());
    int widest = 0;
    for (int day = Qt::Monday; day <= Qt::Sunday; ++day)
        widest = std::max(widest, metrics.horizontalAdvance(locale().dayName(day, QLocale::ShortFormat)));
    setHorizontalHeaderFormat(widest + Margins > width() / Days ? SingleLetterDayNames : ShortDayNames);
}

void PickerCalendar::changeEvent(QEvent *event) {
    QCalendarWidget::changeEvent(event);
    if (event->type() == QEvent::PaletteChange)
        dress();
}

void PickerCalendar::paintCell(QPainter *painter, const QRect &rect, QDate date) const {
    const bool isChosen = date == selectedDate();
    const bool isPossible =
        date >= minimumDate() && date <= maximumDate() && date.month(calendar()) == monthShown();
    const double size = DaySize + extraSize();
    QRectF ground({}, QSizeF(size, size));
    ground.moveCenter(QRectF(rect).center());
    const auto *days = findChild<QTableView *>(u"qt_calendar_calendarview"_s);
    if (isChosen && days->hasFocus() && window()->testAttribute(Qt::WA_KeyboardFocusChange)) {
        // The ring has no room around the day.
        ground.adjust(4, 4, -4, -4);
        drawFocusRing(*painter, ground, ground.width() / 2);
    }
    if (isChosen)
        fillRounded(*painter, ground, ground.width() / 2, Theme::color(Color::Accent));
    const Color color = isChosen                       ? Color::OnAccent
                        : !isPossible                  ? Color::TertiaryLabel
                        : date == QDate::currentDate() ? Color::Accent
                                                       : Color::Label;
    drawText(*painter, rect, locale().toString(date.day(calendar())),
        Theme::font(
            std::min(15.0, MostDaySize / Theme::textScale()), isChosen ? QFont::DemiBold : QFont::Normal),
        Theme::color(color), Qt::AlignCenter);
}
