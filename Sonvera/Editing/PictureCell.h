#pragma once

#include "Platform/Interface/TableViewCell.h"

#include <QImage>

/// One picture, in the middle of its row. Without one, the row's text stands there.
class PictureCell : public TableViewCell {
public:
    /// The most that a picture takes, in points, and the room above and below it.
    static constexpr QSize LargestPicture{280, 100};
    static constexpr int Margin = 5;

    using TableViewCell::TableViewCell;
    const QImage &picture() const { return m_picture; }
    void setPicture(const QImage &picture);
    /// In points.
    QSizeF pictureSize() const;

protected:
    void paintContent(QPainter &painter, const QRect &content) override;

private:
    QImage m_picture;
};
