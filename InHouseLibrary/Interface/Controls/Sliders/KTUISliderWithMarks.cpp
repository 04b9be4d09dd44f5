/*
 * Shows the marks of a sorted array beneath a slider's track and lets the value jump from one to
 * the next. A change of the array ends in marksDidChange, directly on the main thread or by a
 * posted block from another, which drops the stored look and asks for a repaint. Painting then
 * fills in missing positions and redraws the pixmap, which later paints reuse while the look stays
 * the same. A mark that is still appearing is left out of the pixmap and painted over it. Searches
 * and deletion go to the array itself, not to the stored positions.
 */
#include "InHouseLibrary/Interface/Controls/Sliders/KTUISliderWithMarks.h"

#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/Icon.h"
#include "Platform/Kernel/MainLoop.h"

namespace {
constexpr QSizeF MarkSize(5, 15);
constexpr double TickWidth = 2, TickHeight = 12;
constexpr double AppearanceDuration = 1;

// An object that can't measure distances counts as standing at 0; a plain number is its own
// position.
double positionOf(const QVariant &mark) {
    if (const auto object = objectOf(mark)) {
        const auto *place = dynamic_cast<const KTNSDistanceMeasuring *>(object.get());
        return place ? place->distanceTo(0.0) : 0;
    }
    return mark.toDouble();
}

QList<double> positionsOf(const KTNSSortedArray &marks) {
    QList<double> positions;
    positions.reserve(marks.count());
    for (const QVariant &mark : marks)
        positions.append(positionOf(mark));
    return positions;
}
} // namespace

// What other threads hand over to the slider.
struct KTUISliderWithMarks::Link {
    // Null once the slider has gone or has taken another array. It is read and cleared on the main
    // thread, so a posted block can check it before it touches the slider.
    KTUISliderWithMarks *slider;
};

KTUISliderWithMarks::KTUISliderWithMarks(QWidget *parent)
    : KTUIScrubbingSlider(parent) {
    setMarks(make<KTNSSortedArray>());
}

KTUISliderWithMarks::~KTUISliderWithMarks() {
    m_observation.end();
    m_link->slider = nullptr;
}

void KTUISliderWithMarks::setMarks(const std::shared_ptr<KTNSSortedArray> &marks) {
    m_observation.end();
    // Blocks that were posted for the former array still hold its link. Cutting it keeps them from
    // putting old positions over those of the new array.
    if (m_link)
        m_link->slider = nullptr;
    // Null becomes an empty array, so the other methods can use m_marks without a check.
    m_marks = marks ? marks : make<KTNSSortedArray>();
    m_link = std::make_shared<Link>();
    m_link->slider = this;
    // The block holds the array weakly, so that it doesn't keep alive the array it observes.
    m_observation = m_marks->observe(
        KTNSSortedArrayArrayKey, [link = m_link, array = std::weak_ptr(m_marks)](const Change &change) {
            const auto marks = array.lock();
            if (!marks)
                return;
            QList<double> inserted;
            // The positions are looked up at once, while the indexes still fit the array; by the
            // time a posted block runs, further changes may have shifted them.
            if (change.kind == Change::Kind::Insertion) {
                for (const qint64 index : change.indexes)
                    inserted.append(positionOf(marks->objectAtIndex(index)));
            }
            if (MainLoop::shared().isMainThread()) {
                // No positions are passed here: the next paint reads them from the array on this
                // same thread.
                if (link->slider)
                    link->slider->marksDidChange(std::nullopt, inserted);
                return;
            }
            // The block carries a copy of all positions, so that showing this change needn't read
            // the array while the other thread goes on altering it.
            MainLoop::shared().post([link, inserted, all = positionsOf(*marks)] {
                if (link->slider)
                    link->slider->marksDidChange(all, inserted);
            });
        });
    marksDidChange(std::nullopt, {});
    m_appearing.reset();
    m_animation.stop();
}

void KTUISliderWithMarks::marksDidChange(
    const std::optional<QList<double>> &positions, const QList<double> &inserted) {
    // Many changes in a row are read once, when they are painted.
    m_positions = positions;
    // Without this, positions that were handed over would not be painted, as the look leaves them
    // out and might compare equal to the last one.
    m_look.reset();
    update();
    // When several marks are inserted at once, just the last one is animated; the others are in
    // the next picture.
    if (m_animateMarks && isEnabled() && !inserted.isEmpty())
        animate(inserted.last());
}

// A faint mark of twice the size brightens, then shrinks.
void KTUISliderWithMarks::animate(double position) {
    // The former animation has to stop before the new position is set, since its end would clear
    // m_appearing under the new mark.
    m_animation.stop();
    // This also changes the look, so the picture is drawn once without the mark, and once more
    // with it after the animation ends.
    m_appearing = position;
    m_animation = Animation::start(
        AppearanceDuration,
        [this](double way) {
            m_appearance = way;
            update();
        },
        [this] { m_appearing.reset(); });
}

void KTUISliderWithMarks::setMarkStyle(MarkStyle style) {
    m_markStyle = style;
    update();
}

void KTUISliderWithMarks::showAllMarks() {
    m_areMarksHidden = false;
    update();
}

void KTUISliderWithMarks::hideAllMarks() {
    m_areMarksHidden = true;
    update();
}

