/*
 * Paints the title, tags and figures of a memo's details by hand. The setters store what is to be
 * shown, put it into words for accessibility and ask for a repaint; the painting works out the
 * layout from the present width, text scale and direction. What is measured for a height has to
 * use the same fonts and limits as the painting, or texts would be cut off.
 */
#include "Sonvera/MemoDetail/DetailCells.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Lists/KTUIDetailTableViewCell.h"
#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/TableView.h"
#include "Platform/Interface/TextLines.h"
#include "Platform/Interface/TextScale.h"

#include <QStyle>

#include <algorithm>
#include <cmath>
#include <numeric>

namespace {
constexpr int TitlePadding = 16, MostLines = 2;
constexpr int LeastNameWidth = 100, ColumnGap = 12;
constexpr int ChipPadding = 11, ChipGap = 6, CountWidth = 26, LeastTextWidth = 30;

// Grows with the text but never shrinks below 25: a scale of 0.8 gives 25, and 1.5 gives 37.5,
// rounded to 38.
int lineHeight() {
    return int(std::lround(25 * std::max(1.0, Theme::textScale())));
}

int chipHeight() {
    return Theme::heightFor(26, 17);
}
} // namespace

// A row whose value is to line up with the others needs its name in this list, or a longer
// translation of it isn't taken into account.
int detailNameWidth() {
    QStringList names;
    for (const char *name : {"Tags", "RecordingIdDate", "RecordingIdReminder", "Bookmarks",
             "Property-Transcription", "RecordingIdStar", "Detail-MarkAsSent"})
        names << localizedText(name);
    return KTUIDetailTableViewCell::nameSizeFor(names, LeastNameWidth);
}

int FiguresCell::heightForWidth(int) const {
    return Theme::heightFor(54, 35);
}

int TitleCell::heightForWidth(int width) const {
    // It stands in a card, also while it is only measured.
    const int card = tableView() ? 0 : 2 * (Theme::OuterMargin - Theme::CardMargin);
    // What the cell now loses at its sides is taken from the new width too: if it is 400 wide with
    // a content of 360, a width of 300 leaves 260, before the card's share is added.
    const int content = width - (this->width() - contentRect().width()) + card;
    const auto lines = linesOf(text(), Theme::font(Theme::TextStyle::MemoTitle), content, MostLines);
    // An empty title still gets one line. At normal size, one line makes 25 + 32 = 57 and two make
    // 82.
    return int(std::max<qsizetype>(lines.size(), 1)) * lineHeight() + 2 * TitlePadding;
}

void TitleCell::paintContent(QPainter &painter, const QRect &content) {
    const QFont font = Theme::font(Theme::TextStyle::MemoTitle);
    const QStringList lines = linesOf(text(), font, content.width(), MostLines);
    // A paragraph in the other direction begins at the other side.
    const bool isParagraph = lines.size() > 1;
    const auto direction =
        isParagraph ? (text().isRightToLeft() ? Qt::RightToLeft : Qt::LeftToRight) : layoutDirection();
    const Qt::Alignment side = QStyle::visualAlignment(direction, Qt::AlignLeft | Qt::AlignVCenter);
    // The lines are centred as one block: two of 25 begin 25 above the middle.
    double top = content.center().y() - double(lines.size()) * lineHeight() / 2;
    for (const QString &line : lines) {
        drawText(painter, QRectF(content.left(), top, content.width(), lineHeight()), line, font, textColor(),
            side);
        top += lineHeight();
    }
}

void TagsCell::setTags(const QStringList &tags) {
    m_tags = tags;
    const QString value = tags.isEmpty() ? localizedText("Settings-None") : tags.join(u", "_s);
    setAccessibleName(text() + u", "_s + value);
    update();
}

