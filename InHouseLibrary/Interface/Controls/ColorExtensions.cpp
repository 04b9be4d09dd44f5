/*
 * Turns hex text into colours and compares colours without regard to their alpha.
 */
#include "InHouseLibrary/Interface/Controls/ColorExtensions.h"

QColor KT_colorWithHexString(QString text) {
    if (text.startsWith('#'))
        text.remove(0, 1);
    const int digits = text.size() == 3 ? 1 : 2;
    if (text.size() != 3 * digits)
        return {};
    const auto part = [&](int index) {
        const int value = text.mid(index * digits, digits).toInt(nullptr, 16);
        // One digit stands for a doubled one: "8" gives 8 * 17 = 136, which is 0x88. A pair like
        // "-1" is raised to 0.
        return digits == 1 ? value * 17 : std::max(0, value);
    };
    return QColor(part(0), part(1), part(2));
}

bool KT_isEqualToColor(const QColor &color, const QColor &other) {
    // Validity is compared too, because an invalid colour has the rgb of black.
    return color.isValid() == other.isValid() && color.rgb() == other.rgb();
}
