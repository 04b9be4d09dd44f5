/*
 * Keeps a picture with successively halved copies, and draws or resizes from the smallest one that
 * is still wide enough. Until addLevels has run, everything comes from the full picture. It
 * appends to the list without a lock, so no other thread may use the same object meanwhile.
 */
#include "InHouseLibrary/Interface/Images/KTUITiledImage.h"

#include <QPainter>

#include <cmath>

int KTUITiledImage::levelsOfDetailFor(const QSize &image, const QSize &viewPixels) {
    if (image.isEmpty() || viewPixels.isEmpty())
        return 1;
    // A picture of 8000 by 6000 in a view of 1000 by 1000 has a ratio of 8 and needs 4 levels; a
    // view larger than the picture needs 1.
    const double ratio = std::max(
        {double(image.width()) / viewPixels.width(), double(image.height()) / viewPixels.height(), 1.0});
    return int(std::log2(ratio)) + 1;
}

void KTUITiledImage::addLevels(int count, const std::atomic<bool> &isCancelled) {
    while (!isNull() && m_levels.size() < count && !isCancelled) {
        const QImage &last = m_levels.last();
        // Rounded up, so no side reaches 0: 5, 3, 2, 1. At 1 by 1 the half equals the whole, which
        // ends the loop.
        const QSize half((last.width() + 1) / 2, (last.height() + 1) / 2);
        const QImage smaller = last.scaled(half, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
        // Without the memory for it, the larger one serves.
        if (smaller.isNull() || half == last.size())
            return;
        m_levels.append(smaller);
    }
}

const QImage &KTUITiledImage::levelFor(double pixelWidth) const {
    qsizetype level = 0;
    // With widths of 4000, 2000 and 1000, a wish for 900 pixels takes the last and one for 1500
    // the second. The list mustn't be empty, so callers check isNull first.
    while (level + 1 < m_levels.size() && m_levels[level + 1].width() >= pixelWidth)
        ++level;
    return m_levels[level];
}

void KTUITiledImage::draw(QPainter &painter, const QRectF &rect, const QRectF &visible) const {
    const QRectF shown = rect.intersected(visible);
    if (isNull() || shown.isEmpty())
        return;
    const double pixelWidth = rect.width() * painter.device()->devicePixelRatioF();
    const QImage &level = levelFor(pixelWidth);
    const double xScale = level.width() / rect.width(), yScale = level.height() / rect.height();
    const QRectF part((shown.left() - rect.left()) * xScale, (shown.top() - rect.top()) * yScale,
        shown.width() * xScale, shown.height() * yScale);
    // As long as the copy for this scale isn't there, a rough picture comes quickly.
    painter.setRenderHint(QPainter::SmoothPixmapTransform, level.width() < 3 * pixelWidth);
    painter.drawImage(shown, level, part);
}

QImage KTUITiledImage::resized(const QSize &pixels) const {
    if (isNull() || pixels.isEmpty())
        return {};
    QImage result = levelFor(pixels.width()).scaled(pixels, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    result.setDevicePixelRatio(1);
    return result;
}
