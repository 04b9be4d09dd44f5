#pragma once

#include "Platform/Kernel/Date.h"

#include <QString>

#include <optional>

/// A moment in HTTP's own form, in whole seconds: "Sun, 06 Nov 1994 08:49:37 GMT".
QString httpDateText(Date date);
/// Reads it, or the form "1994-11-06T08:49:37Z", which some clients write; nothing for any other text.
std::optional<Date> readHttpDate(const QString &text);
