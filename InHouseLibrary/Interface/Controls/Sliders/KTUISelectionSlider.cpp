/*
 * Lets the user choose a span between two values by dragging either end, or by moving the whole
 * span with its length kept. The slider handles the touches itself; two transparent child controls
 * lie over its handles and serve the keyboard and screen readers, changing the values through the
 * slider's setters. The chosen values are kept apart from the shown ones: store changes the first
 * and tells the ends, while layOut draws and places from the second, which lag behind during an
 * animation. A popup shows the text for the part being moved. The time slider replaces the
 * percentages with times.
 */
#include "InHouseLibrary/Interface/Controls/Sliders/KTUISelectionSlider.h"

#include "InHouseLibrary/Foundation/Application/KTLibraryBundle.h"
#include "InHouseLibrary/Foundation/Values/KTNSNumberFormatter.h"
#include "InHouseLibrary/Interface/Controls/Sliders/ScrubbingSpeed.h"
#include "Platform/Interface/Accessibility.h"
#include "Platform/Interface/Drawing.h"
#include "Platform/Kernel/Format.h"

#include <QKeyEvent>
#include <QLocale>

#include <cmath>

namespace {
// The handles lie outside the chosen values, so the range is drawn two handles longer than its
// values: without an image, two equal values still leave 40 to take hold of.
constexpr double HandleWidth = 20, RangeHeight = 22, RangeRadius = 7, TrackHeight = 4;
/// In seconds.
constexpr double KeyStep = 0.1, MovedEndDuration = 1.5;

QColor onAccent(float opacity) {
    QColor color = Theme::color(Theme::Color::OnAccent);
    color.setAlphaF(opacity);
    return color;
}

QString textOf(const char *key) {
    return KTLibraryBundle::mainBundle()->localizedStringForKey(QString::fromLatin1(key));
}
} // namespace

// The ends.

KTUIAdjustableAccessibilityElement::KTUIAdjustableAccessibilityElement(
    KTUISelectionSlider *slider, bool isRight)
    : Control(slider)
    , m_slider(slider)
    , m_isRight(isRight) {
    // Presses go through to the slider, which works out by itself which part was hit.
    setAttribute(Qt::WA_TransparentForMouseEvents);
    setAccessibleName(textOf(isRight ? "Right" : "Left"));
}

double KTUIAdjustableAccessibilityElement::value() const {
    return m_isRight ? m_slider->rightValue() : m_slider->leftValue();
}

QString KTUIAdjustableAccessibilityElement::accessibleValue() const {
    return m_slider->exactDescriptionForValue(value());
}

std::optional<Control::Range> KTUIAdjustableAccessibilityElement::accessibleRange() const {
    // The step is a twentieth of the maximum, not of the range, and matches the increment and
    // decrement below: 10 for a maximum of 200.
    return Range{value(), m_slider->minimumValue(), m_slider->maximumValue(), m_slider->maximumValue() / 20};
}

void KTUIAdjustableAccessibilityElement::adjustTo(double value) {
    // A drag goes on from the stored values, so they aren't changed from here while one is under
    // way.
    if (!isEnabled() || m_slider->isTracking())
        return;
    const double before = this->value();
    if (m_isRight)
        m_slider->setRightValue(value);
    else
        m_slider->setLeftValue(value);
    // The slider's setters stop an end at the limits and at the other end, so the value may not
    // have moved; then nothing is said.
    if (this->value() != before)
        sayValue();
}

void KTUIAdjustableAccessibilityElement::accessibilityIncrement() {
    adjustTo(value() + m_slider->maximumValue() / 20);
}

void KTUIAdjustableAccessibilityElement::accessibilityDecrement() {
    adjustTo(value() - m_slider->maximumValue() / 20);
}

void KTUIAdjustableAccessibilityElement::keyPressEvent(QKeyEvent *event) {
    switch (event->key()) {
    case Qt::Key_Right:
    case Qt::Key_Left:
        // The right arrow raises the value in either layout direction. The popup is shown even if
        // the end couldn't move.
        adjustTo(value() + (event->key() == Qt::Key_Right ? m_slider->step() : -m_slider->step()));
        return m_slider->showMovedEnd(m_isRight);
    case Qt::Key_PageUp:
        return accessibilityIncrement();
    case Qt::Key_PageDown:
        return accessibilityDecrement();
    case Qt::Key_Home:
        // For the right end this leads to the left one, since the setter doesn't let the ends
        // cross; Key_End does the reverse for the left end.
        return adjustTo(m_slider->minimumValue());
    case Qt::Key_End:
        return adjustTo(m_slider->maximumValue());
    default:
        Control::keyPressEvent(event);
    }
}

