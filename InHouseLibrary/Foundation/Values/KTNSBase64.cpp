/*
 * Converts between bytes and Base64 text through Qt, with a stricter check of the length and
 * padding before decoding.
 */
#include "InHouseLibrary/Foundation/Values/KTNSBase64.h"

QString KTNSBase64::encode(const QByteArray &data) {
    return QString::fromLatin1(data.toBase64());
}

QByteArray KTNSBase64::decode(const QString &text) {
    QByteArray characters = text.toLatin1();
    characters.removeIf([](char character) { return QChar::isSpace(uchar(character)); });
    // Qt takes a single character at the end, and any padding.
    const qsizetype rest = characters.size() % 4;
    // Padding must complete a group of four: "QQ==" and "QQ" pass, "QQ=" doesn't. One character
    // left over holds just six bits, too few for a byte.
    if (rest == 1 || (rest != 0 && characters.endsWith('=')))
        return {};
    auto data =
        QByteArray::fromBase64Encoding(std::move(characters), QByteArray::AbortOnBase64DecodingErrors);
    return data ? QByteArray(*data) : QByteArray();
}

quint8 KTNSBase64::readBase64(QChar character) {
    const auto place =
        u"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/"_s.indexOf(character);
    return place < 0 ? 255 : quint8(place);
}
