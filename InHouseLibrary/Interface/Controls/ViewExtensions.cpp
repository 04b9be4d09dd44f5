/*
 * Stacks widgets along the edges of a parent, lays content beneath them and offers some smaller
 * helpers for focus, margins and backgrounds. The anchor functions and KT_addContentView describe
 * the wish as a Place and go through add, which hands it to the StackingLayout of the parent. The
 * remaining functions work on the widget tree directly.
 */
#include "InHouseLibrary/Interface/Controls/ViewExtensions.h"

#include "InHouseLibrary/Interface/Controls/KTUITranslucentWithFadeInFromTopView.h"
#include "InHouseLibrary/Interface/Controls/StackingLayout.h"
#include "Platform/Interface/Button.h"

#include <QBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QTextEdit>

// A null view answers false, as every cast of null yields null.
bool KT_containsReadableContent(const QWidget *view) {
    return dynamic_cast<const Button *>(view) || qobject_cast<const QLabel *>(view) ||
           qobject_cast<const QLineEdit *>(view) || qobject_cast<const QTextEdit *>(view);
}

namespace {
QWidget *add(QWidget *view, QWidget *subview, const StackingLayout::Place &place) {
    StackingLayout::of(view)->add(subview, place);
    return subview;
}
} // namespace

QWidget *KT_addSubviewTopAnchor(QWidget *view, QWidget *subview, QWidget *topAnchor, const QMargins &margins,
    std::optional<bool> containsReadableContent) {
    // A value from the caller wins, even false for a label; the type decides only when none is
    // given.
    const bool isReadable = containsReadableContent.value_or(KT_containsReadableContent(subview));
    return add(view, subview, {StackingLayout::Edge::Top, topAnchor, margins, isReadable});
}

QWidget *KT_addSubviewBottomAnchor(QWidget *view, QWidget *subview, QWidget *bottomAnchor,
    const QMargins &margins, std::optional<bool> containsReadableContent) {
    const bool isReadable = containsReadableContent.value_or(KT_containsReadableContent(subview));
    return add(view, subview, {StackingLayout::Edge::Bottom, bottomAnchor, margins, isReadable});
}

QWidget *KT_addSubviewLeadingAnchor(
    QWidget *view, QWidget *subview, QWidget *leadingAnchor, const QMargins &margins) {
    return add(view, subview,
        {StackingLayout::Edge::Leading, leadingAnchor, margins, KT_containsReadableContent(subview)});
}

QWidget *KT_addSubviewTrailingAnchor(
    QWidget *view, QWidget *subview, QWidget *trailingAnchor, const QMargins &margins) {
    return add(view, subview,
        {StackingLayout::Edge::Trailing, trailingAnchor, margins, KT_containsReadableContent(subview)});
}

void KT_addContentView(QWidget *view, QWidget *content) {
    // The readable flag is false whatever the type, so even a label used as content isn't held to
    // the readable width.
    add(view, content, {StackingLayout::Edge::All, nullptr, {}, false});
    content->lower();
}

// The new widget has no parent, so it belongs to the caller; the layout makes it the parent of the
// view.
QWidget *KT_viewWithMargins(QWidget *view, const QMargins &margins) {
    auto *around = new QWidget;
    auto *layout = new QVBoxLayout(around);
    layout->setContentsMargins(margins);
    layout->addWidget(view);
    return around;
}

QWidget *KT_findContainedFirstResponder(QWidget *view) {
    // A window remembers its focus widget while it is inactive, so this can answer a widget in a
    // window that isn't active.
    QWidget *focused = view->window()->focusWidget();
    // isAncestorOf is false for the widget itself, hence the separate comparison.
    return focused && (focused == view || view->isAncestorOf(focused)) ? focused : nullptr;
}

void KT_addTranslucentBackgroundWithFadeInFromTop(QWidget *view, bool fadesIn) {
    // The object name is how a later call finds the earlier background. Looking at direct children
    // only spares the backgrounds of nested views.
    const QString name = u"KTFadingBackgroundView"_s;
    qDeleteAll(view->findChildren<QWidget *>(name, Qt::FindDirectChildrenOnly));
    auto *background = new KTUITranslucentWithFadeInFromTopView(view, fadesIn);
    background->setObjectName(name);
    background->lower();
    // A child made after its parent became visible stays hidden until it is shown.
    background->show();
}
