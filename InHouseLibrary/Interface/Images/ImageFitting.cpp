/*
 * Fits, places, cuts, turns and merges pictures. sizeThatFits and originOfFittingSize do the
 * geometry in device-independent units, emptyImage supplies a transparent canvas for the wanted
 * density, and the resizing functions paint onto it, mostly through drawScaled. Results made from
 * a picture take over its pixel ratio, so a size means the same on either side. Null input or an
 * empty target generally leads to a null picture, which callers can pass on.
 */
#include "InHouseLibrary/Interface/Images/ImageDrawing.h"
#include "InHouseLibrary/Interface/Images/KTUIImageUtilities.h"

#include <QColorSpace>
#include <QGuiApplication>

#include <cmath>

using Utilities = KTUIImageUtilities;

namespace {
// The border is taken off on both sides; one larger than the box leaves 0 and no negative size.
QSizeF inner(const QSizeF &box, const QSizeF &border) {
    return {
        std::max(box.width() - 2 * border.width(), 0.0), std::max(box.height() - 2 * border.height(), 0.0)};
}

bool showsBorder(const Utilities::Placement &placement) {
    return placement.borderColor.alpha() > 0 &&
           (placement.border.width() > 0 || placement.border.height() > 0);
}
} // namespace

void drawScaled(QPainter &painter, const QRectF &rect, const QImage &image) {
    // The size in pixels of the device: 50 by 50 at a ratio of 2 is 100 by 100, so a picture 400
    // wide is first reduced to 100 and then drawn one to one.
    const QSize pixels = (rect.size() * painter.device()->devicePixelRatioF()).toSize();
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    // The painter looks at four pixels only, however many fall on one.
    const bool isSmaller = pixels.width() < image.width() || pixels.height() < image.height();
    // A target of less than half a pixel rounds to nothing, and scaling to that would give a null
    // picture.
    if (isSmaller && !pixels.isEmpty())
        painter.drawImage(rect, image.scaled(pixels, Qt::IgnoreAspectRatio, Qt::SmoothTransformation));
    else
        painter.drawImage(rect, image);
}

// One side takes all the room and the other follows, rounded. In a box of 100 by 100, a ratio of 2
// gives 100 by 50 and a ratio of 0.5 gives 50 by 100. A ratio of 0 or less gives an empty size,
// which also avoids the division.
QSizeF Utilities::sizeThatFits(const QSizeF &box, double aspectRatio, const QSizeF &border) {
    const QSizeF room = inner(box, border);
    if (aspectRatio <= 0)
        return {0, 0};
    if (room.height() * aspectRatio > room.width())
        return {room.width(), std::round(room.width() / aspectRatio)};
    return {std::round(room.height() * aspectRatio), room.height()};
}

QSizeF Utilities::sizeThatFits(const QSizeF &box, const QImage &image, const QSizeF &border) {
    return image.height() > 0 ? sizeThatFits(box, double(image.width()) / image.height(), border)
                              : QSizeF(0, 0);
}

QSizeF Utilities::sizeThatFits(const QSizeF &box, const InterfaceImage &image, const QSizeF &border) {
    // A picture with caps can be stretched, so it fills the room and its proportions don't matter.
    if (image.leftCapWidth != 0 || image.topCapHeight != 0)
        return inner(box, border);
    return sizeThatFits(box, image.light, border);
}

QPointF Utilities::originOfFittingSize(
    const QSizeF &size, const QSizeF &box, const QSizeF &border, Qt::Alignment alignment) {
    const auto place = [](double length, double room, double margin, bool isFar, bool isNear) {
        // For a length of 20 in a room of 100 with a margin of 5: near gives 5, far 75, and
        // neither centres at 40, where the margin plays no part. Near wins if both are set.
        return isNear ? margin : isFar ? room - margin - length : (room - length) / 2;
    };
    return {place(size.width(), box.width(), border.width(), alignment & Qt::AlignRight,
                alignment & Qt::AlignLeft),
        place(size.height(), box.height(), border.height(), alignment & Qt::AlignBottom,
            alignment & Qt::AlignTop)};
}

