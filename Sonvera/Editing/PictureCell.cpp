/*
 * Paints a picture at the size that fits LargestPicture, centred across the row, or the row's text
 * while there is no picture.
 */
#include "Sonvera/Editing/PictureCell.h"

#include "InHouseLibrary/Interface/Images/KTUIImageUtilities.h"
#include "Platform/Interface/Drawing.h"

#include <cmath>

void PictureCell::setPicture(const QImage &picture) {
    m_picture = picture;
    update();
}

QSizeF PictureCell::pictureSize() const {
    return m_picture.isNull() ? QSizeF()
                              : KTUIImageUtilities::sizeThatFits(QSizeF(LargestPicture), m_picture);
}

void PictureCell::paintContent(QPainter &painter, const QRect &) {
    if (m_picture.isNull()) {
        drawText(painter, rect(), text(), Theme::font(Theme::TextStyle::Value),
            Theme::color(Theme::Color::TertiaryLabel), Qt::AlignCenter);
        return;
    }
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    const QSizeF size = pictureSize();
    // The left edge is rounded to a whole point: in a row of 400, a picture 133 wide begins at 134
    // instead of 133.5.
    painter.drawImage(QRectF({std::round((width() - size.width()) / 2), Margin}, size), m_picture);
}
