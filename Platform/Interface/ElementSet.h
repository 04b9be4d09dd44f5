/*
 * Hashes a QVariant by what it holds, be it an object's address, a weak reference, an index path
 * or otherwise its text, so that mixed elements fit in one unordered set.
 */
#pragma once

#include "Platform/Interface/IndexPath.h"
#include "Platform/Kernel/WeakObject.h"

#include <unordered_set>

/// For containers of what the rows of tables stand for: objects, values, or places.
struct ElementHash {
    size_t operator()(const QVariant &element) const {
        if (element.metaType() == QMetaType::fromType<ObjectPointer>())
            return qHash(quintptr(static_cast<const ObjectPointer *>(element.constData())->get()));
        if (element.metaType() == QMetaType::fromType<WeakObject>())
            return qHash(element.value<WeakObject>());
        if (element.metaType() == QMetaType::fromType<IndexPath>())
            return qHash(element.value<IndexPath>());
        // Types without a text form share one bucket here; QVariant's == still tells them apart.
        return qHash(element.toString());
    }
};
using ElementSet = std::unordered_set<QVariant, ElementHash>;
