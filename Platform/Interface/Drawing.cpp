#include "Platform/Interface/Drawing.h"

#include "Platform/Interface/Theme.h"

#include <QFontMetricsF>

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

void drawFocusRing(QPainter &painter, const QRectF &rect, double radius) {
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(Theme::color(Theme::Color::Accent), 2));
    painter.setBrush(Qt::NoBrush);
    painter.drawRoundedRect(rect.adjusted(-3, -3, 3, 3), radius + 3, radius + 3);
    painter.restore();
}
