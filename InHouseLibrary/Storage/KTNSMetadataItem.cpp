#include "InHouseLibrary/Storage/KTNSMetadataItem.h"

#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "Platform/Files/TypeRegistry.h"
#include "Platform/Kernel/Paths.h"

namespace {
/// Properties that mean the same on both sides.
const QList<std::pair<QString, QString>> &sameProperties() {
    static const QList<std::pair<QString, QString>> list = {
        {NSMetadataItemFSSizeKey, FileAttribute::size},
        {NSMetadataItemFSCreationDateKey, FileAttribute::creationDate},
        {NSMetadataItemFSContentChangeDateKey, FileAttribute::modificationDate},
    };
    return list;
}
} // namespace

void KTNSMetadataItem::init(const Url &url, const QVariantMap &fileAttributes) {
    MetadataItem::init(metadataAttributesForURL(url, fileAttributes));
}

QVariantMap KTNSMetadataItem::metadataAttributesForURL(const Url &url, const QVariantMap &fileAttributes) {
    QVariantMap result = {{NSMetadataItemURLKey, QVariant::fromValue(url)}};
    const auto add = [&](const QString &key, const QVariant &value) {
        if (value.isValid())
            result.insert(key, value);
    };
    const QString name = fileAttributes.value(KTNSFileName, url.lastPathComponent()).toString();
    if (!name.isEmpty())
        result.insert(NSMetadataItemFSNameKey, name);
    add(NSMetadataItemDisplayNameKey, fileAttributes.value(KTNSFileDisplayName));
    const QVariant type = fileAttributes.value(FileAttribute::type);
    const QString contentType = type == FileAttribute::typeDirectory ? TypeIdentifier::directory
                                : type == FileAttribute::typeRegular
                                    ? KTNSFileManager::UTIForFileExtensionAtPath(url.path())
                                    : QString();
    if (!contentType.isEmpty())
        result.insert(NSMetadataItemContentTypeKey, contentType);
    for (const auto &[key, attribute] : sameProperties())
        add(key, fileAttributes.value(attribute));
    return result;
}

QVariantMap KTNSMetadataItem::fileAttributesFromMetadataItem(const Object &item) {
    QVariantMap result;
    const QString name = item.valueForKey(NSMetadataItemFSNameKey).toString();
    if (!name.isNull())
        result.insert(KTNSFileName, name);
    QString displayName = item.valueForKey(NSMetadataItemDisplayNameKey).toString();
    if (!displayName.isNull()) {
        const QString extension = Paths::pathExtension(name);
        if (!extension.isEmpty() && !displayName.endsWith('.' + extension))
            displayName += '.' + extension;
        result.insert(KTNSFileDisplayName, displayName);
    }
    const QVariant tree = item.valueForKey(NSMetadataItemContentTypeTreeKey);
    const QVariantList types =
        tree.isValid() ? tree.toList() : QVariantList{item.valueForKey(NSMetadataItemContentTypeKey)};
    result.insert(FileAttribute::type, types.contains(TypeIdentifier::directory)
                                           ? FileAttribute::typeDirectory
                                           : FileAttribute::typeRegular);
    for (const auto &[key, attribute] : sameProperties()) {
        if (const QVariant value = item.valueForKey(key); value.isValid())
            result.insert(attribute, value);
    }
    return result;
}
