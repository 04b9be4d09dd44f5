#pragma once

#include "Platform/Interface/Animation.h"
#include "Platform/Interface/Control.h"
#include "Platform/Interface/Theme.h"

/// One value on a track. Values are doubles.
///
/// A click on the track moves the thumb there and begins a drag; in a list, a finger does so on lifting or by
/// moving sideways. Until the drag ends, values that code sets
/// don't move the thumb: they are kept for the case that the drag is cancelled. ValueChanged comes while
/// dragging, or, for a slider that isn't continuous, once at the end if the value is another.
class Slider : public Control {
public:
    explicit Slider(QWidget *parent = nullptr);

    double value() const { return m_value; }
    /// Clamped to the range. The thumb takes `seconds` to get there.
    void setValue(double value, double seconds = 0);
    double minimumValue() const { return m_minimum; }
    double maximumValue() const { return m_maximum; }
    void setMinimumValue(double minimum) { setRange(minimum, m_maximum); }
    void setMaximumValue(double maximum) { setRange(m_minimum, maximum); }
    virtual void setRange(double minimum, double maximum);
    bool isContinuous() const { return m_isContinuous; }
    void setContinuous(bool isContinuous) { m_isContinuous = isContinuous; }
    /// What an arrow key adds; 0 for a hundredth of the range.
    void setStep(double step) { m_step = step; }
    double step() const;
    Qt::Orientation orientation() const { return m_orientation; }
    void setOrientation(Qt::Orientation orientation);
    /// Of the thumb and the track before it.
    void setColor(Theme::Color color);
    Theme::Color color() const { return m_color; }
    /// Where the thumb goes for a value that the user drags it to. Everywhere, without one.
    void setStops(std::function<double(double)> stopFor) { m_stopFor = std::move(stopFor); }
    /// Where nothing has a place yet.
    void setThumbHidden(bool isHidden);

    // Geometry that subclasses may change. Lengths along the track run from the minimum's end.
    virtual QRectF trackRect(const QRectF &bounds) const;
    virtual QRectF thumbRect(const QRectF &bounds, const QRectF &track, double value) const;
    QRectF currentTrackRect() const { return trackRect(QRectF(rect())); }
    QRectF currentThumbRect() const;
    /// The value whose thumb would be centred there.
    double valueAt(const QPointF &point) const;
    /// How much the value changes while the thumb moves by one pixel; 0 where it can't move.
    double valuePerPoint() const;

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;
    void activate() override;
    QAccessible::Role accessibleRole() const override { return QAccessible::Slider; }
    std::optional<Range> accessibleRange() const override;
    void adjustTo(double value) override;

protected:
    /// The value of the running drag; sends ValueChanged if the slider is continuous.
    void setTrackedValue(double value);
    /// After each change, by whatever means.
    virtual void valueDidChange() {}
    /// Marks lie beneath the track, so that only their tips show.
    virtual void paintBeneathTrack(QPainter &, const QRectF &) {}
    virtual void paintTrack(QPainter &painter, const QRectF &track, const QRectF &thumb);
    virtual void paintThumb(QPainter &painter, const QRectF &thumb);

    bool isOnThumb(const Touch &touch) const;
    bool beginTracking(const Touch &touch) override;
    void trackingBegan(const Touch &touch) override;
    bool continueTracking(const Touch &touch) override;
    void endTracking(const Touch &touch) override;
    void trackingCancelled() override;
    bool yieldsToScrolling() const override { return m_isUndecided; }
    void keyPressEvent(QKeyEvent *event) override;
    void paintEvent(QPaintEvent *event) override;

private:
    double clamped(double value) const;
    void store(double value);
    bool isReversed() const;
    double distanceToThumb(const QPointF &point) const;

    double m_value = 0, m_shownValue = 0, m_minimum = 0, m_maximum = 1, m_step = 0;
    double m_valueBefore = 0, m_grip = 0;
    QPointF m_begin;
    std::optional<double> m_valueMeanwhile;
    std::function<double(double)> m_stopFor;
    Qt::Orientation m_orientation = Qt::Horizontal;
    Theme::Color m_color = Theme::Color::Accent;
    bool m_isContinuous = true, m_isThumbHidden = false;
    // A finger on the track, inside a list, may want to scroll it.
    bool m_isUndecided = false;
    Animation m_animation;
};
