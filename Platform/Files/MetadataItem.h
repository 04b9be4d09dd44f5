#pragma once

#include "Platform/Kernel/Object.h"

#include <QStringList>
#include <QVariantMap>

// Names under which metadata and predicates know the properties of an item.
inline const QString NSMetadataItemURLKey = u"kMDItemURL"_s;
inline const QString NSMetadataItemPathKey = u"kMDItemPath"_s;
inline const QString NSMetadataItemFSNameKey = u"kMDItemFSName"_s;
inline const QString NSMetadataItemDisplayNameKey = u"kMDItemDisplayName"_s;
inline const QString NSMetadataItemContentTypeKey = u"kMDItemContentType"_s;
/// The type and all that it is a kind of.
inline const QString NSMetadataItemContentTypeTreeKey = u"kMDItemContentTypeTree"_s;
inline const QString NSMetadataItemFSSizeKey = u"kMDItemFSSize"_s;
inline const QString NSMetadataItemFSCreationDateKey = u"kMDItemFSCreationDate"_s;
inline const QString NSMetadataItemFSContentChangeDateKey = u"kMDItemFSContentChangeDate"_s;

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
