#pragma once

#include <QVariantMap>

// What the library adds to dictionaries.

/// An invalid value removes the key.
QVariantMap dictionaryByAddingObject(
    const QVariantMap &dictionary, const QVariant &value, const QString &forKey);
/// Where both have a key, the added dictionary's value counts.
QVariantMap dictionaryByAddingDictionay(const QVariantMap &dictionary, const QVariantMap &added);
/// "a=1&b=2", with the values encoded for a query and the names as they are.
QString KT_parameterString(const QVariantMap &dictionary);
/// Of the values only.
quint64 KT_contentHash(const QVariantMap &dictionary);
