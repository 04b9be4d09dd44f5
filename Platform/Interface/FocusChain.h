#pragma once

#include <QList>

class QWidget;

/// Whether the widget shows that it has the keyboard. Who came by keyboard sees where it is in the next
/// screen, too.
bool showsFocus(const QWidget *widget);
/// Gives the keyboard to what a sheet or popover was opened for, unless something inside has it already.
void focusInSheet(QWidget *widget);
/// From now on, a press with the mouse hides where the keyboard is, until a key is pressed there.
void hideFocusAfterPresses();

/// Gives the keyboard to what one reads after `from`, or before it, inside `scopes`. Of a list that `from`
/// isn't in, only the list itself takes it, never a row; nothing inside `skipped` does. Answers whether
/// anything took it.
bool moveFocus(const QList<QWidget *> &scopes, QWidget *from, bool next, const QWidget *skipped = nullptr);
