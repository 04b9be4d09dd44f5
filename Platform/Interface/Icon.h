#pragma once

#include <QIcon>
#include <QPainter>
#include <QString>

/// Pictures of the icon set ("gear", "play-fill"), drawn in one colour. A name that the set lacks draws
/// nothing; the design's own names ("backward.fill", "plus") are understood too. Main thread only.
struct Icon {
    /// `rotation` turns it clockwise by that many degrees.
    static void draw(
        QPainter &painter, const QString &name, const QRectF &rect, const QColor &color, double rotation = 0);
    /// A picture of `size` × `size` pixels, with the density given.
    static QPixmap pixmap(const QString &name, int size, const QColor &color, double devicePixelRatio);
    /// For menus and other widgets of Qt's own: in the label's colour, dimmed where it is disabled.
    static QIcon icon(const QString &name);
    static bool exists(const QString &name);
};
