#pragma once

#include <QImage>
#include <QPainter>

/// Draws a picture into a rectangle without the noise of skipped pixels.
void drawScaled(QPainter &painter, const QRectF &rect, const QImage &image);
