#include "Platform/Formats/XmlPropertyList.h"

#include "Platform/Formats/BinaryPropertyList.h"
#include "Platform/Kernel/Values.h"

#include <QRegularExpression>
#include <QXmlStreamReader>

#include <chrono>
#include <cmath>

namespace {

struct Refused {};

// The years 0 to 9999.
constexpr double firstSecond = -62167219200;
constexpr double endSecond = 253402300800;

/// Characters that XML can't carry, not even as an escape.
bool isForbidden(QChar character) {
    const char16_t code = character.unicode();
    return (code < 0x20 && code != '\t' && code != '\n' && code != '\r') || code == 0xFFFE || code == 0xFFFF;
}

QString escaped(const QString &text) {
    if (std::any_of(text.begin(), text.end(), isForbidden) || !text.isValidUtf16())
        throw Refused();
    // A bare carriage return would be read as a line feed.
    return text.toHtmlEscaped().replace(u'\r', u"&#13;"_s);
}

// Qt's calendar has no year 0, in which the distant past lies.
QString dateText(Date date) {
    using namespace std::chrono;
    const double whole = std::floor(date.secondsSince1970());
    if (!(whole >= firstSecond && whole < endSecond))
        throw Refused();
    const sys_seconds moment{seconds(qint64(whole))};
    const sys_days day = floor<days>(moment);
    const year_month_day calendar(day);
    const hh_mm_ss time(moment - day);
    return QString::asprintf("%04d-%02u-%02uT%02d:%02d:%02dZ", int(calendar.year()),
        unsigned(calendar.month()), unsigned(calendar.day()), int(time.hours().count()),
        int(time.minutes().count()), int(time.seconds().count()));
}

Date dateOf(const QString &text) {
    using namespace std::chrono;
    static const QRegularExpression form(u"^(\\d{4})-(\\d\\d)-(\\d\\d)T(\\d\\d):(\\d\\d):(\\d\\d)Z$"_s);
    const QRegularExpressionMatch match = form.match(text);
    const auto part = [&](int index) { return match.captured(index).toInt(); };
    const year_month_day day(year(part(1)), month(part(2)), std::chrono::day(part(3)));
    if (!match.hasMatch() || !day.ok())
        throw Refused();
    const auto moment = sys_days(day) + hours(part(4)) + minutes(part(5)) + seconds(part(6));
    return Date::since1970(double(moment.time_since_epoch().count()));
}

void append(QString &out, const QString &name, const QString &content) {
    out += u'<' + name + u'>' + content + u"</"_s + name + u">\n"_s;
}

void append(QString &out, const QVariant &value, int depth) {
    out += QString(depth, u'\t');
    if (isText(value)) {
        append(out, u"string"_s, escaped(value.toString()));
    } else if (isData(value)) {
        append(out, u"data"_s, QString::fromLatin1(value.toByteArray().toBase64()));
    } else if (isBoolean(value)) {
        out += value.toBool() ? u"<true/>\n"_s : u"<false/>\n"_s;
    } else if (isInteger(value)) {
        append(out, u"integer"_s, value.toString());
    } else if (isReal(value)) {
        append(out, u"real"_s, QString::number(value.toDouble(), 'g', QLocale::FloatingPointShortest));
    } else if (isDate(value)) {
        append(out, u"date"_s, dateText(value.value<Date>()));
    } else if ((isList(value) || isMap(value)) && depth < BinaryPropertyList::maximumDepth) {
        const QString name = isMap(value) ? u"dict>\n"_s : u"array>\n"_s;
        out += u'<' + name;
        if (isMap(value)) {
            const QVariantMap map = value.toMap();
            for (auto pair = map.cbegin(); pair != map.cend(); ++pair) {
                out += QString(depth + 1, u'\t');
                append(out, u"key"_s, escaped(pair.key()));
                append(out, pair.value(), depth + 1);
            }
        } else {
            for (const QVariant &element : value.toList())
                append(out, element, depth + 1);
        }
        out += QString(depth, u'\t') + u"</"_s + name;
    } else {
        throw Refused();
    }
}

class Reader {
public:
    explicit Reader(const QByteArray &data)
        : m_xml(data) {}

    QVariant read() {
        check(m_xml.readNextStartElement());
        if (m_xml.name() == u"plist")
            check(m_xml.readNextStartElement());
        const QVariant value = element(0);
        // The rest must be sound too.
        while (!m_xml.atEnd())
            m_xml.readNext();
        check(!m_xml.hasError());
        return value;
    }

private:
    static void check(bool sound) {
        if (!sound)
            throw Refused();
    }

    QString text() {
        const QString text = m_xml.readElementText();
        check(!m_xml.hasError());
        return text;
    }

    QVariant element(int depth) {
        const QStringView name = m_xml.name();
        if (name == u"string")
            return text();
        if (name == u"true" || name == u"false") {
            const bool value = name == u"true";
            text();
            return value;
        }
        if (name == u"integer")
            return integer(text().trimmed());
        if (name == u"real")
            return real(text().trimmed());
        if (name == u"date")
            return QVariant::fromValue(dateOf(text().trimmed()));
        if (name == u"data")
            return QByteArray::fromBase64(text().toLatin1());
        check((name == u"array" || name == u"dict") && depth < BinaryPropertyList::maximumDepth);
        return name == u"array" ? array(depth) : dictionary(depth);
    }

    QVariant array(int depth) {
        QVariantList list;
        while (m_xml.readNextStartElement())
            list.append(element(depth + 1));
        return list;
    }

    QVariant dictionary(int depth) {
        QVariantMap map;
        while (m_xml.readNextStartElement()) {
            check(m_xml.name() == u"key");
            const QString key = text();
            check(m_xml.readNextStartElement());
            map.insert(key, element(depth + 1));
        }
        return map;
    }

    static QVariant integer(const QString &text) {
        bool isSound = false;
        const int base = text.contains(u'x', Qt::CaseInsensitive) ? 16 : 10;
        const qint64 number = text.toLongLong(&isSound, base);
        if (isSound)
            return number;
        const quint64 large = text.toULongLong(&isSound, base);
        check(isSound);
        return large;
    }

    static QVariant real(QString text) {
        bool isSound = false;
        const double number = text.replace(u"infinity"_s, u"inf"_s).toDouble(&isSound);
        check(isSound);
        return number;
    }

    QXmlStreamReader m_xml;
};

} // namespace

QByteArray XmlPropertyList::write(const QVariant &value, Error *error) {
    try {
        QString out = u"<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
                      "<!DOCTYPE plist PUBLIC \"-//Apple//DTD PLIST 1.0//EN\" "
                      "\"http://www.apple.com/DTDs/PropertyList-1.0.dtd\">\n"
                      "<plist version=\"1.0\">\n"_s;
        append(out, value, 0);
        return (out + u"</plist>\n"_s).toUtf8();
    } catch (const Refused &) {
        fail(error, Error::cocoa(CocoaError::PropertyListWriteInvalid));
        return {};
    }
}

QVariant XmlPropertyList::read(const QByteArray &data, Error *error) {
    try {
        return Reader(data).read();
    } catch (const Refused &) {
        fail(error, Error::cocoa(CocoaError::PropertyListReadCorrupt));
        return {};
    }
}
