#include "MPEG4/MP4MetadataItem.h"

#include "Platform/Formats/BigEndian.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/Url.h"

#include <QStringDecoder>
#include <QTimeZone>

#include <array>
#include <cmath>

const QString MP4MetadataItem::itunesKeySpace = u"itsk"_s;

namespace {
const QString itunesMean = u"com.apple.iTunes"_s;

// What a data box says about its bytes.
enum DataType : quint32 {
    Implicit = 0,
    Utf8 = 1,
    Utf16 = 2,
    ShiftJis = 3,
    Html = 6,
    Xml = 7,
    Uuid = 8,
    Isrc = 9,
    Mi3p = 10,
    Gif = 12,
    Jpeg = 13,
    Png = 14,
    UrlText = 15,
    Duration = 16,
    DateTime = 17,
    Integer = 21,
    RiaaAdvisory = 24,
    Upc = 25,
    Bmp = 27,
    Undefined = 255,
};

/// 1904-01-01, from which the format counts its dates.
constexpr Date referenceDate(-3061152000.0);

bool isNumberOfMany(const QString &key) {
    return key == u"disk" || key == u"trkn";
}
QString countKeyOf(const QString &key) {
    return key + u"count"_s;
}

quint64 integerOf(QByteArrayView bytes) {
    quint64 value = 0;
    for (char byte : bytes.first(std::min<qsizetype>(bytes.size(), 8)))
        value = value << 8 | quint8(byte);
    return value;
}

QByteArray shortestBytesOf(quint64 value) {
    QByteArray bytes = BigEndianWriter().u64(value);
    qsizetype zeros = 0;
    while (zeros < 7 && bytes[zeros] == 0)
        ++zeros;
    return bytes.sliced(zeros);
}

QString textIn(QByteArrayView bytes, const char *encoding) {
    QStringDecoder decoder(encoding);
    return decoder.isValid() ? decoder(bytes) : QString::fromLatin1(bytes);
}

QVariant valueOf(const QString &key, quint32 type, QByteArrayView bytes) {
    switch (type) {
    case Utf8:
    case Html:
    case Xml:
    case Isrc:
    case Mi3p:
    case Upc: {
        QString text = QString::fromUtf8(bytes);
        if (key == u"@day") {
            if (auto date = dateOfMetadataText(text))
                return QVariant::fromValue(*date);
        }
        return text;
    }
    case Utf16:
        return textIn(bytes, "UTF-16BE");
    case ShiftJis:
        return textIn(bytes, "Shift_JIS");
    case UrlText:
        return QVariant::fromValue(Url::fromString(QString::fromUtf8(bytes)));
    case DateTime:
        return QVariant::fromValue(referenceDate.addingSeconds(static_cast<double>(integerOf(bytes))));
    case Duration:
    case Integer:
    case RiaaAdvisory:
        return static_cast<qint64>(integerOf(bytes));
    default:
        return bytes.toByteArray();
    }
}

struct Data {
    quint32 type = Undefined;
    QByteArray bytes;
};

Data dataOf(const QString &key, const QVariant &value) {
    if (isData(value)) {
        constexpr std::array<quint32, 5> types{Undefined, Bmp, Gif, Jpeg, Png};
        QByteArray bytes = value.toByteArray();
        return {key == u"covr" ? types[size_t(MP4_artType(bytes))] : quint32(Undefined), bytes};
    }
    if (isText(value))
        return {Utf8, value.toString().toUtf8()};
    if (isDate(value)) {
        Date date = value.value<Date>();
        if (key == u"@day")
            return {Utf8, metadataTextOf(date).toUtf8()};
        return {
            DateTime, shortestBytesOf(static_cast<quint64>(std::max(date.secondsSince(referenceDate), 0.0)))};
    }
    if (value.metaType() == QMetaType::fromType<Url>())
        return {UrlText, value.value<Url>().toString().toUtf8()};
    if (isNumber(value))
        return {Integer, shortestBytesOf(static_cast<quint64>(value.toLongLong()))};
    return {};
}

Box dataBox(const Data &data) {
    return {
        .type = fourCharCode("data"), .content = BigEndianWriter().u32(data.type).u32(0).bytes(data.bytes)};
}

/// "3 of 12", as a track or disk number is stored.
struct Numbers {
    quint16 number = 0;
    quint16 count = 0;
};

Numbers numbersOf(const Box &item) {
    const Box *data = item.find("data");
    BigEndianReader reader(data ? QByteArrayView(data->content) : QByteArrayView());
    reader.skip(10);
    quint16 number = reader.u16();
    return {number, reader.u16()};
}

quint16 countIn(const QList<MP4MetadataItem> &items, const QString &key) {
    auto item = std::find_if(
        items.begin(), items.end(), [&](const MP4MetadataItem &item) { return item.key() == key; });
    return item == items.end() ? 0 : static_cast<quint16>(item->value().toLongLong());
}

Box namedBox(const char (&type)[5], const QString &text) {
    return {.type = fourCharCode(type), .content = BigEndianWriter().u32(0).bytes(text.toUtf8())};
}

QString textBehindFlags(const Box *box) {
    return box ? QString::fromUtf8(box->content.sliced(std::min<qsizetype>(4, box->content.size())))
               : QString();
}

/// The code as text, with "@" for 0xA9; null when it isn't ASCII.
QString keyOf(BoxType type) {
    QByteArray code = BigEndianWriter().u32(type);
    if (code.front() == '\xa9')
        code.front() = '@';
    bool isAscii = std::all_of(code.begin(), code.end(), [](char letter) { return quint8(letter) < 0x80; });
    return isAscii ? QString::fromLatin1(code) : QString();
}

BoxType typeOf(const QString &key) {
    QByteArray code = key.toLatin1().leftJustified(4, '\0', true);
    if (code.front() == '@')
        code.front() = '\xa9';
    return BigEndianReader(code).u32();
}
} // namespace

