#pragma once

#include "InHouseLibrary/Foundation/Files/KTNSFileAttributes.h"
#include "Platform/Files/MetadataItem.h"
#include "Platform/Kernel/Url.h"

/// An item of a store as metadata.
class KTNSMetadataItem : public MetadataItem {
public:
    void init(const Url &url, const QVariantMap &fileAttributes);

    /// The attributes as a store gives them.
    QVariantMap fileAttributes() const { return fileAttributesFromMetadataItem(*this); }

    static QVariantMap metadataAttributesForURL(const Url &url, const QVariantMap &fileAttributes);
    /// From anything that answers valueForKey() with metadata.
    static QVariantMap fileAttributesFromMetadataItem(const Object &item);
};
