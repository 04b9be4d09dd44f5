#pragma once

#include "InHouseLibrary/Storage/KTNSFileAttributes.h"
#include "Platform/Kernel/Object.h"
#include "Platform/Kernel/Url.h"

// Names under which metadata and predicates know the properties of an item.
inline const QString NSMetadataItemURLKey = QStringLiteral("kMDItemURL");
inline const QString NSMetadataItemFSNameKey = QStringLiteral("kMDItemFSName");
inline const QString NSMetadataItemDisplayNameKey = QStringLiteral("kMDItemDisplayName");
inline const QString NSMetadataItemContentTypeKey = QStringLiteral("kMDItemContentType");
inline const QString NSMetadataItemContentTypeTreeKey = QStringLiteral("kMDItemContentTypeTree");
inline const QString NSMetadataItemFSSizeKey = QStringLiteral("kMDItemFSSize");
inline const QString NSMetadataItemFSCreationDateKey = QStringLiteral("kMDItemFSCreationDate");
inline const QString NSMetadataItemFSContentChangeDateKey = QStringLiteral("kMDItemFSContentChangeDate");

/// An item of a store as metadata: what a predicate over the names above is asked about.
class KTNSMetadataItem : public Object {
public:
    void init(const Url &url, const QVariantMap &fileAttributes);

    QVariant valueForAttribute(const QString &key) const { return m_values.value(key); }
    QVariantMap valuesForAttributes(const QStringList &keys) const;
    /// The names that have a value.
    QStringList attributes() const { return m_values.keys(); }
    /// The attributes as a store gives them.
    QVariantMap fileAttributes() const { return fileAttributesFromMetadataItem(*this); }
    QVariant valueForKey(const QString &key) const override;

    static QVariantMap metadataAttributesForURL(const Url &url, const QVariantMap &fileAttributes);
    /// From anything that answers valueForKey() with metadata.
    static QVariantMap fileAttributesFromMetadataItem(const Object &item);

private:
    QVariantMap m_values;
};