void KTUISliderWithMarks::changeEvent(QEvent *event) {
    KTUIScrubbingSlider::changeEvent(event);
    // Each change of the enabled state overrides an earlier showAllMarks or hideAllMarks.
    if (event->type() == QEvent::EnabledChange)
        m_areMarksHidden = !isEnabled();
}

// Centred where the thumb's middle would be for the value, so a mark lines up with the thumb that
// stands on it. The size is the same for both styles and isn't the painted one.
QRectF KTUISliderWithMarks::markRect(const QRectF &bounds, const QRectF &track, double value) const {
    const QPointF middle = thumbRect(bounds, track, value).center();
    return {middle - QPointF(MarkSize.width() / 2, MarkSize.height() / 2), MarkSize};
}

void KTUISliderWithMarks::paintMark(
    QPainter &painter, const QRectF &track, double position, double scale) const {
    const QPointF middle = markRect(rect(), track, position).center();
    const QSizeF size =
        m_markStyle == MarkStyle::Tick ? QSizeF(TickWidth, TickHeight) * scale : QSizeF(16, 16) * scale;
    const QRectF place(middle - QPointF(size.width() / 2, size.height() / 2), size);
    if (m_markStyle == MarkStyle::Tick)
        fillRounded(painter, place, 1, Theme::color(Theme::Color::TertiaryLabel));
    else
        Icon::draw(painter, "rhombus.fill", place, Theme::color(Theme::Color::Bookmark));
}

// There may be thousands, while the thumb moves all the time.
void KTUISliderWithMarks::drawPicture(const QRectF &track, double ratio) {
    constexpr double leastDistance = 1;
    // The pixmap is measured in device pixels: a slider of 300 by 40 at a ratio of 2 gets 600 by
    // 80. With the ratio set on it, painting goes on in the widget's own coordinates.
    m_picture = QPixmap((QSizeF(size()) * ratio).toSize());
    m_picture.setDevicePixelRatio(ratio);
    m_picture.fill(Qt::transparent);
    QPainter painter(&m_picture);
    painter.setRenderHint(QPainter::Antialiasing);
    std::optional<double> last;
    for (const double position : std::as_const(*m_positions)) {
        // With no mark appearing, the comparison with the empty optional is false and leaves
        // nothing out.
        if (position < minimumValue() || position > maximumValue() || position == m_appearing)
            continue;
        const double place = markRect(rect(), track, position).center().x();
        // Measured from the last mark painted, not the last one met: of marks at 10, 10.4 and 11.2
        // the second is skipped, and the third is painted because it is 1.2 from the first.
        if (last && std::abs(place - *last) < leastDistance)
            continue;
        last = place;
        paintMark(painter, track, position, 1);
    }
}

void KTUISliderWithMarks::paintBeneathTrack(QPainter &painter, const QRectF &track) {
    if (m_areMarksHidden)
        return;
    const double ratio = painter.device()->devicePixelRatioF();
    // The slider's value isn't part of the look, so moving the thumb reuses the picture. The
    // colour is, so a change of theme draws it again.
    const Look look{size(), ratio, track, minimumValue(), maximumValue(), m_markStyle, m_appearing,
        Theme::color(m_markStyle == MarkStyle::Tick ? Theme::Color::TertiaryLabel : Theme::Color::Bookmark)};
    if (!m_positions || m_look != look) {
        if (!m_positions)
            m_positions = positionsOf(*m_marks);
        drawPicture(track, ratio);
        m_look = look;
    }
    painter.drawPixmap(0, 0, m_picture);
    if (m_appearing) {
        // Opacity goes from 0.3 to 1 at the middle of the way and stays there. The scale is 2 up
        // to the middle, then falls: 1.5 at 0.75 and 1 at the end, which matches the mark in the
        // picture.
        painter.setOpacity(std::min(1.0, 0.3 + 1.4 * m_appearance));
        paintMark(painter, track, *m_appearing, m_appearance < 0.5 ? 2 : 3 - 2 * m_appearance);
        // The painter belongs to the caller, which may go on painting with it.
        painter.setOpacity(1);
    }
}

KTNSSortedArray::OrderingBlock KTUISliderWithMarks::comparatorWithPosition(double position) {
    return [position](const QVariant &mark) {
        const double place = positionOf(mark);
        return place < position ? 1 : place > position ? -1 : 0;
    };
}

double KTUISliderWithMarks::markBefore(double position) const {
    const qint64 index = m_marks->indexOfObjectBeforeBlock(comparatorWithPosition(position));
    return index == NotFound ? minimumValue() : positionOf(m_marks->objectAtIndex(index));
}

double KTUISliderWithMarks::markAfter(double position) const {
    const qint64 index = m_marks->indexOfObjectAfterBlock(comparatorWithPosition(position));
    return index == NotFound ? maximumValue() : positionOf(m_marks->objectAtIndex(index));
}

void KTUISliderWithMarks::deleteMarkNear(double position) {
    // The block answers a signed distance, 0 for a mark at the position itself.
    const qint64 index = m_marks->indexOfObjectNearestToBlock(
        [position](const QVariant &mark) { return position - positionOf(mark); });
    if (index != NotFound)
        m_marks->removeObjectAtIndex(index);
}
