/*
 * Draws shapes from sizes and colours alone, and QR codes from data. Apart from the QR code, each
 * drawing starts on a canvas from emptyImage and ends with a null result when there is none. Boxes
 * and buttons share the outline of roundedRect, the grey gradient is the coloured one converted,
 * and the key's light and dark pictures are the same drawing made twice. Gradients over the whole
 * height run from the bottom up, so their stop 0 is the lower edge.
 */
#include "InHouseLibrary/Interface/Images/KTUIImageUtilities.h"

#include <QPainter>

#include <qrencode.h>

using Utilities = KTUIImageUtilities;

// Starts halfway down the left side and goes clockwise; arcTo adds the straight side from one
// corner to the next by itself. A radius above half the shorter side is cut: 30 in a box of 100 by
// 20 becomes 10.
QPainterPath Utilities::roundedRect(const QRectF &rect, const std::array<double, 4> &radii) {
    const double limit = std::min(rect.width(), rect.height()) / 2;
    const auto [topLeft, topRight, bottomRight, bottomLeft] = radii;
    QPainterPath path(QPointF(rect.left(), rect.center().y()));
    const auto corner = [&](double radius, const QPointF &point, double x, double y, double angle) {
        radius = std::min(radius, limit);
        if (radius <= 0) {
            path.lineTo(point);
            return;
        }
        // The circle's square spans from the corner inwards. For a top right corner at (100, 0)
        // with radius 10 the opposite point is (80, 20), which makes a negative width that
        // normalized() turns round.
        const QPointF opposite = point + QPointF(x, y) * 2 * radius;
        path.arcTo(QRectF(point, opposite).normalized(), angle, -90);
    };
    corner(topLeft, rect.topLeft(), 1, 1, 180);
    corner(topRight, rect.topRight(), -1, 1, 90);
    corner(bottomRight, rect.bottomRight(), -1, -1, 0);
    corner(bottomLeft, rect.bottomLeft(), 1, -1, -90);
    path.closeSubpath();
    return path;
}

QImage Utilities::roundedSquareImageWithSize(const QSizeF &size, const RoundedShape &shape) {
    QImage result = emptyImage(size);
    if (result.isNull())
        return {};
    QPainter painter(&result);
    painter.setRenderHint(QPainter::Antialiasing);
    const auto path = [&](double inset) {
        return roundedRect(QRectF({}, size).adjusted(inset, inset, -inset, -inset),
            {shape.leftRadius, shape.rightRadius, shape.rightRadius, shape.leftRadius});
    };
    // A pen covers half its width on either side of the path. Along the sides, a stroke of 4 runs
    // at an inset of 2 and covers 0 to 4, and the fill begins at 4, so translucent colours don't
    // overlap there.
    if (shape.fillColor.isValid())
        painter.fillPath(path(shape.strokeWidth), shape.fillColor);
    if (shape.strokeWidth > 0 && shape.strokeColor.isValid())
        painter.strokePath(path(shape.strokeWidth / 2), QPen(shape.strokeColor, shape.strokeWidth));
    return result;
}

QImage Utilities::buttonImageWithSize(const QSizeF &size, const ButtonShape &shape, double density) {
    QImage result = emptyImage(size, density);
    if (result.isNull())
        return {};
    QPainter painter(&result);
    painter.setRenderHint(QPainter::Antialiasing);
    const double inset = shape.borderWidth / 2, radius = shape.radius;
    const QPainterPath path = roundedRect(
        QRectF({}, size).adjusted(inset, inset, -inset, -inset), {radius, radius, radius, radius});
    // The fill reaches the middle of the border, which is painted last and so covers the edge of
    // fill and gloss.
    painter.fillPath(path, shape.color);
    if (shape.hasGloss) {
        QLinearGradient gloss(0, size.height(), 0, 0);
        // Nothing in the lower half, then a jump to a faint white that grows towards the top.
        gloss.setStops({{0, QColor(255, 255, 255, 0)}, {0.5, QColor(255, 255, 255, 0)},
            {0.51, QColor(255, 255, 255, 30)}, {1, QColor(255, 255, 255, 170)}});
        painter.fillPath(path, gloss);
    }
    if (shape.borderWidth > 0 && shape.borderColor.isValid())
        painter.strokePath(path, QPen(shape.borderColor, shape.borderWidth));
    return result;
}

QImage Utilities::gradientImageWithSize(const QSizeF &size, const QColor &bottom, const QColor &top) {
    QImage result = emptyImage(size);
    if (result.isNull())
        return {};
    QLinearGradient gradient(0, size.height(), 0, 0);
    gradient.setStops({{0, bottom}, {1, top}});
    QPainter(&result).fillRect(result.rect(), gradient);
    return result;
}

