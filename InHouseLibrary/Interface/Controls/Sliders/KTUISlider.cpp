/*
 * Gives a slider pictures and colours of its own and moves its value by dragging, arrow keys and
 * movements made elsewhere. trackRect leaves room for the end images, thumbRect places the thumb
 * on that track, and painting splits the track at the thumb's centre. panGesture keeps its state
 * between calls and can go on by a timer after the movement has ended. Upright sliders grow
 * upwards and right-to-left ones towards the left; geometry, dragging, keys and painting each work
 * this out and have to agree.
 */
#include "InHouseLibrary/Interface/Controls/Sliders/KTUISlider.h"

#include "Platform/Interface/Drawing.h"
#include "Platform/Kernel/Format.h"

#include <QKeyEvent>

#include <cmath>

namespace {
// How far beside the thumb it can still be taken.
constexpr double ThumbReach = 10;
constexpr double FrameDuration = 1 / 60.0, Friction = 0.9 * 0.967;
constexpr double FastVelocity = 1000, MostVelocity = 4000;
} // namespace

// The way is measured to the clamped target, so a value beyond the range doesn't lengthen the
// animation: in 0 to 10, going from 8 to 50 takes 0.2 seconds.
void KTUISlider::setValue(double value, bool animated) {
    const double range = maximumValue() - minimumValue();
    const double way = std::abs(std::clamp(value, minimumValue(), maximumValue()) - this->value());
    // An empty range would divide by zero. The argument has to be a double: a bool would call this
    // method again.
    setValue(value, animated && range > 0 ? way / range : 0.0);
}

void KTUISlider::setImage(Part part, const InterfaceImage &image, unsigned state) {
    m_images[int(part)].set(image, state);
    update();
}

const InterfaceImage &KTUISlider::image(Part part, unsigned state) const {
    return m_images[int(part)].image(state);
}

void KTUISlider::setTintColor(Part part, const QColor &color) {
    m_tints[int(part)] = color;
    update();
}

void KTUISlider::setMinimumValueImage(const InterfaceImage &image) {
    m_minimumImage = image;
    update();
}

void KTUISlider::setMaximumValueImage(const InterfaceImage &image) {
    m_maximumImage = image;
    update();
}

// Changes the painting alone: the hidden thumb keeps its place, can still be dragged, and still
// parts the two stretches of the track.
void KTUISlider::setThumbInvisible(bool isInvisible) {
    m_isThumbInvisible = isInvisible;
    update();
}

QRectF KTUISlider::trackRect(const QRectF &bounds) const {
    const double first = m_minimumImage.size().width(), last = m_maximumImage.size().width();
    if (orientation() == Qt::Vertical)
        return Slider::trackRect(bounds.adjusted(0, last, 0, -first));
    const bool isReversed = layoutDirection() == Qt::RightToLeft;
    return Slider::trackRect(bounds.adjusted(isReversed ? last : first, 0, isReversed ? -first : -last, 0));
}

// A thumb with a picture stays within the track's ends: on a track of 200 points, one 20 wide at a
// quarter of the range starts 0.25 * 180 = 45 points in. An upright picture is turned, so its
// width runs along the track.
QRectF KTUISlider::thumbRect(const QRectF &bounds, const QRectF &track, double value) const {
    const InterfaceImage &thumb = image(Part::Thumb, state());
    if (thumb.isNull())
        return Slider::thumbRect(bounds, track, value);
    const QSizeF size = thumb.size();
    const double range = maximumValue() - minimumValue();
    const double part = range > 0 ? (value - minimumValue()) / range : 0;
    if (orientation() == Qt::Vertical)
        return {track.center().x() - size.height() / 2,
            track.bottom() - size.width() - (track.height() - size.width()) * part, size.height(),
            size.width()};
    const double way =
        (track.width() - size.width()) * (layoutDirection() == Qt::RightToLeft ? 1 - part : part);
    // Rounds to whole device pixels: at two pixels a point, a way of 45.3 becomes 45.5.
    const double density = devicePixelRatioF();
    return {track.left() + std::round(way * density) / density, track.center().y() - size.height() / 2,
        size.width(), size.height()};
}

QString KTUISlider::accessibleValue() const {
    return format("%1.2f", value());
}

