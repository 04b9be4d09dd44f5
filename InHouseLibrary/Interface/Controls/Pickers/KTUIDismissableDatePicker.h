#pragma once

#include "InHouseLibrary/Interface/Controls/Pickers/KTUICountDownPicker.h"
#include "InHouseLibrary/Interface/Controls/Pickers/KTUIDatePicker.h"
#include "Platform/Interface/Animation.h"

#include <memory>

class KTUIDismissableDatePicker;

/// Hears what the user decided. The picker stays until its owner takes it away.
class KTUIDismissableDatePickerDelegate {
public:
    virtual ~KTUIDismissableDatePickerDelegate() = default;
    virtual void datePickerDidCancel(KTUIDismissableDatePicker *) = 0;
    virtual void datePickerDidPickDate(KTUIDismissableDatePicker *, Date date) = 0;
    virtual void datePickerDidPickTimer(KTUIDismissableDatePicker *, double seconds) = 0;
};

/// A panel with Cancel and Done above a date picker or a count-down picker. Main thread only.
class KTUIDismissableDatePicker : public QWidget {
public:
    explicit KTUIDismissableDatePicker(QWidget *parent = nullptr);

    KTUIDatePicker *datePicker() const { return m_datePicker; }
    KTUICountDownPicker *timerPicker() const { return m_timerPicker; }
    /// The date picker at first.
    bool displayTimerPicker() const { return m_displaysTimer; }
    void setDisplayTimerPicker(bool displays);
    /// 0 while dates are chosen. Setting it turns to durations.
    double countDownDuration() const { return m_displaysTimer ? m_timerPicker->countDownDuration() : 0; }
    void setCountDownDuration(double seconds);
    void setDelegate(std::weak_ptr<KTUIDismissableDatePickerDelegate> delegate) {
        m_delegate = std::move(delegate);
    }

    // What Cancel and Done do.
    void cancelAction();
    void dismissAction();

    /// Slides up from the lower edge, above everything that the window shows.
    void presentInWindow(QWidget *window, bool animated = true);
    void presentInView(QWidget *container, bool animated = true);
    /// Slides back and leaves its container.
    void dismissAnimated(bool animated);
    QSize sizeHint() const override;

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    void slide(int from, int to, bool animated, std::function<void()> end = {});

    KTUIDatePicker *m_datePicker;
    KTUICountDownPicker *m_timerPicker;
    std::weak_ptr<KTUIDismissableDatePickerDelegate> m_delegate;
    Animation m_animation;
    bool m_displaysTimer = false;
};
