/*
 * Holds a value within a range and lets the user change it by drag, key or screen reader. The
 * value itself changes at once in store(), while m_shownValue, which places the thumb, may follow
 * in an animation. Code comes in through setValue(), a drag through setTrackedValue(), and keys
 * and screen readers through adjustTo(); during a drag, setValue() only notes its value. Positions
 * and values are converted by way of the virtual thumbRect(), so a subclass that moves the thumb
 * gets matching values.
 */
#include "Platform/Interface/Slider.h"

#include "Platform/Interface/Drawing.h"

#include <QKeyEvent>

#include <cmath>

namespace {
// The thumb takes up its thickness along the track and its length across it.
constexpr double TrackThickness = 4, ThumbThickness = 10, ThumbLength = 24;
// Between the thumb and the track.
constexpr double Gap = 3;
} // namespace

Slider::Slider(QWidget *parent)
    : Control(parent) {
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
}

// NaN becomes the minimum; what lies outside the range becomes the nearer end.
double Slider::clamped(double value) const {
    return std::isnan(value) ? m_minimum : std::max(m_minimum, std::min(value, m_maximum));
}

double Slider::step() const {
    return m_step > 0 ? m_step : (m_maximum - m_minimum) / 100;
}

// m_value is already the new one when valueDidChange() runs. Neither a repaint nor an event comes
// from here; callers see to both.
void Slider::store(double value) {
    if (std::exchange(m_value, value) == value)
        return;
    accessibleValueChanged();
    valueDidChange();
}

void Slider::setValue(double value, double seconds) {
    value = clamped(value);
    if (isTracking()) {
        m_valueMeanwhile = value;
        return;
    }
    // Starts where the thumb is seen, not at the old value, so a change in the middle of an
    // animation doesn't make it jump.
    const double start = m_shownValue;
    store(value);
    m_animation = Animation::start(seconds, [this, start, value](double way) {
        // The end is set exactly rather than computed, so no rounding error remains.
        m_shownValue = way == 1 ? value : start + (value - start) * way;
        update();
    });
}

// A maximum below the minimum is raised to it: 5 and 2 give the range 5 to 5. Moving both ends
// through the two single setters can therefore lose one of them; this sets both at once.
void Slider::setRange(double minimum, double maximum) {
    m_minimum = minimum;
    m_maximum = std::max(minimum, maximum);
    // A running animation would go on to a target that may lie outside the new range.
    m_animation.stop();
    store(clamped(m_value));
    m_shownValue = m_value;
    update();
}

void Slider::setOrientation(Qt::Orientation orientation) {
    m_orientation = orientation;
    if (orientation == Qt::Vertical)
        setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Expanding);
    else
        setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    updateGeometry();
    update();
}

void Slider::setColor(Theme::Color color) {
    m_color = color;
    update();
}

void Slider::setThumbHidden(bool isHidden) {
    m_isThumbHidden = isHidden;
    update();
}

// A vertical track has its minimum at the bottom.
bool Slider::isReversed() const {
    return m_orientation == Qt::Vertical || layoutDirection() == Qt::RightToLeft;
}

QRectF Slider::trackRect(const QRectF &bounds) const {
    // The focus ring around the thumb needs a little room.
    const double margin = 4;
    if (m_orientation == Qt::Vertical)
        return {std::round(bounds.center().x() - TrackThickness / 2), bounds.top() + margin, TrackThickness,
            bounds.height() - 2 * margin};
    return {bounds.left() + margin, std::round(bounds.center().y() - TrackThickness / 2),
        bounds.width() - 2 * margin, TrackThickness};
}

QRectF Slider::thumbRect(const QRectF &, const QRectF &track, double value) const {
    const bool isVertical = m_orientation == Qt::Vertical;
    const double room = (isVertical ? track.height() : track.width()) - ThumbThickness;
    // In an empty range the thumb rests at the minimum's end, and nothing is divided by zero.
    double part = m_maximum > m_minimum ? (value - m_minimum) / (m_maximum - m_minimum) : 0;
    if (isReversed())
        part = 1 - part;
    const double ratio = devicePixelRatioF();
    // Rounded to device pixels, not to whole points. With 182 of room and a quarter of the range,
    // 45.5 stays at a ratio of 2 and becomes 46 at a ratio of 1.
    const double place = std::round(std::max(room, 0.0) * part * ratio) / ratio;
    if (isVertical)
        return {track.center().x() - ThumbLength / 2, track.top() + place, ThumbLength, ThumbThickness};
    return {track.left() + place, track.center().y() - ThumbLength / 2, ThumbThickness, ThumbLength};
}

