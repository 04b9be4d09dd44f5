#include "Platform/Interface/Drawing.h"

#include "Platform/Interface/InterfaceImage.h"
#include "Platform/Interface/TextScale.h"
#include "Platform/Interface/Theme.h"

#include <QFontMetricsF>

#include <cmath>

namespace {
// Digits are as wide as the widest one.
double widthOfDigit(const QFontMetricsF &metrics) {
    double width = 0;
    for (char16_t digit = u'0'; digit <= u'9'; ++digit)
        width = std::max(width, metrics.horizontalAdvance(QChar(digit)));
    return width;
}

QPointF baselineOf(const QFontMetricsF &metrics, const QRectF &rect, double width, Qt::Alignment alignment) {
    double x = rect.left(), y = rect.top() + metrics.ascent();
    if (alignment & Qt::AlignRight)
        x = rect.right() - width;
    else if (alignment & Qt::AlignHCenter)
        x = rect.center().x() - width / 2;
    // What the eye centres is the height of capitals and digits.
    if (alignment & Qt::AlignVCenter)
        y = rect.center().y() + metrics.capHeight() / 2;
    else if (alignment & Qt::AlignBottom)
        y = rect.bottom() - metrics.descent();
    return {x, y};
}
} // namespace

void drawText(QPainter &painter, const QRectF &rect, const QString &text, const QFont &font,
    const QColor &color, Qt::Alignment alignment) {
    if (text.isEmpty() || rect.width() <= 0)
        return;
    const QFontMetricsF metrics(font);
    const QString line = QString(text).replace('\n', ' ');
    double width = metrics.horizontalAdvance(line);
    QString shown = line;
    if (width > rect.width() + 0.5) {
        shown = metrics.elidedText(line, Qt::ElideRight, rect.width());
        width = metrics.horizontalAdvance(shown);
    }
    painter.setFont(font);
    painter.setPen(color);
    painter.drawText(baselineOf(metrics, rect, width, alignment), shown);
}

QFont fittingFont(QFont font, const QString &text, double width) {
    const int least = int(std::ceil(font.pixelSize() / std::max(1.0, Theme::textScale())));
    while (font.pixelSize() > least && QFontMetricsF(font).horizontalAdvance(text) > width)
        font.setPixelSize(font.pixelSize() - 1);
    return font;
}

void drawLabel(QPainter &painter, const QRectF &rect, const QString &text, const QFont &font,
    const QColor &color, Qt::Alignment alignment) {
    const QFontMetricsF metrics(font);
    const double twoLines = 2 * metrics.lineSpacing();
    if (Theme::textScale() > 1 && rect.height() >= twoLines &&
        metrics.horizontalAdvance(text) > rect.width()) {
        const int flags = int(alignment) | Qt::TextWordWrap;
        const QRectF place = metrics.boundingRect(rect, flags, text);
        if (place.width() <= rect.width() && place.height() <= twoLines + 1) {
            painter.setFont(font);
            painter.setPen(color);
            painter.drawText(rect, flags, text);
            return;
        }
    }
    drawText(painter, rect, text, fittingFont(font, text, rect.width()), color, alignment);
}

double widthOfTime(const QString &text, const QFont &font) {
    const QFontMetricsF metrics(font);
    const double cell = widthOfDigit(metrics);
    double width = 0;
    for (QChar character : text)
        width += character.isDigit() ? cell : metrics.horizontalAdvance(character);
    return width;
}

void drawTime(QPainter &painter, const QRectF &rect, const QString &text, const QFont &font,
    const QColor &color, Qt::Alignment alignment) {
    const QFontMetricsF metrics(font);
    const double cell = widthOfDigit(metrics);
    painter.setFont(font);
    painter.setPen(color);
    QPointF place = baselineOf(metrics, rect, widthOfTime(text, font), alignment);
    for (QChar character : text) {
        const double own = metrics.horizontalAdvance(character);
        const double width = character.isDigit() ? cell : own;
        painter.drawText(place + QPointF((width - own) / 2, 0), QString(character));
        place.rx() += width;
    }
}

void fillRounded(QPainter &painter, const QRectF &rect, double radius, const QColor &color) {
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(color);
    painter.drawRoundedRect(rect, radius, radius);
    painter.restore();
}

void drawFocusRing(QPainter &painter, const QRectF &rect, double radius, Theme::Color color) {
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(Theme::color(color), 2));
    painter.setBrush(Qt::NoBrush);
    painter.drawRoundedRect(rect.adjusted(-3, -3, 3, 3), radius + 3, radius + 3);
    painter.restore();
}

void drawStretched(QPainter &painter, const QRectF &rect, const InterfaceImage &interfaceImage) {
    const QImage &image = interfaceImage.image(Theme::isDark());
    if (image.isNull() || rect.isEmpty())
        return;
    struct Strip {
        double source, sourceLength, target, targetLength;
    };
    // What stands before the cap keeps its size, then one pixel is drawn out, then the rest keeps its size.
    const double density = image.devicePixelRatio();
    const auto strips = [density](int cap, int pixels, double start, double length) -> std::vector<Strip> {
        if (cap <= 0)
            return {{0, double(pixels), start, length}};
        const double first = std::min(cap * density, pixels - 1.0), last = pixels - first - 1;
        const double scale = std::min(1.0, length / ((first + last) / density)) / density;
        return {{0, first, start, first * scale},
            {first, 1, start + first * scale, length - (first + last) * scale},
            {first + 1, last, start + length - last * scale, last * scale}};
    };
    for (const Strip &row : strips(interfaceImage.topCapHeight, image.height(), rect.top(), rect.height())) {
        for (const Strip &column :
            strips(interfaceImage.leftCapWidth, image.width(), rect.left(), rect.width()))
            painter.drawImage(QRectF(column.target, row.target, column.targetLength, row.targetLength), image,
                QRectF(column.source, row.source, column.sourceLength, row.sourceLength));
    }
}
