#pragma once

#include "Platform/Kernel/Date.h"

#include <QByteArray>
#include <QMetaType>
#include <QString>
#include <QVariant>

#include <optional>

// What travels as a QVariant: QString, QByteArray, bool, qint64, double, Date, Url, QVariantList,
// QVariantMap, objects and the null marker. The kind of a number survives every journey. An invalid QVariant
// means "absent".

/// The marker that stands for "nothing" inside a container.
inline QVariant nullValue() {
    return QVariant::fromValue(nullptr);
}
inline bool isNullValue(const QVariant &value) {
    return value.metaType() == QMetaType::fromType<std::nullptr_t>();
}

inline bool isText(const QVariant &value) {
    return value.typeId() == QMetaType::QString;
}
inline bool isData(const QVariant &value) {
    return value.typeId() == QMetaType::QByteArray;
}
inline bool isBoolean(const QVariant &value) {
    return value.typeId() == QMetaType::Bool;
}
inline bool isList(const QVariant &value) {
    return value.typeId() == QMetaType::QVariantList || value.typeId() == QMetaType::QStringList;
}
inline bool isMap(const QVariant &value) {
    return value.typeId() == QMetaType::QVariantMap;
}
inline bool isDate(const QVariant &value) {
    return value.metaType() == QMetaType::fromType<Date>();
}
/// A whole number of any width, booleans apart.
bool isInteger(const QVariant &value);
bool isReal(const QVariant &value);
/// Any number, booleans included.
inline bool isNumber(const QVariant &value) {
    return isBoolean(value) || isInteger(value) || isReal(value);
}

/// Nothing for what is no date.
inline std::optional<Date> dateOf(const QVariant &value) {
    return isDate(value) ? std::optional(value.value<Date>()) : std::nullopt;
}
/// As settings read: a number, or a text that is one or says yes, no, true or false. Nothing for what is
/// neither number nor text.
std::optional<bool> booleanOf(const QVariant &value);

/// Deep equality by value: 1 equals 1.0 and true, as numbers do; objects are the same object.
bool valuesEqual(const QVariant &left, const QVariant &right);
/// Orders numbers, texts (by code unit), dates and data; values of different kinds by kind.
int compareValues(const QVariant &left, const QVariant &right);
