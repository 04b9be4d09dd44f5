#include "Platform/Interface/InterfaceStyle.h"

#include "Platform/Interface/Theme.h"

#include <QPainter>
#include <QStyleOption>

namespace {
constexpr int CursorWidth = 2, TipMargin = 6, MenuMargin = 5, LeastItemHeight = 32, ItemPadding = 16;
} // namespace

InterfaceStyle::InterfaceStyle()
    : QProxyStyle(QStringLiteral("Fusion")) {}

int InterfaceStyle::pixelMetric(PixelMetric metric, const QStyleOption *option, const QWidget *widget) const {
    switch (metric) {
    case PM_TextCursorWidth:
        return CursorWidth;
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
    const QSize size = QProxyStyle::sizeFromContents(type, option, contents, widget);
    const auto *item = qstyleoption_cast<const QStyleOptionMenuItem *>(option);
    if (type != CT_MenuItem || !item || item->menuItemType == QStyleOptionMenuItem::Separator)
        return size;
    return {size.width() + ItemPadding, std::max(size.height(), LeastItemHeight)};
}

void InterfaceStyle::drawControl(
    ControlElement element, const QStyleOption *option, QPainter *painter, const QWidget *widget) const {
    const auto *item = qstyleoption_cast<const QStyleOptionMenuItem *>(option);
    if (element != CE_MenuItem || !item)
        return QProxyStyle::drawControl(element, option, painter, widget);
    // As every row that is pointed at, so that icons stay visible.
    QStyleOptionMenuItem quiet = *item;
    if (item->state & State_Selected && item->menuItemType != QStyleOptionMenuItem::Separator)
        painter->fillRect(item->rect.adjusted(1, 0, -1, 0), Theme::color(Theme::Color::Fill));
    quiet.state &= ~State_Selected;
    QProxyStyle::drawControl(element, &quiet, painter, widget);
}

void InterfaceStyle::drawPrimitive(
    PrimitiveElement element, const QStyleOption *option, QPainter *painter, const QWidget *widget) const {
    if (element == PE_PanelTipLabel) {
        painter->fillRect(option->rect, Theme::color(Theme::Color::Label));
    } else if (element == PE_FrameMenu || element == PE_PanelMenu) {
        painter->save();
        painter->setPen(Theme::color(Theme::Color::QuaternaryLabel));
        painter->setBrush(element == PE_PanelMenu ? Theme::color(Theme::Color::Background) : Qt::transparent);
        painter->drawRect(option->rect.adjusted(0, 0, -1, -1));
        painter->restore();
    } else {
        QProxyStyle::drawPrimitive(element, option, painter, widget);
    }
}
