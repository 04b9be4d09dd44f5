#include "InHouseLibrary/Interface/Controls/Pickers/KTUIDatePicker.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Controls/Pickers/PickerCalendar.h"
#include "InHouseLibrary/Interface/Controls/Pickers/PickerField.h"

#include <QKeyEvent>
#include <QScopedValueRollback>
#include <QTimeEdit>
#include <QVBoxLayout>

namespace {

/// Who types "8:05 PM" is at "AM" after the last digit. A space there would replace it, and the letters would
/// be refused.
class SpaceBeforeLetters : public QObject {
public:
    explicit SpaceBeforeLetters(QTimeEdit *time)
        : QObject(time)
        , m_time(time) {
        time->installEventFilter(this);
    }

protected:
    bool eventFilter(QObject *, QEvent *event) override {
        return event->type() == QEvent::KeyPress && static_cast<QKeyEvent *>(event)->key() == Qt::Key_Space &&
               m_time->currentSection() == QTimeEdit::AmPmSection;
    }

private:
    QTimeEdit *m_time;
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
    new SpaceBeforeLetters(m_time);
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

void KTUIDatePicker::userChanged() {
    if (m_isSetting)
        return;
    const QTime time = m_time->time();
    setDate(Date::fromDateTime(QDateTime(m_calendar->selectedDate(), QTime(time.hour(), time.minute()))));
    if (m_changed)
        m_changed();
}
