#pragma once

#include "Platform/Kernel/Date.h"

#include <QByteArray>
#include <QString>

// Bytes, texts and dates as zip archives hold them: numbers little-endian, texts composed and in UTF-8, dates
// as DOS stamps in local time.

// Read at the cursor and advance it. Past the end of the data there are zeros.
quint64 ql_hostInt16(const QByteArray &data, qsizetype &offset);
quint64 ql_hostInt32(const QByteArray &data, qsizetype &offset);
quint64 ql_hostInt64(const QByteArray &data, qsizetype &offset);
bool ql_hostBool(const QByteArray &data, qsizetype &offset);
/// Bytes that aren't valid UTF-8 read as "?".
QString ql_string(const QByteArray &data, qsizetype &offset, qsizetype length);
/// Null for bytes that aren't valid UTF-8.
QString ql_stringFromUTF8(const QByteArray &bytes);

QByteArray ql_dataWithLittleInt16(quint64 value);
QByteArray ql_dataWithLittleInt32(quint64 value);
QByteArray ql_dataWithLittleInt64(quint64 value);
void ql_appendLittleInt16(QByteArray &data, quint64 value);
void ql_appendLittleInt32(QByteArray &data, quint64 value);
void ql_appendLittleInt64(QByteArray &data, quint64 value);
void ql_appendLittleBool(QByteArray &data, bool value);
void ql_appendPrecomposedUTF8String(QByteArray &data, const QString &text);
qsizetype ql_precomposedUTF8Length(const QString &text);
bool ql_isASCII(const QString &text);

/// Whether the first part of the path is "__MACOSX".
bool ql_isResourceForkPath(const QString &path);

/// Two-second steps; a year outside 1980 to 2107 becomes the nearest moment that has a stamp.
quint32 ql_dosDate(Date date);
Date ql_dateWithDosDate(quint32 stamp);
