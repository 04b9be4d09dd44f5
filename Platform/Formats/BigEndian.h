#pragma once

#include <QByteArray>
#include <QByteArrayView>
#include <QtEndian>

/// Reads values one after another. Past the end it answers zeros and is no longer ok().
class BigEndianReader {
public:
    explicit BigEndianReader(QByteArrayView bytes)
        : m_bytes(bytes) {}

    quint8 u8() { return take<quint8>(); }
    quint16 u16() { return take<quint16>(); }
    quint32 u32() { return take<quint32>(); }
    quint64 u64() { return take<quint64>(); }
    /// Empty when fewer bytes are left.
    QByteArrayView bytes(qsizetype count) {
        if (count < 0 || count > left()) {
            m_ok = false;
            return {};
        }
        m_position += count;
        return m_bytes.sliced(m_position - count, count);
    }
    void skip(qsizetype count) { bytes(count); }

    bool ok() const { return m_ok; }
    qsizetype position() const { return m_position; }
    qsizetype left() const { return m_bytes.size() - m_position; }

private:
    template <typename T>
    T take() {
        auto from = bytes(sizeof(T));
        return from.isEmpty() ? T() : qFromBigEndian<T>(from.data());
    }

    QByteArrayView m_bytes;
    qsizetype m_position = 0;
    bool m_ok = true;
};

/// Puts values one after another.
class BigEndianWriter {
public:
    BigEndianWriter &u8(quint8 value) { return put(value); }
    BigEndianWriter &u16(quint16 value) { return put(value); }
    BigEndianWriter &u32(quint32 value) { return put(value); }
    BigEndianWriter &u64(quint64 value) { return put(value); }
    BigEndianWriter &bytes(QByteArrayView bytes) {
        m_bytes.append(bytes);
        return *this;
    }
    BigEndianWriter &zeros(qsizetype count) {
        m_bytes.append(count, '\0');
        return *this;
    }
    void reserve(qsizetype size) { m_bytes.reserve(size); }

    const QByteArray &result() const { return m_bytes; }
    operator QByteArray() const { return m_bytes; }

private:
    template <typename T>
    BigEndianWriter &put(T value) {
        T swapped = qToBigEndian(value);
        m_bytes.append(reinterpret_cast<const char *>(&swapped), sizeof(T));
        return *this;
    }

    QByteArray m_bytes;
};
