#include "InHouseLibrary/Interface/Controls/PickerCalendar.h"

#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/Icon.h"
#include "Platform/Interface/TextScale.h"
#include "Platform/Interface/Theme.h"

#include <QEvent>
#include <QTextCharFormat>
#include <QToolButton>

using Theme::Color;

namespace {
constexpr double MostTextSize = 17;
}

PickerCalendar::PickerCalendar() {
    setVerticalHeaderFormat(NoVerticalHeader);
    setHorizontalHeaderFormat(ShortDayNames);
    setFirstDayOfWeek(locale().firstDayOfWeek());
    setFixedHeight(276);
    dress();
}

void PickerCalendar::dress() {
    // Seven names of days stand side by side even on a phone.
    setFont(Theme::font(std::min(14.0, MostTextSize / Theme::textScale())));
    // The bar would have the colours of what is selected, and the days a square behind the chosen one.
    if (auto *bar = findChild<QWidget *>(QStringLiteral("qt_calendar_navigationbar"))) {
        bar->setBackgroundRole(QPalette::Base);
        QPalette palette = bar->palette();
        palette.setColor(QPalette::HighlightedText, Theme::color(Color::Label));
        bar->setPalette(palette);
    }
    if (auto *days = findChild<QWidget *>(QStringLiteral("qt_calendar_calendarview"))) {
        QPalette palette = days->palette();
        palette.setColor(QPalette::Highlight, Qt::transparent);
        days->setPalette(palette);
    }
    // The month's arrow would look like a comma behind it.
    if (auto *month = findChild<QToolButton *>(QStringLiteral("qt_calendar_monthbutton")))
        month->setStyleSheet(QStringLiteral("QToolButton { color: %1; border: none; padding: 0 6px }"
                                            "QToolButton::menu-indicator { image: none }")
                                 .arg(Theme::color(Color::Label).name()));
    QTextCharFormat day;
    day.setForeground(Theme::color(Color::SecondaryLabel));
    day.setBackground(Theme::color(Color::Background));
    setHeaderTextFormat(day);
    for (int weekday = Qt::Monday; weekday <= Qt::Sunday; ++weekday)
        setWeekdayTextFormat(Qt::DayOfWeek(weekday), day);
    const bool isMirrored = layoutDirection() == Qt::RightToLeft;
    const std::pair<const char *, bool> arrows[] = {
        {"qt_calendar_prevmonth", !isMirrored}, {"qt_calendar_nextmonth", isMirrored}};
    for (const auto &[name, isLeft] : arrows) {
        if (auto *button = findChild<QToolButton *>(QString::fromLatin1(name)))
            button->setIcon(
                Icon::icon(isLeft ? QStringLiteral("chevron-left") : QStringLiteral("chevron-right")));
    }
}

void PickerCalendar::changeEvent(QEvent *event) {
    QCalendarWidget::changeEvent(event);
    if (event->type() == QEvent::PaletteChange)
        dress();
}

void PickerCalendar::paintCell(QPainter *painter, const QRect &rect, QDate date) const {
    const bool isChosen = date == selectedDate();
    const bool isPossible = date >= minimumDate() && date <= maximumDate() && date.month() == monthShown();
    QRectF ground({}, QSizeF(32, 32));
    ground.moveCenter(QRectF(rect).center());
    if (isChosen)
        fillRounded(*painter, ground, 16, Theme::color(Color::Accent));
    const Color color = isChosen                       ? Color::OnAccent
                        : !isPossible                  ? Color::TertiaryLabel
                        : date == QDate::currentDate() ? Color::Accent
                                                       : Color::Label;
    drawText(*painter, rect, locale().toString(date.day()),
        Theme::font(15, isChosen ? QFont::DemiBold : QFont::Normal), Theme::color(color), Qt::AlignCenter);
}
