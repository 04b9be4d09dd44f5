/*
 * Decorates pictures: reflection, clipping, gloss, background, tint and a line of text, and also
 * measures the range of their channels. The decorating functions paint on a premultiplied copy or
 * a fresh canvas, so the picture passed in keeps its pixels. Most of the effects come from the
 * painter's composition modes, which makes the order of the painting steps matter. Rectangles are
 * in device-independent units, because the copies keep the pixel ratio of their source.
 */
#include "InHouseLibrary/Interface/Images/KTUIImageUtilities.h"

#include <QFontMetricsF>
#include <QGuiApplication>
#include <QPainter>

using Utilities = KTUIImageUtilities;

namespace {
// Gives a format the painter can draw on. If the picture has it already, the data is shared until
// the painter writes, and then copied, so the caller's picture stays as it was.
QImage drawable(const QImage &image) {
    return image.convertToFormat(QImage::Format_ARGB32_Premultiplied);
}

// The result has the size of the picture, with everything outside the path transparent. A null
// picture has an empty size, which makes emptyImage answer null as well.
QImage clipped(const QImage &image, const QPainterPath &path) {
    QImage result = Utilities::emptyImage(image.deviceIndependentSize(), image.devicePixelRatio());
    if (result.isNull())
        return {};
    QPainter painter(&result);
    painter.setRenderHint(QPainter::Antialiasing);
    // A clip has hard edges.
    painter.fillPath(path, Qt::black);
    // SourceIn keeps the picture in proportion to the alpha already on the canvas. The black shape
    // thus serves as a mask, and its smoothed edge becomes a smooth edge of the picture.
    painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
    painter.drawImage(0, 0, image);
    return result;
}

QPainterPath rounded(const QRectF &rect, double radius) {
    return Utilities::roundedRect(rect, {radius, radius, radius, radius});
}
} // namespace

QImage Utilities::reflectedImage(const QImage &image, double height) {
    if (image.isNull() || height <= 0)
        return {};
    const QSizeF size = image.deviceIndependentSize();
    // With a picture 100 high and a height of 30 this takes the strip from 70 to 100. Mirrored,
    // the former bottom row lies on top, where the reflection touches the picture.
    const QImage upright = imageByExtractingRect({0, size.height() - height, size.width(), height}, image);
    QImage result = upright.mirrored();
    QLinearGradient fading(0, 0, 0, height);
    fading.setStops({{0, Qt::black}, {1, Qt::transparent}});
    QPainter painter(&result);
    // DestinationIn multiplies the strip by the alpha of the gradient, from full at the top to
    // nothing at the given height. The black itself never shows.
    painter.setCompositionMode(QPainter::CompositionMode_DestinationIn);
    painter.fillRect(QRectF(0, 0, size.width(), height), fading);
    return result;
}

QImage Utilities::imageClippingImage(const QImage &image, const QRectF &ellipse) {
    QPainterPath path;
    path.addEllipse(ellipse);
    return clipped(image, path);
}

QImage Utilities::imageClippingImage(const QImage &image, double roundedCornerRadius) {
    return clipped(image, rounded(QRectF({}, image.deviceIndependentSize()), roundedCornerRadius));
}

QImage Utilities::imageAddingGlossOnImage(const QImage &image, double roundedCornerRadius) {
    if (image.isNull())
        return {};
    QImage result = drawable(image);
    const QRectF rect({}, image.deviceIndependentSize());
    // Disc and edge grow with the width: at a width of 114 the unit is 2, the outer radius 184 and
    // the inner one 60.
    const double width = rect.width(), unit = width / 57;
    QPainter painter(&result);
    painter.setRenderHint(QPainter::Antialiasing);
    // A large disc of light that reaches down into the picture.
    const double outer = 92 * unit, inner = 30 * unit;
    // Turns a way from the outer radius (0) to the inner one (1) into a gradient position, which
    // counts from the centre. With radii 184 and 60, 0.11 gives about 0.926 and 0.1 about 0.933.
    // Between these two the light drops from alpha 75 to 30, which draws the visible rim of the
    // disc.
    const auto at = [&](double way) { return (outer - way * (outer - inner)) / outer; };
    // The centre lies above a square picture: at 114 by 114 it is at y = -114, so the disc ends at
    // y = 70.
    QRadialGradient disc(QPointF(width / 2, rect.height() - 2 * width), outer);
    disc.setStops({{0, QColor(255, 255, 255, 75)}, {at(0.11), QColor(255, 255, 255, 75)},
        {at(0.1), QColor(255, 255, 255, 30)}, {1, QColor(255, 255, 255, 0)}});
    painter.fillRect(rect, disc);
    // Runs from bottom to top: the line is invisible for the lower 66 percent and then grows to
    // white at the upper edge.
    QLinearGradient edge(rect.bottomLeft(), rect.topLeft());
    edge.setStops({{0, QColor(255, 255, 255, 0)}, {0.66, QColor(255, 255, 255, 0)}, {1, Qt::white}});
    // A pen paints half its width to either side of the path, so this inset keeps the whole line
    // within the picture.
    const double inset = unit / 2;
    painter.strokePath(
        rounded(rect.adjusted(inset, inset, -inset, -inset), roundedCornerRadius), QPen(QBrush(edge), unit));
    return result;
}

