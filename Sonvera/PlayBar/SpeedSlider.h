#pragma once

#include "InHouseLibrary/Interface/Controls/Sliders/KTUISliderWithMarks.h"

/// Chooses how fast a memo plays, in tenths of its own speed.
class SpeedSlider : public KTUISliderWithMarks {
public:
    explicit SpeedSlider(QWidget *parent = nullptr);

    /// "1.5×"
    static QString textForSpeed(double speed);

    QRectF trackRect(const QRectF &bounds) const override;
    QString accessibleValue() const override { return textForSpeed(value()); }

protected:
    void paintEvent(QPaintEvent *event) override;
};
