/*
 * Puts the direct child widgets of a row side by side in equal columns, mirrored where the layout
 * runs from right to left.
 */
#include "InHouseLibrary/Interface/Lists/KTUIEmptyBGTableViewCell.h"

#include <QStyle>

void KTUIEmptyBGTableViewCell::setLayoutType(LayoutType type) {
    m_layoutType = type;
    layoutContent(contentRect());
}

void KTUIEmptyBGTableViewCell::layoutContent(const QRect &content) {
    constexpr int Gap = 20;
    const auto views = findChildren<QWidget *>(QString(), Qt::FindDirectChildrenOnly);
    if (m_layoutType != LayoutType::Columns || views.isEmpty())
        return;
    // Three views in a content 340 wide get (340 - 40) / 3 = 100 each. At 341 it's still 100, and
    // one pixel stays empty at the end.
    const int count = int(views.size()), width = (content.width() - Gap * (count - 1)) / count;
    for (int i = 0; i < count; ++i)
        views[i]->setGeometry(QStyle::visualRect(layoutDirection(), content,
            {content.left() + i * (width + Gap), views[i]->y(), width, views[i]->height()}));
}
