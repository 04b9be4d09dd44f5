#pragma once

#include "InHouseLibrary/Interface/Controls/StateImages.h"
#include "Platform/Interface/Slider.h"
#include "Platform/Kernel/MainLoop.h"

/// A slider whose parts can have pictures and colours of their own. Only its thumb is dragged.
class KTUISlider : public Slider {
public:
    enum class Part { Thumb, MinimumTrack, MaximumTrack };
    enum class Pan { Began, Changed, Ended, Cancelled };

    using Slider::setValue;
    using Slider::Slider;
    /// A way over the whole range takes a second.
    void setValue(double value, bool animated);
    /// How much one step changes at most, by the keyboard too; 0 for a twentieth of the range.
    double maximumStepValue() const { return m_maximumStep; }
    void setMaximumStepValue(double step) { m_maximumStep = step; }

    // Pictures are made for a slider that lies; an upright one turns them.
    void setImage(Part part, const InterfaceImage &image, unsigned state = Normal);
    const InterfaceImage &image(Part part, unsigned state = Normal) const;
    /// An invalid colour means the usual one.
    void setTintColor(Part part, const QColor &color);
    QColor tintColor(Part part) const { return m_tints[int(part)]; }
    /// Beside the track's ends.
    void setMinimumValueImage(const InterfaceImage &image);
    void setMaximumValueImage(const InterfaceImage &image);
    /// Leaves the track alone, which still shows the value.
    void setThumbInvisible(bool isInvisible);

    /// Moves the value with a movement somewhere else, a remote control's for example: the faster, the
    /// further, and on after its end. `translation` is that since the beginning, in points; `velocity` is in
    /// points for each second.
    void panGesture(Pan state, double translation, double velocity);

    QRectF trackRect(const QRectF &bounds) const override;
    QRectF thumbRect(const QRectF &bounds, const QRectF &track, double value) const override;
    QString accessibleValue() const override;
    std::optional<Range> accessibleRange() const override;

protected:
    void paintEvent(QPaintEvent *event) override;
    void paintTrack(QPainter &painter, const QRectF &track, const QRectF &thumb) override;
    void paintThumb(QPainter &painter, const QRectF &thumb) override;
    /// A stretch of the track, with the picture or, without one, the colour.
    void paintPart(
        QPainter &painter, const QRectF &rect, const InterfaceImage &image, const QColor &color) const;
    /// The track's end on the minimum's side up to a place, or from there on.
    QRectF trackPart(const QRectF &track, const QPointF &place, bool isBefore) const;
    bool beginTracking(const Touch &touch) override;
    void trackingBegan(const Touch &) override {}
    bool continueTracking(const Touch &touch) override;
    void keyPressEvent(QKeyEvent *event) override;

private:
    void moveByUser(double value);
    StateImages m_images[3];
    QColor m_tints[3];
    InterfaceImage m_minimumImage, m_maximumImage;
    double m_maximumStep = 0, m_translation = 0, m_valueBeforePan = 0, m_velocity = 0;
    bool m_isThumbInvisible = false, m_isPanning = false;
    Timer m_deceleration;
};
