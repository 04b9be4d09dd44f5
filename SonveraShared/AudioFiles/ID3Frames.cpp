#include "SonveraShared/AudioFiles/ID3Frames.h"

#include <QStringEncoder>
#include <QtEndian>

namespace {
constexpr qsizetype headerSize = 10;
constexpr qsizetype padding = 1024;
enum TagFlag { Unsynchronised = 0x80, Extended = 0x40, Footer = 0x10 };
constexpr quint16 unsynchronisedFrame = 0x0002;

quint32 number(QByteArrayView bytes, int bits) {
    quint32 value = 0;
    for (const char byte : bytes)
        value = value << bits | quint8(byte);
    return value;
}

QByteArray bytesOf(quint32 value, int count, int bits) {
    QByteArray bytes(count, '\0');
    for (int index = count; index-- > 0; value >>= bits)
        bytes[index] = char(value & ((1u << bits) - 1));
    return bytes;
}

/// Takes out the zeros that keep a tag from looking like sound.
QByteArray synchronised(QByteArray bytes) {
    return bytes.replace(QByteArrayView("\xff\0", 2), QByteArrayView("\xff", 1));
}

bool isIdentifier(QByteArrayView bytes, qsizetype size) {
    return bytes.size() == size && std::all_of(bytes.begin(), bytes.end(), [](char letter) {
        return (letter >= 'A' && letter <= 'Z') || (letter >= '0' && letter <= '9');
    });
}

QByteArray utf16(const QString &text) {
    QStringEncoder encoder(QStringEncoder::Utf16LE, QStringEncoder::Flag::WriteBom);
    return encoder(text);
}
} // namespace

quint64 ID3Frames::sizeOfTag(QByteArrayView header) {
    return headerSize + number(header.sliced(6, 4), 7) + (header[5] & Footer ? headerSize : 0);
}

bool ID3Frames::parse(const QByteArray &tag) {
    m_frames.clear();
    m_version = quint8(tag[3]);
    const int flags = quint8(tag[5]);
    QByteArray bytes = tag.mid(headerSize, number(QByteArrayView(tag).sliced(6, 4), 7));
    // In version 2 the second flag stands for a compression that was never defined.
    if (m_version < 2 || m_version > 4 || (m_version == 2 && flags & Extended))
        return false;
    if (m_version < 4 && flags & Unsynchronised)
        bytes = synchronised(bytes);
    qsizetype offset = 0;
    if (flags & Extended && bytes.size() >= 4)
        offset = m_version == 4 ? number(bytes.first(4), 7) : number(bytes.first(4), 8) + 4;

    const qsizetype identifierSize = m_version == 2 ? 3 : 4;
    const qsizetype frameHeader = m_version == 2 ? 6 : 10;
    const auto startsFrame = [&](qsizetype place) {
        return place == bytes.size() || (place < bytes.size() && bytes[place] == 0) ||
               isIdentifier(bytes.mid(place, identifierSize), identifierSize);
    };
    while (offset + frameHeader <= bytes.size() &&
           isIdentifier(QByteArrayView(bytes).sliced(offset, identifierSize), identifierSize)) {
        const auto stored = QByteArrayView(bytes).sliced(offset + identifierSize, identifierSize);
        qsizetype size = number(stored, m_version == 4 ? 7 : 8);
        // Some programs write the sizes of version 4 as those of version 3.
        if (m_version == 4 && !startsFrame(offset + frameHeader + size) &&
            startsFrame(offset + frameHeader + number(stored, 8)))
            size = number(stored, 8);
        if (size > bytes.size() - offset - frameHeader)
            break;
        ID3Frame frame{bytes.mid(offset, identifierSize), 0, bytes.mid(offset + frameHeader, size)};
        if (m_version > 2)
            frame.flags = quint16(number(QByteArrayView(bytes).sliced(offset + 8, 2), 8));
        // The tag won't say it any more, since the new frames aren't.
        if (m_version == 4 && flags & Unsynchronised)
            frame.flags |= unsynchronisedFrame;
        m_frames.append(frame);
        offset += frameHeader + size;
    }
    m_rest = bytes.mid(offset);
    while (m_rest.endsWith('\0'))
        m_rest.chop(1);
    return true;
}

QByteArray ID3Frames::toBytes() const {
    QByteArray bytes;
    for (const ID3Frame &frame : m_frames) {
        const auto size = quint32(frame.content.size());
        bytes += frame.identifier + bytesOf(size, m_version == 2 ? 3 : 4, m_version == 4 ? 7 : 8);
        if (m_version > 2)
            bytes += bytesOf(frame.flags, 2, 8);
        bytes += frame.content;
    }
    bytes += m_rest + QByteArray(padding, '\0');
    return "ID3" + bytesOf(quint32(m_version) << 16, 3, 8) + bytesOf(quint32(bytes.size()), 4, 7) + bytes;
}

bool ID3Frames::remove(const QByteArray &identifier) {
    return m_frames.removeIf([&](const ID3Frame &frame) { return frame.identifier == identifier; }) > 0;
}

void ID3Frames::removeUserText(const QString &description) {
    const QByteArray wide = utf16(description).sliced(2);
    m_frames.removeIf([&](const ID3Frame &frame) {
        // Whatever its encoding; a byte more or less makes one order of the bytes the other.
        return frame.identifier.startsWith("TXX") &&
               (frame.content.sliced(std::min<qsizetype>(1, frame.content.size()))
                       .startsWith(description.toUtf8()) ||
                   frame.content.first(std::min(frame.content.size(), wide.size() + 4))
                       .contains(wide.chopped(1)));
    });
}

void ID3Frames::addText(const QByteArray &identifier, const QString &text, const QString &description) {
    const bool isUTF8 = m_version == 4;
    const auto encoded = [&](const QString &text) { return isUTF8 ? text.toUtf8() : utf16(text); };
    QByteArray content(1, isUTF8 ? 3 : 1);
    if (!description.isNull())
        content += encoded(description) + QByteArray(isUTF8 ? 1 : 2, '\0');
    m_frames.append({identifier, 0, content + encoded(text)});
}
