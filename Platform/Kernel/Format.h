#pragma once

#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Object.h"
#include "Platform/Kernel/Url.h"
#include "Platform/Kernel/Values.h"

#include <QString>

#include <initializer_list>

/// Fills a text's placeholders: %@ %d %i %u %ld %lu %lld %qd %qu %zd %x %X %o %c %s %f %e %g %.2f %05d %% %*d
/// and the positional forms (%1$@, %2$ld). Arguments are typed, so a placeholder that is wrong for its
/// argument, or has none, gives a readable text and never reads foreign memory.
QString formatArguments(const QString &text, const QVariantList &arguments);

/// One argument of format(): numbers, texts, dates, data, lists, maps and objects.
QVariant formatArgument(const QVariant &value);
inline QVariant formatArgument(const QString &value) {
    return value;
}
inline QVariant formatArgument(const char *value) {
    return QString::fromUtf8(value);
}
inline QVariant formatArgument(bool value) {
    return value;
}
template <typename T>
requires std::is_integral_v<T> QVariant formatArgument(T value) {
    if constexpr (std::is_unsigned_v<T>)
        return QVariant::fromValue<quint64>(value);
    else
        return QVariant::fromValue<qint64>(value);
}
template <typename T>
requires std::is_enum_v<T> QVariant formatArgument(T value) {
    return formatArgument(static_cast<std::underlying_type_t<T>>(value));
}
template <typename T>
requires std::is_floating_point_v<T> QVariant formatArgument(T value) {
    return static_cast<double>(value);
}
inline QVariant formatArgument(const QByteArray &value) {
    return value;
}
inline QVariant formatArgument(Date value) {
    return QVariant::fromValue(value);
}
inline QVariant formatArgument(const Url &value) {
    return QVariant::fromValue(value);
}
inline QVariant formatArgument(const Error &value) {
    return QVariant::fromValue(value);
}
template <typename T>
requires std::is_base_of_v<Object, T> QVariant formatArgument(const std::shared_ptr<T> &value) {
    return variantOf(std::const_pointer_cast<std::remove_const_t<T>>(value));
}
/// An address in memory, for %p.
inline QVariant formatArgument(const void *value) {
    return QVariant::fromValue<quint64>(quintptr(value));
}

template <typename... Arguments>
QString format(const QString &text, const Arguments &...arguments) {
    return formatArguments(text, QVariantList{formatArgument(arguments)...});
}
template <typename... Arguments>
QString format(const char *text, const Arguments &...arguments) {
    return formatArguments(QString::fromUtf8(text), QVariantList{formatArgument(arguments)...});
}

/// How a value reads in a text or log line (what %@ writes).
QString descriptionOf(const QVariant &value);