// keyPressEvent moves by this step too. A range of 100 gives 5; a maximum step of 2 lowers that to
// 2, while one of 10 leaves it at 5.
std::optional<Control::Range> KTUISlider::accessibleRange() const {
    auto range = Slider::accessibleRange();
    range->step = (maximumValue() - minimumValue()) / 20;
    if (m_maximumStep > 0)
        range->step = std::min(range->step, m_maximumStep);
    return range;
}

// Dragging.

bool KTUISlider::beginTracking(const Touch &touch) {
    // A touch elsewhere on the track is refused before Slider sees it, so the value doesn't jump
    // there.
    const QRectF reach = currentThumbRect().adjusted(-ThumbReach, -ThumbReach, ThumbReach, ThumbReach);
    return reach.contains(touch.position) && Slider::beginTracking(touch);
}

// Adds the way since the previous touch instead of taking the finger's place, so a thumb that is
// held off its centre doesn't jump. A touch beyond the slider's ends moves nothing. Upright, y
// grows downwards, hence the minus.
bool KTUISlider::continueTracking(const Touch &touch) {
    const QPointF way = touch.position - touch.previousPosition;
    const bool isVertical = orientation() == Qt::Vertical;
    const double place = isVertical ? touch.position.y() : touch.position.x();
    if (place >= 0 && place <= (isVertical ? height() : width()))
        setTrackedValue(value() + (isVertical                                ? -way.y()
                                      : layoutDirection() == Qt::RightToLeft ? -way.x()
                                                                             : way.x()) *
                                      valuePerPoint());
    return true;
}

void KTUISlider::keyPressEvent(QKeyEvent *event) {
    const int key = event->key();
    const bool isVertical = orientation() == Qt::Vertical;
    const bool isReversed = !isVertical && layoutDirection() == Qt::RightToLeft;
    const bool isMore = key == (isVertical ? Qt::Key_Up : isReversed ? Qt::Key_Left : Qt::Key_Right);
    const bool isLess = key == (isVertical ? Qt::Key_Down : isReversed ? Qt::Key_Right : Qt::Key_Left);
    if (!isMore && !isLess)
        return Slider::keyPressEvent(event);
    // At an end, the key is for whoever is around.
    if (isMore ? value() >= maximumValue() : value() <= minimumValue())
        event->ignore();
    else
        adjustTo(value() + (isMore ? 1 : -1) * accessibleRange()->step);
}

// Compares after setting, so a movement that leaves the value as it was, at an end for example,
// sends nothing. Without continuous events, panGesture sends one when the movement is over.
void KTUISlider::moveByUser(double value) {
    const double before = this->value();
    setValue(value, 0.0);
    if (this->value() != before && isContinuous())
        sendEvents(ValueChanged);
}

void KTUISlider::panGesture(Pan state, double translation, double velocity) {
    m_deceleration.invalidate();
    if (!isEnabled() || isTracking())
        return;
    // A movement whose beginning was not taken, because the slider was disabled or being dragged,
    // starts with the first call that gets through.
    if (state == Pan::Began || !m_isPanning) {
        m_isPanning = true;
        m_translation = 0;
        m_valueBeforePan = value();
    }
    const auto end = [this] {
        m_isPanning = false;
        if (!isContinuous() && value() != m_valueBeforePan)
            sendEvents(ValueChanged);
    };
    switch (state) {
    case Pan::Began:
        break;
    case Pan::Changed: {
        // The translation counts from the beginning, so the part already used is taken off: 30 and
        // then 50 moves by 20.
        const double way = translation - std::exchange(m_translation, translation);
        // Up to 600 points a second count once, 1500 count 2.5 times, and from 2400 on it stays at
        // 4. At 1500, a way of 20 moves the value by 2.5 * 20 / 40 = 1.25 points of the track.
        const double factor = std::clamp(std::abs(velocity) / 600, 1.0, 4.0);
        moveByUser(value() + factor * way * valuePerPoint() / 40);
        break;
    }
    case Pan::Ended:
        if (std::abs(velocity) <= FastVelocity) {
            end();
            break;
        }
        m_velocity = std::clamp(velocity, -MostVelocity, MostVelocity) * 0.9;
        m_deceleration = MainLoop::shared().repeat(FrameDuration, [this, end] {
            // After an ending at 4000 or more, the first frame has 3600 * 0.8703, about 3133
            // points a second, which is 52 points of the track. Unless an end comes first, the way
            // falls below one point in the 30th frame, after half a second.
            m_velocity *= Friction;
            const double way = m_velocity * FrameDuration;
            // A receiver of ValueChanged may delete the slider; no member may be touched then.
            const QPointer self(this);
            moveByUser(value() + way * valuePerPoint());
            if (self && (std::abs(way) <= 1 || value() <= minimumValue() || value() >= maximumValue())) {
                m_deceleration.invalidate();
                end();
            }
        });
        break;
    case Pan::Cancelled:
        // Goes back to the value from before the movement. Continuous receivers hear of it through
        // moveByUser; the others were told nothing on the way and need no event.
        m_isPanning = false;
        moveByUser(m_valueBeforePan);
        break;
    }
}

