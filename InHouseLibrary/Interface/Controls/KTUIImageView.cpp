/*
 * Shows one picture that can be zoomed, scrolled and copied, and plays animated ones frame by
 * frame. Mouse, wheel, keys and touches all end in scrollBy or zoomTo, which change m_offset and
 * m_zoom; clampOffset then keeps the picture in reach, and imageRect derives from both where
 * paintEvent draws. Meanwhile load prepares smaller levels and a copy of fitting size on a
 * background queue and hands them back on the main loop. A new picture or size cancels the load
 * before it.
 */
#include "InHouseLibrary/Interface/Controls/KTUIImageView.h"

#include "InHouseLibrary/Foundation/Application/KTLibraryBundle.h"
#include "Platform/Interface/Control.h"
#include "Platform/Interface/Icon.h"
#include "Platform/Interface/Theme.h"
#include "Platform/Kernel/DispatchQueue.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QMenu>
#include <QNativeGestureEvent>
#include <QPainter>
#include <QPointer>
#include <QTouchEvent>

#include <cmath>

namespace {
constexpr double DoubleTapDuration = 0.3;

// One serial queue serves all the views, so their pictures are prepared one after another.
const std::shared_ptr<DispatchQueue> &loadingQueue() {
    static const auto queue = DispatchQueue::serial(u"com.vexmora.ktlibrary.uiimageview"_s);
    return queue;
}
} // namespace

// Shared by the view and one load. Each load gets its own, so cancelling an old one leaves the
// next untouched.
struct KTUIImageView::Loading {
    std::atomic<bool> isCancelled = false;
};

KTUIImageView::KTUIImageView(const QImage &image, QWidget *parent)
    : QWidget(parent) {
    setFocusPolicy(Qt::StrongFocus);
    // Qt doesn't clear the ground with this attribute, so paintEvent has to fill all it is asked
    // for.
    setAttribute(Qt::WA_OpaquePaintEvent);
    setAttribute(Qt::WA_AcceptTouchEvents);
    setImage(image);
}

KTUIImageView::~KTUIImageView() {
    // The work holds no strong reference to the view; this lets it end early.
    if (m_loading)
        m_loading->isCancelled = true;
}

// The picture.

void KTUIImageView::setImage(const QImage &image) {
    m_animation.stop();
    m_frameTimer.invalidate();
    // Must be emptied before load(), which does nothing while there are frames.
    m_animated = {};
    m_image = image;
    m_tiled = KTUITiledImage(image);
    m_copy = {};
    m_isLoaded = image.isNull();
    // The zoom is derived from the new m_image, and the offset is clamped by the new zoom, so this
    // order matters.
    m_zoom = minimumZoomScale();
    clampOffset();
    load();
    update();
}

void KTUIImageView::setAnimatedImage(const AnimatedImage &image) {
    // The first frame becomes m_image, which gives the size for all geometry and is what copy()
    // puts on the clipboard.
    setImage(image.frames.isEmpty() ? QImage() : image.frames.first().image);
    // setImage has just started a load for the first frame. Its result would replace m_tiled while
    // other frames are playing.
    if (m_loading)
        m_loading->isCancelled = true;
    m_animated = image;
    m_frame = 0;
    m_isLoaded = true;
    startAnimating();
}

// Each timer serves one frame, and showNextFrame calls this again for the next. A frame of 0
// seconds is still shown for 0.02. If a timer is already running, nothing happens, so there is
// never a second chain.
void KTUIImageView::startAnimating() {
    if (m_animated.frames.size() > 1 && !isAnimating())
        m_frameTimer = MainLoop::shared().after(
            std::max(0.02, m_animated.frames[m_frame].seconds), [this] { showNextFrame(); });
}

void KTUIImageView::stopAnimating() {
    m_frameTimer.invalidate();
}

void KTUIImageView::showNextFrame() {
    // Until the timer is invalid, isAnimating() holds and startAnimating below would do nothing.
    m_frameTimer.invalidate();
    // Starts over after the last: of three frames, 2 is followed by 0.
    m_frame = (m_frame + 1) % m_animated.frames.size();
    m_tiled = KTUITiledImage(m_animated.frames[m_frame].image);
    update();
    startAnimating();
}

void KTUIImageView::setThumbnailImage(const QImage &image) {
    m_thumbnail = image;
    update();
}

