/*
 * Turns icon names into pictures of one colour, from SVG files or from a few shapes painted here.
 * draw() and the engine behind icon() both end in pixmap(), which looks in Qt's pixmap cache
 * first. On a miss it asks drawingOf() for a painted shape, else placeOf() for the file and
 * sourceOf() for its text, puts the colour in and renders it. The file texts are kept in a static
 * table without a lock, so all of this belongs to one thread.
 */
#include "Platform/Interface/Icon.h"

#include "Platform/Interface/Theme.h"

#include <QFile>
#include <QHash>
#include <QIconEngine>
#include <QPixmapCache>
#include <QSvgRenderer>

#include <cmath>

namespace {

// Where a picture comes from: the file's name without folder or suffix, and the degrees by which
// it is turned clockwise.
struct Place {
    QString file;
    double rotation = 0;
};

// Names that the design uses for icons of the set.
Place placeOf(const QString &name) {
    static const QHash<QString, Place> own{
        {"backward.fill", {"rewind-fill"}},
        {"forward.fill", {"fast-forward-fill"}},
        {"play.circle.fill", {"play-circle-fill"}},
        {"pause.circle.fill", {"pause-circle-fill"}},
        {"minus", {"dash"}},
        {"plus", {"plus"}},
        {"arrow.left.and.line.vertical.and.arrow.right", {"arrows-expand", 90}},
        {"plus.square.on.square", {"files"}},
    };
    // A name that isn't in the table is taken for the file's own name, unturned.
    return own.value(name, {name});
}

// Reads a file once and keeps its text. A failure is kept too, as an empty text, so its warning
// appears once per name.
QByteArray sourceOf(const QString &file) {
    static QHash<QString, QByteArray> read;
    auto found = read.constFind(file);
    if (found == read.constEnd()) {
        QFile picture(u"/usr/share/bootstrap-icons/svg/%1.svg"_s.arg(file));
        // A name with a slash counts as missing and isn't opened.
        const bool isOpen = !file.contains('/') && picture.open(QIODevice::ReadOnly);
        if (!isOpen)
            qWarning("There is no icon \"%s\"", qPrintable(file));
        found = read.insert(file, isOpen ? picture.readAll() : QByteArray());
    }
    return *found;
}

// A narrow upright diamond, which the set lacks.
void drawRhombus(QPainter &painter, const QRectF &rect, const QColor &color) {
    const QPointF middle = rect.center();
    // In a square of 16 the diamond is 15 high and 5 wide.
    const double height = rect.height() * 15 / 16, width = height / 3;
    painter.setPen(Qt::NoPen);
    painter.setBrush(color);
    painter.drawPolygon(QPolygonF{middle - QPointF(0, height / 2), middle + QPointF(width / 2, 0),
        middle + QPointF(0, height / 2), middle - QPointF(width / 2, 0)});
}

// One end of a range, with what lies beside it.
void drawRangeEnd(QPainter &painter, const QRectF &rect, const QColor &color, bool isRight) {
    // Measures are on a grid of 20 units taken from the width, for the height as well, so the
    // shape expects a square.
    const double unit = rect.width() / 20;
    const auto fill = [&](double left, double top, double width, double height, double opacity) {
        painter.setOpacity(opacity);
        // The right end is the left one mirrored: the bar from 0 to 5 comes to lie at 20 - 0 - 5 =
        // 15, up to 20.
        painter.fillRect(QRectF(rect.left() + (isRight ? 20 - left - width : left) * unit,
                             rect.top() + top * unit, width * unit, height * unit),
            color);
    };
    fill(0, 2, 5, 16, 1);
    fill(7, 5, 13, 2, 0.55);
    fill(7, 13, 13, 2, 0.55);
}

// What the set lacks. Null for the set's own.
std::function<void(QPainter &, const QRectF &, const QColor &)> drawingOf(const QString &name) {
    if (name == QLatin1String("rhombus.fill"))
        return drawRhombus;
    if (name == QLatin1String("range.left") || name == QLatin1String("range.right"))
        return [isRight = name.endsWith(QLatin1String("right"))](QPainter &painter, const QRectF &rect,
                   const QColor &color) { drawRangeEnd(painter, rect, color, isRight); };
    return {};
}

// Keeps just the name and looks the colour up at each paint, so that an icon made earlier follows
// a change of the theme.
class ThemedIconEngine : public QIconEngine {
public:
    explicit ThemedIconEngine(const QString &name)
        : m_name(name) {}
    QIconEngine *clone() const override { return new ThemedIconEngine(m_name); }
    void paint(QPainter *painter, const QRect &rect, QIcon::Mode mode, QIcon::State) override {
        const auto color = mode == QIcon::Disabled   ? Theme::Color::TertiaryLabel
                           : mode == QIcon::Selected ? Theme::Color::OnAccent
                                                     : Theme::Color::Label;
        Icon::draw(*painter, m_name, rect, Theme::color(color));
    }
    QPixmap scaledPixmap(const QSize &size, QIcon::Mode mode, QIcon::State state, qreal) override {
        return pixmap(size, mode, state);
    }
    QPixmap pixmap(const QSize &size, QIcon::Mode mode, QIcon::State state) override {
        QPixmap result(size);
        // A new pixmap has undefined contents, so it must be cleared before anything is painted on
        // it.
        result.fill(Qt::transparent);
        QPainter painter(&result);
        paint(&painter, QRect(QPoint(), size), mode, state);
        return result;
    }

private:
    const QString m_name;
};

} // namespace

