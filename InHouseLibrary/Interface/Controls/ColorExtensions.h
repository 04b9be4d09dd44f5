#pragma once

#include <QColor>

/// "#f80" or "ff8800", with or without the sign; invalid for any other length. A pair that is no number
/// counts as 0.
QColor KT_colorWithHexString(QString text);

/// Whether two colours have the same red, green and blue, however opaque they are.
bool KT_isEqualToColor(const QColor &color, const QColor &other);
