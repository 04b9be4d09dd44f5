#pragma once

#include <QByteArray>
#include <QList>

#include <memory>

/// Tells which encodings a text may have, by whether all its bytes can stand in it. Line breaks and other
/// control characters speak against all but Unicode. Encodings have their numbers of TextEncoding.
///
/// A detector reads one text from its beginning, one character after the other. One thread at a time.
class KTNSStringEncodingDetector {
public:
    /// Null for an encoding that can't be told.
    static std::unique_ptr<KTNSStringEncodingDetector> newWithData(
        const QByteArray &data, quint32 forEncoding);
    /// The most telling first.
    static QList<quint32> validEncodingsForData(const QByteArray &data);
    /// The same, for the first 1024 bytes.
    static QList<quint32> fastValidEncodingsForData(const QByteArray &data);
    virtual ~KTNSStringEncodingDetector() = default;

    /// Goes on behind the next character. False when it isn't valid, and at the end.
    bool advance(bool *isAtEnd = nullptr);
    /// Whether the rest is valid.
    bool acceptData();
    /// Of the bytes, how many have been read.
    qsizetype curPosition() const { return m_position; }
    quint32 encoding() const { return m_encoding; }

protected:
    using Bytes = const uchar *;
    /// How many bytes the character has that begins there; 0 when it isn't valid. At least one byte is left.
    virtual qsizetype lengthOfSequence(Bytes bytes, qsizetype maxLength) = 0;

private:
    QByteArray m_data;
    qsizetype m_position = 0;
    quint32 m_encoding = 0;
};
