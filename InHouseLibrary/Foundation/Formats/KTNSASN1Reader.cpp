#include "InHouseLibrary/Foundation/Formats/KTNSASN1Reader.h"

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Values/DataExtensions.h"
#include "Platform/Formats/DatePattern.h"

#include <QStringDecoder>

namespace {
constexpr int deepest = 64;
constexpr qsizetype largestValue = 1000000;

QVariant dateOrText(const QString &text, int type) {
    std::optional<Date> date;
    if (type == ASN1::IA5String) {
        date = ASN1::IA5Date().date(text);
    } else if (type == ASN1::GeneralizedTime) {
        date = ASN1::generalizedTime().date(text);
    } else if (type == ASN1::UTCTime && text.size() == 13) {
        const bool isPast = text.left(2).toInt() >= 50;
        date = ASN1::generalizedTime().date((isPast ? u"19"_s : u"20"_s) + text);
    }
    return date ? QVariant::fromValue(*date) : QVariant(text);
}

QString nameOf(const KTNSASN1Object &object, int type) {
    switch (type) {
    case ASN1::Integer:
        return u"INTEGER"_s;
    case ASN1::OctetString:
        return u"OCTET STRING"_s;
    case ASN1::Null:
        return u"NULL"_s;
    case ASN1::Sequence:
        return u"SEQUENCE"_s;
    case ASN1::Set:
        return u"SET"_s;
    case ASN1::UTF8String:
    case ASN1::IA5String:
    case ASN1::UTCTime:
    case ASN1::GeneralizedTime:
        return isDate(object.value) ? u"DATE"_s : u"UTF8STRING"_s;
    default:
        return u"UNKNOWN"_s;
    }
}
} // namespace

const DatePattern &ASN1::generalizedTime() {
    static const DatePattern pattern(u"yyyyMMddHHmmss'Z'"_s, u"en_US_POSIX"_s, u"UTC"_s);
    return pattern;
}

const DatePattern &ASN1::IA5Date() {
    static const DatePattern pattern(u"yyyy'-'MM'-'dd'T'HH':'mm':'ss'Z'"_s, u"en_US_POSIX"_s, u"UTC"_s);
    return pattern;
}

KTNSASN1Object KTNSASN1Reader::read() {
    KTNSASN1Object object;
    return readObject(object, m_data.size(), 0) ? object : KTNSASN1Object();
}

bool KTNSASN1Reader::readObject(KTNSASN1Object &object, qsizetype end, int depth) {
    if (depth > deepest)
        return failed(u"objects are nested too deeply"_s);
    Header header;
    if (!readHeader(header, end))
        return false;
    const qsizetype contentEnd = m_place + header.length;
    const bool isContainer = header.type == ASN1::Sequence || header.type == ASN1::Set ||
                             (header.type == ASN1::OctetString && m_options & KTNSASN1::NestedOctetStrings);
    const bool isRead = isContainer && !header.isUnknown ? readElements(object, header, contentEnd, depth)
                                                         : readValue(object, header, contentEnd);
    if (!isRead)
        return false;
    const bool isWrapped = header.identifier == 0x80 || header.identifier == 0xA0;
    // What a wrapper held keeps its own identifier.
    if (object.identifier == 0)
        object.identifier = header.identifier;
    object.isOptional |= isWrapped;
    object.offset = header.start;
    object.length = m_place - header.start;
    trace(object, header, depth, false);
    return true;
}

bool KTNSASN1Reader::readHeader(Header &header, qsizetype end) {
    header.start = m_place;
    if (end - m_place < 2)
        return failed(u"cannot parse ASN1 header with available length < 2"_s);
    header.identifier = quint8(m_data[m_place++]);
    int number = header.identifier & 31;
    if (number == 31) {
        quint8 byte = 0;
        number = 0;
        do {
            if (number >= 1 << 24 || m_place + 1 >= end)
                return failed(u"invalid ASN1 high tag"_s);
            byte = quint8(m_data[m_place++]);
            number = number << 7 | (byte & 0x7F);
        } while (byte & 0x80);
    }
    header.type = header.identifier == 0x80 || header.identifier == 0xA0 ? ASN1::Sequence : number;
    return readLength(header, end);
}

bool KTNSASN1Reader::readLength(Header &header, qsizetype end) {
    const quint8 first = quint8(m_data[m_place++]);
    const int count = first & 0x7F;
    if (first == 0x80) {
        if (!(header.identifier & 0x20))
            return failed(u"ASN1 not constructed and length not provided as parameter"_s);
        header.length = end - m_place;
        return true;
    }
    if (first < 0x80) {
        header.length = first;
    } else if (count > 8) {
        header.isUnknown = true;
        header.length = end - m_place;
        KTNSASN1::logger()->debug("%5llu: Too many bytes to specify length (%d), setting length to %lu",
            m_place, count, header.length);
    } else {
        for (int index = 0; index < count; ++index) {
            if (m_place >= end || header.length >= qsizetype(1) << 55)
                return failed(u"invalid ASN1 length"_s);
            header.length = header.length << 8 | quint8(m_data[m_place++]);
        }
    }
    if (header.length > end - m_place) {
        KTNSASN1::logger()->debug(
            "%5llu: Correcting length %lu to %lu", m_place, header.length, end - m_place);
        header.isUnknown = true;
        header.length = end - m_place;
    }
    return true;
}

