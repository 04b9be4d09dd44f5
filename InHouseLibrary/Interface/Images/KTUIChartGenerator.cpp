/*
 * Draws shares as straight bands or as rings, at a given stage of completion. Both kinds walk the
 * items in order and paint an item's background before its filled part. With a band for each item
 * they move on to the next row or a smaller ring, and all parts grow together; otherwise the items
 * follow each other and completion uncovers them in turn. The animation draws the rings anew for
 * each frame.
 */
#include "InHouseLibrary/Interface/Images/KTUIChartGenerator.h"

#include "InHouseLibrary/Interface/Images/KTUIImageUtilities.h"

#include <QPainter>

#include <cmath>
#include <numbers>

using std::numbers::pi;

// A share of nothing, zero divided by zero, is not a number; as 0 it can't spoil the positions of
// the items after it.
double KTUIChartGenerator::valueOf(const KTUIChartItem &item) {
    return std::isnan(item.value) ? 0 : item.value;
}

QImage KTUIChartGenerator::emptyImage() const {
    return KTUIImageUtilities::emptyImage({imageWidth, imageWidth}, imageScale);
}

void KTUIChartGenerator::fill(QPainter &painter, const QPainterPath &path, const KTUIChartItem &item,
    const QPointF &start, const QPointF &end) {
    if (!item.startColor.isValid())
        return;
    QLinearGradient gradient(start, end);
    gradient.setStops({{0, item.startColor}, {1, item.endColor}});
    // QPointF compares approximately, so a full ring, which ends where it starts, gets the plain
    // start colour; a gradient there would have no direction.
    painter.fillPath(path, item.endColor.isValid() && start != end ? QBrush(gradient) : item.startColor);
}

QImage KTUIChartGenerator::imageWithItems(const QList<KTUIChartItem> &items, double completion) const {
    QImage image = emptyImage();
    QPainter painter(&image);
    painter.setRenderHint(QPainter::Antialiasing);
    const double bands = oneBandPerItem ? double(items.size()) : 1;
    double x = 0, y = (imageWidth - bands * bandWidth - (bands - 1) * bandSpacing) / 2;
    for (const KTUIChartItem &item : items) {
        // The round ends take one band width together, so a share scales what remains: 0.5 gives
        // 136 * 0.5 + 14 = 82 of 150 points. A share of 0 gets no length, not even a dot.
        const double part = (imageWidth - bandWidth) * valueOf(item);
        const double length = part > 0 ? part + bandWidth : 0;
        // On a shared band completion is a distance from the left: at 0.5 of 150 points, an item
        // 40 long that starts at 60 shows 15.
        const double drawn =
            oneBandPerItem ? length * completion : std::clamp(imageWidth * completion - x, 0.0, length);
        const auto band = [&](double bandLength) {
            QPainterPath path;
            path.addRoundedRect(
                QRectF(x, y, bandLength, bandWidth), std::min(bandLength, bandWidth) / 2, bandWidth / 2);
            return path;
        };
        if (const double track = oneBandPerItem ? imageWidth : length;
            item.backgroundColor.isValid() && track > 0)
            painter.fillPath(band(track), item.backgroundColor);
        if (drawn > 0)
            fill(painter, band(drawn), item, {x, y}, {x + drawn, y});
        if (oneBandPerItem)
            y += bandWidth + bandSpacing;
        else
            x += length;
    }
    return image;
}

QPointF KTUIPieChartGenerator::pointOnCircle(const QPointF &center, double radius, double angle) {
    return center + QPointF(std::cos(angle), std::sin(angle)) * radius;
}

QPainterPath KTUIPieChartGenerator::pathWithBand(const QPointF &center, double diameter, double width,
    double startingAngle, double endingAngle, bool hasRoundedEnding) {
    const auto circle = [](const QPointF &middle, double radius) {
        return QRectF(middle.x() - radius, middle.y() - radius, 2 * radius, 2 * radius);
    };
    // Qt counts degrees the other way round.
    const auto degrees = [](double angle) { return -angle * 180 / pi; };
    const double sweep = endingAngle - startingAngle;
    const QRectF inner = circle(center, (diameter - width) / 2),
                 outer = circle(center, (diameter + width) / 2);
    // The outline is drawn in one go: the cap at the start from the inner to the outer edge, the
    // outer arc forwards, the cap at the end, the inner arc back. The caps reach half a width
    // beyond the angles.
    QPainterPath path(pointOnCircle(center, (diameter - width) / 2, startingAngle));
    if (hasRoundedEnding)
        path.arcTo(circle(pointOnCircle(center, diameter / 2, startingAngle), width / 2),
            degrees(startingAngle - pi), -180);
    path.arcTo(outer, degrees(startingAngle), degrees(sweep));
    if (hasRoundedEnding)
        path.arcTo(
            circle(pointOnCircle(center, diameter / 2, endingAngle), width / 2), degrees(endingAngle), -180);
    path.arcTo(inner, degrees(endingAngle), degrees(-sweep));
    path.closeSubpath();
    // In a nearly full ring the two caps overlap; the default odd-even rule would leave a hole
    // there.
    path.setFillRule(Qt::WindingFill);
    return path;
}

QImage KTUIPieChartGenerator::pieImageWithItems(const QList<KTUIChartItem> &items, double completion) const {
    QImage image = emptyImage();
    QPainter painter(&image);
    painter.setRenderHint(QPainter::Antialiasing);
    const QPointF center(imageWidth / 2, imageWidth / 2);
    double diameter = imageWidth - bandWidth, start = bandStartingAngle;
    for (const KTUIChartItem &item : items) {
        const double sweep = valueOf(item) * 2 * pi;
        const double drawn = oneBandPerItem
                                 ? sweep * completion
                                 : std::clamp(completion * 2 * pi - (start - bandStartingAngle), 0.0, sweep);
        const auto band = [&](double length, bool hasRoundedEnding) {
            return pathWithBand(center, diameter, bandWidth, start, start + length, hasRoundedEnding);
        };
        if (const double track = oneBandPerItem ? 2 * pi : sweep; item.backgroundColor.isValid() && track > 0)
            painter.fillPath(band(track, false), item.backgroundColor);
        if (drawn > 0)
            fill(painter, band(drawn, oneBandPerItem), item, pointOnCircle(center, diameter / 2, start),
                pointOnCircle(center, diameter / 2, start + drawn));
        if (oneBandPerItem)
            diameter -= 2 * (bandWidth + bandSpacing);
        else
            start += sweep;
        // With a diameter no larger than the width, no inner radius is left. Separate rings
        // measure 136, 106, 76, 46 and 16 by default, so a sixth item isn't drawn.
        if (diameter <= bandWidth)
            break;
    }
    return image;
}

AnimatedImage KTUIPieChartGenerator::animatedPieChartWithItems(
    const QList<KTUIChartItem> &items, double frameRate, double duration) const {
    AnimatedImage result;
    const int count = int(frameRate * duration);
    for (int frame = 0; frame < count; ++frame) {
        // Growth slows towards the end: at frame 30 of 60, left is 0.5 and 0.875 of the chart is
        // drawn. A count of 0 skips the loop, and with it the division.
        const double left = 1 - double(frame) / count;
        result.frames.append({pieImageWithItems(items, 1 - left * left * left), duration / count});
    }
    return result;
}
