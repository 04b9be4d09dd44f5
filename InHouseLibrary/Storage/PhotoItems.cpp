/*
 * Translates between a photo library's albums and assets and the paths and attributes that a store
 * shows. The type of an address comes first: it depends on the depth, on what the library says
 * about the parent and on the extension, and it decides how identifiers are read from the last
 * components. Encoding and decoding must mirror each other, or an address made here won't lead
 * back to its asset. Display names are separate from the names in addresses, so numbering them
 * leaves the addresses as they are.
 */
#include "InHouseLibrary/Storage/PhotoItems.h"

#include "InHouseLibrary/Foundation/Files/KTNSFileAttributes.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "Platform/Kernel/Paths.h"
#include "Platform/Kernel/SystemLog.h"

#include <QHash>
#include <QSet>

namespace {
QString encoded(const QString &name) {
    return KT_stringBySanitizingURLFileName(name);
}

/// Names that users gave needn't be encoded.
QString decoded(const QString &name) {
    const QString text = percentDecoded(name);
    return text.isNull() ? name : text;
}

/// Of the asset and its file.
std::pair<QString, QString> identifiersOf(const Url &url, PhotoItemType type) {
    const QString name = decoded(url.lastPathComponent());
    QString asset, file;
    // The whole name has been decoded once by now, and each part is decoded again:
    // "A%2F1#b%232.jpg" gives the asset "A/1" and the file "b#2.jpg". Without a '#', both sections
    // are the whole name.
    if (type == PhotoItemType::AssetFile) {
        asset = decoded(name.section('#', 0, 0));
        file = decoded(name.section('#', -1));
    } else if (type == PhotoItemType::AssetFolder) {
        // Cuts the extension and its dot, 8 characters: "ABC.phasset" becomes "ABC".
        asset = name.chopped(photoAssetExtension.size() + 1);
    } else if (type == PhotoItemType::Representation) {
        // The folder above names the asset. The file's name isn't decoded here, as
        // photoResourceAttributes gives grouped files their original name unencoded.
        asset = identifiersOf(url.deletingLastPathComponent(), PhotoItemType::AssetFolder).first;
        file = url.lastPathComponent();
    }
    return {asset, file};
}

struct Name {
    QString stem, extension;

    explicit Name(const QString &name)
        : stem(Paths::deletingPathExtension(name))
        , extension(Paths::pathExtension(name)) {}
    // 0 puts the name together as it was; 2 makes "IMG 2.JPG" of "IMG.JPG".
    QString withNumber(int number) const {
        return stem + (number ? ' ' + QString::number(number) : QString()) +
               (extension.isEmpty() ? QString() : '.' + extension);
    }
};

class TakenNames {
public:
    /// The number that makes the name new, which is taken from then on; 0 for none.
    int take(const Name &name) {
        const QString plain = name.withNumber(0);
        int number = 0;
        if (m_taken.contains(plain)) {
            // Counting starts at 1, so the first duplicate gets 2: taking "a.jpg" three times
            // answers 0, 2 and 3. The loop passes over numbered names that are there in their own
            // right: after "a 2.jpg" and "a.jpg", another "a.jpg" gets 3. The last number is kept
            // so that a long row of equal names doesn't count from the beginning each time.
            number = m_lastNumbers.value(plain, 1);
            do
                ++number;
            while (m_taken.contains(name.withNumber(number)));
            m_lastNumbers.insert(plain, number);
        }
        m_taken.insert(name.withNumber(number));
        return number;
    }

private:
    QSet<QString> m_taken;
    QHash<QString, int> m_lastNumbers;
};

QVariantMap withDates(QVariantMap attributes, const PhotoAsset &asset) {
    attributes.insert(FileAttribute::creationDate, QVariant::fromValue(asset.creationDate));
    attributes.insert(FileAttribute::modificationDate, QVariant::fromValue(asset.modificationDate));
    return attributes;
}
} // namespace

Error photoMalformedPath(int componentCount) {
    systemLog("KTLibrary: Incorrect url (%ld path components required).", componentCount);
    return Error::url(UrlError::UnsupportedURL);
}

