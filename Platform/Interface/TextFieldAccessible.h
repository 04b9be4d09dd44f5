#pragma once

#include <QAccessible>

class QLineEdit;

/// What a screen reader sees of a line of text. Qt's own says that no character belongs to any stretch of
/// equal looks, and Orca then reads all but the last one.
QAccessibleInterface *makeTextFieldInterface(QLineEdit *field);
