#pragma once

#include "InHouseLibrary/Interface/Images/AnimatedImage.h"

#include <QColor>
#include <QPainterPath>

/// A part of a chart. Invalid colours leave out what they are for.
struct KTUIChartItem {
    /// Of the filled part, or where its gradient begins.
    QColor startColor;
    /// Makes a gradient.
    QColor endColor;
    /// Of the whole track.
    QColor backgroundColor;
    /// From 0 to 1.
    double value = 0;
    bool operator==(const KTUIChartItem &) const = default;
};

/// Draws shares as bands with round ends. Sizes are in points. Any thread.
class KTUIChartGenerator {
public:
    double imageWidth = 150;
    /// Pixels for each point; 0 for the main screen's.
    double imageScale = 0;
    double bandWidth = 14;
    double bandSpacing = 14;
    /// Else all follow each other on one.
    bool oneBandPerItem = false;

    QImage chartWithItems(const QList<KTUIChartItem> &items) const { return imageWithItems(items, 1); }
    /// `completion` is the part of the chart that is drawn.
    QImage imageWithItems(const QList<KTUIChartItem> &items, double completion) const;

protected:
    static double valueOf(const KTUIChartItem &item);
    /// Fills a shape with the item's colour, or its gradient between the points.
    static void fill(QPainter &painter, const QPainterPath &path, const KTUIChartItem &item,
        const QPointF &start, const QPointF &end);
    QImage emptyImage() const;
};

/// Draws shares as rings.
class KTUIPieChartGenerator : public KTUIChartGenerator {
public:
    KTUIPieChartGenerator() { bandSpacing = 1; }
    /// In radians, clockwise from the right; the top by default.
    double bandStartingAngle = -1.5707963267948966;

    QImage pieChartWithItems(const QList<KTUIChartItem> &items) const { return pieImageWithItems(items, 1); }
    QImage pieImageWithItems(const QList<KTUIChartItem> &items, double completion) const;
    /// Grows from nothing.
    AnimatedImage animatedPieChartWithItems(
        const QList<KTUIChartItem> &items, double frameRate = 30, double duration = 2) const;

    static QPointF pointOnCircle(const QPointF &center, double radius, double angle);
    /// A part of a ring; the diameter is that of its middle.
    static QPainterPath pathWithBand(const QPointF &center, double diameter, double width,
        double startingAngle, double endingAngle, bool hasRoundedEnding);
};
