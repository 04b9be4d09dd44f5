#pragma once

#include "Platform/Kernel/Date.h"

#include <QWidget>

#include <functional>

class PickerCalendar;
class PickerField;
class QTimeEdit;

/// Chooses a day, a time of day or both. Main thread only.
class KTUIDatePicker : public QWidget {
public:
    enum class Mode { Time, Date, DateAndTime };

    explicit KTUIDatePicker(QWidget *parent = nullptr);

    void setMode(Mode mode);
    /// To the minute, as shown; a date that was set comes back exactly until the user changes it.
    Date date() const { return m_date; }
    void setDate(Date date);
    void setMinimumDate(Date date);
    void setMaximumDate(Date date);
    /// Called for each change by the user.
    void setValueChangedHandler(std::function<void()> handler) { m_changed = std::move(handler); }
    void takeKeyboard();

private:
    void userChanged();

    PickerCalendar *m_calendar;
    PickerField *m_timeField;
    QTimeEdit *m_time;
    Date m_date, m_minimum = Date::distantPast(), m_maximum = Date::distantFuture();
    std::function<void()> m_changed;
    bool m_isSetting = false;
};