void MP4MetadataItem::setKey(const QString &key) {
    m_key = key;
    m_source.reset();
}

void MP4MetadataItem::setKeySpace(const QString &keySpace) {
    m_keySpace = keySpace;
    m_source.reset();
}

void MP4MetadataItem::setValue(const QVariant &value) {
    m_value = value;
    m_source.reset();
}

QString MP4MetadataItem::stringValue() const {
    return isText(m_value) ? m_value.toString() : QString();
}
QVariant MP4MetadataItem::numberValue() const {
    return isNumber(m_value) ? m_value : QVariant();
}
QByteArray MP4MetadataItem::dataValue() const {
    return isData(m_value) ? m_value.toByteArray() : QByteArray();
}

std::optional<Date> MP4MetadataItem::dateValue() const {
    return dateOf(m_value);
}

QString MP4MetadataItem::description() const {
    return format("<%@: %p; %@%@: %@>", "MP4MetadataItem", reinterpret_cast<quintptr>(this),
        m_keySpace.isEmpty() ? QString() : m_keySpace + u'-', m_key, descriptionOf(m_value));
}

QList<MP4MetadataItem> readMetadataItems(const Box &list) {
    QList<MP4MetadataItem> items;
    for (const Box &box : list.children) {
        MP4MetadataItem item(keyOf(box.type), MP4MetadataItem::itunesKeySpace, {});
        QString mean = textBehindFlags(box.find("mean"));
        if (!mean.isEmpty() && mean != itunesMean)
            item.m_keySpace = mean;
        if (const Box *name = box.find("name"))
            item.m_key = textBehindFlags(name);
        const Box *data = box.find("data");
        if (data && data->content.size() > 8) {
            quint32 type = data->u32At(0) & 0xffffff;
            QByteArrayView bytes = QByteArrayView(data->content).sliced(8);
            if (type != Implicit) {
                item.m_value = valueOf(item.m_key, type, bytes);
            } else if (item.m_key == u"geID") {
                item.m_value = qint64(BigEndianReader(bytes).u16());
            } else if (isNumberOfMany(item.m_key)) {
                Numbers numbers = numbersOf(box);
                item.m_value = qint64(numbers.number);
                items.append({countKeyOf(item.m_key), item.m_keySpace, qint64(numbers.count)});
            } else {
                item.m_value = bytes.toByteArray();
            }
        }
        item.m_source = box;
        items.append(item);
    }
    return items;
}

Box writeMetadataItems(const QList<MP4MetadataItem> &items) {
    Box list{.type = fourCharCode("ilst")};
    for (const MP4MetadataItem &item : items) {
        const QString &key = item.key();
        if (key == u"diskcount" || key == u"trkncount")
            continue;
        bool isNumbered = isNumberOfMany(key);
        quint16 count = isNumbered ? countIn(items, countKeyOf(key)) : 0;
        if (item.m_source && (!isNumbered || count == numbersOf(*item.m_source).count)) {
            list.children.push_back(*item.m_source);
            continue;
        }
        Box box;
        if (key.size() > 4) {
            bool isItunes = item.keySpace() == MP4MetadataItem::itunesKeySpace;
            box.type = fourCharCode("----");
            box.children = {namedBox("mean", isItunes ? itunesMean : item.keySpace()), namedBox("name", key)};
        } else {
            box.type = typeOf(key);
        }
        if (isNumbered) {
            auto number = static_cast<quint16>(item.value().toLongLong());
            box.children.push_back(dataBox({Implicit, BigEndianWriter().u16(0).u16(number).u16(count)}));
        } else {
            box.children.push_back(dataBox(dataOf(key, item.value())));
        }
        list.children.push_back(std::move(box));
    }
    return list;
}

int MP4_artType(QByteArrayView data) {
    const QByteArrayView starts[] = {"BM", "GIF", "\xff\xd8", "\x89PNG\r\n\x1a\n"};
    for (int i = 0; i < 4; ++i) {
        if (data.startsWith(starts[i]))
            return i + 1;
    }
    return 0;
}

QString metadataTextOf(Date date) {
    auto dateTime =
        QDateTime::fromSecsSinceEpoch(static_cast<qint64>(std::floor(date.secondsSince1970())), Qt::UTC);
    return dateTime.toString(u"yyyy-MM-dd'T'HH:mm:ss'Z'");
}

std::optional<Date> dateOfMetadataText(const QString &text) {
    // Some files carry an offset behind the "Z".
    constexpr qsizetype end = 19;
    // Read as a local time, one that summer time skips wouldn't exist.
    QDateTime dateTime =
        text.indexOf(u'Z') == end ? QDateTime::fromString(text.first(end + 1), Qt::ISODate) : QDateTime();
    if (!dateTime.isValid())
        return {};
    QString offset = text.sliced(end + 1);
    if (!offset.isEmpty()) {
        QDateTime zoned = QDateTime::fromString("2001-01-01T00:00:00" + offset, Qt::ISODate);
        if (!zoned.isValid() || zoned.timeSpec() == Qt::LocalTime)
            return {};
        dateTime = dateTime.addSecs(-zoned.offsetFromUtc());
    }
    return Date::since1970(static_cast<double>(dateTime.toSecsSinceEpoch()));
}
