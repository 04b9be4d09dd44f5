#pragma once

#include <QString>

/// The text that the user sees for a key. Any thread may ask.
QString localizedText(const QString &key);