QImage Utilities::imageWithBackgroundColor(const QImage &image, const QColor &backgroundColor) {
    if (image.isNull())
        return {};
    QImage result = drawable(image);
    QPainter painter(&result);
    // DestinationOver paints beneath what is there, so the colour shows only where the picture is
    // transparent or translucent.
    painter.setCompositionMode(QPainter::CompositionMode_DestinationOver);
    painter.fillRect(QRectF({}, image.deviceIndependentSize()), backgroundColor);
    return result;
}

QImage Utilities::colorizeImage(const QImage &image, const QColor &color) {
    if (image.isNull())
        return {};
    QImage result = drawable(image);
    QPainter painter(&result);
    painter.setCompositionMode(QPainter::CompositionMode_ColorBurn);
    painter.fillRect(QRectF({}, image.deviceIndependentSize()), color);
    // The burn also colours places that were transparent. Multiplying by the alpha of the original
    // clears them again.
    painter.setCompositionMode(QPainter::CompositionMode_DestinationIn);
    painter.drawImage(0, 0, image);
    return result;
}

QImage Utilities::imageWithText(
    const QImage &image, const QString &text, const QColor &textColor, Qt::Alignment alignment) {
    // Fonts come with the application object.
    if (image.isNull() || text.isEmpty() || !qGuiApp)
        return image;
    constexpr double margin = 15, ground = 10;
    QImage result = drawable(image);
    const QSizeF size = image.deviceIndependentSize();
    QFont font = QGuiApplication::font();
    font.setPixelSize(16);
    font.setBold(true);
    // Measured for the result as paint device, so that the widths agree with what is drawn there.
    const QFontMetricsF metrics(font, &result);
    // The text becomes a single line, shortened with an ellipsis: a picture 100 wide leaves 70 for
    // it. The lower bound of 0 covers pictures narrower than both margins.
    const QString line = metrics.elidedText(
        QString(text).replace(u'\n', u' '), Qt::ElideRight, std::max(size.width() - 2 * margin, 0.0));
    const QSizeF extent(metrics.horizontalAdvance(line), metrics.height());
    // Aligned to the left, the text begins 15 from the edge and its dark ground, 10 larger on each
    // side, 5 from it.
    const QRectF place(originOfFittingSize(extent, size, {margin, margin}, alignment), extent);
    QPainter painter(&result);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.fillPath(rounded(place.adjusted(-ground, -ground, ground, ground), 5), QColor(0, 0, 0, 102));
    painter.setFont(font);
    painter.setPen(textColor);
    // drawText takes the baseline, not the top, hence the ascent.
    painter.drawText(QPointF(place.left(), place.top() + metrics.ascent()), line);
    return result;
}

// Answers eight numbers from 0 to 1, lowest then highest, for blue, green, red and alpha in that
// order; a null picture gives an empty list. Colours are measured premultiplied: white at alpha
// 128 counts as about 0.5, not 1.
QList<float> Utilities::rgbaMinMaxForImage(const QImage &image) {
    if (image.isNull())
        return {};
    const QImage pixels = drawable(image);
    // Lowest starts at the top and highest at the bottom, so the first pixel replaces both.
    std::array<int, 4> lowest{255, 255, 255, 255}, highest{};
    for (int y = 0; y < pixels.height(); ++y) {
        const auto *line = reinterpret_cast<const QRgb *>(pixels.constScanLine(y));
        for (int x = 0; x < pixels.width(); ++x) {
            const std::array values{qBlue(line[x]), qGreen(line[x]), qRed(line[x]), qAlpha(line[x])};
            for (size_t i = 0; i < 4; ++i) {
                lowest[i] = std::min(lowest[i], values[i]);
                highest[i] = std::max(highest[i], values[i]);
            }
        }
    }
    QList<float> result;
    for (size_t i = 0; i < 4; ++i)
        result << float(lowest[i]) / 255 << float(highest[i]) / 255;
    return result;
}
