#pragma once

#include <QByteArray>
#include <QLocale>
#include <QString>

/// The name under which ICU knows a locale; the user's for an empty one.
inline QByteArray localeForIcu(const QString &locale) {
    const QString name = locale.isEmpty() ? QLocale().name() : locale;
    return name == u"C" ? QByteArrayLiteral("en_US_POSIX") : name.toUtf8();
}

/// The language of the program's texts, in which the words among them are written, too. The main bundle tells
/// it; until then it's English. Any thread.
QString textLanguage();
void setTextLanguage(const QString &language);
