#pragma once

#include "Platform/Kernel/Date.h"

#include <QString>

#include <optional>

/// A moment in HTTP's own form, in whole seconds: "Sun, 06 Nov 1994 08:49:37 GMT".
QString HTTPDateText(Date date);
/// Reads it; nothing for any other text.
std::optional<Date> HTTPDate(const QString &text);