QImage Utilities::grayscaleGradientImageWithSize(const QSizeF &size, double bottom, double top) {
    return gradientImageWithSize(size, QColor::fromRgbF(float(bottom), float(bottom), float(bottom)),
        QColor::fromRgbF(float(top), float(top), float(top)))
        .convertToFormat(QImage::Format_Grayscale8);
}

QImage Utilities::shadowImageWithSize(const QSizeF &wanted, double borderWidth) {
    if (borderWidth <= 0)
        return {};
    // At least two borders each way, so the inner rectangle can shrink to nothing but not turn
    // inside out: a width of 10 with a border of 8 becomes 16.
    const QSizeF size = wanted.expandedTo(QSizeF(2 * borderWidth, 2 * borderWidth));
    QImage result = emptyImage(size);
    if (result.isNull())
        return {};
    QPainter painter(&result);
    const QRectF rect({}, size);
    const QRectF inner = rect.adjusted(borderWidth, borderWidth, -borderWidth, -borderWidth);
    const QColor dark(0, 0, 0, 51);
    painter.fillRect(inner, dark);
    const auto corners = [](const QRectF &of) {
        return std::array{of.topLeft(), of.topRight(), of.bottomRight(), of.bottomLeft()};
    };
    const auto outside = corners(rect), inside = corners(inner);
    painter.setPen(Qt::NoPen);
    for (size_t side = 0; side < 4; ++side) {
        const size_t next = (side + 1) % 4;
        // Straight from the inner edge to the outer one.
        QLinearGradient gradient((inside[side] + inside[next]) / 2, (outside[side] + outside[next]) / 2);
        gradient.setStops({{0, dark}, {1, QColor(0, 0, 0, 0)}});
        painter.setBrush(gradient);
        painter.drawPolygon(QPolygonF{outside[side], outside[next], inside[next], inside[side]});
    }
    // Light comes from above.
    QLinearGradient fading(0, size.height(), 0, 0);
    fading.setStops({{0, QColor(0, 0, 0, 255)}, {1, QColor(0, 0, 0, 77)}});
    // Keeps what is painted, multiplied by the alpha of this gradient: the lower edge stays as it
    // is, while at the top an alpha of 51 falls to about 15.
    painter.setCompositionMode(QPainter::CompositionMode_DestinationIn);
    painter.fillRect(rect, fading);
    return result;
}

InterfaceImage Utilities::keyboardKeyImageWithSize(
    const QSizeF &size, const QColor &keyColor, const QColor &keyShadowColor) {
    InterfaceImage key;
    key.light = emptyImage(size, 0);
    if (key.isNull())
        return {};
    // The caps equal the corner radius of 5, so stretching between them leaves the round corners
    // alone.
    key.leftCapWidth = key.topCapHeight = 5;
    QPainter painter(&key.light);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    const QRectF shadow(0, 4, size.width(), size.height() - 4);
    painter.setBrush(keyShadowColor);
    painter.drawRoundedRect(shadow, 5, 5);
    painter.setBrush(keyColor);
    painter.drawRoundedRect(shadow.translated(0, -1), 5, 5);
    return key;
}

InterfaceImage Utilities::keyboardKeyImageWithSize(const QSizeF &size) {
    const QColor shadow(0, 0, 0, 128);
    InterfaceImage key = keyboardKeyImageWithSize(size, Qt::white, shadow);
    key.dark = keyboardKeyImageWithSize(size, QColor(94, 94, 94), shadow).light;
    return key;
}

QImage Utilities::QRCodeImageForData(const QByteArray &data, int zoom) {
    if (data.isEmpty() || zoom <= 0)
        return {};
    const std::unique_ptr<QRcode, decltype(&QRcode_free)> code(
        QRcode_encodeData(
            int(data.size()), reinterpret_cast<const unsigned char *>(data.constData()), 0, QR_ECLEVEL_M),
        &QRcode_free);
    if (!code)
        return {};
    // Cameras find a code by the light space around it.
    constexpr int margin = 4;
    QImage image(code->width + 2 * margin, code->width + 2 * margin, QImage::Format_RGB32);
    image.fill(Qt::white);
    for (int y = 0; y < code->width; ++y) {
        for (int x = 0; x < code->width; ++x) {
            // Only the lowest bit tells dark from light; the others describe the square's role in
            // the code.
            if (code->data[y * code->width + x] & 1)
                image.setPixel(x + margin, y + margin, qRgb(0, 0, 0));
        }
    }
    // The default scaling doesn't smooth, so the squares keep hard edges. A code of 21 squares has
    // 29 with its margins, and 116 pixels at a zoom of 4.
    return image.scaled(image.size() * zoom);
}
