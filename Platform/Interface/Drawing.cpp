#include "Platform/Interface/Drawing.h"

#include "Platform/Interface/InterfaceImage.h"
#include "Platform/Interface/TextScale.h"
#include "Platform/Interface/Theme.h"

#include <QFontMetricsF>

#include <cmath>
#include <numeric>

namespace {
/// What each character of a time takes. Digits are all as wide as the widest one. The distances of fonts are
/// for small sizes; large digits stand closer.
class TimeCells {
public:
    explicit TimeCells(const QFont &font)
        : m_metrics(font)
        , m_gap(font.pixelSize() >= LargeSize ? LargeGap * font.pixelSize() : 0) {
        for (char16_t digit = u'0'; digit <= u'9'; ++digit)
            m_digit = std::max(m_digit, ownWidth(QChar(digit)));
    }
    double width(QChar character) const { return character.isDigit() ? m_digit : ownWidth(character); }
    double width(const QString &text) const {
        return std::accumulate(text.begin(), text.end(), 0.0,
            [this](double sum, QChar character) { return sum + width(character); });
    }
    /// From the cell's start to where the character is drawn.
    double indent(QChar character) const {
        if (m_gap == 0)
            return (width(character) - m_metrics.horizontalAdvance(character)) / 2;
        return width(character) / 2 - m_metrics.boundingRect(character).center().x();
    }

private:
    static constexpr int LargeSize = 60;
    static constexpr double LargeGap = 0.07;

    double ownWidth(QChar character) const {
        const double usual = m_metrics.horizontalAdvance(character);
        return m_gap == 0 ? usual : std::min(usual, m_metrics.boundingRect(character).width() + m_gap);
    }

    QFontMetricsF m_metrics;
    double m_gap, m_digit = 0;
};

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
    // Each text reads its own way, whatever the interface's: dots that stand for its end are at its end.
    const Qt::LayoutDirection direction = painter.layoutDirection();
    painter.setLayoutDirection(Qt::LayoutDirectionAuto);
    painter.drawText(baselineOf(metrics, rect, width, alignment), shown);
    painter.setLayoutDirection(direction);
}

QFont fittingFont(QFont font, const QString &text, double width) {
    const int least = int(std::ceil(font.pixelSize() / std::max(1.0, Theme::textScale())));
    while (font.pixelSize() > least && QFontMetricsF(font).horizontalAdvance(text) > width)
        font.setPixelSize(font.pixelSize() - 1);
    return font;
}

QFont fittingTitleFont(const QFont &font, const QString &text, double width) {
    const QFont fitting = fittingFont(font, text, width);
    return QFontMetricsF(fitting).horizontalAdvance(text) > width ? font : fitting;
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
    return TimeCells(font).width(text);
}

void drawTime(QPainter &painter, const QRectF &rect, const QString &text, const QFont &font,
    const QColor &color, Qt::Alignment alignment) {
    const TimeCells cells(font);
    painter.setFont(font);
    painter.setPen(color);
    QPointF place = baselineOf(QFontMetricsF(font), rect, cells.width(text), alignment);
    for (QChar character : text) {
        painter.drawText(place + QPointF(cells.indent(character), 0), QString(character));
        place.rx() += cells.width(character);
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

void drawCaret(QPainter &painter, const QRect &place, bool isTextEmpty) {
    constexpr int Width = 2;
    // At scales such as 1.5, Qt draws a line also where its caret has no width, perhaps one pixel earlier.
    const double ratio = painter.device()->devicePixelRatioF();
    const double pixel = ratio == std::floor(ratio) ? 0 : 1 / ratio;
    double left = place.left();
    // Before the hint that stands in an empty text, not on it.
    if (isTextEmpty && painter.layoutDirection() == Qt::LeftToRight)
        left -= Width - pixel;
    painter.fillRect(
        QRectF(left - pixel, place.top(), Width + pixel, place.height()), Theme::color(Theme::Color::Accent));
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