Error photoNotFound() {
    return Error::url(UrlError::FileDoesNotExist);
}

// Addresses

PhotoItemType photoItemType(const PhotoLibrary &library, const Url &url) {
    const qsizetype count = url.pathComponents().size();
    if (count <= 2)
        return count < 2 ? PhotoItemType::Root : PhotoItemType::Collection;
    const Url parent = url.deletingLastPathComponent();
    // photoCollection calls photoItemType for the parent, so the two take turns up the path, one
    // component shorter each time, and end where two or fewer are left. What lies in a folder is a
    // collection; only in other collections does the extension count.
    if (const auto collection = photoCollection(library, parent)) {
        return collection->kind == PhotoCollection::Folder  ? PhotoItemType::Collection
               : url.pathExtension() == photoAssetExtension ? PhotoItemType::AssetFolder
                                                            : PhotoItemType::AssetFile;
    }
    // Goes by the parent's extension alone; whether the album above it exists isn't known here.
    return parent.pathExtension() == photoAssetExtension ? PhotoItemType::Representation
                                                         : PhotoItemType::Unknown;
}

std::optional<PhotoCollection> photoCollection(const PhotoLibrary &library, const Url &url, Error *error) {
    std::optional<PhotoCollection> collection;
    if (photoItemType(library, url) == PhotoItemType::Collection)
        collection = library.collection(decoded(url.lastPathComponent()));
    if (!collection)
        fail(error, photoNotFound());
    return collection;
}

std::optional<PhotoCollection> photoAlbum(const PhotoLibrary &library, const Url &url, Error *error) {
    // The address is an item's, and its parent is the album. The inner error is left out, since a
    // missing collection and a folder are both answered with the one below.
    const auto album = photoCollection(library, url.deletingLastPathComponent());
    if (album && album->kind != PhotoCollection::Folder)
        return album;
    fail(error, photoMalformedPath(2));
    return std::nullopt;
}

std::optional<PhotoItem> photoItem(const PhotoLibrary &library, const Url &url, Error *error) {
    const PhotoItemType type = photoItemType(library, url);
    // Relies on the order of the enumeration: Unknown, Root and Collection stand before the types
    // that belong to an asset.
    if (type <= PhotoItemType::Collection) {
        fail(error, photoMalformedPath(3));
        return std::nullopt;
    }
    const auto [identifier, file] = identifiersOf(url, type);
    // Addresses of former versions.
    const auto asset = identifier.startsWith("assets-library:") ? std::nullopt : library.asset(identifier);
    if (!asset) {
        fail(error, photoNotFound());
        return std::nullopt;
    }
    PhotoItem item{*asset};
    // The first resource of that name counts. An asset folder names no file, so its resource stays
    // empty; a file that isn't found leaves it empty too, without an error.
    for (const PhotoResource &resource : asset->resources) {
        if (!item.resource && !file.isEmpty() && resource.originalFileName == file)
            item.resource = resource;
    }
    return item;
}

// Names

QString photoCollectionName(const QString &identifier) {
    return encoded(identifier);
}

QString photoAssetFolderName(const QString &asset) {
    // The extension must stay readable in the result, for photoItemType tells asset folders by it.
    return encoded(asset + '.' + photoAssetExtension);
}

QString photoAssetFileName(const QString &asset, const QString &originalFileName) {
    // The parts are encoded on their own first, so that a '#' inside them isn't taken for the
    // separator. identifiersOf undoes the two rounds in reverse.
    return encoded(encoded(asset) + '#' + encoded(originalFileName));
}

QVariantMap photoCollectionAttributes(const PhotoCollection &collection) {
    QVariantMap attributes = {{FileAttribute::type, FileAttribute::typeDirectory},
        {KTNSFileName, photoCollectionName(collection.identifier)}};
    // An untitled collection gets no display name, and makePhotoNamesUnique passes it over.
    if (!collection.title.isEmpty())
        attributes.insert(KTNSFileDisplayName, collection.title);
    if (collection.endDate)
        attributes.insert(FileAttribute::modificationDate, QVariant::fromValue(*collection.endDate));
    return attributes;
}

