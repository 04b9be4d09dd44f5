#include "Platform/Kernel/Format.h"

#include <array>
#include <charconv>
#include <cmath>
#include <optional>

namespace {
// A wrong text must not be able to ask for a gigabyte of blanks.
constexpr int widest = 4096;
constexpr int finest = 340;

const QString missing = u"(null)"_s;

struct Placeholder {
    // From 0; -1 for "the next one".
    int position = -1;
    bool left = false, plus = false, blank = false, alternate = false, zero = false;
    int width = 0;
    int precision = -1;
    QByteArray length;
    char16_t conversion = 0;
};

class Formatter {
public:
    Formatter(const QString &text, const QVariantList &arguments)
        : m_text(text)
        , m_arguments(arguments) {}

    QString run() {
        QString result;
        result.reserve(m_text.size() + 16 * m_arguments.size());
        while (m_place < m_text.size()) {
            const qsizetype percent = m_text.indexOf(u'%', m_place);
            if (percent < 0)
                break;
            result += QStringView(m_text).mid(m_place, percent - m_place);
            m_place = percent + 1;
            if (const std::optional<Placeholder> placeholder = read())
                result += written(*placeholder);
            else
                result += QStringView(m_text).mid(percent, m_place - percent);
        }
        return result += QStringView(m_text).mid(m_place);
    }

private:
    char16_t peek() const { return m_place < m_text.size() ? m_text[m_place].unicode() : 0; }
    bool take(char16_t character) {
        if (peek() != character)
            return false;
        ++m_place;
        return true;
    }
    int number() {
        int value = 0;
        for (; peek() >= u'0' && peek() <= u'9'; ++m_place)
            value = std::min(value * 10 + (peek() - u'0'), 1000000);
        return value;
    }
    int position() {
        const qsizetype start = m_place;
        const int value = number();
        if (value > 0 && take(u'$'))
            return value - 1;
        m_place = start;
        return -1;
    }
    int star() {
        const QVariant value = argument(position());
        return int(std::clamp<qint64>(value.toLongLong(), -widest, widest));
    }
    QVariant argument(int position) { return m_arguments.value(position >= 0 ? position : m_next++); }

    std::optional<Placeholder> read() {
        Placeholder result;
        result.position = position();
        for (;; ++m_place) {
            if (peek() == u'-')
                result.left = true;
            else if (peek() == u'+')
                result.plus = true;
            else if (peek() == u' ')
                result.blank = true;
            else if (peek() == u'#')
                result.alternate = true;
            else if (peek() == u'0')
                result.zero = true;
            else if (peek() != u'\'')
                break;
        }
        result.width = take(u'*') ? star() : number();
        if (result.width < 0) {
            result.left = true;
            result.width = -result.width;
        }
        result.width = std::min(result.width, widest);
        if (take(u'.'))
            result.precision = take(u'*') ? std::max(star(), -1) : number();
        while (peek() && QStringView(u"hlqjzt").contains(QChar(peek())))
            result.length += char(m_text[m_place++].unicode());
        result.conversion = peek();
        if (!result.conversion ||
            !QStringView(u"@dDiuUxXoOcCsSfFeEgGaAp%").contains(QChar(result.conversion)))
            return {};
        ++m_place;
        return result;
    }

    QString written(const Placeholder &placeholder) {
        if (placeholder.conversion == u'%')
            return u"%"_s;
        const QVariant value = argument(placeholder.position);
        switch (placeholder.conversion) {
        case u'c':
        case u'C':
            if (isInteger(value))
                return padded(
                    QString::fromUcs4(std::u32string(1, char32_t(value.toUInt())).c_str(), 1), placeholder);
            break;
        case u'@':
        case u's':
        case u'S':
            break;
        case u'f':
        case u'F':
        case u'e':
        case u'E':
        case u'g':
        case u'G':
        case u'a':
        case u'A':
            if (isNumber(value))
                return real(value.toDouble(), placeholder);
            break;
        default:
            if (isNumber(value))
                return whole(value, placeholder);
        }
        const QString text = descriptionOf(value);
        return padded(placeholder.precision < 0 ? text : text.left(placeholder.precision), placeholder);
    }

