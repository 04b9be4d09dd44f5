#pragma once

#include <QWidget>

#include <array>

class PickerField;
class QSpinBox;

/// Chooses a duration in hours, minutes and seconds. Main thread only.
class KTUICountDownPicker : public QWidget {
public:
    explicit KTUICountDownPicker(QWidget *parent = nullptr);

    /// How many values each column has: 24, 60 and 60 at first. Without hours there is no column for them.
    void setCounts(int hours, int minutes, int seconds);
    /// Offers durations up to this one, and no more columns than they need. Keeps what is chosen.
    void setMaxCountDownDuration(double seconds);
    double countDownDuration() const;
    /// Longer ones than it offers become the longest.
    void setCountDownDuration(double seconds);

private:
    std::array<QSpinBox *, 3> m_boxes;
    std::array<PickerField *, 3> m_fields;
};
