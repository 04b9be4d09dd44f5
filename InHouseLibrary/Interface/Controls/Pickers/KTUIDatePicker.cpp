#include "InHouseLibrary/Interface/Controls/Pickers/KTUIDatePicker.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Controls/Pickers/PickerCalendar.h"
#include "InHouseLibrary/Interface/Controls/Pickers/PickerField.h"

#include <QKeyEvent>
#include <QLineEdit>
#include <QRegularExpression>
#include <QScopedValueRollback>
#include <QTimeEdit>
#include <QVBoxLayout>

namespace {

/// Takes a time as people type it, wherever they have clicked: what stands before a colon is the hour.
class TypedTime : public QObject {
public:
    explicit TypedTime(QTimeEdit *time)
        : QObject(time)
        , m_time(time)
        , m_text(time->findChild<QLineEdit *>()) {
        static const QRegularExpression betweenHourAndMinutes(u"[hH]+(.*?)m"_s);
        m_separators += betweenHourAndMinutes.match(time->displayFormat()).captured(1);
        m_time->installEventFilter(this);
        m_text->installEventFilter(this);
    }

protected:
    bool eventFilter(QObject *, QEvent *event) override {
        if (event->type() == QEvent::FocusIn || event->type() == QEvent::MouseButtonPress) {
            m_hour.reset();
            m_minutesToCome = 0;
        }
        if (event->type() != QEvent::KeyPress)
            return false;
        const QString typed = static_cast<QKeyEvent *>(event)->text();
        if (!typed.isEmpty() && typed[0].isDigit()) {
            takeDigit(typed[0].digitValue());
        } else if (!typed.isEmpty() && m_separators.contains(typed[0])) {
            beginMinutes();
            return true;
        }
        // After the last digit of "8:05 PM", it would replace the letters.
        return typed == u" " && m_time->currentSection() == QTimeEdit::AmPmSection;
    }

private:
    void takeDigit(int digit) {
        // Who has selected all of it types all of it; and "AM" takes no digits.
        if (m_text->selectedText() == m_text->text() || m_time->currentSection() == QTimeEdit::AmPmSection)
            m_time->setSelectedSection(QTimeEdit::HourSection);
        if (m_time->currentSection() == QTimeEdit::HourSection) {
            m_hour.reset();
            m_minutesToCome = 2;
        } else if (m_minutesToCome > 0) {
            --m_minutesToCome;
        } else {
            m_hour = (m_hour.value_or(0) * 10 + digit) % 100;
        }
    }
    void beginMinutes() {
        if (m_hour && *m_hour < 24) {
            const bool isAfternoon = m_time->time().hour() >= 12;
            const bool hasHalves = m_time->displayedSections() & QTimeEdit::AmPmSection;
            const int hour = hasHalves && *m_hour <= 12 ? *m_hour % 12 + 12 * isAfternoon : *m_hour;
            m_time->setTime(QTime(hour, 0));
            m_minutesToCome = 2;
        }
        m_hour.reset();
        m_time->setSelectedSection(QTimeEdit::MinuteSection);
    }

    QTimeEdit *const m_time;
    QLineEdit *const m_text;
    QString m_separators = u":."_s;
    /// Typed at the minutes, though none were to come.
    std::optional<int> m_hour;
    int m_minutesToCome = 0;
};

} // namespace

KTUIDatePicker::KTUIDatePicker(QWidget *parent)
    : QWidget(parent)
    , m_calendar(new PickerCalendar)
    , m_time(new QTimeEdit) {
    // Dates that follow no language are written as in English.
    const QLocale language = locale().language() == QLocale::C ? QLocale(QLocale::English) : locale();
    m_time->setDisplayFormat(language.timeFormat(QLocale::ShortFormat).remove(u":ss"_s));
    m_time->setWrapping(true);
    new TypedTime(m_time);
    m_time->setAccessibleName(localizedText(u"PickerTime"_s));
    m_timeField = new PickerField(m_time, Qt::Horizontal);
    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(8, 4, 8, 4);
    column->setSpacing(0);
    column->addWidget(m_calendar);
    column->addWidget(m_timeField, 0, Qt::AlignHCenter);
    setDate(Date::now());
    connect(m_calendar, &QCalendarWidget::selectionChanged, this, [this] { userChanged(); });
    connect(m_time, &QTimeEdit::timeChanged, this, [this] { userChanged(); });
}

void KTUIDatePicker::setMode(Mode mode) {
    m_calendar->setVisible(mode != Mode::Time);
    m_timeField->setVisible(mode != Mode::Date);
}

void KTUIDatePicker::setDate(Date date) {
    const QScopedValueRollback setting(m_isSetting, true);
    m_date = std::clamp(date, m_minimum, std::max(m_minimum, m_maximum));
    const QDateTime shown = m_date.toDateTime();
    m_calendar->setSelectedDate(shown.date());
    m_time->setTime(shown.time());
}

void KTUIDatePicker::setMinimumDate(Date date) {
    m_minimum = date;
    const QScopedValueRollback setting(m_isSetting, true);
    m_calendar->setMinimumDate(date.toDateTime().date());
    setDate(m_date);
}

void KTUIDatePicker::setMaximumDate(Date date) {
    m_maximum = date;
    const QScopedValueRollback setting(m_isSetting, true);
    m_calendar->setMaximumDate(date.toDateTime().date());
    setDate(m_date);
}

void KTUIDatePicker::takeKeyboard() {
    QWidget *first = m_calendar->isVisibleTo(this) ? static_cast<QWidget *>(m_calendar) : m_time;
    first->setFocus(Qt::TabFocusReason);
}

void KTUIDatePicker::userChanged() {
    if (m_isSetting)
        return;
    const QTime time = m_time->time();
    setDate(Date::fromDateTime(QDateTime(m_calendar->selectedDate(), QTime(time.hour(), time.minute()))));
    if (m_changed)
        m_changed();
}
