#pragma once

#include <QString>

/// What a language is called, "de" for example: "German". `locale` is one like "en_GB", else that of
/// the program's texts.
QString languageName(const QString &code, const QString &locale = {});
