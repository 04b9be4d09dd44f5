/*
 * Decodes a binary Thrift reply, led by the type that the caller expects. read goes down through
 * readRecord, readList and readTextMap, which come back to it for what they hold, while skip
 * passes over values that the type has no place for. A fault only sets a flag, here or in m_in,
 * and the loops stop on it, so a caller must ask ok() before using a result.
 */
#include "Sonvera/ServiceClients/Evernote/ThriftReader.h"

#include <algorithm>
#include <bit>

namespace {
constexpr int deepestRecord = 32;
constexpr quint32 versionMask = 0xffff0000, version1 = 0x80010000;
} // namespace

// With the top bit set, the first four bytes are version and kind, and the name follows:
// 0x80010003 is an exception. Otherwise they are the length of the name, and the kind comes after
// it.
ThriftReader::Message ThriftReader::readMessage() {
    const quint32 start = m_in.u32();
    quint8 kind = 0;
    if (start & 0x80000000) {
        if ((start & versionMask) != version1)
            fail();
        kind = quint8(start);
        readBytes();
    } else {
        m_in.skip(start);
        kind = m_in.u8();
    }
    m_in.u32();
    return Message(kind);
}

QByteArrayView ThriftReader::readBytes() {
    return m_in.bytes(qint32(m_in.u32()));
}

// The allowance of values is for the reader's whole life, not for one call; skipped values don't
// use it up.
QVariant ThriftReader::read(const ThriftType &type) {
    // Each costs many times the bytes that it may have come in.
    if (--m_valuesLeft < 0)
        fail();
    if (!ok())
        return {};
    switch (type.code) {
    case ThriftType::Boolean:
        return m_in.u8() != 0;
    case ThriftType::Int16:
        // Goes by way of the signed type, so that 0xffff becomes -1 and not 65535.
        return qint64(qint16(m_in.u16()));
    case ThriftType::Int32:
        return qint64(qint32(m_in.u32()));
    case ThriftType::Int64:
        return qint64(m_in.u64());
    case ThriftType::Real:
        return std::bit_cast<double>(m_in.u64());
    case ThriftType::Bytes: {
        const QByteArrayView bytes = readBytes();
        // An empty one isn't null.
        return type.isText ? QVariant(u""_s + QString::fromUtf8(bytes))
                           : QVariant(bytes.isEmpty() ? QByteArray("") : bytes.toByteArray());
    }
    case ThriftType::Record:
        return readRecord(type);
    case ThriftType::Map:
        return readTextMap();
    case ThriftType::Set:
    case ThriftType::List:
        return readList(type);
    default:
        fail();
        return {};
    }
}

QVariant ThriftReader::readRecord(const ThriftType &type) {
    QVariantMap record;
    for (quint8 code = m_in.u8(); ok() && code != ThriftType::End; code = m_in.u8()) {
        const auto id = qint16(m_in.u16());
        // A known id with another code is treated like an unknown one: its bytes are passed over
        // by the code that was sent, so that the next field starts in the right place.
        const auto field = std::find_if(type.fields.begin(), type.fields.end(),
            [&](const ThriftField &one) { return one.id == id && one.type->code == code; });
        if (field == type.fields.end()) {
            skip(code);
            continue;
        }
        const QVariant value = read(*field->type);
        if (value.isValid())
            record.insert(QString::fromLatin1(field->name), value);
    }
    // A required field that was skipped for its code is missing here too, and makes the whole
    // reply unsound.
    const bool isWhole = std::all_of(type.fields.begin(), type.fields.end(), [&](const ThriftField &field) {
        return !field.isRequired || record.contains(QString::fromLatin1(field.name));
    });
    if (!isWhole)
        fail();
    return record;
}

QVariant ThriftReader::readList(const ThriftType &type) {
    const quint8 code = m_in.u8();
    const quint32 count = m_in.u32();
    // An empty list passes whatever its code. Otherwise the wrong elements are passed over, and
    // the invalid result makes readRecord leave the field out.
    if (code != type.element->code && count > 0) {
        skip(code, count, 0);
        return {};
    }
    QVariantList list;
    // No room is reserved by the count, which may promise far more than the bytes hold.
    for (quint32 i = 0; i < count && ok(); ++i)
        list.append(read(*type.element));
    return list;
}

QVariantMap ThriftReader::readTextMap() {
    const quint8 key = m_in.u8(), value = m_in.u8();
    const quint32 count = m_in.u32();
    QVariantMap map;
    for (quint32 i = 0; i < count && ok(); ++i) {
        if (key == ThriftType::Bytes && value == ThriftType::Bytes) {
            // Read in a statement of its own, because C++ doesn't fix the order in which arguments
            // are evaluated, and the name comes first in the bytes.
            const QString name = read(Thrift::text).toString();
            map.insert(name, read(Thrift::text));
        } else {
            skip(key);
            skip(value);
        }
    }
    return map;
}

// With three arguments the second is the count; with two it is the depth.
void ThriftReader::skip(quint8 code, quint32 count, int depth) {
    // Every value has a byte at least, so this ends with the bytes.
    for (quint32 i = 0; i < count && ok(); ++i)
        skip(code, depth);
}

void ThriftReader::skip(quint8 code, int depth) {
    // Here the bytes decide how deep the nesting goes, not the type as in read, so without a limit
    // they could use up the stack. Depth 32 still passes, 33 fails.
    if (depth > deepestRecord)
        return fail();
    switch (code) {
    case ThriftType::Boolean:
    case ThriftType::Byte:
        return m_in.skip(1);
    case ThriftType::Int16:
        return m_in.skip(2);
    case ThriftType::Int32:
        return m_in.skip(4);
    case ThriftType::Int64:
    case ThriftType::Real:
        return m_in.skip(8);
    case ThriftType::Bytes:
        readBytes();
        return;
    case ThriftType::Record:
        for (quint8 field = m_in.u8(); ok() && field != ThriftType::End; field = m_in.u8()) {
            m_in.skip(2);
            skip(field, depth + 1);
        }
        return;
    case ThriftType::Map: {
        const quint8 key = m_in.u8(), value = m_in.u8();
        const quint32 count = m_in.u32();
        for (quint32 i = 0; i < count && ok(); ++i) {
            skip(key, depth + 1);
            skip(value, depth + 1);
        }
        return;
    }
    case ThriftType::Set:
    case ThriftType::List: {
        const quint8 element = m_in.u8();
        return skip(element, m_in.u32(), depth + 1);
    }
    default:
        return fail();
    }
}