void KTUIAdjustableAccessibilityElement::paintEvent(QPaintEvent *) {
    if (!(state() & Focused))
        return;
    QPainter painter(this);
    constexpr int room = KTUISelectionSlider::RingRoom;
    // layOut makes this widget larger than the handle by the room for the ring, so the same amount
    // is taken off to draw around the handle itself.
    drawFocusRing(painter, QRectF(rect()).adjusted(room, room, -room, -room), RangeRadius,
        m_slider->isOnAccent() ? Theme::Color::OnAccent : Theme::Color::Accent);
}

// The range.

KTUISelectionSlider::KTUISelectionSlider(QWidget *parent)
    : Control(parent)
    , m_popup(new KTUIPopupLabelView(this))
    , m_leftElement(new KTUIAdjustableAccessibilityElement(this, false))
    , m_rightElement(new KTUIAdjustableAccessibilityElement(this, true)) {
    // The focus belongs to the two ends, which can be moved one by one, and not to the range.
    setFocusPolicy(Qt::NoFocus);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    m_popup->setPointingDirection(KTUIPopupView::Direction::Down);
    m_popup->setPointingTo(KTUIPopupView::Place::Start, KTUIPopupView::Place::Start);
}

KTUISelectionSlider::~KTUISelectionSlider() {
    // Showing the popup makes it a child of the window, so it wouldn't go away with the slider on
    // its own.
    delete m_popup;
}

// Both values are in place before either end is told, so code that runs in response reads a
// matching pair. An end whose value stays the same isn't told.
void KTUISelectionSlider::store(double left, double right) {
    const bool isLeftNew = std::exchange(m_left, left) != left;
    const bool isRightNew = std::exchange(m_right, right) != right;
    if (isLeftNew)
        m_leftElement->valueDidChange();
    if (isRightNew)
        m_rightElement->valueDidChange();
}

// The values are taken as given; the limits are applied by setLeftValue and setRightValue. They
// count at once, and ValueChanged is sent without waiting for the animation, which only moves what
// is shown. It starts from the shown values, so a change during an animation goes on from where
// the ends are drawn. The duration is the longer way as a share of the maximum: from 2 to 7 of 10
// gives 0.5.
void KTUISelectionSlider::setValues(double left, double right, bool animated) {
    const double startLeft = m_shownLeft, startRight = m_shownRight;
    const double way = std::max(std::abs(left - m_left), std::abs(right - m_right));
    store(left, right);
    m_animation = Animation::start(animated && m_maximum > 0 ? way / m_maximum : 0,
        [this, startLeft, startRight, left, right](double part) {
            m_shownLeft = startLeft + (left - startLeft) * part;
            m_shownRight = startRight + (right - startRight) * part;
            layOut();
        });
    sendEvents(ValueChanged);
}

void KTUISelectionSlider::setLeftValue(double value, bool animated) {
    // The ends may meet but not cross: with the right end at 8, a value of 9 becomes 8. The
    // minimum is applied last and so wins.
    setValues(std::max(m_minimum, std::min({value, m_right, m_maximum})), m_right, animated);
}

void KTUISelectionSlider::setRightValue(double value, bool animated) {
    setValues(m_left, std::min(m_maximum, std::max({value, m_left, m_minimum})), animated);
}

void KTUISelectionSlider::setMinimumValue(double value) {
    // The chosen values stay as they are; only the scale they are drawn at changes.
    m_minimum = value;
    layOut();
}

void KTUISelectionSlider::setMaximumValue(double value) {
    m_maximum = value;
    layOut();
}

void KTUISelectionSlider::setOnAccent(bool isOnAccent) {
    m_isOnAccent = isOnAccent;
    update();
}

void KTUISelectionSlider::setMarksRest(bool marksRest) {
    m_marksRest = marksRest;
    update();
}

void KTUISelectionSlider::setMinimumValueImage(const InterfaceImage &image) {
    m_minimumImage = image;
    layOut();
}

void KTUISelectionSlider::setMaximumValueImage(const InterfaceImage &image) {
    m_maximumImage = image;
    layOut();
}

void KTUISelectionSlider::setThumbImage(const InterfaceImage &image, unsigned state) {
    // The image's size decides the size of the range and the scale, so the ends have to be placed
    // again. A track image is stretched into a fixed rectangle and needs only a repaint.
    m_thumbImages.set(image, state);
    layOut();
}

void KTUISelectionSlider::setTrackImage(const InterfaceImage &image, unsigned state) {
    m_trackImages.set(image, state);
    update();
}

// Geometry.

