#pragma once

#include "Platform/Interface/Control.h"

/// The large time of a recording: light digits of equal width, as large as fits.
class RecordingTimeView : public Control {
public:
    explicit RecordingTimeView(QWidget *parent = nullptr);
    void setSeconds(double seconds);
    /// Of its digits in full size.
    static int fullHeight(bool isCompact);

    QAccessible::Role accessibleRole() const override { return QAccessible::StaticText; }
    QString accessibleValue() const override;

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    double m_seconds = 0;
    QString m_text;
};
