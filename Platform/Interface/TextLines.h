#pragma once

#include <QFont>
#include <QStringList>

/// Breaks a text into lines of `width`, `most` at most. The last line has all that is left.
QStringList linesOf(const QString &text, const QFont &font, double width, int most);
