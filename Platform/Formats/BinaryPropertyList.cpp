#include "Platform/Formats/BinaryPropertyList.h"

#include "Platform/Kernel/Values.h"

#include <QtEndian>

#include <algorithm>
#include <bit>
#include <memory>
#include <vector>

// The file: "bplist00", the objects, a table with the offset of each object, and a trailer of 32 bytes. An
// object begins with its kind in the upper and its size in the lower half of one byte; lists and maps hold
// object numbers.

namespace {

enum Kind : quint8 {
    Simple = 0x0,
    Integer = 0x1,
    Real = 0x2,
    Moment = 0x3,
    Bytes = 0x4,
    Ascii = 0x5,
    Utf16 = 0x6,
    Reference = 0x8,
    List = 0xA,
    OrderedSet = 0xB,
    Set = 0xC,
    Map = 0xD,
};
constexpr char falseMarker = 0x08;
constexpr char trueMarker = 0x09;
constexpr int trailerSize = 32;

int bytesFor(quint64 number) {
    return number <= 0xFF ? 1 : number <= 0xFFFF ? 2 : number <= 0xFFFFFFFF ? 4 : 8;
}

void appendNumber(QByteArray &out, quint64 number, int size) {
    for (int shift = (size - 1) * 8; shift >= 0; shift -= 8)
        out.append(char(number >> shift));
}

class Writer {
public:
    explicit Writer(Error *error)
        : m_error(error) {}

    QByteArray write(const QVariant &value) {
        if (!add(value, 0))
            return {};
        const int referenceSize = bytesFor(m_objects.size());
        QByteArray out("bplist00");
        std::vector<quint64> offsets;
        offsets.reserve(m_objects.size());
        for (const Object &object : m_objects) {
            offsets.push_back(out.size());
            out.append(object.bytes);
            for (const quint64 child : object.children)
                appendNumber(out, child, referenceSize);
        }
        const quint64 table = out.size();
        const int offsetSize = bytesFor(table);
        for (const quint64 offset : offsets)
            appendNumber(out, offset, offsetSize);
        out.append(6, '\0').append(char(offsetSize)).append(char(referenceSize));
        for (const quint64 number : {quint64(m_objects.size()), quint64(0), table})
            appendNumber(out, number, 8);
        return out;
    }

private:
    struct Object {
        QByteArray bytes;
        std::vector<quint64> children;
    };

    static QByteArray head(Kind kind, quint64 count) {
        QByteArray bytes(1, char(kind << 4 | (count < 15 ? count : 15)));
        if (count >= 15) {
            const int size = bytesFor(count);
            bytes.append(char(Integer << 4 | std::countr_zero(unsigned(size))));
            appendNumber(bytes, count, size);
        }
        return bytes;
    }

    std::optional<quint64> add(const QVariant &value, int depth) {
        if (isList(value) || isMap(value)) {
            if (depth >= BinaryPropertyList::maximumDepth)
                return refuse();
            return isMap(value) ? addMap(value.toMap(), depth) : addList(value.toList(), depth);
        }
        const QByteArray bytes = scalar(value);
        if (bytes.isEmpty())
            return refuse();
        const auto known = m_scalars.constFind(bytes);
        if (known != m_scalars.cend())
            return *known;
        m_objects.push_back({bytes, {}});
        return *m_scalars.insert(bytes, m_objects.size() - 1);
    }

    std::optional<quint64> addList(const QVariantList &list, int depth) {
        const quint64 index = m_objects.size();
        m_objects.push_back({head(List, list.size()), {}});
        std::vector<quint64> children;
        for (const QVariant &element : list) {
            const auto child = add(element, depth + 1);
            if (!child)
                return {};
            children.push_back(*child);
        }
        m_objects[index].children = std::move(children);
        return index;
    }

    std::optional<quint64> addMap(const QVariantMap &map, int depth) {
        const quint64 index = m_objects.size();
        m_objects.push_back({head(Map, map.size()), {}});
        std::vector<quint64> children;
        for (auto pair = map.cbegin(); pair != map.cend(); ++pair)
            children.push_back(*add(pair.key(), depth + 1));
        for (const QVariant &element : map) {
            const auto child = add(element, depth + 1);
            if (!child)
                return {};
            children.push_back(*child);
        }
        m_objects[index].children = std::move(children);
        return index;
    }

