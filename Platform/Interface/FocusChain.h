#pragma once

class QWidget;

/// Gives the keyboard to what one reads after `from`, or before it, inside `scope`. Of a list that `from`
/// isn't in, only the list itself takes it, never a row; nothing inside `skipped` does. Answers whether
/// anything took it.
bool moveFocus(QWidget *scope, QWidget *from, bool next, const QWidget *skipped = nullptr);
