/*
 * Encodes one call in Thrift's binary form: a head, then the arguments as fields, with an End from
 * finish. write chooses the form by the type and goes down into records, lists and maps, adding to
 * m_out; long data becomes a piece of its own in between. A value that doesn't fit is noted while
 * the writing goes on, so the pieces make a whole message only while misfit() is null.
 */
#include "Sonvera/ServiceClients/Evernote/ThriftWriter.h"

#include "Platform/Kernel/Values.h"

#include <algorithm>
#include <bit>

namespace {
/// Shorter data costs less to copy than to send by itself.
constexpr qsizetype longData = 64 * 1024;

bool isAbsent(const QVariant &value) {
    return !value.isValid() || isNullValue(value) || (isText(value) && value.toString().isNull()) ||
           (isData(value) && value.toByteArray().isNull());
}

// Looks at the outermost value only; what a list, map or record holds is checked as write comes to
// it.
bool fits(const ThriftType &type, const QVariant &value) {
    switch (type.code) {
    case ThriftType::Bytes:
        return type.isText ? isText(value) : isData(value);
    case ThriftType::Record:
    case ThriftType::Map:
        return isMap(value);
    case ThriftType::Set:
    case ThriftType::List:
        return isList(value);
    default:
        return isNumber(value);
    }
}
} // namespace

ThriftWriter::ThriftWriter(const QString &callName) {
    // A call, without a version.
    writeBytes(callName.toUtf8());
    // Kind 1 is a call. The number after it can stay 0, as ThriftReader drops the one in the
    // reply.
    m_out.u8(1).u32(0);
}

void ThriftWriter::writeArgument(qint16 id, const ThriftType &type, const QVariant &value) {
    writeField({id, "", &type}, value);
}

QList<QByteArray> ThriftWriter::finish() {
    // To be done once: a second time would add another End and another piece to those already
    // there.
    m_out.u8(ThriftType::End);
    finishPiece();
    return m_pieces;
}

void ThriftWriter::finishPiece() {
    m_pieces.append(m_out.result());
    m_out = {};
}

void ThriftWriter::noteMisfit(const QString &name) {
    if (m_misfit.isNull())
        m_misfit = name;
}

void ThriftWriter::writeField(const ThriftField &field, const QVariant &value) {
    if (isAbsent(value))
        return;
    m_field = QString::fromLatin1(field.name);
    m_out.u8(field.type->code).u16(quint16(field.id));
    write(*field.type, value);
}

void ThriftWriter::write(const ThriftType &type, const QVariant &value) {
    if (!fits(type, value))
        return noteMisfit(m_field);
    switch (type.code) {
    case ThriftType::Real:
        m_out.u64(std::bit_cast<quint64>(value.toDouble()));
        break;
    case ThriftType::Bytes:
        writeBytes(type.isText ? value.toString().toUtf8() : value.toByteArray());
        break;
    case ThriftType::Record:
        writeRecord(type, value.toMap());
        break;
    case ThriftType::Map:
        writeTextMap(value.toMap());
        break;
    case ThriftType::Set:
    case ThriftType::List: {
        const QVariantList list = value.toList();
        // The count is out before the elements, so a null element can't be left out as a null
        // field can.
        m_out.u8(type.element->code).u32(quint32(list.size()));
        for (const QVariant &one : list)
            write(*type.element, one);
        break;
    }
    default:
        writeWholeNumber(type, value);
    }
}

void ThriftWriter::writeWholeNumber(const ThriftType &type, const QVariant &value) {
    const qint64 number = value.toLongLong();
    // 40000 as a 16-bit number turns into -25536, which no longer equals the original and is
    // noted.
    const auto narrowed = [&]<typename T>(T narrow) {
        if (narrow != number)
            noteMisfit(m_field);
        return narrow;
    };
    switch (type.code) {
    case ThriftType::Boolean:
        m_out.u8(value.toBool());
        break;
    case ThriftType::Int16:
        m_out.u16(quint16(narrowed(qint16(number))));
        break;
    case ThriftType::Int32:
        m_out.u32(quint32(narrowed(qint32(number))));
        break;
    default:
        m_out.u64(quint64(number));
    }
}

void ThriftWriter::writeRecord(const ThriftType &type, const QVariantMap &record) {
    qsizetype known = 0;
    // Goes by the order of the type's fields, not by the map's, which is sorted by name.
    for (const ThriftField &field : type.fields) {
        const auto value = record.constFind(QString::fromLatin1(field.name));
        if (value == record.constEnd())
            continue;
        // Null values count too: writeField leaves them out, but their names are known.
        ++known;
        writeField(field, *value);
    }
    m_out.u8(ThriftType::End);
    // Equal counts mean that every name was found. With three entries and two known, the search
    // below finds the third.
    if (known == record.size())
        return;
    for (const QString &name : record.keys())
        if (std::none_of(type.fields.begin(), type.fields.end(),
                [&](const ThriftField &field) { return name == QLatin1StringView(field.name); }))
            noteMisfit(name);
}

void ThriftWriter::writeTextMap(const QVariantMap &map) {
    m_out.u8(ThriftType::Bytes).u8(ThriftType::Bytes).u32(quint32(map.size()));
    for (const auto &[name, value] : map.asKeyValueRange()) {
        writeBytes(name.toUtf8());
        // Through write and not writeBytes, so that a value that isn't text is noted.
        write(Thrift::text, value);
    }
}

void ThriftWriter::writeBytes(const QByteArray &bytes) {
    m_out.u32(quint32(bytes.size()));
    if (bytes.size() < longData) {
        m_out.bytes(bytes);
        return;
    }
    // Closes the piece that ends with the length, so that the long bytes come right after it and
    // whatever follows starts a new piece. 65535 bytes are still copied, 65536 are not.
    finishPiece();
    m_pieces.append(bytes);
}
