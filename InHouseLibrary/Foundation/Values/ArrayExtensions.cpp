/*
 * Finds elements in arrays of variants by value and hashes such arrays by content. KT_contentHash
 * and hashOf call each other for nested lists and dictionaries, so the hash covers the whole tree.
 */
#include "InHouseLibrary/Foundation/Values/ArrayExtensions.h"

#include "InHouseLibrary/Foundation/Values/DictionaryExtensions.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/Object.h"

namespace {
quint64 hashOf(const QVariant &value) {
    if (isList(value))
        return KT_contentHash(value.toList());
    if (isMap(value))
        return KT_contentHash(value.toMap());
    if (const ObjectPointer object = objectOf(value)) {
        // An object that doesn't implement ContentHashing hashes by its address, so two such
        // objects with the same content normally differ.
        const auto *hashing = dynamic_cast<const ContentHashing *>(object.get());
        return hashing ? hashing->KT_contentHash() : qHash(quintptr(object.get()));
    }
    if (isText(value))
        return qHash(value.toString());
    if (isData(value))
        return qHash(value.toByteArray());
    // Numbers that are equal, whatever their kind, hash alike.
    return isNumber(value) ? qHash(value.toDouble()) : qHash(descriptionOf(value));
}
} // namespace

IndexSet indexesOfObjects(const QVariantList &array, const QVariantList &objects) {
    IndexSet result;
    // Each match uses up one wanted object: in [a, b, a], the objects [a, a] give 0 and 2, but [a]
    // gives only 0.
    QVariantList wanted = objects;
    for (qsizetype index = 0; index < array.size() && !wanted.isEmpty(); ++index) {
        const auto match = std::find_if(wanted.begin(), wanted.end(),
            [&](const QVariant &object) { return valuesEqual(object, array[index]); });
        if (match == wanted.end())
            continue;
        result.insert(index);
        wanted.erase(match);
    }
    return result;
}

QVariantMap dictionaryWithValue(const QVariantList &array, const QVariant &value, const QString &key) {
    // A dictionary without the key also yields an invalid value, so an invalid `value` is refused
    // before the comparison.
    for (const QVariant &element : array)
        if (isMap(element) && value.isValid() && valuesEqual(element.toMap().value(key), value))
            return element.toMap();
    return {};
}

quint64 KT_contentHash(const QVariantList &array) {
    // Multiplying before each addition makes the order count; an empty array gives 17.
    quint64 hash = 17;
    for (const QVariant &element : array)
        hash = hash * 37 + hashOf(element);
    return hash;
}
