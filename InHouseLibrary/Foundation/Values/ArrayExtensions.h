#pragma once

#include "Platform/Kernel/IndexSet.h"

#include <QVariant>

// What the library adds to arrays.

/// The places of elements equal to the given objects, each of which finds the first place not yet taken.
IndexSet indexesOfObjects(const QVariantList &array, const QVariantList &objects);
/// The first element that is a dictionary with this value; empty if there is none.
QVariantMap dictionaryWithValue(const QVariantList &array, const QVariant &value, const QString &key);
/// Of the elements in their order. The same for equal arrays while the program runs.
quint64 KT_contentHash(const QVariantList &array);

/// For objects that hash by their content inside arrays and dictionaries.
class ContentHashing {
public:
    virtual ~ContentHashing() = default;
    virtual quint64 KT_contentHash() const = 0;
};