    static QString whole(const QVariant &value, const Placeholder &placeholder) {
        const char16_t conversion = placeholder.conversion;
        bool negative = false;
        quint64 magnitude = 0;
        if (isReal(value)) {
            const double truncated = std::trunc(value.toDouble());
            if (!(std::fabs(truncated) < 0x1p63))
                return padded(descriptionOf(value), placeholder);
            negative = truncated < 0;
            magnitude = quint64(std::fabs(truncated));
        } else if (value.typeId() == QMetaType::ULongLong) {
            magnitude = value.toULongLong();
        } else {
            const qint64 number = value.toLongLong();
            negative = number < 0;
            magnitude = negative ? -quint64(number) : quint64(number);
        }
        const bool isSigned = conversion == u'd' || conversion == u'i' || conversion == u'D';
        if (negative && !isSigned) {
            // As the machine's own conversion reads it, in the width that the placeholder names.
            magnitude = -magnitude;
            if (placeholder.length.isEmpty() && conversion != u'p' && magnitude >> 31 == 0x1ffffffff)
                magnitude = quint32(magnitude);
            negative = false;
        }
        int base = 10;
        QString prefix;
        if (conversion == u'x' || conversion == u'X' || conversion == u'p') {
            base = 16;
            if (conversion == u'p' || (placeholder.alternate && magnitude))
                prefix = conversion == u'X' ? u"0X"_s : u"0x"_s;
        } else if (conversion == u'o' || conversion == u'O') {
            base = 8;
            if (placeholder.alternate && magnitude)
                prefix = u"0"_s;
        }
        QString digits = QString::number(magnitude, base);
        if (conversion == u'X')
            digits = digits.toUpper();
        if (placeholder.precision >= 0)
            digits = digits.rightJustified(std::min(placeholder.precision, widest), u'0');
        if (isSigned)
            prefix = signText(negative, placeholder);
        return numberPadded(prefix, digits, placeholder, placeholder.precision < 0);
    }

    static QString real(double value, const Placeholder &placeholder) {
        const QString prefix = signText(std::signbit(value) && !std::isnan(value), placeholder);
        if (!std::isfinite(value))
            return numberPadded(prefix, std::isnan(value) ? u"nan"_s : u"inf"_s, placeholder, false);
        const QChar conversion = QChar(placeholder.conversion).toLower();
        const std::chars_format notation = conversion == u'f'   ? std::chars_format::fixed
                                           : conversion == u'e' ? std::chars_format::scientific
                                                                : std::chars_format::general;
        // Room for the largest number with all its places.
        std::array<char, 310 + finest + 8> digits;
        const int precision = placeholder.precision < 0 ? 6 : std::min(placeholder.precision, finest);
        const auto end =
            std::to_chars(digits.begin(), digits.end(), std::fabs(value), notation, precision).ptr;
        const QString text = QString::fromLatin1(digits.data(), end - digits.data());
        return numberPadded(
            prefix, QChar(placeholder.conversion).isUpper() ? text.toUpper() : text, placeholder, true);
    }

    static QString signText(bool negative, const Placeholder &placeholder) {
        return negative ? u"-"_s : placeholder.plus ? u"+"_s : placeholder.blank ? u" "_s : QString();
    }
    static QString numberPadded(
        const QString &prefix, const QString &digits, const Placeholder &placeholder, bool withZeros) {
        if (placeholder.zero && !placeholder.left && withZeros)
            return prefix + digits.rightJustified(placeholder.width - prefix.size(), u'0');
        return padded(prefix + digits, placeholder);
    }
    static QString padded(const QString &text, const Placeholder &placeholder) {
        return placeholder.left ? text.leftJustified(placeholder.width)
                                : text.rightJustified(placeholder.width);
    }

