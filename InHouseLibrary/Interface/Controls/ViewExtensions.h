#pragma once

#include <QMargins>
#include <QWidget>

#include <optional>

// What the library adds to widgets. Main thread only.

/// Whether it shows text to read: such widgets stay within the readable width of what is around them.
bool KT_containsReadableContent(const QWidget *view);

// Stack a widget inside another, whose layout they make at the first call. The anchor is the one stacked
// before it from the same edge; without an anchor it begins at the edge. They answer the widget: the anchor
// of the next one. A text keeps the usual distance from what comes before it in place of its margin. Texts
// and what is said to contain readable content stay within the readable width.
QWidget *KT_addSubviewTopAnchor(QWidget *view, QWidget *subview, QWidget *topAnchor = nullptr,
    const QMargins &margins = {}, std::optional<bool> containsReadableContent = {});
QWidget *KT_addSubviewBottomAnchor(QWidget *view, QWidget *subview, QWidget *bottomAnchor = nullptr,
    const QMargins &margins = {}, std::optional<bool> containsReadableContent = {});
QWidget *KT_addSubviewLeadingAnchor(
    QWidget *view, QWidget *subview, QWidget *leadingAnchor = nullptr, const QMargins &margins = {});
QWidget *KT_addSubviewTrailingAnchor(
    QWidget *view, QWidget *subview, QWidget *trailingAnchor = nullptr, const QMargins &margins = {});
/// Fills the view, beneath all others.
void KT_addContentView(QWidget *view, QWidget *content);

/// A new widget around this one.
QWidget *KT_viewWithMargins(QWidget *view, const QMargins &margins);
/// The one that has the keyboard: the view itself or one inside it. Null when it is elsewhere.
QWidget *KT_findContainedFirstResponder(QWidget *view);

/// Lays a translucent ground behind what the view shows, in place of an earlier one. It may fade in over its
/// upper edge.
void KT_addTranslucentBackgroundWithFadeInFromTop(QWidget *view, bool fadesIn);
