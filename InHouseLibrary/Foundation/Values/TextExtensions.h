#pragma once

#include <QString>
#include <QVariantMap>

// What the library adds to texts.

// Percent-encoded for one part of a URL.
QString KT_stringBySanitizingURLPath(const QString &text);
/// Safe inside XML, too.
QString KT_stringBySanitizingXMLURLPath(const QString &text);
/// For one component of a path.
QString KT_stringBySanitizingURLFileName(const QString &text);
QString KT_stringBySanitizingURLUser(const QString &text);
QString KT_stringBySanitizingURLPassword(const QString &text);
QString KT_stringBySanitizingURLHost(const QString &text);
QString KT_stringBySanitizingURLQueryValue(const QString &text);

/// Without the characters that other systems refuse in paths; "/" stays.
QString KT_stringBySanitizingFilePathConvertingBackslashPath(const QString &text, bool convertBackslashes);
QString KT_stringBySanitizingFilePath(const QString &text);
/// Usable as one file name, in decomposed form. Its length stays.
QString KT_stringBySanitizingFileName(const QString &text);

/// The four characters of an audio error's code.
QString KT_stringFromOSStatus(qint32 status);
/// Form 1 to 4: canonical decomposition and composition, compatibility decomposition and composition. Others
/// change nothing.
QString KT_stringByChangingUnicodeNormalization(const QString &text, qint64 form);

/// The pairs of a query ("a=1&b=2"). Values are decoded, names stay as they are; a name without "=" ends it.
QVariantMap KT_parameterDictionary(const QString &query);
/// Fills in $name and $(name); "$$" is a "$". Unknown names stay.
QString KT_stringByReplacingKeysWithValues(const QString &text, const QVariantMap &values);
/// Without the credentials of the http and https URLs in it: for logs.
QString KT_stringRemovingHTTPPasswords(const QString &text);

// Spellings of identifiers: "fileName" and "file_name". Null when a letter has neither case.
QString KT_stringConvertingCamelCaseToUnderscore(const QString &text);
QString KT_stringConvertingUnderscoreToCamelCase(const QString &text);

/// Negative, 0 or positive: the order in which the user expects names, whatever the case of their letters:
/// the tenth part comes after the ninth.
int localizedCaseInsensitiveCompare(const QString &text, const QString &other);
/// Negative, 0 or positive, with digits compared as the numbers that they write: the order of versions.
int numericCompare(const QString &text, const QString &other);

// Digests of the UTF-8 bytes, in lower-case hexadecimal digits.
QString KT_md5HexString(const QString &text);
QString KT_sha512HexString(const QString &text);
/// Null for text that isn't Base64.
QByteArray KT_dataFromBase64Value(const QString &text);
/// Blanks are ignored.
QByteArray KT_dataFromHexValue(const QString &text);