QRectF Slider::currentThumbRect() const {
    return thumbRect(QRectF(rect()), currentTrackRect(), m_shownValue);
}

// Measured between the thumb's centres at both ends, which lie less far apart than the track is
// long. A track of 192 leaves 182, so a range of 0 to 1 changes by 1/182 per pixel.
double Slider::valuePerPoint() const {
    const QRectF bounds(rect()), track = currentTrackRect();
    const QPointF way =
        thumbRect(bounds, track, m_maximum).center() - thumbRect(bounds, track, m_minimum).center();
    const double length = std::abs(m_orientation == Qt::Vertical ? way.y() : way.x());
    return length > 0 ? (m_maximum - m_minimum) / length : 0;
}

// The inverse of thumbRect(), counted from the thumb's centre at the minimum. If that is at 9 and
// a pixel is worth 1/182, a point at 100 gives 91/182 = 0.5.
double Slider::valueAt(const QPointF &point) const {
    const QPointF way = point - thumbRect(QRectF(rect()), currentTrackRect(), m_minimum).center();
    const double distance = m_orientation == Qt::Vertical ? way.y() : way.x();
    return clamped(m_minimum + (isReversed() ? -distance : distance) * valuePerPoint());
}

void Slider::setTrackedValue(double value) {
    // Clamped twice: m_stopFor is asked only about values within the range, and its answer can't
    // leave it either.
    value = clamped(m_stopFor ? m_stopFor(clamped(value)) : value);
    if (value == m_value)
        return;
    // The thumb is put in place before store(), so that valueDidChange() finds it where the new
    // value belongs.
    m_animation.stop();
    m_shownValue = value;
    update();
    store(value);
    if (m_isContinuous)
        sendEvents(ValueChanged);
}

bool Slider::beginTracking(const Touch &touch) {
    // For trackingCancelled(), which goes back to it, and for endTracking(), which compares with
    // it.
    m_valueBefore = m_value;
    m_valueMeanwhile.reset();
    m_begin = touch.position;
    // A thumb that is taken at its edge doesn't jump.
    m_grip = isOnThumb(touch) ? distanceToThumb(touch.position) : 0;
    return true;
}

double Slider::distanceToThumb(const QPointF &point) const {
    const QPointF way = point - currentThumbRect().center();
    return m_orientation == Qt::Vertical ? way.y() : way.x();
}

bool Slider::isOnThumb(const Touch &touch) const {
    // Only the distance along the track counts. A mouse has 5 + 2 = 7 pixels to either side of the
    // centre.
    const double reach = touch.isFinger ? Theme::TouchSize / 2.0 : ThumbThickness / 2 + 2;
    return std::abs(distanceToThumb(touch.position)) <= reach && !m_isThumbHidden;
}

// While undecided, yieldsToScrolling() is true and the value stays. Any other press takes effect
// here, before the pointer moves.
void Slider::trackingBegan(const Touch &touch) {
    m_isUndecided = touch.isFinger && !isOnThumb(touch) && isInScrollArea();
    if (!m_isUndecided)
        continueTracking(touch);
}

bool Slider::continueTracking(const Touch &touch) {
    if (m_isUndecided && std::abs(touch.position.x() - m_begin.x()) < 10)
        return true;
    m_isUndecided = false;
    const QPointF grip = m_orientation == Qt::Vertical ? QPointF(0, m_grip) : QPointF(m_grip, 0);
    setTrackedValue(valueAt(touch.position - grip));
    return true;
}

void Slider::endTracking(const Touch &touch) {
    // A finger that was lifted while undecided has tapped the track, so the value goes there now.
    if (std::exchange(m_isUndecided, false))
        setTrackedValue(valueAt(touch.position));
    m_valueMeanwhile.reset();
    if (!m_isContinuous && m_value != m_valueBefore)
        sendEvents(ValueChanged);
}

// Dragged from 0.3 to 0.8, the value returns to 0.3, or to 0.5 if code has set that meanwhile.
// Listeners that heard of the drag hear of the return; a slider that isn't continuous had sent
// nothing.
void Slider::trackingCancelled() {
    m_isUndecided = false;
    const double value = m_valueMeanwhile.value_or(m_valueBefore);
    m_valueMeanwhile.reset();
    const bool hadMoved = m_value != m_valueBefore;
    // Relies on isTracking() being false by now; otherwise setValue() would only note the value
    // and leave the thumb.
    setValue(value);
    if (m_isContinuous && hadMoved)
        sendEvents(ValueChanged);
}