QImage Utilities::emptyImage(const QSizeF &size, double density) {
    // Without a density the one of the application counts, or 1 when there is no application
    // object.
    if (density <= 0)
        density = qGuiApp ? qGuiApp->devicePixelRatio() : 1;
    QImage image((size * density).toSize(), QImage::Format_ARGB32_Premultiplied);
    if (image.isNull())
        return {};
    image.setDevicePixelRatio(density);
    // The memory of a new QImage is uninitialized, so it must be cleared before anything is
    // painted over it.
    image.fill(Qt::transparent);
    return image;
}

// The result has exactly the given size; what the fitted picture leaves free stays transparent.
// The picture is turned before it is fitted, as a quarter turn swaps its proportions.
QImage Utilities::resizedImage(const QImage &image, const QSizeF &size, const Placement &placement) {
    if (image.isNull())
        return {};
    const QImage turned = rotatedImage(image, placement.orientation);
    const QSizeF fitting = sizeThatFits(size, turned, placement.border);
    const QRectF rect(originOfFittingSize(fitting, size, placement.border, placement.alignment), fitting);
    QImage result = emptyImage(size, image.devicePixelRatio());
    if (result.isNull())
        return {};
    QPainter painter(&result);
    if (showsBorder(placement)) {
        const double x = placement.border.width(), y = placement.border.height();
        painter.fillRect(rect.adjusted(-x, -y, x, y), placement.borderColor);
        // The border is filled as a whole, and then the place of the picture is emptied again.
        // Source replaces pixels, whereas painting transparent over them would change nothing.
        // Otherwise the border colour would show through translucent pictures.
        painter.setCompositionMode(QPainter::CompositionMode_Source);
        painter.fillRect(rect, Qt::transparent);
        painter.setCompositionMode(QPainter::CompositionMode_SourceOver);
    }
    drawScaled(painter, rect, turned);
    return result;
}

// Changes the canvas but not the scale: a picture 200 wide, centred on a canvas of 100, begins at
// -50 and loses 50 on each side. The border colour fills the whole canvas beneath it, not just a
// rim.
QImage Utilities::resizedCanvasForImage(const QImage &image, const QSizeF &size, const Placement &placement) {
    if (image.isNull())
        return {};
    const QImage turned = rotatedImage(image, placement.orientation);
    QImage result = emptyImage(size, image.devicePixelRatio());
    if (result.isNull())
        return {};
    QPainter painter(&result);
    if (showsBorder(placement))
        painter.fillRect(QRectF({}, size), placement.borderColor);
    painter.drawImage(
        originOfFittingSize(turned.deviceIndependentSize(), size, placement.border, placement.alignment),
        turned);
    return result;
}

// Draws the picture and then a frame around it from eight parts of frameImage: the corners keep
// their size and the edges are stretched.
QImage Utilities::resizedImage(
    const QImage &image, const QSizeF &size, const InterfaceImage &frameImage, double frameWidth) {
    Placement placement;
    placement.border = {frameWidth, frameWidth};
    QImage result = resizedImage(image, size, placement);
    if (result.isNull() || frameImage.isNull())
        return result;
    // Repeats the fitting done by the call above to learn where the picture lies, then grows that
    // rectangle by the width of the frame.
    const QSizeF fitting = sizeThatFits(size, image, placement.border);
    const QRectF rect = QRectF(originOfFittingSize(fitting, size), fitting)
                            .adjusted(-frameWidth, -frameWidth, frameWidth, frameWidth);
    const QImage &frame = frameImage.light;
    const double ratio = frame.devicePixelRatio();
    const QSizeF own = frame.deviceIndependentSize();
    // Where the caps end and where the one point between them does, in the frame and around the picture.
    const double left = frameImage.leftCapWidth, top = frameImage.topCapHeight;
    // Between the caps lies one point that is stretched. A frame 21 wide with a left cap of 10 is
    // cut at 0, 10, 11 and 21; around a rectangle from 0 to 100 these fall on 0, 10, 90 and 100.
    const double right = own.width() - left - 1, bottom = own.height() - top - 1;
    const std::array from{0.0, left, left + 1, own.width()}, down{0.0, top, top + 1, own.height()};
    const std::array toX{rect.left(), rect.left() + left, rect.right() - right, rect.right()};
    const std::array toY{rect.top(), rect.top() + top, rect.bottom() - bottom, rect.bottom()};
    QPainter painter(&result);
    for (size_t row = 0; row < 3; ++row) {
        for (size_t column = 0; column < 3; ++column) {
            if (row == 1 && column == 1)
                continue; // The picture.
            // drawImage takes the source in pixels of the picture and the target in painter units,
            // hence the ratio on this side only.
            const QRectF source(
                QPointF(from[column], down[row]) * ratio, QPointF(from[column + 1], down[row + 1]) * ratio);
            const QRectF target(QPointF(toX[column], toY[row]), QPointF(toX[column + 1], toY[row + 1]));
            // If the caps are together larger than the rectangle, the middle part gets a negative
            // size and is left out.
            if (target.width() > 0 && target.height() > 0 && !source.isEmpty())
                painter.drawImage(target, frame, source);
        }
    }
    return result;
}