// Painting.

QRectF KTUISlider::trackPart(const QRectF &track, const QPointF &place, bool isBefore) const {
    // The minimum's side is the lower one when upright and the right one in a right-to-left
    // layout, so the edge that moves to the place changes with both.
    QRectF part = track;
    if (orientation() == Qt::Vertical) {
        if (isBefore)
            part.setTop(place.y());
        else
            part.setBottom(place.y());
    } else if (isBefore == (layoutDirection() == Qt::RightToLeft)) {
        part.setLeft(place.x());
    } else {
        part.setRight(place.x());
    }
    return part;
}

void KTUISlider::paintPart(
    QPainter &painter, const QRectF &rect, const InterfaceImage &image, const QColor &color) const {
    if (rect.width() <= 0 || rect.height() <= 0)
        return;
    if (image.isNull()) {
        fillRounded(painter, rect, std::min(rect.width(), rect.height()) / 2, color);
        return;
    }
    if (orientation() == Qt::Horizontal) {
        drawStretched(painter, rect, image);
        return;
    }
    // Turned about the centre, the picture's right end points up, to the maximum. Width and height
    // are swapped to match: a stretch of 4 by 200 is drawn as 200 by 4.
    painter.save();
    painter.translate(rect.center());
    painter.rotate(-90);
    drawStretched(painter, {-rect.height() / 2, -rect.width() / 2, rect.height(), rect.width()}, image);
    painter.restore();
}

void KTUISlider::paintTrack(QPainter &painter, const QRectF &track, const QRectF &thumb) {
    const auto paint = [&](Part part, Theme::Color usual) {
        const QColor tint = tintColor(part);
        paintPart(painter, trackPart(track, thumb.center(), part == Part::MinimumTrack), image(part, state()),
            !isEnabled() && part == Part::MinimumTrack ? Theme::color(Theme::Color::TertiaryLabel)
            : tint.isValid()                           ? tint
                                                       : Theme::color(usual));
    };
    paint(Part::MaximumTrack, Theme::Color::QuaternaryLabel);
    paint(Part::MinimumTrack, color());
}

void KTUISlider::paintThumb(QPainter &painter, const QRectF &thumb) {
    if (m_isThumbInvisible)
        return;
    const InterfaceImage &picture = image(Part::Thumb, state());
    const QColor tint = tintColor(Part::Thumb);
    if (picture.isNull() && !tint.isValid())
        return Slider::paintThumb(painter, thumb);
    // Slider's painting is passed over here, so the focus ring has to be drawn as well. The tint
    // counts where there is no picture.
    paintPart(painter, thumb, picture, isEnabled() ? tint : Theme::color(Theme::Color::TertiaryLabel));
    if (state() & Focused)
        drawFocusRing(painter, thumb, std::min(thumb.width(), thumb.height()) / 2);
}

void KTUISlider::paintEvent(QPaintEvent *event) {
    Slider::paintEvent(event);
    QPainter painter(this);
    const QRectF bounds(rect());
    const auto paint = [&](const InterfaceImage &image, bool isAtStart) {
        const QSizeF size = image.size();
        QPointF corner(isAtStart ? 0 : bounds.width() - size.width(), (bounds.height() - size.height()) / 2);
        if (orientation() == Qt::Vertical)
            corner = {(bounds.width() - size.width()) / 2, isAtStart ? 0 : bounds.height() - size.height()};
        drawStretched(painter, {corner, size}, image);
    };
    // Upright, the start is the top, where the maximum is.
    const bool isReversed = orientation() == Qt::Vertical || layoutDirection() == Qt::RightToLeft;
    paint(m_minimumImage, !isReversed);
    paint(m_maximumImage, isReversed);
}