void KTUIImageView::load() {
    if (m_loading)
        m_loading->isCancelled = true;
    // A view without a size has nothing to fit the picture to; resizeEvent calls load again once
    // it has one.
    if (m_image.isNull() || !m_animated.frames.isEmpty() || size().isEmpty())
        return;
    m_loading = std::make_shared<Loading>();
    const double ratio = devicePixelRatioF();
    // The size in device pixels at the smallest zoom. A picture of 4000 by 3000 points in a view
    // of 400 by 300 has the scale 0.1, which at a ratio of 2 makes 800 by 600.
    const QSize pixels = (imageSize() * minimumZoomScale() * ratio).toSize();
    const int levels = KTUITiledImage::levelsOfDetailFor(m_image.size(), pixels);
    loadingQueue()->async(
        [self = QPointer(this), loading = m_loading, tiled = m_tiled, levels, pixels]() mutable {
            tiled.addLevels(levels, loading->isCancelled);
            if (loading->isCancelled)
                return;
            const QImage copy = tiled.resized(pixels);
            MainLoop::shared().post([self, loading, tiled, copy] {
                // Asked again on the main thread, because the picture may have changed or the view
                // gone since the post. Only here may self be used.
                if (loading->isCancelled || !self)
                    return;
                self->m_tiled = tiled;
                self->m_copy = copy;
                self->m_isLoaded = true;
                self->update();
            });
        });
}

// Geometry.

QSizeF KTUIImageView::imageSize() const {
    return m_image.isNull() ? QSizeF(0, 0) : m_image.deviceIndependentSize();
}

// The smaller ratio wins, so that both sides fit: 800 by 300 in a view of 400 by 300 gives
// min(0.5, 1) = 0.5. With an empty picture or view it is 1, which avoids a division by zero.
double KTUIImageView::contentFullScreenZoomScale() const {
    const QSizeF image = imageSize();
    if (image.isEmpty() || size().isEmpty())
        return 1;
    return std::min(width() / image.width(), height() / image.height());
}

// Centres a picture that is smaller than the view. One that is 200 by 300 when scaled, in a view
// of 400 by 300, gets x = 100 and y = 0 on a ground of 400 by 300. A larger one starts at 0. A
// scale of 0 counts as 1.
QRectF KTUIImageView::contentRectForZoomScale(double scale) const {
    const QSizeF image = imageSize() * (scale == 0 ? 1 : scale);
    const QMargins insets = contentsMargins();
    const double x = std::max((width() - image.width() - insets.left() - insets.right()) / 2, 0.0);
    const double y = std::max((height() - image.height() - insets.top() - insets.bottom()) / 2, 0.0);
    return {x, y, 2 * x + image.width(), 2 * y + image.height()};
}

QRectF KTUIImageView::imageRect() const {
    return {contentRectForZoomScale(m_zoom).topLeft() - m_offset, imageSize() * m_zoom};
}

QRectF KTUIImageView::zoomRectForScale(double scale, const QPointF &center) const {
    // At twice the size, a view of 400 by 300 sees 200 by 150 points of the picture.
    const QSizeF seen = QSizeF(size()) / scale;
    return {center - QPointF(seen.width() / 2, seen.height() / 2), seen};
}

QRectF KTUIImageView::displayedImageRect() const {
    const QRectF image = imageRect();
    // Cuts the picture to the view, then measures from the picture's own corner; dividing by the
    // zoom turns that into the picture's points.
    const QRectF seen = image.intersected(QRectF(rect())).translated(-image.topLeft());
    return {seen.topLeft() / m_zoom, seen.size() / m_zoom};
}

// A ground 600 wide in a view of 400 allows offsets from 0 to 200; one that fits allows only 0.
// Needed after each change of zoom, offset, picture or size.
void KTUIImageView::clampOffset() {
    const QRectF content = contentRectForZoomScale(m_zoom);
    m_offset.setX(std::clamp(m_offset.x(), 0.0, std::max(0.0, content.width() - width())));
    m_offset.setY(std::clamp(m_offset.y(), 0.0, std::max(0.0, content.height() - height())));
}

void KTUIImageView::resizeEvent(QResizeEvent *event) {
    QWidget::resizeEvent(event);
    const QSizeF image = imageSize(), old = event->oldSize();
    if (image.isEmpty())
        return;
    // What was seen in the middle stays there, as large as it was beside the whole.
    const double oldFit =
        old.isEmpty() ? 0 : std::min(old.width() / image.width(), old.height() / image.height());
    const double fit = contentFullScreenZoomScale();
    // Keeps the zoom in proportion to the fit: with an old fit of 0.2, a zoom of 0.4 and a new fit
    // of 0.3 it becomes 0.6. At the first resize there is no old size, and the whole picture is
    // shown.
    const double scale = oldFit > 0 ? fit * m_zoom / oldFit : minimumZoomScale();
    const QPointF middle(old.width() / 2, old.height() / 2);
    const QPointF seen = (m_offset + middle) / std::max(m_zoom, 1e-9);
    // A running zoom was reckoned for the old size and would overwrite the values set below.
    m_animation.stop();
    m_zoom = std::clamp(scale, minimumZoomScale(), maximumZoomScale());
    m_offset = seen * m_zoom - QPointF(width() / 2.0, height() / 2.0);
    clampOffset();
    // The fitting size has changed, so m_copy has to be made anew.
    load();
}

