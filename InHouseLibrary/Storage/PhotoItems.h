#pragma once

#include "Platform/Kernel/Url.h"
#include "Platform/Optional/PhotoLibrary.h"

// How the items of a photo library are named and addressed in a store. Identifiers may hold any character, so
// they are percent-encoded in names.

enum class PhotoItemType { Unknown, Root, Collection, AssetFile, AssetFolder, Representation };

inline const QString photoAssetExtension = u"phasset"_s;

/// A picture or film with the file that an address names.
struct PhotoItem {
    PhotoAsset asset;
    std::optional<PhotoResource> resource = {};
};

/// What the address would name, whether that is there or not. `Representation` is a file inside an asset's
/// folder.
PhotoItemType photoItemType(const PhotoLibrary &library, const Url &url);
std::optional<PhotoCollection> photoCollection(
    const PhotoLibrary &library, const Url &url, Error *error = nullptr);
/// Nothing for what lies in no album.
std::optional<PhotoCollection> photoAlbum(const PhotoLibrary &library, const Url &url, Error *error);
/// Also without the file that the address names.
std::optional<PhotoItem> photoItem(const PhotoLibrary &library, const Url &url, Error *error = nullptr);

QString photoCollectionName(const QString &identifier);
QString photoAssetFolderName(const QString &asset);
QString photoAssetFileName(const QString &asset, const QString &originalFileName);

QVariantMap photoCollectionAttributes(const PhotoCollection &collection);
QVariantMap photoAssetFolderAttributes(const PhotoAsset &asset);
/// `isGrouped` is for files inside an asset's folder.
QVariantMap photoResourceAttributes(const PhotoAsset &asset, const PhotoResource &resource, bool isGrouped);
/// Of the files that are shown.
QList<QVariantMap> photoResourcesAttributes(const PhotoAsset &asset, bool hidesAssociated, bool isGrouped);
/// Of the files of many; those of different assets with equal names get numbers, the same for all files of
/// one.
QList<QVariantMap> photoAlbumAttributes(const QList<PhotoAsset> &assets, bool hidesAssociated);
/// Gives numbers to readable names that an earlier item has.
void makePhotoNamesUnique(QList<QVariantMap> &items);

// The store's errors.
/// For an address that must have another number of components.
Error photoMalformedPath(int componentCount);
Error photoNotFound();
