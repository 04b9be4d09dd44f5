/*
 * Lets the user pick one of several segments in a row, by pointer, arrow key or screen reader.
 * Each of these ways ends in choose(), which drops impossible and unchanged indexes, stores the
 * rest through setSelectedIndex() and then sends the events; code that calls setSelectedIndex()
 * itself sends none. Painting and hit testing both take their places from segment(), which also
 * mirrors them for right-to-left layouts.
 */
#include "Platform/Interface/SegmentedControl.h"

#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/Icon.h"
#include "Platform/Interface/InterfaceText.h"
#include "Platform/Interface/Theme.h"
#include "Platform/Kernel/Format.h"

#include <QKeyEvent>

#include <cmath>

namespace {
constexpr int IconSize = 20;

QFont fontOfSegment(bool isSelected) {
    return Theme::font(14, isSelected ? QFont::DemiBold : QFont::Medium);
}
} // namespace

SegmentedControl::SegmentedControl(const QStringList &titles, QWidget *parent)
    : Control(parent)
    , m_titles(titles) {
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
}

// The selection stays as it is. If it now lies beyond the last title, no segment is drawn as
// selected and accessibleValue() is empty.
void SegmentedControl::setTitles(const QStringList &titles) {
    m_titles = titles;
    updateGeometry();
    update();
}

void SegmentedControl::setIcons(const QStringList &icons) {
    m_icons = icons;
    updateGeometry();
    update();
}

void SegmentedControl::setSelectedIndex(int index) {
    m_selected = index;
    update();
    accessibleValueChanged();
}

// A -1 from indexAt() and steps past either end arrive here unchecked and are dropped.
void SegmentedControl::choose(int index) {
    if (!isEnabled() || index < 0 || index >= count() || index == m_selected)
        return;
    setSelectedIndex(index);
    sayValue();
    sendEvents(ValueChanged | PrimaryAction);
}

// Goes round: of three, index 2 leads to (2 + 1) % 3 = 0, and -1 leads to 0 as well. Without
// titles the remainder would divide by zero, hence the -1.
void SegmentedControl::activate() {
    choose(count() > 0 ? (m_selected + 1) % count() : -1);
}

QString SegmentedControl::accessibleValue() const {
    if (m_selected < 0 || m_selected >= count())
        return {};
    return format(interfaceText("ChoiceOfSeveral"), m_titles[m_selected], m_selected + 1, count());
}

std::optional<Control::Range> SegmentedControl::accessibleRange() const {
    return Range{double(m_selected), 0, double(count() - 1), 1};
}

void SegmentedControl::adjustTo(double value) {
    choose(int(std::lround(value)));
}

QSize SegmentedControl::sizeHint() const {
    // Measured in the bolder font of the selected segment, so the width holds wherever the
    // selection moves.
    const QFontMetricsF metrics(fontOfSegment(true));
    double widest = 0;
    for (int i = 0; i < count(); ++i)
        widest = std::max(widest, i < m_icons.size() ? IconSize : metrics.horizontalAdvance(m_titles[i]));
    // A widest title of 50.3 makes 75 per segment; three of them and the margins of ground(), 4 on
    // each side, make 233.
    return {int(std::ceil(widest + 24)) * count() + 8, Theme::TouchSize};
}

QRectF SegmentedControl::ground() const {
    return {
        4, std::round((height() - Theme::ButtonHeight) / 2.0), width() - 8.0, double(Theme::ButtonHeight)};
}

QRectF SegmentedControl::segment(int index) const {
    const QRectF all = ground();
    if (layoutDirection() == Qt::RightToLeft)
        index = count() - 1 - index;
    // Both edges are rounded from the whole width, so neighbours meet without a gap: a width of
    // 100 for three gives edges at 0, 33, 67 and 100.
    const double left = std::round(all.width() * index / count());
    return {
        all.left() + left, all.top(), std::round(all.width() * (index + 1) / count()) - left, all.height()};
}

int SegmentedControl::indexAt(const QPointF &point) const {
    for (int i = 0; i < count(); ++i) {
        const QRectF place = segment(i);
        // The right edge belongs to the next segment. Vertically the whole widget counts, not just
        // the drawn ground.
        if (point.x() >= place.left() && point.x() < place.right() && rect().contains(point.toPoint()))
            return i;
    }
    return -1;
}

bool SegmentedControl::beginTracking(const Touch &touch) {
    m_pressed = indexAt(touch.position);
    return m_pressed >= 0;
}

void SegmentedControl::endTracking(const Touch &touch) {
    // A press that is lifted over another segment, or outside, chooses nothing.
    if (indexAt(touch.position) == m_pressed)
        choose(m_pressed);
}

// Unlike activate(), the arrows stop at the ends, as choose() drops -1 and count().
void SegmentedControl::keyPressEvent(QKeyEvent *event) {
    const int forward = layoutDirection() == Qt::RightToLeft ? -1 : 1;
    if (event->key() == Qt::Key_Right)
        choose(m_selected + forward);
    else if (event->key() == Qt::Key_Left)
        choose(m_selected - forward);
    else
        Control::keyPressEvent(event);
}

void SegmentedControl::paintEvent(QPaintEvent *) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    const double radius = Theme::ButtonRadius;
    fillRounded(painter, ground(), radius, Theme::color(Theme::Color::Fill));
    // All in one size.
    int textSize = fontOfSegment(true).pixelSize();
    // The title that needs the smallest font decides. Each is tried in the bolder font, less the 6
    // pixels that stay free on both sides below.
    for (int i = int(m_icons.size()); i < count(); ++i)
        textSize = std::min(
            textSize, fittingFont(fontOfSegment(true), m_titles[i], segment(i).width() - 12).pixelSize());
    for (int i = 0; i < count(); ++i) {
        const bool isSelected = i == m_selected;
        const QRectF place = segment(i);
        if (isSelected) {
            const QColor raised = Theme::isDark() ? Theme::color(Theme::Color::QuaternaryLabel)
                                                  : Theme::color(Theme::Color::Background);
            painter.setPen(QPen(
                Theme::color(Theme::isDark() ? Theme::Color::TertiaryLabel : Theme::Color::QuaternaryLabel),
                1));
            painter.setBrush(raised);
            painter.drawRoundedRect(place.adjusted(1.5, 1.5, -1.5, -1.5), radius - 1.5, radius - 1.5);
        }
        const QColor color = Theme::color(isEnabled() ? Theme::Color::Label : Theme::Color::TertiaryLabel);
        if (i < m_icons.size())
            Icon::draw(painter, m_icons[i],
                {std::round(place.center().x() - IconSize / 2.0),
                    std::round(place.center().y() - IconSize / 2.0), IconSize, IconSize},
                color);
        if (i < m_icons.size())
            continue;
        QFont font = fontOfSegment(isSelected);
        font.setPixelSize(textSize);
        drawText(painter, place.adjusted(6, 0, -6, 0), m_titles[i], font, color, Qt::AlignCenter);
    }
    if (state() & Focused)
        drawFocusRing(painter, ground(), radius);
}