void TagsCell::paintContent(QPainter &painter, const QRect &content) {
    const double scale = std::max(1.0, Theme::textScale());
    const QFont nameFont = Theme::font(Theme::TextStyle::Name),
                noneFont = Theme::font(Theme::TextStyle::Value);
    const QString none = localizedText("Settings-None");
    const auto widthOf = [&nameFont](const QString &tag) {
        return std::ceil(QFontMetricsF(nameFont).horizontalAdvance(tag)) + 2 * ChipPadding;
    };
    double left = detailNameWidth() + ColumnGap;
    // Begins one gap below zero because the loop adds a gap after each chip, also the last: chips
    // of 50 and 60 make -6 + 56 + 66 = 116.
    double all = m_tags.isEmpty() ? QFontMetricsF(noneFont).horizontalAdvance(none) : -ChipGap;
    for (const QString &tag : m_tags)
        all += widthOf(tag) + ChipGap;
    // As in the other rows, enlarged texts that are too long stand below the name.
    const int nameHeight = int(std::ceil(QFontMetricsF(nameFont).height()));
    // The row must also be high enough for both lines. Otherwise all stays on one line, and the
    // loop below shortens or counts the tags.
    const bool isStacked = Theme::textScale() > 1 && left + all > content.width() &&
                           content.height() >= nameHeight + chipHeight();
    const int margin = isStacked ? (content.height() - nameHeight - chipHeight()) / 2 : 0;
    const QRect names =
        isStacked ? QRect(content.left(), content.top() + margin, content.width(), nameHeight) : content;
    const QRect values = isStacked ? content.adjusted(0, margin + nameHeight, 0, -margin) : content;
    const bool isMirrored = layoutDirection() == Qt::RightToLeft;
    // Takes distances from the side where reading begins. QRect::right() is the last pixel inside,
    // hence the + 1: in a line from 0 to 299, a chip of 50 at 20 is mirrored to 300 - 20 - 50 =
    // 230.
    const auto place = [&](const QRect &line, double left, double width) {
        const double x = isMirrored ? line.right() + 1 - left - width : line.left() + left;
        return QRectF(x, line.top(), width, line.height());
    };
    const Qt::Alignment side = QStyle::visualAlignment(layoutDirection(), Qt::AlignLeft | Qt::AlignVCenter);
    drawText(painter, place(names, 0, isStacked ? content.width() : detailNameWidth()), text(), nameFont,
        textColor(), side);
    if (isStacked)
        left = 0;
    if (m_tags.isEmpty())
        drawText(painter, place(values, left, content.width() - left), none, noneFont,
            Theme::color(Theme::Color::Label), side);
    for (qsizetype i = 0; i < m_tags.size(); ++i) {
        const double wanted = widthOf(m_tags[i]);
        // Room for that number stays free before the last one.
        const double room = content.width() - left - (i + 1 < m_tags.size() ? CountWidth * scale : 0);
        // A long tag may be squeezed down to 2 * 11 + 30 = 52 at normal size. One that is narrower
        // than that by itself has to fit whole.
        const double width = std::min(wanted, room);
        // Where hardly a letter fits, the others are only counted.
        if (width < std::min(wanted, 2.0 * ChipPadding + LeastTextWidth * scale)) {
            // The tag at i isn't drawn, so it counts too: if the third of five finds no room, this
            // says "+3".
            drawText(painter, place(values, left, content.width() - left),
                u'+' + QString::number(m_tags.size() - i), nameFont,
                Theme::color(Theme::Color::SecondaryLabel), side);
            break;
        }
        const QRectF area = place(values, left, width);
        const QRectF chip(
            area.left(), std::round(area.center().y() - chipHeight() / 2.0), width, chipHeight());
        fillRounded(painter, chip, chipHeight() / 2.0, Theme::color(Theme::Color::Tint));
        drawText(painter, chip.adjusted(ChipPadding, 0, -ChipPadding + 1, 0), m_tags[i], nameFont,
            Theme::color(Theme::Color::Accent), Qt::AlignCenter);
        left += width + ChipGap;
    }
}

void FiguresCell::setFigures(const QList<Figure> &figures) {
    m_figures = figures;
    QStringList texts;
    for (const Figure &figure : figures)
        texts << figure.name + u' ' + figure.value;
    setAccessibleName(texts.join(u", "_s));
    update();
}

void FiguresCell::paintContent(QPainter &painter, const QRect &) {
    // Without figures there would be a division by zero below, and max_element() would have
    // nothing to point at.
    const qsizetype count = m_figures.size();
    if (count == 0)
        return;
    // The columns are equal, unless a long text would touch their lines.
    const QFontMetricsF names(Theme::font(Theme::TextStyle::Footnote)),
        values(Theme::font(Theme::TextStyle::Value));
    QList<double> widths;
    for (const Figure &figure : m_figures)
        widths << std::max(names.horizontalAdvance(figure.name), values.horizontalAdvance(figure.value)) + 16;
    const double equal = double(this->width()) / double(count);
    const double spare = (this->width() - std::accumulate(widths.begin(), widths.end(), 0.0)) / double(count);
    // Three texts that need 60, 120 and 60 in a width of 300 don't fit columns of 100, so each
    // gets its own width and a third of the 60 left over: 80, 140 and 80. If even the sum is too
    // wide, spare is negative and would shrink the columns, so they stay equal and the fonts have
    // to give way.
    const bool isEqual = spare < 0 || *std::max_element(widths.begin(), widths.end()) <= equal;
    double next = 0;
    for (qsizetype place = 0; place < count; ++place) {
        // Places count from the left, figures in reading order: from right to left, the last of
        // three figures comes at place 0.
        const qsizetype i = layoutDirection() == Qt::RightToLeft ? count - 1 - place : place;
        const QRectF column(next, 0, isEqual ? equal : widths[i] + spare, height());
        next = column.right();
        const auto line = [&](const QString &text, Theme::TextStyle style, Theme::Color color,
                              double offset) {
            // The offset grows with the text scale, so the name and the value below it move apart
            // as they get larger.
            const QRectF place = column.adjusted(4, 0, -4, 0).translated(0, offset * Theme::textScale());
            drawText(painter, place, text, fittingFont(Theme::font(style), text, place.width()),
                Theme::color(color), Qt::AlignCenter);
        };
        line(m_figures[i].name, Theme::TextStyle::Footnote, Theme::Color::SecondaryLabel, -9.5);
        line(m_figures[i].value, Theme::TextStyle::Value, Theme::Color::Label, 8.5);
        // On whole pixels, so that all lines are equal.
        const double ratio = devicePixelRatioF(), left = std::round(column.left() * ratio) / ratio;
        // The first column has no line before it. At a pixel ratio of 1.5 the line is 1 / 1.5
        // wide, which is one device pixel; at 2 it takes two.
        if (place > 0)
            painter.fillRect(QRectF(left, 10, std::floor(ratio) / ratio, height() - 20),
                Theme::color(Theme::Color::Separator));
    }
}
