/*
 * Places widgets inwards from the edges of a view, each from the edge itself or from an entry
 * added earlier. A single pass, arrange, works out both the rectangles and the height they need.
 * setGeometry applies the rectangles, while heightForWidth and sizeHint use just the height. An
 * anchor has to be added before the widgets that refer to it.
 */
#include "InHouseLibrary/Interface/Controls/StackingLayout.h"

#include "Platform/Interface/Theme.h"

#include <QStyle>
#include <QWidget>

namespace {
constexpr int TextGap = 8;

// A centred column that leaves the outer margin free on both sides and is no wider than the
// readable width. In a very narrow rectangle its width is 0, not negative.
QRect readablePart(const QRect &rect) {
    const int width = std::clamp(rect.width() - 2 * Theme::OuterMargin, 0, Theme::ReadableWidth);
    return {rect.left() + (rect.width() - width) / 2, rect.top(), width, rect.height()};
}
} // namespace

StackingLayout *StackingLayout::of(QWidget *view) {
    if (auto *layout = dynamic_cast<StackingLayout *>(view->layout()))
        return layout;
    auto *layout = new StackingLayout;
    view->setLayout(layout);
    return layout;
}

void StackingLayout::add(QWidget *widget, const Place &place) {
    // Makes the widget a child of the layout's parent, which wrapping it in an item wouldn't do.
    addChildWidget(widget);
    m_entries.push_back({std::make_unique<QWidgetItem>(widget), place});
    invalidate();
}

void StackingLayout::addItem(QLayoutItem *item) {
    // The layout now owns the item, which gets the default place: from the top edge, with no
    // anchor or margins.
    m_entries.push_back({std::unique_ptr<QLayoutItem>(item), {}});
}

QLayoutItem *StackingLayout::itemAt(int index) const {
    return index >= 0 && index < count() ? m_entries[size_t(index)].item.get() : nullptr;
}

QLayoutItem *StackingLayout::takeAt(int index) {
    if (index < 0 || index >= count())
        return nullptr;
    // Ownership passes to the caller, as QLayout expects of takeAt.
    QLayoutItem *item = m_entries[size_t(index)].item.release();
    m_entries.erase(m_entries.begin() + index);
    return item;
}

int StackingLayout::arrange(const QRect &rect, std::vector<QRect> &rects) const {
    int above = 0, below = 0, beside = 0;
    rects.assign(m_entries.size(), {});
    for (size_t i = 0; i < m_entries.size(); ++i) {
        const auto &[item, place] = m_entries[i];
        const QMargins &margins = place.margins;
        const QRect guide = place.isReadable ? readablePart(rect) : rect;
        const QRect inner = guide.marginsRemoved(margins);
        // An anchor that has gone leaves its place.
        const QRect *anchor = nullptr;
        // Only earlier entries have their rectangles by now. The anchor's pointer is compared and
        // not followed, so it may belong to a widget that is no longer there.
        for (size_t before = 0; before < i && place.anchor; ++before) {
            if (m_entries[before].item->widget() == place.anchor)
                anchor = &rects[before];
        }
        // Fills the rectangle regardless of margins and adds nothing to the height.
        if (place.edge == Edge::All) {
            rects[i] = rect;
            continue;
        }
        if (place.edge == Edge::Leading || place.edge == Edge::Trailing) {
            const int width = item->isEmpty() ? 0 : item->sizeHint().width();
            // QRect's right() is the last column inside: an anchor at 0 that is 100 wide answers
            // 99, so its neighbour starts at 100. The same holds for bottom() below.
            const int left = place.edge == Edge::Leading
                                 ? (anchor ? anchor->right() + 1 : guide.left()) + margins.left()
                                 : (anchor ? anchor->left() : guide.right() + 1) - margins.right() - width;
            rects[i] = {left, inner.top(), width, inner.height()};
            beside = std::max(beside, item->sizeHint().height() + margins.top() + margins.bottom());
            continue;
        }
        int height = 0;
        if (!item->isEmpty())
            height =
                item->hasHeightForWidth() ? item->heightForWidth(inner.width()) : item->sizeHint().height();
        const bool isAbove = place.edge == Edge::Top;
        // An empty item, such as a hidden widget, gives up its margin as well as its height, so
        // the next one closes the gap. Readable items keep TextGap in place of their own vertical
        // margin.
        const int margin = item->isEmpty()    ? 0
                           : place.isReadable ? TextGap
                           : isAbove          ? margins.top()
                                              : margins.bottom();
        const int top = isAbove ? (anchor ? anchor->bottom() + 1 : guide.top()) + margin
                                : (anchor ? anchor->top() : guide.bottom() + 1) - margin - height;
        rects[i] = {inner.left(), top, inner.width(), height};
        // Each stack is measured by how far it reaches from its edge, so the result doesn't depend
        // on the rectangle's height. In one of height 0, a bottom item 30 high with a margin of 10
        // gets a top of -40, which makes 40 below.
        if (isAbove)
            above = std::max(above, top + height - rect.top());
        else
            below = std::max(below, rect.bottom() + 1 - top);
    }
    // The stacks from top and bottom must not overlap, so they add up; items at the sides stand
    // next to them and count just where they are taller.
    return std::max(above + below, beside);
}

void StackingLayout::setGeometry(const QRect &rect) {
    QLayout::setGeometry(rect);
    std::vector<QRect> rects;
    arrange(rect, rects);
    for (size_t i = 0; i < m_entries.size(); ++i) {
        QWidget *widget = m_entries[i].item->widget();
        const bool isMirrored = parentWidget()->layoutDirection() == Qt::RightToLeft;
        // arrange treats leading as left, so for right-to-left views the finished rectangles are
        // mirrored within the whole.
        const QRect place = isMirrored ? QStyle::visualRect(Qt::RightToLeft, rect, rects[i]) : rects[i];
        widget ? widget->setGeometry(place) : m_entries[i].item->setGeometry(place);
    }
}

int StackingLayout::heightForWidth(int width) const {
    std::vector<QRect> rects;
    return arrange({0, 0, width, 0}, rects);
}

QSize StackingLayout::sizeHint() const {
    int widest = 0, row = 0;
    // Leading and trailing items share a row and their widths add up; of the others the widest
    // counts. Readable ones need the outer margins that readablePart takes off again.
    for (const auto &[item, place] : m_entries) {
        const int width = item->sizeHint().width() + place.margins.left() + place.margins.right();
        if (place.edge == Edge::Leading || place.edge == Edge::Trailing)
            row += width;
        else
            widest = std::max(widest, width + (place.isReadable ? 2 * Theme::OuterMargin : 0));
    }
    const int width = std::max(widest, row);
    return {width, heightForWidth(width)};
}

QSize StackingLayout::minimumSize() const {
    int width = 0;
    for (const auto &[item, place] : m_entries)
        width = std::max(width, item->minimumSize().width() + place.margins.left() + place.margins.right());
    return {width, 0};
}
