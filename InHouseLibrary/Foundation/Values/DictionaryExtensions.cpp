/*
 * Returns changed copies of dictionaries, writes them as query text and hashes them.
 */
#include "InHouseLibrary/Foundation/Values/DictionaryExtensions.h"

#include "InHouseLibrary/Foundation/Values/ArrayExtensions.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "Platform/Kernel/Format.h"

QVariantMap dictionaryByAddingObject(
    const QVariantMap &dictionary, const QVariant &value, const QString &forKey) {
    QVariantMap result = dictionary;
    if (value.isValid())
        result.insert(forKey, value);
    else
        result.remove(forKey);
    return result;
}

QVariantMap dictionaryByAddingDictionay(const QVariantMap &dictionary, const QVariantMap &added) {
    QVariantMap result = dictionary;
    result.insert(added);
    return result;
}

QString KT_parameterString(const QVariantMap &dictionary) {
    QStringList pairs;
    // A QVariantMap goes through its keys in sorted order, so equal dictionaries give the same
    // text.
    for (auto entry = dictionary.begin(); entry != dictionary.end(); ++entry)
        pairs += entry.key() + u'=' + KT_stringBySanitizingURLQueryValue(descriptionOf(entry.value()));
    return pairs.join(u'&');
}

quint64 KT_contentHash(const QVariantMap &dictionary) {
    // The values come in the order of their keys, which keeps the hash repeatable. Names don't
    // count: {a: 1} and {b: 1} hash alike.
    return KT_contentHash(dictionary.values());
}