QPixmap Icon::pixmap(const QString &name, int size, const QColor &color, double devicePixelRatio) {
    // Rounded up to whole pixels: 16 at a density of 1.3 makes 20.8, so 21.
    const int pixels = int(std::ceil(size * devicePixelRatio));
    // Pixels and colour are part of the key, the density isn't: 16 at density 2 and 32 at density
    // 1 share one picture.
    const QString key = u"Icon %1 %2 %3"_s.arg(name).arg(pixels).arg(color.rgba(), 0, 16);
    QPixmap result;
    if (!QPixmapCache::find(key, &result)) {
        result = QPixmap(pixels, pixels);
        result.fill(Qt::transparent);
        QPainter painter(&result);
        painter.setRenderHint(QPainter::Antialiasing);
        const QRectF all(0, 0, pixels, pixels);
        if (const auto draw = drawingOf(name)) {
            draw(painter, all, color);
        } else {
            const Place place = placeOf(name);
            // Turns about the centre: the centre moves to the origin, the turn happens there, and
            // the centre moves back.
            painter.translate(all.center());
            painter.rotate(place.rotation);
            painter.translate(-all.center());
            // color.name() below has no alpha, so the opacity has to carry it.
            painter.setOpacity(color.alphaF());
            // The replacement works on a copy; the kept text still has its "currentColor" for the
            // next colour. An empty text renders nothing and leaves the picture transparent.
            QSvgRenderer(sourceOf(place.file).replace("currentColor", color.name().toLatin1()))
                .render(&painter, all);
        }
        QPixmapCache::insert(key, result);
    }
    // Set after the lookup, because the cached picture may have been made for another density.
    result.setDevicePixelRatio(devicePixelRatio);
    return result;
}

void Icon::draw(
    QPainter &painter, const QString &name, const QRectF &rect, const QColor &color, double rotation) {
    if (name.isEmpty() || rect.isEmpty())
        return;
    // The picture is a square of the shorter side in the middle of the rectangle: in 30 × 20 it is
    // 20 × 20.
    const double size = std::min(rect.width(), rect.height());
    const QPixmap picture =
        pixmap(name, int(std::lround(size)), color, painter.device()->devicePixelRatioF());
    const QPointF corner(-size / 2, -size / 2);
    painter.save();
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    if (rotation == 0) {
        painter.drawPixmap(rect.center() + corner, picture);
    } else {
        painter.translate(rect.center());
        painter.rotate(rotation);
        painter.drawPixmap(corner, picture);
    }
    painter.restore();
}

QIcon Icon::icon(const QString &name) {
    return name.isEmpty() ? QIcon() : QIcon(new ThemedIconEngine(name));
}

// May read the file, and so warns at the first question about a missing one.
bool Icon::exists(const QString &name) {
    return drawingOf(name) || !sourceOf(placeOf(name).file).isEmpty();
}
