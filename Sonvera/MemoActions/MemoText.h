#pragma once

#include "SonveraShared/Model/Recording.h"

/// How lists tell memos apart.
namespace MemoText {
/// "Today", "Yesterday", or the date.
QString day(Date date);
/// When those words will be others; nothing for an older date.
std::optional<Date> endOfDayText(Date date);
/// The day and the length, as far as they are known.
QStringList details(const Recording &recording);
/// On one line. Isolated, Arabic and Hebrew dates and tags don't get mixed with the length.
QString joined(const QStringList &details);
} // namespace MemoText