    const QString &m_text;
    const QVariantList &m_arguments;
    qsizetype m_place = 0;
    int m_next = 0;
};

QString descriptionOfReal(double value) {
    if (!std::isfinite(value))
        return std::isnan(value) ? u"nan"_s : value > 0 ? u"inf"_s : u"-inf"_s;
    const double size = std::fabs(value);
    const bool plain = size == 0 || (size >= 1e-4 && size < 1e17);
    return QString::number(value, plain ? 'f' : 'g', QLocale::FloatingPointShortest);
}

QString descriptionOfData(const QByteArray &data) {
    const qsizetype shown = 24;
    return u"{length = %1, bytes = 0x%2%3}"_s.arg(data.size())
        .arg(QString::fromLatin1(data.left(shown).toHex()), data.size() > shown ? u"…"_s : QString());
}

QString descriptionInside(const QVariant &value, int depth);

QString descriptionOfContainer(const QVariant &value, int depth) {
    const QString indent(4 * (depth + 1), u' ');
    QStringList lines;
    if (isMap(value)) {
        const QVariantMap map = value.toMap();
        for (auto entry = map.begin(); entry != map.end(); ++entry)
            lines += indent + descriptionInside(entry.key(), depth + 1) + u" = "_s +
                     descriptionInside(entry.value(), depth + 1) + u';';
        lines.prepend(u"{"_s);
        return lines.join(u'\n') + u'\n' + QString(4 * depth, u' ') + u'}';
    }
    for (const QVariant &element : value.toList())
        lines += indent + descriptionInside(element, depth + 1);
    return u"(\n"_s + lines.join(u",\n"_s) + u'\n' + QString(4 * depth, u' ') + u')';
}

QString descriptionInside(const QVariant &value, int depth) {
    if (isMap(value) || isList(value))
        return depth > 100 ? u"…"_s : descriptionOfContainer(value, depth);
    const QString text = descriptionOf(value);
    if (!isText(value))
        return text;
    const auto isPlain = [](QChar character) { return character.isLetterOrNumber() || character == u'_'; };
    if (!text.isEmpty() && std::all_of(text.begin(), text.end(), isPlain))
        return text;
    QString quoted = text;
    return u'"' + quoted.replace(u'\\', u"\\\\"_s).replace(u'"', u"\\\""_s) + u'"';
}

QString descriptionOfError(const Error &error) {
    if (!error)
        return missing;
    QString text =
        format("Error Domain=%@ Code=%ld \"%@\"", error.domain(), error.code(), error.localizedDescription());
    if (const Error underlying = error.underlying())
        text += u" ("_s + descriptionOfError(underlying) + u')';
    return text;
}
} // namespace

QString formatArguments(const QString &text, const QVariantList &arguments) {
    return Formatter(text, arguments).run();
}

QVariant formatArgument(const QVariant &value) {
    return value;
}

QString descriptionOf(const QVariant &value) {
    if (!value.isValid())
        return missing;
    if (isNullValue(value))
        return u"<null>"_s;
    if (isText(value))
        return value.toString();
    if (isBoolean(value))
        return value.toBool() ? u"1"_s : u"0"_s;
    if (isReal(value))
        return descriptionOfReal(value.toDouble());
    if (isData(value))
        return descriptionOfData(value.toByteArray());
    if (isList(value) || isMap(value))
        return descriptionOfContainer(value, 0);
    if (isDate(value))
        return value.value<Date>().toDateTime().toUTC().toString(u"yyyy-MM-dd HH:mm:ss +0000"_s);
    if (value.metaType() == QMetaType::fromType<Url>())
        return value.value<Url>() ? value.value<Url>().toString() : missing;
    if (value.metaType() == QMetaType::fromType<Error>())
        return descriptionOfError(value.value<Error>());
    if (const ObjectPointer object = objectOf(value))
        return object->description();
    return value.canConvert<QString>() ? value.toString() : u"<%1>"_s.arg(QLatin1String(value.typeName()));
}
