#include "Platform/Interface/FocusChain.h"

#include <QAbstractScrollArea>

namespace {
bool isInsideOtherList(const QWidget *widget, const QWidget *from) {
    for (const QWidget *around = widget->parentWidget(); around; around = around->parentWidget()) {
        const auto *area = qobject_cast<const QAbstractScrollArea *>(around);
        if (area && (area->focusPolicy() & Qt::TabFocus) && !area->isAncestorOf(from))
            return true;
    }
    return false;
}
} // namespace

bool moveFocus(QWidget *scope, QWidget *from, bool next, const QWidget *skipped) {
    const auto step = [next](QWidget *widget) {
        return next ? widget->nextInFocusChain() : widget->previousInFocusChain();
    };
    for (QWidget *widget = step(from); widget && widget != from; widget = step(widget)) {
        if (!(widget->focusPolicy() & Qt::TabFocus) || !widget->isEnabled() || !widget->isVisible() ||
            widget->focusProxy() || !scope->isAncestorOf(widget) ||
            (skipped && skipped->isAncestorOf(widget)) || isInsideOtherList(widget, from))
            continue;
        widget->setFocus(next ? Qt::TabFocusReason : Qt::BacktabFocusReason);
        return true;
    }
    return false;
}