double KTUISelectionSlider::handlesWidth() const {
    // The width of the range when both values are equal; thumbRect adds the distance between the
    // values to it.
    const InterfaceImage &image = m_thumbImages.image(state());
    return image.isNull() ? 2 * HandleWidth : image.size().width();
}

// At the minimum the left handle lies wholly before the track, and at the maximum the right one
// wholly after it, so each side keeps room for a handle and its focus ring next to the image.
QRectF KTUISelectionSlider::trackRect(const QRectF &bounds) const {
    const double left = m_minimumImage.size().width() + RingRoom + HandleWidth;
    const double right = m_maximumImage.size().width() + RingRoom + HandleWidth;
    return {bounds.left() + left, bounds.center().y() - TrackHeight / 2,
        std::max(0.0, bounds.width() - left - right), TrackHeight};
}

// A track 200 wide for values from 0 to 50 gives 4 points for each 1. A range that is empty,
// nearly so or negative gives 0, which callers must check before they divide by it.
double KTUISelectionSlider::pointsPerValue() const {
    const double range = m_maximum - m_minimum;
    const double room = trackRect(QRectF(rect())).width() + 2 * HandleWidth - handlesWidth();
    return range < 0.000001 ? 0 : std::max(0.0, room) / range;
}

QRectF KTUISelectionSlider::thumbRect(
    const QRectF &bounds, const QRectF &track, double leftValue, double rightValue) const {
    const InterfaceImage &image = m_thumbImages.image(state());
    const double height = image.isNull() ? RangeHeight : image.size().height();
    const double top = bounds.center().y() - height / 2;
    // Without a range there is no scale, so the thumb fills the whole track.
    if (m_minimum == m_maximum)
        return {track.left() - HandleWidth, top, track.width() + 2 * HandleWidth, height};
    // Sharp edges.
    const double scale = pointsPerValue(), density = devicePixelRatioF();
    const auto place = [&](double value) {
        return track.left() - HandleWidth + std::round(scale * (value - m_minimum) * density) / density;
    };
    // Both edges are rounded to device pixels and the width is taken from their difference, so the
    // right edge is sharp as well. With a track from 26 to 226, a scale of 4 and values of 10 and
    // 30, the range starts at 26 - 20 + 40 = 46 and is 80 + 40 = 120 wide.
    return {place(leftValue), top, place(rightValue) - place(leftValue) + handlesWidth(), height};
}

QRectF KTUISelectionSlider::currentThumbRect() const {
    const QRectF bounds(rect());
    return thumbRect(bounds, trackRect(bounds), m_shownLeft, m_shownRight);
}

// Has to run after a change to the shown values, the limits, the images or the size, because the
// ends are separate widgets that don't follow the painted range by themselves.
void KTUISelectionSlider::layOut() {
    const QRectF range = currentThumbRect();
    const auto place = [&](double left) {
        return QRectF(left, range.top(), HandleWidth, range.height())
            .adjusted(-RingRoom, -RingRoom, RingRoom, RingRoom)
            .toRect();
    };
    m_leftElement->setGeometry(place(range.left()));
    m_rightElement->setGeometry(place(range.right() - HandleWidth));
    update();
}

void KTUISelectionSlider::resizeEvent(QResizeEvent *event) {
    Control::resizeEvent(event);
    layOut();
}

// Dragging.

bool KTUISelectionSlider::beginTracking(const Touch &touch) {
    // Stops the timer that showMovedEnd may have left running. It would call finishTracking in the
    // middle of the drag, which clears the part and hides the popup.
    m_popupEnd.invalidate();
    const QRectF range = currentThumbRect();
    const double x = touch.position.x() - range.left();
    // In a range 120 wide, a touch before 20 takes the left end, one after 100 the right end and
    // one between them the whole. A touch outside the range takes the end on its side.
    m_part = x < HandleWidth ? Part::Left : x > range.width() - HandleWidth ? Part::Right : Part::Whole;
    m_animation.finish();
    // Kept so that trackingCancelled can go back to them.
    m_leftBefore = m_left;
    m_rightBefore = m_right;
    // The place where the minimum would lie if the finger were exactly on the moved value, so the
    // value doesn't jump to the finger. With a minimum of 0, a scale of 4 and the left value at
    // 10, a touch at 50 gives 50 - 40 = 10; the finger at 70 then stands for (70 - 10) / 4 = 15.
    m_grip = touch.position.x() - pointsPerValue() * ((m_part == Part::Right ? m_right : m_left) - m_minimum);
    showPopup();
    return true;
}