QImage Utilities::imageByExtractingRect(const QRectF &rect, const QImage &image) {
    if (image.isNull())
        return {};
    QImage result = emptyImage(rect.size(), image.devicePixelRatio());
    // Shifts the picture so that the corner of the rectangle falls on 0, 0; what reaches beyond
    // the picture stays transparent. The temporary painter ends with this statement, before the
    // result is handed out.
    if (!result.isNull())
        QPainter(&result).drawImage(-rect.topLeft(), image);
    return result;
}

QImage Utilities::imageByExtractingRect(const QRectF &rect, const QImage &image, const QSizeF &size,
    const QColor &backgroundColor, Qt::Alignment alignment) {
    const QImage part = imageByExtractingRect(rect, image);
    if (part.isNull())
        return {};
    Placement placement;
    placement.alignment = alignment;
    // The colour goes beneath at the end, so it fills both the free margins and the transparent
    // parts of the picture.
    return imageWithBackgroundColor(resizedImage(part, size, placement), backgroundColor);
}

QImage Utilities::rotatedImage(const QImage &image, Orientation orientation) {
    if (orientation == Orientation::Up || image.isNull())
        return image;
    // Indexed by the value of the orientation; positive angles turn clockwise.
    constexpr std::array degrees{0, 180, -90, 90};
    return image.transformed(QTransform().rotate(degrees[size_t(orientation)]));
}

// The first picture sets size, density and format. The others are stretched over all of it in list
// order, without regard to their proportions, so later ones cover earlier ones.
QImage Utilities::mergeImages(const QList<QImage> &images) {
    if (images.isEmpty() || images.front().isNull())
        return {};
    // Drawing needs one of a painter's formats; what has finer colours keeps them.
    QImage result =
        images.front().convertToFormat(images.front().depth() > 32 ? QImage::Format_RGBA64_Premultiplied
                                                                   : QImage::Format_ARGB32_Premultiplied);
    QPainter painter(&result);
    for (const QImage &image : images.sliced(1))
        drawScaled(painter, QRectF({}, result.deviceIndependentSize()), image);
    return result;
}

// A null selection means the whole widget. An invalid size gives the grabbed picture as it is, an
// empty one gives null, and any other fits the picture in and fills the rest with the background
// colour of the widget.
QImage Utilities::imageForView(
    QWidget *view, const QRect &selection, const QSizeF &size, Qt::Alignment alignment) {
    if (!view)
        return {};
    const QRect part = selection.isNull() ? view->rect() : selection;
    const QImage picture = view->grab(part).toImage();
    if (!size.isValid())
        return picture;
    if (size.isEmpty())
        return {};
    Placement placement;
    placement.alignment = alignment;
    return imageWithBackgroundColor(
        resizedImage(picture, size, placement), view->palette().color(view->backgroundRole()));
}
