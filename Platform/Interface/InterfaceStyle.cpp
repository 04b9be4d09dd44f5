/*
 * Draws and measures menus, tool tips and the text cursor itself and leaves the rest to Fusion.
 * For menu items, sizeFromContents() and drawMenuItem() share leadingWidth() and trailingWidth();
 * if they disagreed, texts would be cut off or run into icons. Round corners come about in one of
 * two ways: polish() makes the window translucent where the desktop composites, and elsewhere
 * styleHint() hands out a mask that cuts the corners off.
 */
#include "Platform/Interface/InterfaceStyle.h"

#include "Platform/Interface/DeviceIdiom.h"
#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/Icon.h"
#include "Platform/Linux/X11Desktop.h"

#include <QMenu>
#include <QPainterPath>
#include <QStyleOption>

namespace {
constexpr int CursorWidth = 2, TipMargin = 6;
// Of menus.
constexpr int MenuMargin = 5, LeastItemHeight = 32, SeparatorHeight = 9, ItemPadding = 14, Gap = 10,
              IconSize = 16;

/// What stands before the texts and behind them: only menus that need it have room for it.
int leadingWidth(const QStyleOptionMenuItem &item) {
    // 14 + 16 + 10 = 40 in a menu with icons, otherwise 14. The widest icon of the menu counts,
    // not the item's own, so that all texts begin in one line.
    return ItemPadding + (item.maxIconWidth > 0 ? IconSize + Gap : 0);
}

int trailingWidth(const QStyleOptionMenuItem &item) {
    return ItemPadding + (item.menuHasCheckableItems ? IconSize + Gap : 0);
}

// Positions are reckoned from left to right; place() mirrors them for the other direction, and the
// arrow and the alignment of the texts are chosen to match.
void drawMenuItem(const QStyleOptionMenuItem &item, QPainter &painter) {
    if (item.menuItemType == QStyleOptionMenuItem::Separator) {
        painter.fillRect(item.rect.left() + ItemPadding, item.rect.center().y(),
            item.rect.width() - 2 * ItemPadding, 1, Theme::color(Theme::Color::Separator));
        return;
    }
    const bool isEnabled = item.state & QStyle::State_Enabled;
    // As every row that is pointed at, so that icons stay visible.
    if (isEnabled && item.state & QStyle::State_Selected)
        fillRounded(painter, QRectF(item.rect).adjusted(MenuMargin, 0, -MenuMargin, 0),
            Theme::ButtonRadius - MenuMargin / 2.0, Theme::color(Theme::Color::Fill));
    const auto place = [&](int left, int width) {
        // In an item 200 wide, the icon's place at 14, 16 wide, moves to 200 - 14 - 16 = 170 from
        // right to left.
        return QStyle::visualRect(
            item.direction, item.rect, {item.rect.left() + left, item.rect.top(), width, item.rect.height()});
    };
    const auto square = [](const QRect &room) {
        return QRect(room.left(), room.center().y() - IconSize / 2, IconSize, IconSize);
    };
    const QColor color = Theme::color(isEnabled ? Theme::Color::Label : Theme::Color::TertiaryLabel);
    item.icon.paint(&painter, square(place(ItemPadding, IconSize)), Qt::AlignCenter,
        isEnabled ? QIcon::Normal : QIcon::Disabled);
    // The arrow of a submenu and the check mark use the same square at the far end, so an item
    // shows one or the other, and the arrow wins.
    const QRect end = square(place(item.rect.width() - ItemPadding - IconSize, IconSize));
    if (item.menuItemType == QStyleOptionMenuItem::SubMenu)
        Icon::draw(painter, item.direction == Qt::RightToLeft ? u"chevron-left"_s : u"chevron-right"_s,
            QRectF(end).adjusted(2, 2, -2, -2), Theme::color(Theme::Color::TertiaryLabel));
    else if (item.checked)
        Icon::draw(painter, u"check-lg"_s, end, Theme::color(Theme::Color::Accent));

    const int before = leadingWidth(item);
    const QRect text = place(before, item.rect.width() - before - trailingWidth(item));
    // Qt separates the shortcut from the text by a tab. The split yields at least one part, so
    // parts[0] exists; value(1) is empty where there is no shortcut.
    const QStringList parts = item.text.split(u'\t');
    painter.setFont(item.font);
    painter.setPen(color);
    // TextHideMnemonic drops the "&" that marks a mnemonic instead of painting it.
    const int flags = Qt::AlignVCenter | Qt::TextSingleLine | Qt::TextHideMnemonic;
    painter.drawText(text, flags | int(QStyle::visualAlignment(item.direction, Qt::AlignLeft)), parts[0]);
    painter.setPen(Theme::color(Theme::Color::SecondaryLabel));
    painter.drawText(
        text, flags | int(QStyle::visualAlignment(item.direction, Qt::AlignRight)), parts.value(1));
}
} // namespace

