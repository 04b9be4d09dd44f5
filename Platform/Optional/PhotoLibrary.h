#pragma once

#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/Date.h"
#include "Platform/Kernel/Error.h"

#include <QByteArrayView>
#include <QImage>
#include <QStringList>

#include <functional>
#include <optional>

/// An album, which holds pictures and films, or a folder, which holds albums and folders.
struct PhotoCollection {
    enum Kind { Album, SmartAlbum, Folder };
    /// Which smart album it is.
    enum Subtype { Any = 0, Favorites = 203, Hidden = 205, UserLibrary = 209 };

    QString identifier;
    Kind kind = Album;
    QString title = {};
    std::optional<Date> endDate = {};
};

/// One of the files that make up a picture or film.
struct PhotoResource {
    enum Type {
        Photo = 1,
        Video = 2,
        Audio = 3,
        AlternatePhoto = 4,
        FullSizePhoto = 5,
        FullSizeVideo = 6,
        PairedVideo = 9,
        FullSizePairedVideo = 10,
    };
    /// Other values are what the library keeps for itself.
    int type = Photo;
    QString originalFileName;
    quint64 sizeInBytes = 0;
};

struct PhotoAsset {
    QString identifier;
    /// May be null.
    QString fileName = {};
    Date creationDate = {}, modificationDate = {};
    QList<PhotoResource> resources = {};
};

/// A file for a new picture or film.
struct PhotoContents {
    int type = PhotoResource::Photo;
    QString originalFileName;
    QString typeIdentifier;
    /// Counts unless null; else the file at the path. Stays for the call only.
    QByteArrayView data = {};
    QString path = {};
};

/// The device's pictures and films. The class registry knows the one of this program as "PhotoLibrary".
///
/// May be used from any thread but the main one; a call blocks until it is done. Identifiers are unique and
/// never change. What changes something does all of it or nothing, and answers null or false on failure.
class PhotoLibrary {
public:
    enum class Authorization { NotDetermined, Restricted, Denied, Authorized, Limited };
    /// Hears how far a transfer is, from 0 to 1; answers false to end it.
    using Handler = std::function<bool(double fraction)>;

    virtual ~PhotoLibrary() = default;
    /// Null when there is none.
    static std::shared_ptr<PhotoLibrary> create() {
        return ClassRegistry::shared().make<PhotoLibrary>(u"PhotoLibrary"_s);
    }

    virtual Error unavailabilityReason() const = 0;
    virtual Authorization authorization() const = 0;

    // Collections come in the order of their titles.
    virtual QList<PhotoCollection> collections(
        PhotoCollection::Kind kind, PhotoCollection::Subtype subtype = PhotoCollection::Any) const = 0;
    virtual QList<PhotoCollection> collectionsInFolder(const QString &folder) const = 0;
    virtual std::optional<PhotoCollection> collection(const QString &identifier) const = 0;
    virtual QStringList foldersContaining(const QString &collection) const = 0;
    virtual bool permitsRemovingContent(const QString &album) const = 0;
    /// In the order of their changes.
    virtual QList<PhotoAsset> assetsInAlbum(const QString &album) const = 0;
    virtual std::optional<PhotoAsset> asset(const QString &identifier) const = 0;
    virtual QStringList albumsContaining(const QString &asset) const = 0;

    /// Answers its identifier.
    virtual QString createAlbum(const QString &title, Error *error) = 0;
    virtual QString createFolder(const QString &title, const QString &parent, Error *error) = 0;
    /// One picture or film of all the files; also in an album, unless that is null.
    virtual QString createAsset(const QList<PhotoContents> &files, const QString &album, Error *error) = 0;
    /// Either album may be null.
    virtual bool moveAsset(
        const QString &asset, const QString &fromAlbum, const QString &toAlbum, Error *error) = 0;
    /// A null title stays; equal folders, too.
    virtual bool changeCollection(const QString &collection, const QString &title, const QString &fromFolder,
        const QString &toFolder, Error *error) = 0;
    /// The user may be asked. What albums held stays in the library.
    virtual bool remove(const QStringList &assets, const QStringList &collections, Error *error) = 0;

    virtual bool writeResource(const QString &asset, const PhotoResource &resource, const QString &path,
        const Handler &handler, Error *error) = 0;
    /// Fills the size, and may be larger.
    virtual QImage image(const QString &asset, const QSizeF &size, const Handler &handler, Error *error) = 0;
};