    static QByteArray scalar(const QVariant &value) {
        QByteArray bytes;
        if (isText(value)) {
            const QString text = value.toString();
            if (std::all_of(text.begin(), text.end(), [](QChar c) { return c.unicode() < 0x80; }))
                return head(Ascii, text.size()) + text.toLatin1();
            bytes = head(Utf16, text.size());
            for (const QChar character : text)
                appendNumber(bytes, character.unicode(), 2);
        } else if (isData(value)) {
            bytes = head(Bytes, value.toByteArray().size()) + value.toByteArray();
        } else if (isBoolean(value)) {
            bytes.append(value.toBool() ? trueMarker : falseMarker);
        } else if (isInteger(value)) {
            const qint64 number = value.toLongLong();
            if (number < 0 && value.toDouble() > 0) {
                // Only the widest form can hold it as a positive number.
                bytes.append(char(Integer << 4 | 4));
                appendNumber(bytes, 0, 8);
                appendNumber(bytes, value.toULongLong(), 8);
            } else {
                // Shorter forms are read as positive numbers.
                const int size = number < 0 ? 8 : bytesFor(number);
                bytes.append(char(Integer << 4 | std::countr_zero(unsigned(size))));
                appendNumber(bytes, number, size);
            }
        } else if (isReal(value) || isDate(value)) {
            bytes.append(char((isDate(value) ? Moment : Real) << 4 | 3));
            const double number = isDate(value) ? value.value<Date>().secondsSince2001() : value.toDouble();
            appendNumber(bytes, std::bit_cast<quint64>(number), 8);
        } else if (value.metaType() == QMetaType::fromType<ArchiveReference>()) {
            const quint64 index = value.value<ArchiveReference>().index;
            const int size = bytesFor(index);
            bytes.append(char(Reference << 4 | (size - 1)));
            appendNumber(bytes, index, size);
        }
        return bytes;
    }

    std::optional<quint64> refuse() {
        fail(m_error, Error::cocoa(CocoaError::PropertyListWriteInvalid));
        return {};
    }

    Error *m_error;
    std::vector<Object> m_objects;
    QHash<QByteArray, quint64> m_scalars;
};

struct Corrupt {};

class Reader {
public:
    explicit Reader(const QByteArray &data)
        : m_data(data)
        , m_end(data.size() - trailerSize)
        , m_budget(data.size()) {
        const int trailer = m_end;
        m_offsetSize = quint8(data[trailer + 6]);
        m_referenceSize = quint8(data[trailer + 7]);
        const quint64 count = number(trailer + 8, 8);
        m_top = number(trailer + 16, 8);
        m_table = number(trailer + 24, 8);
        check(m_offsetSize >= 1 && m_offsetSize <= 8 && m_referenceSize >= 1 && m_referenceSize <= 8);
        // Each object has a byte of its own. Memory is taken as they are read.
        check(m_table <= m_end && count <= std::min((m_end - m_table) / m_offsetSize, m_table));
        m_objects.resize(count);
    }

    QVariant read() { return object(m_top, 0).value; }

private:
    struct Object {
        enum { Unread, BeingRead, Read } state = Unread;
        QVariant value;
        quint64 values = 1;
    };

    static void check(bool sound) {
        if (!sound)
            throw Corrupt();
    }

    /// The callers have checked that the bytes are there.
    quint64 number(quint64 offset, int size) const {
        quint64 result = 0;
        for (int i = 0; i < size; ++i)
            result = result << 8 | quint8(m_data[offset + i]);
        return result;
    }

    /// Takes `count` items of `size` bytes at `offset`. No byte is paid for twice, so that many objects can't
    /// all claim the same large piece of the data.
    void take(quint64 offset, quint64 count, quint64 size) {
        check(offset <= m_end && count <= (m_end - offset) / size && count * size <= m_budget);
        m_budget -= count * size;
    }

    const Object &object(quint64 index, int depth) {
        check(index < m_objects.size() && depth <= BinaryPropertyList::maximumDepth);
        if (!m_objects[index])
            m_objects[index] = std::make_unique<Object>();
        Object &object = *m_objects[index];
        check(object.state != Object::BeingRead);
        if (object.state == Object::Unread) {
            object.state = Object::BeingRead;
            parse(number(m_table + index * m_offsetSize, m_offsetSize), depth, object);
            object.state = Object::Read;
        }
        return object;
    }

