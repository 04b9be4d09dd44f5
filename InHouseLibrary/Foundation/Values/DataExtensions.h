#pragma once

#include <QByteArray>
#include <QString>

// What the library adds to data.

QByteArray KT_md5Data(const QByteArray &data);
QByteArray KT_sha1Data(const QByteArray &data);
QByteArray KT_sha512Data(const QByteArray &data);
/// Two lower-case digits for each byte.
QString KT_hexString(const QByteArray &data);
QString KT_base64Encoding(const QByteArray &data);
