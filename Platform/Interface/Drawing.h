#pragma once

#include "Platform/Interface/Theme.h"

#include <QPainter>
#include <QString>

struct InterfaceImage;

// What self-painted widgets share.

/// One line of text, elided at its end where it is too long.
void drawText(QPainter &painter, const QRectF &rect, const QString &text, const QFont &font,
    const QColor &color, Qt::Alignment alignment = Qt::AlignLeft | Qt::AlignVCenter);

/// The font for a label that should be read as a whole: texts that the user has enlarged get smaller again,
/// though not below their usual size, until this one has room.
QFont fittingFont(QFont font, const QString &text, double width);
/// The same for a text of any length, such as a title: one that is cut off even so keeps its size.
QFont fittingTitleFont(const QFont &font, const QString &text, double width);
/// A label of fitting size. One that is too long stands on two lines if `rect` has room for them.
void drawLabel(QPainter &painter, const QRectF &rect, const QString &text, const QFont &font,
    const QColor &color, Qt::Alignment alignment = Qt::AlignLeft | Qt::AlignVCenter);

/// A time that changes: every digit stands in a cell of equal width, so that nothing moves.
void drawTime(QPainter &painter, const QRectF &rect, const QString &text, const QFont &font,
    const QColor &color, Qt::Alignment alignment = Qt::AlignLeft | Qt::AlignVCenter);
double widthOfTime(const QString &text, const QFont &font);

void fillRounded(QPainter &painter, const QRectF &rect, double radius, const QColor &color);

/// The ring around what has the keyboard, 2 wide and 2 away from `rect`.
void drawFocusRing(
    QPainter &painter, const QRectF &rect, double radius, Theme::Color color = Theme::Color::Accent);

/// The caret of a text, at the place that Qt gives it. It takes the place of Qt's own, which can have no
/// colour.
void drawCaret(QPainter &painter, const QRect &place, bool isTextEmpty);

/// The picture of the present appearance, drawn out to fill `rect`.
void drawStretched(QPainter &painter, const QRectF &rect, const InterfaceImage &image);