std::optional<Control::Range> Slider::accessibleRange() const {
    return Range{m_value, m_minimum, m_maximum, step()};
}

void Slider::adjustTo(double value) {
    if (!isEnabled() || isTracking())
        return;
    // Compared after clamping, so a step beyond the end says and sends nothing. The stops of
    // setStops() don't apply on this way.
    const double before = m_value;
    setValue(value);
    if (m_value == before)
        return;
    sayValue();
    sendEvents(ValueChanged);
}

void Slider::activate() {
    if (isEnabled())
        sendEvents(PrimaryAction);
}

void Slider::keyPressEvent(QKeyEvent *event) {
    const double page = (m_maximum - m_minimum) / 10;
    const double right = layoutDirection() == Qt::RightToLeft ? -1 : 1;
    switch (event->key()) {
    case Qt::Key_Right:
        return adjustTo(m_value + right * step());
    case Qt::Key_Left:
        return adjustTo(m_value - right * step());
    case Qt::Key_PageUp:
        return adjustTo(m_value + page);
    case Qt::Key_PageDown:
        return adjustTo(m_value - page);
    case Qt::Key_Home:
        return adjustTo(m_minimum);
    case Qt::Key_End:
        return adjustTo(m_maximum);
    case Qt::Key_Up:
    case Qt::Key_Down:
        // In a list these go from row to row.
        if (m_orientation == Qt::Vertical)
            return adjustTo(m_value + (event->key() == Qt::Key_Up ? step() : -step()));
        break;
    default:
        break;
    }
    Control::keyPressEvent(event);
}

QSize Slider::sizeHint() const {
    return m_orientation == Qt::Vertical ? QSize(Theme::TouchSize, 200) : QSize(200, Theme::TouchSize);
}

QSize Slider::minimumSizeHint() const {
    return m_orientation == Qt::Vertical ? QSize(32, 60) : QSize(60, 32);
}

// With a horizontal track from 4 to 196 and the thumb from 95 to 105, the gap of 3 leaves 4 to 92
// before it and 108 to 196 after it. Near an end, a part can get a negative length; fill() drops
// that too.
void Slider::paintTrack(QPainter &painter, const QRectF &track, const QRectF &thumb) {
    QRectF before = track, after = track;
    const double gap = m_isThumbHidden ? 0 : Gap;
    if (m_orientation == Qt::Vertical) {
        after.setBottom(thumb.top() - gap);
        before.setTop(thumb.bottom() + gap);
    } else {
        before.setRight(thumb.left() - gap);
        after.setLeft(thumb.right() + gap);
        // Only a right-to-left layout gets here reversed, as the vertical case has its own branch.
        if (isReversed())
            std::swap(before, after);
    }
    const auto fill = [&](const QRectF &part, Theme::Color color) {
        // What is shorter would look like a dot.
        if (std::min(part.width(), part.height()) >= TrackThickness &&
            std::max(part.width(), part.height()) >= 2 * TrackThickness)
            fillRounded(painter, part, TrackThickness / 2, Theme::color(color));
    };
    if (m_isThumbHidden) {
        // Without a thumb the track is one piece in one colour and tells no value.
        fill(track, Theme::Color::QuaternaryLabel);
        return;
    }
    fill(after, Theme::Color::QuaternaryLabel);
    fill(before, isEnabled() ? m_color : Theme::Color::TertiaryLabel);
}

void Slider::paintThumb(QPainter &painter, const QRectF &thumb) {
    const QColor color = Theme::color(isEnabled() ? m_color : Theme::Color::TertiaryLabel);
    fillRounded(painter, thumb, ThumbThickness / 2, color);
    if (const QColor over = overlay(); over.alpha() > 0)
        fillRounded(painter, thumb, ThumbThickness / 2, over);
    if (state() & Focused)
        drawFocusRing(painter, thumb, ThumbThickness / 2);
}

void Slider::paintEvent(QPaintEvent *) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    const QRectF track = currentTrackRect(), thumb = currentThumbRect();
    paintBeneathTrack(painter, track);
    paintTrack(painter, track, thumb);
    if (!m_isThumbHidden)
        paintThumb(painter, thumb);
}