// Moving.

void KTUIImageView::applyZoom(double scale, const QPointF &anchor, const QPointF &imagePoint) {
    m_zoom = std::clamp(scale, minimumZoomScale(), maximumZoomScale());
    // Solves imageRect's equation for the offset, so that imagePoint lies under anchor. Where the
    // ground starts at 0, point 300 at zoom 2 under anchor 100 needs 300 * 2 - 100 = 500. At the
    // edges clampOffset prevails and the point may shift.
    m_offset = contentRectForZoomScale(m_zoom).topLeft() + imagePoint * m_zoom - anchor;
    clampOffset();
    update();
    if (const auto delegate = m_delegate.lock())
        delegate->imageViewDidZoom(this);
}

void KTUIImageView::zoomTo(double scale, const QPointF &anchor, bool animated) {
    // Found once, before the zoom changes, so all steps of the animation hold the same point of
    // the picture.
    const QPointF imagePoint = (anchor - imageRect().topLeft()) / m_zoom;
    // The end is clamped beforehand; otherwise the animation would reach the limit early and stand
    // still for the rest.
    const double start = m_zoom, end = std::clamp(scale, minimumZoomScale(), maximumZoomScale());
    m_animation = Animation::start(
        animated ? Theme::ScreenDuration : 0, [this, start, end, anchor, imagePoint](double way) {
            // Each moment magnifies by as much.
            applyZoom(way == 1 ? end : start * std::pow(end / start, way), anchor, imagePoint);
        });
}

void KTUIImageView::toggleZoom(const QPointF &place) {
    const double fit = contentFullScreenZoomScale();
    // Compares thousandths, so 0.5001 and 0.5004 count as the same zoom. From any other zoom it
    // goes back to the fit.
    if (int(m_zoom * 1000) != int(fit * 1000))
        zoomTo(fit, place, true);
    else if (fit > 1)
        zoomTo(1, place, true);
    else
        zoomTo(2 * m_zoom, place, true);
}

void KTUIImageView::scrollBy(const QPointF &way) {
    // The next step of a running zoom would set the offset itself and undo the scrolling.
    m_animation.stop();
    const QPointF before = m_offset;
    m_offset += way;
    clampOffset();
    // At the edge nothing has moved, so there is no repaint and the delegate isn't told.
    if (m_offset == before)
        return;
    update();
    if (const auto delegate = m_delegate.lock())
        delegate->imageViewDidScroll(this);
}

void KTUIImageView::mousePressEvent(QMouseEvent *event) {
    m_isDragging = event->button() == Qt::LeftButton;
    m_lastPosition = event->position();
    // Other buttons aren't accepted, so Qt offers their presses to the parent.
    event->setAccepted(m_isDragging);
}

void KTUIImageView::mouseMoveEvent(QMouseEvent *event) {
    if (m_isDragging)
        scrollBy(m_lastPosition - event->position());
    m_lastPosition = event->position();
}

void KTUIImageView::mouseReleaseEvent(QMouseEvent *) {
    m_isDragging = false;
}

void KTUIImageView::mouseDoubleClickEvent(QMouseEvent *event) {
    if (event->button() == Qt::LeftButton)
        toggleZoom(event->position());
}

void KTUIImageView::wheelEvent(QWheelEvent *event) {
    // Two fingers on a touch pad move the picture, a wheel zooms.
    if (!event->pixelDelta().isNull() && !(event->modifiers() & Qt::ControlModifier))
        scrollBy(-QPointF(event->pixelDelta()));
    else
        zoomTo(m_zoom * std::pow(1.2, event->angleDelta().y() / 120.0), event->position(), false);
    event->accept();
}

void KTUIImageView::keyPressEvent(QKeyEvent *event) {
    const double step = 60;
    const QPointF middle = QRectF(rect()).center();
    if (event->matches(QKeySequence::Copy) && m_isCopyMenuEnabled)
        return copy();
    switch (event->key()) {
    case Qt::Key_Plus:
    case Qt::Key_Equal:
        return zoomTo(m_zoom * 1.5, middle, true);
    case Qt::Key_Minus:
        return zoomTo(m_zoom / 1.5, middle, true);
    default:
        break;
    }
    const QPointF before = m_offset;
    if (event->key() == Qt::Key_Left || event->key() == Qt::Key_Right)
        scrollBy({event->key() == Qt::Key_Left ? -step : step, 0});
    else if (event->key() == Qt::Key_Up || event->key() == Qt::Key_Down)
        scrollBy({0, event->key() == Qt::Key_Up ? -step : step});
    // At the edge, arrows may lead to the next picture.
    if (m_offset == before)
        QWidget::keyPressEvent(event);
}

