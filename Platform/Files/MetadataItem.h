#pragma once

#include "Platform/Kernel/Object.h"

#include <QStringList>
#include <QVariantMap>

// Names under which metadata and predicates know the properties of an item.
inline const QString NSMetadataItemURLKey = QStringLiteral("kMDItemURL");
inline const QString NSMetadataItemPathKey = QStringLiteral("kMDItemPath");
inline const QString NSMetadataItemFSNameKey = QStringLiteral("kMDItemFSName");
inline const QString NSMetadataItemDisplayNameKey = QStringLiteral("kMDItemDisplayName");
inline const QString NSMetadataItemContentTypeKey = QStringLiteral("kMDItemContentType");
/// The type and all that it is a kind of.
inline const QString NSMetadataItemContentTypeTreeKey = QStringLiteral("kMDItemContentTypeTree");
inline const QString NSMetadataItemFSSizeKey = QStringLiteral("kMDItemFSSize");
inline const QString NSMetadataItemFSCreationDateKey = QStringLiteral("kMDItemFSCreationDate");
inline const QString NSMetadataItemFSContentChangeDateKey = QStringLiteral("kMDItemFSContentChangeDate");

/// What is known of an item, by the names above. A predicate over them can be asked about it.
class MetadataItem : public Object {
public:
    void init(const QVariantMap &values) { m_values = values; }

    QVariant valueForAttribute(const QString &key) const { return m_values.value(key); }
    QVariantMap valuesForAttributes(const QStringList &keys) const;
    /// The names that have a value.
    QStringList attributes() const { return m_values.keys(); }
    QVariant valueForKey(const QString &key) const override;

private:
    QVariantMap m_values;
};
