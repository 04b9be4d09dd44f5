/*
 * Does exact arithmetic on fractions of a second, with infinities and two kinds of non-number
 * among the results. Integer results are worked out in 128 bits and pass through fitted(), which
 * turns what no longer fits 64 bits into an infinity. The two functions that take a double check
 * the range themselves before they cast. Sums and comparisons look at the kinds first, since value
 * and timescale count for numeric times only.
 */
#include "Platform/Kernel/MediaTime.h"

#include <cmath>
#include <limits>
#include <numeric>

namespace {
using Wide = __int128;
constexpr qint32 finestTimescale = std::numeric_limits<qint32>::max();

// Half away from zero, for a positive divisor: 7 / 2 gives (7 + 1) / 2 = 4, and -7 / 2 gives (-7 -
// 1) / 2 = -4. The sign matters because integer division cuts towards zero.
Wide rounded(Wide dividend, Wide divisor) {
    const Wide half = divisor / 2;
    return (dividend >= 0 ? dividend + half : dividend - half) / divisor;
}

MediaTime fitted(Wide value, qint32 timescale) {
    if (value > std::numeric_limits<qint64>::max())
        return MediaTime::positiveInfinity();
    if (value < std::numeric_limits<qint64>::min())
        return MediaTime::negativeInfinity();
    return {qint64(value), timescale};
}

// Places among the kinds: the order in which moments sort.
int rank(MediaTime::Kind kind) {
    // The enum's own order differs, so kinds can't be compared directly. operator+() uses these
    // places too: there the higher one wins.
    switch (kind) {
    case MediaTime::Kind::NegativeInfinity:
        return 0;
    case MediaTime::Kind::Numeric:
        return 1;
    case MediaTime::Kind::PositiveInfinity:
        return 2;
    case MediaTime::Kind::Indefinite:
        return 3;
    case MediaTime::Kind::Invalid:
        return 4;
    }
    return 4;
}

MediaTime negated(const MediaTime &time) {
    if (time.kind() == MediaTime::Kind::PositiveInfinity)
        return MediaTime::negativeInfinity();
    if (time.kind() == MediaTime::Kind::NegativeInfinity)
        return MediaTime::positiveInfinity();
    // Negated in 128 bits, because the lowest qint64 has no positive counterpart; fitted() makes
    // that one positive infinity.
    return time.isNumeric() ? fitted(-Wide(time.value()), time.timescale()) : time;
}
} // namespace

MediaTime MediaTime::fromSeconds(double seconds, qint32 timescale) {
    if (std::isnan(seconds) || timescale <= 0)
        return {};
    const double value = std::round(seconds * timescale);
    // 2^63 is the first double above the qint64 range, and casting it would be undefined. Infinite
    // seconds end here too and keep their sign.
    if (std::fabs(value) >= 0x1p63)
        return value > 0 ? positiveInfinity() : negativeInfinity();
    return {qint64(value), timescale};
}

MediaTime MediaTime::positiveInfinity() {
    MediaTime time;
    time.m_kind = Kind::PositiveInfinity;
    return time;
}

MediaTime MediaTime::negativeInfinity() {
    MediaTime time;
    time.m_kind = Kind::NegativeInfinity;
    return time;
}

MediaTime MediaTime::indefinite() {
    MediaTime time;
    time.m_kind = Kind::Indefinite;
    return time;
}

double MediaTime::seconds() const {
    switch (m_kind) {
    case Kind::Numeric:
        return double(m_value) / m_timescale;
    case Kind::PositiveInfinity:
        return std::numeric_limits<double>::infinity();
    case Kind::NegativeInfinity:
        return -std::numeric_limits<double>::infinity();
    default:
        return std::numeric_limits<double>::quiet_NaN();
    }
}

MediaTime MediaTime::converted(qint32 timescale) const {
    if (!isNumeric() || timescale == m_timescale)
        return *this;
    // 1001/30000 at timescale 600 is 600600 / 30000 = 20.02, so 20/600. A timescale of zero or
    // less gives an invalid time.
    return timescale > 0 ? fitted(rounded(Wide(m_value) * timescale, m_timescale), timescale) : MediaTime();
}

MediaTime MediaTime::operator+(const MediaTime &other) const {
    if (!isNumeric() || !other.isNumeric()) {
        // Opposite infinities have no sum. Since operator-() adds the negated time, an infinity
        // minus itself comes here as well and is invalid.
        const bool opposite = (m_kind == Kind::PositiveInfinity && other.m_kind == Kind::NegativeInfinity) ||
                              (m_kind == Kind::NegativeInfinity && other.m_kind == Kind::PositiveInfinity);
        if (opposite)
            return {};
        // The time that isn't a number decides; of two, the less definite.
        if (!isNumeric() && !other.isNumeric())
            return rank(m_kind) >= rank(other.m_kind) ? *this : other;
        return isNumeric() ? other : *this;
    }
    // 1/3 + 1/4 becomes 4/12 + 3/12 = 7/12. The common multiple of two timescales stays below
    // 2^62, so it fits qint64 even where it is too big for a timescale.
    const qint64 common = std::lcm(qint64(m_timescale), qint64(other.m_timescale));
    if (common <= finestTimescale)
        return fitted(
            Wide(m_value) * (common / m_timescale) + Wide(other.m_value) * (common / other.m_timescale),
            qint32(common));
    // No timescale holds the exact sum: take the nearest moment of the finest one.
    const Wide sum =
        Wide(m_value) * (common / m_timescale) + Wide(other.m_value) * (common / other.m_timescale);
    // Whole seconds convert exactly, so only the rest needs rounding. Both parts have the sign of
    // the sum, which keeps the rounding away from zero on either side.
    const Wide whole = sum / common, rest = sum % common;
    return fitted(whole * finestTimescale + rounded(rest * finestTimescale, common), finestTimescale);
}

MediaTime MediaTime::operator-(const MediaTime &other) const {
    return *this + negated(other);
}

MediaTime MediaTime::multiplied(double factor) const {
    if (!isNumeric()) {
        if (m_kind == Kind::Invalid || m_kind == Kind::Indefinite)
            return *this;
        // An infinity times zero or NaN has no answer and gives an invalid time.
        return factor > 0 ? *this : factor < 0 ? negated(*this) : MediaTime();
    }
    // Leaves room for fractions: 1/1 times 1.5 becomes 1500/1000, where the old timescale would
    // have rounded it to 2.
    const qint32 timescale = m_timescale < 1000 ? m_timescale * 1000 : m_timescale;
    const long double value = std::round((long double)(m_value) * (timescale / m_timescale) * factor);
    if (std::isnan(value))
        return {};
    if (std::fabs(value) >= 0x1p63L)
        return value > 0 ? positiveInfinity() : negativeInfinity();
    return {qint64(value), timescale};
}

std::strong_ordering MediaTime::operator<=>(const MediaTime &other) const {
    // Cross multiplication compares without rounding: 1/2 and 2/4 meet as 4 and 4. It keeps the
    // order because numeric timescales are positive. Two times of the same non-numeric kind are
    // equal, even two invalid ones.
    if (isNumeric() && other.isNumeric())
        return Wide(m_value) * other.m_timescale <=> Wide(other.m_value) * m_timescale;
    return rank(m_kind) <=> rank(other.m_kind);
}
