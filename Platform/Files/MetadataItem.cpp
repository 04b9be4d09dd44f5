#include "Platform/Files/MetadataItem.h"

QVariantMap MetadataItem::valuesForAttributes(const QStringList &keys) const {
    QVariantMap result;
    for (const QString &key : keys) {
        if (m_values.contains(key))
            result.insert(key, m_values.value(key));
    }
    return result;
}

QVariant MetadataItem::valueForKey(const QString &key) const {
    return m_values.contains(key) ? m_values.value(key) : Object::valueForKey(key);
}