bool KTUISelectionSlider::continueTracking(const Touch &touch) {
    const double middle = rect().height() / 2.0;
    const double distance = std::abs(touch.position.y() - middle);
    const double previous = std::abs(touch.previousPosition.y() - middle);
    m_scrubbingSpeed = ScrubbingSpeed::forDistance(distance);
    const double points = touch.position.x() - touch.previousPosition.x();
    const double scale = pointsPerValue();
    // A scale of 0 would divide by 0 below. The other two cases hold a range that has reached its
    // limit while the finger is on its way back from outside the slider, until it is over the
    // slider again.
    if (scale == 0 || (points < 0 && touch.position.x() > width() && m_right >= m_maximum) ||
        (points > 0 && touch.position.x() < 0 && m_left <= m_minimum))
        return true;

    // The whole range is moved by its left value, and the right one follows at the same length.
    const double moved = m_part == Part::Right ? m_right : m_left;
    double value = moved + points / scale;
    if (m_isScrubbingEnabled)
        value = ScrubbingSpeed::draggedValue(moved, points / scale, m_scrubbingSpeed, previous, distance,
            currentThumbRect().contains(touch.position), m_minimum + (touch.position.x() - m_grip) / scale);
    double left = m_left, right = m_right;
    const double length = right - left;
    switch (m_part) {
    case Part::Left:
        left = std::max(m_minimum, std::min(value, right));
        break;
    case Part::Right:
        right = std::min(m_maximum, std::max(value, left));
        break;
    default:
        // The length is kept at the limits: with a maximum of 100, a range from 20 to 50 that is
        // dragged to 85 stops at 70 to 100.
        left = std::max(m_minimum, std::min(value, m_maximum - length));
        right = left + length;
        break;
    }
    const QString before = descriptionForValue(moved);
    store(left, right);
    // A drag shows its values at once, without an animation.
    m_shownLeft = left;
    m_shownRight = right;
    layOut();
    updatePopup();
    const QString now = descriptionForValue(m_part == Part::Right ? right : left);
    // Compares the texts and not the values, so moves too small to change the text aren't
    // announced. Moving the whole range isn't announced here either.
    if (m_part != Part::Whole && now != before && Accessibility::isActive())
        Accessibility::announce(now);
    if (m_isContinuous)
        sendEvents(ValueChanged);
    return true;
}

// Ends a drag, and also the display of an end moved by a key, when its timer runs out.
void KTUISelectionSlider::finishTracking() {
    m_scrubbingSpeed = 1;
    m_part = Part::None;
    if (m_popup)
        m_popup->animatePopupVisible(false);
}

void KTUISelectionSlider::endTracking(const Touch &) {
    finishTracking();
    // In the continuous case the last move has already sent its event.
    if (!m_isContinuous)
        sendEvents(ValueChanged);
}

void KTUISelectionSlider::trackingCancelled() {
    finishTracking();
    // Restores the values from before the touch and sends ValueChanged, so that listeners who
    // followed the drag hear of the return.
    setValues(m_leftBefore, m_rightBefore, false);
}

// m_part has to be set before this, because updatePopup takes the place and the text from it. The
// window is looked up each time, as the slider may have moved to another one.
void KTUISelectionSlider::showPopup() {
    // The popup reaches out of the slider.
    m_popup->setParent(window());
    m_popup->setPointingToView(this);
    updatePopup();
    m_popup->animatePopupVisible(true);
}

void KTUISelectionSlider::showMovedEnd(bool isRight) {
    // A drag has its own use for m_part and the popup.
    if (isTracking())
        return;
    m_part = isRight ? Part::Right : Part::Left;
    showPopup();
    // Replaces the rounded text that updatePopup has just set, in which a step as small as 0.1
    // might not show.
    m_popup->setText(exactDescriptionForValue(isRight ? m_right : m_left));
    m_popupEnd = MainLoop::shared().after(MovedEndDuration, [this] { finishTracking(); });
}

void KTUISelectionSlider::updatePopup() {
    if (!m_popup)
        return;
    const QRectF range = currentThumbRect();
    const QString left = descriptionForValue(m_left), right = descriptionForValue(m_right);
    // The popup points at the middle of the handle that moves, or at the middle of the range if
    // the whole of it does.
    const double x = m_part == Part::Left    ? range.left() + HandleWidth / 2
                     : m_part == Part::Right ? range.right() - HandleWidth / 2
                                             : range.center().x();
    m_popup->setPointingOffset({x, range.top() - 2});
    m_popup->setText(m_part == Part::Left    ? left
                     : m_part == Part::Right ? right
                                             : format("%@ - %@", left, right));
}

// Texts.