QVariantMap photoAssetFolderAttributes(const PhotoAsset &asset) {
    QVariantMap attributes = {{FileAttribute::type, FileAttribute::typeDirectory},
        {KTNSFileName, photoAssetFolderName(asset.identifier)}};
    if (!asset.fileName.isEmpty())
        attributes.insert(KTNSFileDisplayName, asset.fileName + '.' + photoAssetExtension);
    return withDates(attributes, asset);
}

QVariantMap photoResourceAttributes(const PhotoAsset &asset, const PhotoResource &resource, bool isGrouped) {
    // Only the display name is changed below: "FullSizeRender.jpg" of the asset "IMG_0012.HEIC" is
    // shown as "IMG_0012E.JPG". The name for the address keeps the original, by which photoItem
    // finds the resource.
    QString displayName = resource.originalFileName;
    // What was edited is called the same for all.
    if (displayName.startsWith("FullSizeRender") && !asset.fileName.isEmpty())
        displayName = Name(asset.fileName).stem + "E." + Name(displayName).extension.toUpper();
    return withDates(
        {
            {FileAttribute::type, FileAttribute::typeRegular},
            {FileAttribute::size, resource.sizeInBytes},
            {KTNSFileName, isGrouped ? resource.originalFileName
                                     : photoAssetFileName(asset.identifier, resource.originalFileName)},
            {KTNSFileDisplayName, displayName},
        },
        asset);
}

QList<QVariantMap> photoResourcesAttributes(const PhotoAsset &asset, bool hidesAssociated, bool isGrouped) {
    QList<QVariantMap> list;
    for (const PhotoResource &resource : asset.resources) {
        switch (resource.type) {
        case PhotoResource::AlternatePhoto:
        case PhotoResource::PairedVideo:
        case PhotoResource::FullSizePairedVideo:
            if (hidesAssociated)
                break;
            [[fallthrough]];
        case PhotoResource::Photo:
        case PhotoResource::Video:
        case PhotoResource::Audio:
        case PhotoResource::FullSizePhoto:
        case PhotoResource::FullSizeVideo:
            // A resource without a name couldn't be found again, as photoItem matches by name and
            // skips empty ones.
            if (!resource.originalFileName.isEmpty())
                list.append(photoResourceAttributes(asset, resource, isGrouped));
        }
    }
    return list;
}

QList<QVariantMap> photoAlbumAttributes(const QList<PhotoAsset> &assets, bool hidesAssociated) {
    QList<QVariantMap> list;
    TakenNames stems;
    for (const PhotoAsset &asset : assets) {
        QList<QVariantMap> files = photoResourcesAttributes(asset, hidesAssociated, false);
        // An asset that shows no files uses up no name, and first() below needs a list that isn't
        // empty.
        if (files.isEmpty())
            continue;
        // Names are compared without extension, so that files of different assets don't look like
        // a pair. If one asset has "IMG_1.HEIC" and "IMG_1.MOV", the "IMG_1.JPG" of the next
        // becomes "IMG_1 2.JPG". The first file's stem decides the number for the whole asset.
        Name first(files.first().value(KTNSFileDisplayName).toString());
        first.extension.clear();
        if (const int number = stems.take(first)) {
            for (QVariantMap &file : files)
                file.insert(
                    KTNSFileDisplayName, Name(file.value(KTNSFileDisplayName).toString()).withNumber(number));
        }
        list += files;
    }
    return list;
}

void makePhotoNamesUnique(QList<QVariantMap> &items) {
    TakenNames names;
    for (QVariantMap &item : items) {
        if (!item.contains(KTNSFileDisplayName))
            continue;
        // Here the extension counts: "a.jpg" and "a.png" both keep their names.
        const Name name(item.value(KTNSFileDisplayName).toString());
        if (const int number = names.take(name))
            item.insert(KTNSFileDisplayName, name.withNumber(number));
    }
}