    void parse(quint64 offset, int depth, Object &result) {
        take(offset, 1, 1);
        const quint8 marker = m_data[offset++];
        const auto kind = Kind(marker >> 4);
        quint64 count = marker & 0x0F;
        switch (kind) {
        case Simple:
            check(marker == 0 || marker == falseMarker || marker == trueMarker);
            result.value = marker == 0 ? nullValue() : QVariant(marker == trueMarker);
            return;
        case Integer:
            result.value = integer(offset, count);
            return;
        case Real:
        case Moment:
            result.value = real(offset, count, kind);
            return;
        case Reference:
            check(count < 8);
            take(offset, count + 1, 1);
            result.value = QVariant::fromValue(ArchiveReference{number(offset, count + 1)});
            return;
        default:
            break;
        }
        if (count == 15) {
            take(offset, 1, 1);
            const quint8 size = m_data[offset++];
            check(size >> 4 == Integer && (size & 0x0F) <= 3);
            take(offset, 1 << (size & 0x0F), 1);
            count = number(offset, 1 << (size & 0x0F));
            offset += 1 << (size & 0x0F);
        }
        switch (kind) {
        case Bytes:
            take(offset, count, 1);
            result.value = m_data.mid(offset, count);
            return;
        case Ascii:
            take(offset, count, 1);
            result.value = QString::fromLatin1(m_data.constData() + offset, count);
            return;
        case Utf16: {
            take(offset, count, 2);
            QString text(count, Qt::Uninitialized);
            qFromBigEndian<quint16>(m_data.constData() + offset, count, text.data());
            result.value = text;
            return;
        }
        case List:
        case OrderedSet:
        case Set: {
            take(offset, count, m_referenceSize);
            check(count <= BinaryPropertyList::maximumValues);
            QVariantList list;
            list.reserve(count);
            for (quint64 i = 0; i < count; ++i)
                list.append(child(offset, i, depth, result));
            result.value = list;
            return;
        }
        case Map: {
            take(offset, count, 2 * m_referenceSize);
            QVariantMap map;
            for (quint64 i = 0; i < count; ++i) {
                const QVariant key = child(offset, i, depth, result);
                check(isText(key));
                map.insert(key.toString(), child(offset, count + i, depth, result));
            }
            result.value = map;
            return;
        }
        default:
            throw Corrupt();
        }
    }

    QVariant integer(quint64 offset, int sizeExponent) {
        check(sizeExponent <= 4);
        const int size = 1 << sizeExponent;
        take(offset, size, 1);
        if (size < 16)
            return qint64(number(offset, size));
        const quint64 upper = number(offset, 8);
        const quint64 lower = number(offset + 8, 8);
        const bool isNegative = upper == ~quint64(0) && qint64(lower) < 0;
        check(upper == 0 || isNegative);
        return isNegative || qint64(lower) >= 0 ? QVariant(qint64(lower)) : QVariant(lower);
    }

    QVariant real(quint64 offset, int sizeExponent, Kind kind) {
        check(sizeExponent == 3 || (sizeExponent == 2 && kind == Real));
        take(offset, 1 << sizeExponent, 1);
        if (sizeExponent == 2)
            return double(std::bit_cast<float>(quint32(number(offset, 4))));
        const double value = std::bit_cast<double>(number(offset, 8));
        return kind == Real ? QVariant(value) : QVariant::fromValue(Date(value));
    }

    const QVariant &child(quint64 offset, quint64 position, int depth, Object &parent) {
        const Object &found = object(number(offset + position * m_referenceSize, m_referenceSize), depth + 1);
        parent.values += found.values;
        check(parent.values <= BinaryPropertyList::maximumValues);
        return found.value;
    }

    const QByteArray &m_data;
    /// Where the trailer begins.
    const quint64 m_end;
    quint64 m_budget;
    quint64 m_top = 0;
    quint64 m_table = 0;
    int m_offsetSize = 0;
    int m_referenceSize = 0;
    std::vector<std::unique_ptr<Object>> m_objects;
};

} // namespace

bool BinaryPropertyList::isBinary(const QByteArray &data) {
    return data.startsWith("bplist");
}

QByteArray BinaryPropertyList::write(const QVariant &value, Error *error) {
    return Writer(error).write(value);
}

QVariant BinaryPropertyList::read(const QByteArray &data, Error *error) {
    try {
        if (data.size() < 8 + trailerSize || !data.startsWith("bplist0"))
            throw Corrupt();
        return Reader(data).read();
    } catch (const Corrupt &) {
        fail(error, Error::cocoa(CocoaError::PropertyListReadCorrupt));
        return {};
    }
}