bool KTNSASN1Reader::readElements(KTNSASN1Object &object, const Header &header, qsizetype end, int depth) {
    const qsizetype start = m_place;
    trace(object, header, depth, true);
    object.kind = header.type == ASN1::Set ? KTNSASN1Object::Kind::Set : KTNSASN1Object::Kind::Sequence;
    while (m_place < end) {
        KTNSASN1Object element;
        if (end - m_place == 1) {
            failed(u"remaining length < 2, too small for ANS1 header"_s);
        } else if (readObject(element, end, depth + 1)) {
            object.elements.push_back(std::move(element));
            continue;
        } else if (header.type != ASN1::OctetString) {
            failed(u"could not parse contained object(s)"_s);
        }
        // The content is kept as bytes; the error stays reported.
        m_place = start;
        object = KTNSASN1Object(take(end));
        return true;
    }
    const bool isWrapper =
        header.identifier == 0x80 || header.identifier == 0xA0 || header.type == ASN1::OctetString;
    if (isWrapper && object.elements.size() == 1) {
        KTNSASN1Object only = std::move(object.elements.front());
        object = std::move(only);
    }
    return true;
}

bool KTNSASN1Reader::readValue(KTNSASN1Object &object, const Header &header, qsizetype end) {
    const int type = header.isUnknown ? -1 : header.type;
    switch (type) {
    case ASN1::Integer: {
        const QByteArray content = take(end).right(8);
        quint64 number = !content.isEmpty() && qint8(content[0]) < 0 ? ~quint64(0) : 0;
        for (const char byte : content)
            number = number << 8 | quint8(byte);
        object.value = qint64(number);
        return true;
    }
    case ASN1::Null:
        object.value = nullValue();
        return m_place == end || failed(u"none 0 length while reading null"_s);
    case ASN1::UTF8String:
    case ASN1::IA5String:
    case ASN1::UTCTime:
    case ASN1::GeneralizedTime:
        return readText(object, header, end);
    default:
        if (end - m_place > largestValue)
            return failed(u"length too big to fit data in memory"_s);
        // Of unknown types the header is kept, too.
        if (type != ASN1::OctetString)
            m_place = header.start;
        object.value = take(end);
        return true;
    }
}

bool KTNSASN1Reader::readText(KTNSASN1Object &object, const Header &header, qsizetype end) {
    if (end - m_place > largestValue)
        return failed(u"unexpected EOF while reading date"_s);
    QStringDecoder decoder(QStringDecoder::Utf8, QStringDecoder::Flag::Stateless);
    const QString text = decoder.decode(take(end));
    if (decoder.hasError())
        return false;
    object.value = dateOrText(text.isNull() ? u""_s : text, header.type);
    return true;
}

QByteArray KTNSASN1Reader::take(qsizetype end) {
    const QByteArray bytes = m_data.mid(m_place, end - m_place);
    m_place = end;
    return bytes.isNull() ? QByteArray("") : bytes;
}

bool KTNSASN1Reader::failed(const QString &message) {
    const Error error(KTNSASN1ErrorDomain, 0, format("%5llu: Parsing error: %@", m_place, message));
    KTNSASN1::logger()->error("%@", error.localizedDescription());
    return fail(m_error, error);
}

void KTNSASN1Reader::trace(
    const KTNSASN1Object &object, const Header &header, int depth, bool isStart) const {
    const std::shared_ptr<KTNSLogger> logger = KTNSASN1::logger();
    if (!logger->loggingMessagesForLevel(KTNSLogLevel::debug))
        return;
    const bool isContainer = object.kind != KTNSASN1Object::Kind::Value;
    if (isContainer && !isStart)
        return;
    const QString name = nameOf(object, header.type);
    const qsizetype contentStart = header.start + object.length - header.length;
    QString value;
    if (isNumber(object.value))
        value = format(":%llx", object.value);
    else if (isData(object.value))
        value = u"[HEX DUMP]:"_s + KT_hexString(object.value.toByteArray());
    else if (object.value.isValid() && !isNullValue(object.value))
        value = u':' + descriptionOf(object.value);
    logger->debug("%5llu: d=%-2ld hl=%ld l=%4ld %@: %-18@%@", header.start, depth,
        isStart ? m_place - header.start : contentStart - header.start, header.length,
        isStart              ? "cons"
        : name == u"UNKNOWN" ? "udef"
                             : "prim",
        name, value);
}