bool KTUIImageView::event(QEvent *event) {
    switch (event->type()) {
    case QEvent::TouchBegin:
    case QEvent::TouchUpdate:
    case QEvent::TouchEnd:
    case QEvent::TouchCancel:
        return touchEvent(static_cast<QTouchEvent *>(event));
    case QEvent::NativeGesture: {
        auto *gesture = static_cast<QNativeGestureEvent *>(event);
        if (gesture->gestureType() != Qt::ZoomNativeGesture)
            break;
        // The value is the change since the last event: 0.1 magnifies by 1.1.
        zoomTo(m_zoom * (1 + gesture->value()), gesture->position(), false);
        return true;
    }
    default:
        break;
    }
    return QWidget::event(event);
}

bool KTUIImageView::touchEvent(QTouchEvent *event) {
    QList<QEventPoint> fingers;
    for (const QEventPoint &point : event->points()) {
        if (point.state() != QEventPoint::Released)
            fingers.append(point);
    }
    // Taken from all points, since at TouchEnd every finger is released and the list above is
    // empty.
    const QPointF place = event->points().first().position();
    if (event->type() == QEvent::TouchBegin) {
        m_isTap = true;
        m_tapPosition = place;
        m_longPress = MainLoop::shared().after(Touch::HoldSeconds, [this, place] {
            // Once the menu has come up, lifting the finger must not count as a tap.
            m_isTap = false;
            showCopyMenu(mapToGlobal(place).toPoint());
        });
    }
    // Once lost, m_isTap stays false until the next TouchBegin, so a finger that returns to its
    // start still isn't tapping.
    if (fingers.size() > 1 || QLineF(place, m_tapPosition).length() > Touch::Slop)
        m_isTap = false;
    if (!m_isTap || event->type() == QEvent::TouchEnd || event->type() == QEvent::TouchCancel)
        m_longPress.invalidate();

    if (event->type() == QEvent::TouchEnd && m_isTap) {
        const double now = MainLoop::shared().uptime();
        // Stores this tap and compares it with the one before: taps at 5.0 and 5.2 are 0.2 apart
        // and count as double.
        const bool isDouble = now - std::exchange(m_lastTap, now) < DoubleTapDuration;
        if (isDouble) {
            // Far enough back that a third quick tap begins a new pair.
            m_lastTap = -10;
            toggleZoom(place);
        }
    } else if (fingers.size() == 1 && !m_isTap) {
        scrollBy(fingers[0].lastPosition() - fingers[0].position());
    } else if (fingers.size() > 1) {
        const QLineF now(fingers[0].position(), fingers[1].position());
        const QLineF before(fingers[0].lastPosition(), fingers[1].lastPosition());
        // First follow the middle between the fingers, then zoom around it. Fingers that go from
        // 100 to 120 apart magnify by 1.2.
        scrollBy(before.center() - now.center());
        if (before.length() > 0)
            zoomTo(m_zoom * now.length() / before.length(), now.center(), false);
    }
    // An accepted touch isn't sent again by Qt as mouse events, which would move the picture
    // twice.
    event->accept();
    return true;
}

// Copying.

void KTUIImageView::copy() const {
    if (!m_image.isNull())
        QGuiApplication::clipboard()->setImage(m_image);
}

void KTUIImageView::contextMenuEvent(QContextMenuEvent *event) {
    showCopyMenu(event->globalPos());
}

void KTUIImageView::showCopyMenu(const QPoint &globalPosition) {
    if (!m_isCopyMenuEnabled || m_image.isNull())
        return;
    auto *menu = new QMenu(this);
    // popup returns at once, so the menu must outlive this method and delete itself when it
    // closes.
    menu->setAttribute(Qt::WA_DeleteOnClose);
    menu->addAction(Icon::icon(u"files"_s),
        KTLibraryBundle::mainBundle()->localizedStringForKey("CopyButtonTitle"), this, [this] { copy(); });
    menu->popup(globalPosition);
}

void KTUIImageView::paintEvent(QPaintEvent *event) {
    QPainter painter(this);
    painter.fillRect(event->rect(), Qt::black);
    const QRectF place = imageRect();
    const QSize pixels = (place.size() * devicePixelRatioF()).toSize();
    if (!m_isLoaded && !m_thumbnail.isNull()) {
        painter.setRenderHint(QPainter::SmoothPixmapTransform);
        painter.drawImage(place, m_thumbnail);
    } else if (!m_copy.isNull() && m_copy.size() == pixels) {
        painter.drawImage(place, m_copy);
    } else {
        m_tiled.draw(painter, place, event->rect());
    }
}
