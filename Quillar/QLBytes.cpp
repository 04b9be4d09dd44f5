#include "Quillar/QLBytes.h"

#include <QStringDecoder>
#include <QtEndian>

#include <algorithm>
#include <cmath>
#include <ctime>

namespace {
template <typename T>
T numberAt(const QByteArray &data, qsizetype &offset) {
    const qsizetype start = offset;
    offset += static_cast<qsizetype>(sizeof(T));
    return start >= 0 && offset <= data.size() ? qFromLittleEndian<T>(data.constData() + start) : 0;
}

template <typename T>
void appendNumber(QByteArray &data, quint64 value) {
    const T number = qToLittleEndian(static_cast<T>(value));
    data.append(reinterpret_cast<const char *>(&number), sizeof number);
}

template <typename T>
QByteArray dataWithNumber(quint64 value) {
    QByteArray data;
    appendNumber<T>(data, value);
    return data;
}

QByteArray precomposedUTF8(const QString &text) {
    return text.normalized(QString::NormalizationForm_C).toUtf8();
}
} // namespace

quint64 ql_hostInt16(const QByteArray &data, qsizetype &offset) {
    return numberAt<quint16>(data, offset);
}
quint64 ql_hostInt32(const QByteArray &data, qsizetype &offset) {
    return numberAt<quint32>(data, offset);
}
quint64 ql_hostInt64(const QByteArray &data, qsizetype &offset) {
    return numberAt<quint64>(data, offset);
}
bool ql_hostBool(const QByteArray &data, qsizetype &offset) {
    return ql_hostInt32(data, offset) != 0;
}

QString ql_string(const QByteArray &data, qsizetype &offset, qsizetype length) {
    QByteArray bytes = data.mid(offset, length);
    offset += length;
    const QString text = ql_stringFromUTF8(bytes);
    if (!text.isNull() || bytes.isEmpty())
        return text;
    for (char &byte : bytes) {
        if (static_cast<uchar>(byte) >= 0x80)
            byte = '?';
    }
    return QString::fromLatin1(bytes);
}

QString ql_stringFromUTF8(const QByteArray &bytes) {
    if (bytes.isEmpty())
        return {};
    QStringDecoder decoder(
        QStringDecoder::Utf8, QStringDecoder::Flag::Stateless | QStringDecoder::Flag::ConvertInitialBom);
    const QString text = decoder(bytes);
    return decoder.hasError() ? QString() : text;
}

QByteArray ql_dataWithLittleInt16(quint64 value) {
    return dataWithNumber<quint16>(value);
}
QByteArray ql_dataWithLittleInt32(quint64 value) {
    return dataWithNumber<quint32>(value);
}
QByteArray ql_dataWithLittleInt64(quint64 value) {
    return dataWithNumber<quint64>(value);
}
void ql_appendLittleInt16(QByteArray &data, quint64 value) {
    appendNumber<quint16>(data, value);
}
void ql_appendLittleInt32(QByteArray &data, quint64 value) {
    appendNumber<quint32>(data, value);
}
void ql_appendLittleInt64(QByteArray &data, quint64 value) {
    appendNumber<quint64>(data, value);
}
void ql_appendLittleBool(QByteArray &data, bool value) {
    ql_appendLittleInt32(data, value ? 1 : 0);
}

void ql_appendPrecomposedUTF8String(QByteArray &data, const QString &text) {
    data.append(precomposedUTF8(text));
}

qsizetype ql_precomposedUTF8Length(const QString &text) {
    return precomposedUTF8(text).size();
}

bool ql_isASCII(const QString &text) {
    return std::all_of(text.begin(), text.end(), [](QChar character) { return character.unicode() < 0x80; });
}

bool ql_isResourceForkPath(const QString &path) {
    return path.section(QLatin1Char('/'), 0, 0) == QLatin1String("__MACOSX");
}

quint32 ql_dosDate(Date date) {
    constexpr double latest = 1e10;
    const auto seconds = static_cast<time_t>(std::clamp(date.secondsSince1970(), 0.0, latest));
    // QDateTime would look for the time zone on the disk, each time.
    tm moment = {};
    localtime_r(&seconds, &moment);
    const int year = moment.tm_year + 1900;
    if (year < 1980)
        return 1u << 21 | 1u << 16;
    if (year > 2107)
        return 127u << 25 | 12u << 21 | 31u << 16 | 23u << 11 | 59u << 5 | 29u;
    return static_cast<quint32>(year - 1980) << 25 | static_cast<quint32>(moment.tm_mon + 1) << 21 |
           static_cast<quint32>(moment.tm_mday) << 16 | static_cast<quint32>(moment.tm_hour) << 11 |
           static_cast<quint32>(moment.tm_min) << 5 | static_cast<quint32>(moment.tm_sec) / 2;
}

Date ql_dateWithDosDate(quint32 stamp) {
    // Parts that no calendar has are carried over: day 0 is the last one of the month before.
    const int month = static_cast<int>(stamp >> 21 & 0xF);
    const int day = static_cast<int>(stamp >> 16 & 0x1F);
    const int seconds =
        static_cast<int>((stamp >> 11 & 0x1F) * 3600 + (stamp >> 5 & 0x3F) * 60 + 2 * (stamp & 0x1F));
    const QDate first = QDate(static_cast<int>(stamp >> 25) + 1980, 1, 1).addMonths(month - 1);
    const QDate date = first.addDays(day - 1 + seconds / 86400);
    return Date::fromDateTime(QDateTime(date, QTime(0, 0).addSecs(seconds % 86400)));
}
