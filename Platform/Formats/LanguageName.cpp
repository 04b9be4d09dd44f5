#include "Platform/Formats/LanguageName.h"

#include "Platform/Formats/UserLocale.h"

#include <unicode/uloc.h>

#include <array>

QString languageName(const QString &code, const QString &locale) {
    std::array<char16_t, 100> name;
    UErrorCode status = U_ZERO_ERROR;
    const int size = uloc_getDisplayLanguage(code.toLatin1().constData(),
        localeForIcu(locale.isEmpty() ? textLanguage() : locale).constData(), name.data(), int(name.size()),
        &status);
    return U_SUCCESS(status) && size > 0 ? QString::fromUtf16(name.data(), size) : code;
}
