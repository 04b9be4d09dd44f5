/*
 * Spreads widgets over a row by their size hints, mirrored where the layout runs from right to
 * left.
 */
#include "Sonvera/PlayBar/ControlRow.h"

#include <QStyle>
#include <QWidget>

void layOutEvenly(const QList<QWidget *> &widgets, const QRect &row) {
    int room = row.width();
    for (const auto *widget : widgets)
        room -= widget->sizeHint().width();
    // Kept fractional, so that rounding doesn't add up from widget to widget. It's negative where
    // the hints exceed the row, and neighbours then overlap.
    const double gap = widgets.size() > 1 ? double(room) / double(widgets.size() - 1) : 0;
    double left = row.left();
    for (auto *widget : widgets) {
        const QSize size = widget->sizeHint();
        const QRect place({int(left), row.center().y() + 1 - size.height() / 2}, size);
        widget->setGeometry(QStyle::visualRect(widget->layoutDirection(), row, place));
        left += size.width() + gap;
    }
}
