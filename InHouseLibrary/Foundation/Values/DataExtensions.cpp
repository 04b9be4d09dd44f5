/*
 * Makes digests, hexadecimal text and Base64 from bytes, each through one call to Qt or
 * KTNSBase64; the digests are raw bytes (16 for MD5, 20 for SHA-1, 64 for SHA-512), which
 * KT_hexString turns into twice as many digits.
 */
#include "InHouseLibrary/Foundation/Values/DataExtensions.h"

#include "InHouseLibrary/Foundation/Values/KTNSBase64.h"

#include <QCryptographicHash>

QByteArray KT_md5Data(const QByteArray &data) {
    return QCryptographicHash::hash(data, QCryptographicHash::Md5);
}
QByteArray KT_sha1Data(const QByteArray &data) {
    return QCryptographicHash::hash(data, QCryptographicHash::Sha1);
}
QByteArray KT_sha512Data(const QByteArray &data) {
    return QCryptographicHash::hash(data, QCryptographicHash::Sha512);
}
QString KT_hexString(const QByteArray &data) {
    return QString::fromLatin1(data.toHex());
}
QString KT_base64Encoding(const QByteArray &data) {
    return KTNSBase64::encode(data);
}