QString KTUISelectionSlider::descriptionForValue(double value) const {
    // A share of the maximum, counted from 0 and not from the minimum: 20 of 80 is 25%. Adding 0.5
    // before the cut rounds to the nearest, so 1 of 8, which is 12.5, gives 13%.
    return format("%d%%", m_maximum == 0 ? 0 : int(value / m_maximum * 100 + 0.5));
}

QString KTUISelectionSlider::accessibleValue() const {
    return format("%@ %@ %@ %@ %@ %.2f", textOf("Left"), descriptionForValue(m_left), textOf("Right"),
        descriptionForValue(m_right), textOf("SrubbingSpeed"), scrubbingSpeed());
}

KTUITimeSelectionSlider::KTUITimeSelectionSlider(QWidget *parent)
    : KTUISelectionSlider(parent) {
    setStep(KeyStep);
}

QString KTUITimeSelectionSlider::descriptionForValue(double value) const {
    return KTNSNumberFormatter::stringFromTimeInterval(value);
}

QString KTUITimeSelectionSlider::exactDescriptionForValue(double value) const {
    // Rounded to tenths before it is split, so that the carry reaches the seconds: 59.97 becomes
    // 600 tenths and is shown as 60 seconds without a decimal, and 65.3 as the time for 65 seconds
    // with a 3 after the decimal sign.
    const qint64 tenths = std::llround(value * 10);
    const QString time = descriptionForValue(double(tenths / 10));
    return tenths % 10 == 0 ? time : time + QLocale().decimalPoint() + QString::number(tenths % 10);
}

QString KTUITimeSelectionSlider::accessibleValue() const {
    return format("%@ %@ %@ %@", textOf("Left"), descriptionForValue(leftValue()), textOf("Right"),
        descriptionForValue(rightValue()));
}

void KTUISelectionSlider::paintEvent(QPaintEvent *) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    const QRectF bounds(rect()), track = trackRect(bounds), range = currentThumbRect();
    const auto paintEnd = [&](const InterfaceImage &image, bool isRight) {
        const QSizeF size = image.size();
        drawStretched(painter,
            {isRight ? bounds.right() - size.width() : 0, bounds.center().y() - size.height() / 2,
                size.width(), size.height()},
            image);
    };
    paintEnd(m_minimumImage, false);
    paintEnd(m_maximumImage, true);
    if (const InterfaceImage &image = m_trackImages.image(state()); !image.isNull())
        drawStretched(painter, track, image);
    else
        fillRounded(painter, track, TrackHeight / 2,
            m_isOnAccent ? onAccent(0.45f) : Theme::color(Theme::Color::QuaternaryLabel));
    if (const InterfaceImage &image = m_thumbImages.image(state()); !image.isNull()) {
        // The image stands for the whole range with its handles, so nothing more is painted over
        // it.
        drawStretched(painter, range, image);
        return;
    }
    const auto mark = [&](const QRectF &all, const QRectF &inside) {
        fillRounded(painter, all, RangeRadius,
            Theme::color(!isEnabled()   ? Theme::Color::TertiaryLabel
                         : m_isOnAccent ? Theme::Color::OnAccent
                                        : Theme::Color::Accent));
        // The colour that follows on an accent ground is translucent, so an opaque one is laid
        // down first; otherwise the fill of the frame would show through.
        painter.fillRect(
            inside, Theme::color(m_isOnAccent ? Theme::Color::Accent : Theme::Color::Background));
        painter.fillRect(inside, m_isOnAccent
                                     ? onAccent(0.25f)
                                     : Theme::color(isEnabled() ? Theme::Color::Tint : Theme::Color::Fill));
    };
    if (m_marksRest) {
        // Marks what lies outside the chosen range. With a track from 26 to 226 and a range from
        // 46 to 166, the marks run from 6 to 66 and from 146 to 246. Each includes one handle, and
        // the part between the handles stays open.
        QRectF before = range, after = range;
        before.setLeft(track.left() - HandleWidth);
        before.setRight(range.left() + HandleWidth);
        after.setLeft(range.right() - HandleWidth);
        after.setRight(track.right() + HandleWidth);
        mark(before, before.adjusted(2, 2, -HandleWidth, -2));
        mark(after, after.adjusted(HandleWidth, 2, -2, -2));
    } else {
        mark(range, range.adjusted(HandleWidth, 2, -HandleWidth, -2));
    }
    // The grip lines come last, on top of the handles, and are the same whichever side is marked.
    for (const double x : {range.left() + HandleWidth / 2, range.right() - HandleWidth / 2})
        fillRounded(painter, {x - 1, range.center().y() - 5, 2, 10}, 1,
            Theme::color(m_isOnAccent ? Theme::Color::Accent : Theme::Color::OnAccent));
}