InterfaceStyle::InterfaceStyle()
    : QProxyStyle(u"Fusion"_s) {}

int InterfaceStyle::pixelMetric(PixelMetric metric, const QStyleOption *option, const QWidget *widget) const {
    switch (metric) {
    case PM_TextCursorWidth:
        return hasNoCaret ? 0 : CursorWidth;
    case PM_ToolTipLabelFrameWidth:
        return TipMargin;
    case PM_MenuVMargin:
        return MenuMargin;
    default:
        return QProxyStyle::pixelMetric(metric, option, widget);
    }
}

QSize InterfaceStyle::sizeFromContents(
    ContentsType type, const QStyleOption *option, const QSize &contents, const QWidget *widget) const {
    // The cast gives null for a missing option or one of another kind, which then goes to Fusion.
    const auto *item = qstyleoption_cast<const QStyleOptionMenuItem *>(option);
    if (type != CT_MenuItem || !item)
        return QProxyStyle::sizeFromContents(type, option, contents, widget);
    if (item->menuItemType == QStyleOptionMenuItem::Separator)
        return {contents.width(), SeparatorHeight};
    const bool opensMenu = item->menuItemType == QStyleOptionMenuItem::SubMenu;
    // A text 100 wide in a menu with icons and no check marks needs 40 + 100 + 14 = 154; one that
    // opens a submenu needs 26 more for its arrow. A text 20 high makes 25, which the least height
    // raises to 32, or to the touch size on a phone.
    return {leadingWidth(*item) + contents.width() + trailingWidth(*item) + (opensMenu ? Gap + IconSize : 0),
        std::max(contents.height() + MenuMargin,
            deviceIdiom() == DeviceIdiom::Phone ? Theme::TouchSize : LeastItemHeight)};
}

int InterfaceStyle::styleHint(
    StyleHint hint, const QStyleOption *option, const QWidget *widget, QStyleHintReturn *result) const {
    auto *mask = qstyleoption_cast<QStyleHintReturnMask *>(result);
    // The caller may pass no result, and then there is no mask to fill in.
    if ((hint != SH_Menu_Mask && hint != SH_ToolTip_Mask) || !mask)
        return QProxyStyle::styleHint(hint, option, widget, result);
    // A translucent window leaves its corners unpainted already; 0 says that there is no mask.
    if (widget && widget->testAttribute(Qt::WA_TranslucentBackground))
        return 0;
    QPainterPath shape;
    shape.addRoundedRect(option->rect, Theme::ButtonRadius, Theme::ButtonRadius);
    // A region consists of whole pixels, so these corners have hard steps, unlike the smooth ones
    // of a translucent window.
    mask->region = QRegion(shape.toFillPolygon().toPolygon());
    return 1;
}

void InterfaceStyle::polish(QWidget *widget) {
    QProxyStyle::polish(widget);
    // QTipLabel is a private class of Qt, so it can be recognised only by its name.
    const bool isRound = qobject_cast<QMenu *>(widget) || widget->inherits("QTipLabel");
    // Without compositing the attribute stays unset, which is what makes styleHint() supply the
    // mask.
    if (isRound && X11Desktop::isComposited())
        widget->setAttribute(Qt::WA_TranslucentBackground);
}

void InterfaceStyle::drawControl(
    ControlElement element, const QStyleOption *option, QPainter *painter, const QWidget *widget) const {
    const auto *item = qstyleoption_cast<const QStyleOptionMenuItem *>(option);
    if (element == CE_MenuItem && item)
        drawMenuItem(*item, *painter);
    else if (element != CE_MenuEmptyArea)
        QProxyStyle::drawControl(element, option, painter, widget);
}

void InterfaceStyle::drawPrimitive(
    PrimitiveElement element, const QStyleOption *option, QPainter *painter, const QWidget *widget) const {
    if (element == PE_PanelTipLabel) {
        fillRounded(*painter, option->rect, Theme::ButtonRadius, Theme::color(Theme::Color::Label));
    } else if (element == PE_PanelMenu) {
        painter->save();
        painter->setRenderHint(QPainter::Antialiasing);
        painter->setPen(Theme::color(Theme::Color::QuaternaryLabel));
        painter->setBrush(Theme::color(Theme::Color::Background));
        // Half a pixel inwards, the outline of one pixel covers whole pixels and isn't cut off at
        // the edge.
        painter->drawRoundedRect(
            QRectF(option->rect).adjusted(0.5, 0.5, -0.5, -0.5), Theme::ButtonRadius, Theme::ButtonRadius);
        painter->restore();
    } else if (element != PE_FrameMenu) {
        QProxyStyle::drawPrimitive(element, option, painter, widget);
    }
}
