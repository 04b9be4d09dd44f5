/*
 * Sorts each QVariant into a kind, then compares within that kind. compareValues() is the centre:
 * lists and maps go back into it for their elements, so nested values follow the same rules.
 * valuesEqual() builds on it, so a number has the same rank and equality whatever its type. No
 * state is kept between calls.
 */
#include "Platform/Kernel/Values.h"

#include "Platform/Kernel/Object.h"
#include "Platform/Kernel/Url.h"

#include <cmath>

namespace {
// The sequence here is the order between kinds: the number 5 comes before the text "1". Moving an
// entry changes how mixed values sort.
enum class Kind { Absent, Null, Number, Text, Date, Data, Url, List, Map, Object, Other };

// Booleans, whole numbers and reals share one kind, which lets true, 1 and 1.0 meet in
// compareNumbers().
Kind kindOf(const QVariant &value) {
    if (!value.isValid())
        return Kind::Absent;
    if (isNullValue(value))
        return Kind::Null;
    if (isNumber(value))
        return Kind::Number;
    if (isText(value))
        return Kind::Text;
    if (isDate(value))
        return Kind::Date;
    if (isData(value))
        return Kind::Data;
    if (value.metaType() == QMetaType::fromType<Url>())
        return Kind::Url;
    if (isList(value))
        return Kind::List;
    if (isMap(value))
        return Kind::Map;
    if (value.metaType() == QMetaType::fromType<ObjectPointer>())
        return Kind::Object;
    return Kind::Other;
}

int sign(std::strong_ordering order) {
    return order < 0 ? -1 : order > 0 ? 1 : 0;
}

bool isUnsigned(const QVariant &value) {
    switch (value.typeId()) {
    case QMetaType::UInt:
    case QMetaType::ULongLong:
    case QMetaType::ULong:
    case QMetaType::UShort:
    case QMetaType::UChar:
        return true;
    default:
        return false;
    }
}

// 128 bits hold the signed and the unsigned 64-bit range alike, so -1 stays below
// 18446744073709551615.
__int128 wholeNumber(const QVariant &value) {
    return isUnsigned(value) ? __int128(value.toULongLong()) : __int128(value.toLongLong());
}

int compareWithReal(__int128 whole, double real) {
    if (std::isnan(real))
        return 1;
    // Casting infinity or a value out of range to __int128 is undefined. No 64-bit number reaches
    // 1e30, so the sign alone decides.
    if (std::fabs(real) >= 1e30)
        return real > 0 ? -1 : 1;
    const auto truncated = __int128(real);
    if (whole != truncated)
        return whole < truncated ? -1 : 1;
    // The cast cuts towards zero, so the fraction breaks the tie: 2 against 2.5 leaves 0.5 and
    // gives -1, -2 against -2.5 leaves -0.5 and gives 1.
    const double rest = real - double(truncated);
    return rest > 0 ? -1 : rest < 0 ? 1 : 0;
}

// Exact, also where a double can't hold the whole number. What isn't a number comes before all others.
int compareNumbers(const QVariant &left, const QVariant &right) {
    const bool leftReal = isReal(left), rightReal = isReal(right);
    if (!leftReal && !rightReal)
        return sign(wholeNumber(left) <=> wholeNumber(right));
    // 2^53 + 1 against the double 2^53 gives 1 here; converted to double, the two would be equal.
    if (!leftReal)
        return compareWithReal(wholeNumber(left), right.toDouble());
    if (!rightReal)
        return -compareWithReal(wholeNumber(right), left.toDouble());
    const double first = left.toDouble(), second = right.toDouble();
    // Two NaNs give 0 and so count as equal; a single one comes first, as in compareWithReal().
    if (std::isnan(first) || std::isnan(second))
        return int(std::isnan(second)) - int(std::isnan(first));
    return first < second ? -1 : first > second ? 1 : 0;
}

// The first difference decides. Without one the shorter list comes first: [1, 2] before [1, 2, 0].
int compareLists(const QVariantList &left, const QVariantList &right) {
    for (qsizetype index = 0; index < std::min(left.size(), right.size()); ++index)
        if (const int order = compareValues(left[index], right[index]))
            return order;
    return sign(left.size() <=> right.size());
}

int compareMaps(const QVariantMap &left, const QVariantMap &right) {
    // QMap hands out its keys sorted. Once the keys are equal, values at the same position belong
    // to the same key.
    if (const int order = compareLists(
            QVariantList(left.keyBegin(), left.keyEnd()), QVariantList(right.keyBegin(), right.keyEnd())))
        return order;
    return compareLists(left.values(), right.values());
}
} // namespace

bool isInteger(const QVariant &value) {
    switch (value.typeId()) {
    case QMetaType::Int:
    case QMetaType::LongLong:
    case QMetaType::Long:
    case QMetaType::Short:
    case QMetaType::Char:
    case QMetaType::SChar:
        return true;
    default:
        return isUnsigned(value);
    }
}

bool isReal(const QVariant &value) {
    return value.typeId() == QMetaType::Double || value.typeId() == QMetaType::Float;
}

std::optional<bool> booleanOf(const QVariant &value) {
    if (isNumber(value))
        return value.toBool();
    if (!isText(value))
        return {};
    const QString text = value.toString().trimmed();
    return text.compare(u"yes", Qt::CaseInsensitive) == 0 ||
           text.compare(u"true", Qt::CaseInsensitive) == 0 || text.toDouble() != 0;
}

bool valuesEqual(const QVariant &left, const QVariant &right) {
    const Kind kind = kindOf(left);
    // For other types compareValues() gives 0 also when two values have no order, so == must
    // decide.
    return kind == kindOf(right) && (kind == Kind::Other ? left == right : compareValues(left, right) == 0);
}

int compareValues(const QVariant &left, const QVariant &right) {
    const Kind kind = kindOf(left);
    if (const Kind other = kindOf(right); kind != other)
        return kind < other ? -1 : 1;
    switch (kind) {
    case Kind::Absent:
    case Kind::Null:
        return 0;
    case Kind::Number:
        return compareNumbers(left, right);
    case Kind::Text:
        return sign(left.toString().compare(right.toString()) <=> 0);
    case Kind::Date: {
        const double first = left.value<Date>().secondsSince2001(),
                     second = right.value<Date>().secondsSince2001();
        return compareNumbers(first, second);
    }
    case Kind::Data:
        return sign(left.toByteArray().compare(right.toByteArray()) <=> 0);
    case Kind::Url:
        return sign(left.value<Url>().toString().compare(right.value<Url>().toString()) <=> 0);
    case Kind::List:
        return compareLists(left.toList(), right.toList());
    case Kind::Map:
        return compareMaps(left.toMap(), right.toMap());
    case Kind::Object:
        // By address, so the order of different objects may change from run to run.
        return sign(left.value<ObjectPointer>().get() <=> right.value<ObjectPointer>().get());
    case Kind::Other: {
        const QPartialOrdering order = QVariant::compare(left, right);
        return order == QPartialOrdering::Less ? -1 : order == QPartialOrdering::Greater ? 1 : 0;
    }
    }
    return 0;
}
