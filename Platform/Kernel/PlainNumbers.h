#pragma once

#include <clocale>

/// Qt's application object takes on the user's locale for C functions, too. Libraries read and write numbers
/// with those, and expect a point. To be called right after it is made; Qt itself doesn't use them.
inline void keepNumbersPlain() {
    std::setlocale(LC_NUMERIC, "C");
}
