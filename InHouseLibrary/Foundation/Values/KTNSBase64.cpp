#include "InHouseLibrary/Foundation/Values/KTNSBase64.h"

#include <array>
#include <cstring>

namespace {
constexpr char alphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr quint8 none = 255;

// Twelve bits at a time, as two characters.
constexpr auto pairs = [] {
    std::array<std::array<char16_t, 2>, 4096> result{};
    for (size_t bits = 0; bits < result.size(); ++bits)
        result[bits] = {char16_t(alphabet[bits >> 6]), char16_t(alphabet[bits & 63])};
    return result;
}();

constexpr auto values = [] {
    std::array<quint8, 256> result{};
    result.fill(none);
    for (quint8 value = 0; value < 64; ++value)
        result[quint8(alphabet[value])] = value;
    return result;
}();

quint8 valueOf(char16_t character) {
    return character < 256 ? values[character] : none;
}

// One character after the other, for what the fast way doesn't take: white space, padding and the end.
bool decodeRest(const char16_t *place, const char16_t *end, char *&out) {
    quint32 bits = 0;
    int count = 0;
    for (; place < end; ++place) {
        if (QChar::isSpace(*place))
            continue;
        if (*place == u'=')
            break;
        const quint8 value = valueOf(*place);
        if (value == none)
            return false;
        bits = bits << 6 | value;
        if (++count == 4) {
            *out++ = char(bits >> 16);
            *out++ = char(bits >> 8);
            *out++ = char(bits);
            count = 0;
        }
    }
    int padding = 0;
    for (; place < end; ++place) {
        if (*place == u'=')
            ++padding;
        else if (!QChar::isSpace(*place))
            return false;
    }
    if (count == 1 || padding > 2 || (padding > 0 && padding + count != 4))
        return false;
    if (count >= 2)
        *out++ = char(bits >> (6 * count - 8));
    if (count == 3)
        *out++ = char(bits >> 2);
    return true;
}
} // namespace

QString KTNSBase64::encode(const QByteArray &data) {
    QString text((data.size() + 2) / 3 * 4, Qt::Uninitialized);
    auto *out = reinterpret_cast<char16_t *>(text.data());
    const auto *place = reinterpret_cast<const quint8 *>(data.constData());
    const quint8 *const end = place + data.size();
    for (; end - place >= 3; place += 3, out += 4) {
        std::memcpy(out, pairs[place[0] << 4 | place[1] >> 4].data(), 4);
        std::memcpy(out + 2, pairs[(place[1] & 15) << 8 | place[2]].data(), 4);
    }
    if (place < end) {
        const int second = end - place == 2 ? place[1] : 0;
        std::memcpy(out, pairs[place[0] << 4 | second >> 4].data(), 4);
        out[2] = end - place == 2 ? char16_t(alphabet[(second & 15) << 2]) : u'=';
        out[3] = u'=';
    }
    return text;
}

QByteArray KTNSBase64::decode(const QString &text) {
    QByteArray data(text.size() / 4 * 3 + 3, Qt::Uninitialized);
    char *out = data.data();
    const auto *place = reinterpret_cast<const char16_t *>(text.utf16());
    const char16_t *const end = place + text.size();
    for (; end - place >= 4; place += 4) {
        const quint8 first = valueOf(place[0]), second = valueOf(place[1]), third = valueOf(place[2]),
                     fourth = valueOf(place[3]);
        if ((first | second | third | fourth) & 0xC0)
            break;
        *out++ = char(first << 2 | second >> 4);
        *out++ = char(second << 4 | third >> 2);
        *out++ = char(third << 6 | fourth);
    }
    if (!decodeRest(place, end, out))
        return {};
    data.resize(out - data.data());
    return data;
}

quint8 KTNSBase64::readBase64(QChar character) {
    return valueOf(character.unicode());
}
