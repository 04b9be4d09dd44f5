/*
 * Answers file operations from the photo library. An operation opens the library, sorts the URL by
 * kind, looks up the collection, asset or resource behind it, and gives back a URL built from
 * identifiers rather than titles. Listings are kept in a small cache, because the display name of
 * a file depends on its siblings and is read back from there. Deletions from the library itself
 * are gathered: the calling thread waits on a semaphore while a timer on the main loop hands the
 * whole batch to a background queue. The cache, the waiting deletions and their timer are touched
 * under the monitor.
 */
#include "InHouseLibrary/Storage/KTPHFileManager.h"

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Storage/LocalCopy.h"
#include "InHouseLibrary/Storage/PhotoItems.h"
#include "Platform/Files/TypeRegistry.h"
#include "Platform/Kernel/DispatchQueue.h"

namespace {
using Library = std::shared_ptr<PhotoLibrary>;

/// Null, with an error, where it can't be used.
Library usableLibrary(Error *error) {
    const Library library = PhotoLibrary::create();
    // A missing library gives an empty reason and so passes this test; it then counts as Denied
    // and ends in the permission error below.
    if (const Error reason = library ? library->unavailabilityReason() : Error()) {
        fail(error, reason);
        return nullptr;
    }
    using Authorization = PhotoLibrary::Authorization;
    const auto authorization = library ? library->authorization() : Authorization::Denied;
    // NotDetermined passes as well, so a user who hasn't been asked yet isn't turned away here.
    if (authorization == Authorization::NotDetermined || authorization == Authorization::Authorized)
        return library;
    fail(error, Error::url(UrlError::NoPermissionsToReadFile));
    return nullptr;
}

Error fileExists(const Url &url) {
    return Error::cocoa(CocoaError::FileWriteFileExists, url.path());
}

PhotoLibrary::Handler handlerFor(const KTNSFileManager::Progress &progress) {
    return [progress](double fraction) {
        // The fraction is scaled to the progress's own maximum: 0.25 with a maximum of 100 becomes
        // 25. The handler answers false once the progress is canceled, which tells the library to
        // stop.
        progress->setCurrentProgress(static_cast<float>(fraction) * progress->maxProgress());
        return !progress->isCanceled();
    };
}

bool isKindOf(const PhotoContents &file, const QString &type) {
    return TypeRegistry::conforms(file.typeIdentifier, type);
}

/// Says what each file is to the picture or film that all of them make.
void setTypes(QList<PhotoContents> &files) {
    const auto has = [&files](const QString &type) {
        return std::any_of(
            files.begin(), files.end(), [&type](const auto &file) { return isKindOf(file, type); });
    };
    // Has to be known before the loop, as the type of a film depends on its neighbours: beside an
    // image it is a PairedVideo, alone it is a Video.
    const bool isPaired = has(TypeIdentifier::image) && has(TypeIdentifier::movie);
    // Order matters little for unlike files, but size does: a raw image becomes AlternatePhoto
    // only with another file beside it. Files that match no branch, such as a lone raw image or a
    // plain picture, keep the type they came with.
    for (PhotoContents &file : files) {
        if (isKindOf(file, TypeIdentifier::movie))
            file.type = isPaired ? PhotoResource::PairedVideo : PhotoResource::Video;
        else if (isKindOf(file, TypeIdentifier::audio))
            file.type = PhotoResource::Audio;
        else if (files.size() > 1 && isKindOf(file, "public.camera-raw-image"))
            file.type = PhotoResource::AlternatePhoto;
    }
}

// The type is judged from the extension alone. Callers still have to add the data or the path.
PhotoContents contentsNamed(const QString &name) {
    return {.originalFileName = name, .typeIdentifier = KTNSFileManager::UTIForFileExtensionAtPath(name)};
}

QString listingKey(const Url &folder) {
    // One folder may be addressed with or without a final slash, and both forms must meet in one
    // cache entry: "x/y/" and "x/y" both give "x/y".
    const QString text = folder.toString();
    return text.endsWith('/') ? text.chopped(1) : text;
}
} // namespace

/// A deletion that waits for others.
struct KTPHFileManager::Deletion {
    // Exactly one of these two is set, and a null asset is what marks the deletion of a
    // collection. The error is written before the semaphore is signaled and read after the wait,
    // so it needs no lock.
    QString asset, collection;
    Progress progress;
    Error error;
    Semaphore done;
};

std::shared_ptr<KTPHFileManager> KTPHFileManager::defaultManager() {
    static const auto manager = make<KTPHFileManager>();
    return manager;
}

Url KTPHFileManager::URLForCameraRoll() {
    // Asks the library directly instead of through usableLibrary, so missing permission isn't
    // reported as an error here; an empty answer gives a null URL.
    const Library library = PhotoLibrary::create();
    const auto albums = library
                            ? library->collections(PhotoCollection::SmartAlbum, PhotoCollection::UserLibrary)
                            : QList<PhotoCollection>();
    return albums.isEmpty() ? Url()
                            : Url::fromString("photoslibrary:///")
                                  .appendingPathComponent(photoCollectionName(albums.first().identifier));
}

// Reading

std::optional<QStringList> KTPHFileManager::doContentsOfDirectory(
    const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &) {
    const Library library = usableLibrary(error);
    if (!library)
        return std::nullopt;
    // Filled apart from contentsAttributes, so that the caller's list stays untouched when a
    // lookup below fails.
    AttributesList items;
    const auto append = [&items](const QList<PhotoCollection> &collections) {
        for (const PhotoCollection &collection : collections)
            items.append(photoCollectionAttributes(collection));
    };
    switch (photoItemType(*library, url)) {
    case PhotoItemType::Root:
        append(library->collections(PhotoCollection::Album));
        // These are the smart albums that the root shows, between the ordinary albums and the
        // folders; other subtypes are left out.
        for (const auto subtype :
            {PhotoCollection::UserLibrary, PhotoCollection::Favorites, PhotoCollection::Hidden})
            append(library->collections(PhotoCollection::SmartAlbum, subtype));
        append(library->collections(PhotoCollection::Folder));
        break;
    case PhotoItemType::Collection: {
        const auto collection = photoCollection(*library, url, error);
        if (!collection)
            return std::nullopt;
        // Folders hold collections, so the grouping doesn't concern them. An album shows one
        // folder for each asset when m_groups is set, and otherwise the files of all its assets
        // side by side.
        if (collection->kind == PhotoCollection::Folder) {
            append(library->collectionsInFolder(collection->identifier));
        } else if (m_groups) {
            for (const PhotoAsset &asset : library->assetsInAlbum(collection->identifier))
                items.append(photoAssetFolderAttributes(asset));
        } else {
            items = photoAlbumAttributes(library->assetsInAlbum(collection->identifier), m_hidesAssociated);
        }
        break;
    }
    case PhotoItemType::AssetFolder: {
        const auto item = photoItem(*library, url, error);
        if (!item)
            return std::nullopt;
        // m_hidesAssociated isn't consulted here, as it bears on the flat listing of an album.
        items = photoResourcesAttributes(item->asset, false, true);
        break;
    }
    default:
        fail(error, photoMalformedPath(2));
        return std::nullopt;
    }

    // Needs the whole listing, since equal names can only be told apart among siblings. It comes
    // before the caching so that displayName later finds the same numbering that the caller gets.
    makePhotoNamesUnique(items);
    QStringList names;
    for (const QVariantMap &item : items)
        names.append(item.value(KTNSFileName).toString());
    {
        // The cache owns the copy it is given. It holds ten listings and drops the least recently
        // used one beyond that; a folder listed again replaces its older entry.
        const std::lock_guard lock(monitor());
        m_listings.insert(listingKey(url), new AttributesList(items));
    }
    if (contentsAttributes)
        *contentsAttributes = items;
    return names;
}

// Looks in the cached listing first and lists the folder anew if that has no such item. A miss in
// the cache isn't final, as the item may have been added since.
QString KTPHFileManager::displayName(const Url &url, Error *error) {
    const Url folder = url.deletingLastPathComponent();
    const auto find = [name = url.lastPathComponent()](const AttributesList &items) {
        const auto item = std::find_if(items.begin(), items.end(),
            [&name](const QVariantMap &attributes) { return attributes.value(KTNSFileName) == name; });
        return item == items.end() ? QString() : item->value(KTNSFileDisplayName).toString();
    };
    {
        // The listing belongs to the cache, and an insert from another thread may delete it, so it
        // is searched under the lock. The lock ends before the folder is listed, which takes it
        // again.
        const std::lock_guard lock(monitor());
        const AttributesList *listing = m_listings.object(listingKey(folder));
        const QString name = listing ? find(*listing) : QString();
        if (!name.isNull())
            return name;
    }
    AttributesList items;
    // When this fails, items stays empty: the result is null and the error tells why. A null name
    // without an error means that the folder doesn't show the item.
    doContentsOfDirectory(folder, error, &items, nullptr);
    return find(items);
}

QVariantMap KTPHFileManager::doAttributesOfItem(const Url &url, Error *error, const Progress &) {
    const Library library = usableLibrary(error);
    if (!library)
        return {};
    const PhotoItemType type = photoItemType(*library, url);
    // The root has no collection behind it, so it is answered before any lookup.
    if (type == PhotoItemType::Root)
        return {{FileAttribute::type, FileAttribute::typeDirectory}};
    if (type == PhotoItemType::Collection) {
        const auto collection = photoCollection(*library, url, error);
        return collection ? photoCollectionAttributes(*collection) : QVariantMap();
    }
    const auto item = photoItem(*library, url, error);
    if (!item)
        return {};
    if (type == PhotoItemType::AssetFolder)
        return photoAssetFolderAttributes(item->asset);
    // The asset can be there while the file that the URL names isn't one of its resources.
    if (!item->resource) {
        fail(error, photoNotFound());
        return {};
    }
    QVariantMap attributes =
        photoResourceAttributes(item->asset, *item->resource, type == PhotoItemType::Representation);
    // One resource can't know how its folder numbers equal names, so the display name is taken
    // from the listing instead.
    const QString name = displayName(url, error);
    // Reads the error back to tell a failed listing from an absent name. The error must therefore
    // be non-null and empty on entry.
    if (*error)
        return {};
    // A file can exist and still not be listed, for instance when m_hidesAssociated leaves it out.
    // It then has no display name at all, rather than one that might equal a sibling's.
    if (name.isNull())
        attributes.remove(KTNSFileDisplayName);
    else
        attributes.insert(KTNSFileDisplayName, name);
    return attributes;
}

MappedFile KTPHFileManager::doContents(
    const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &progress) {
    const Library library = usableLibrary(error);
    const auto item = library ? photoItem(*library, url, error) : std::nullopt;
    if (!item)
        return {};
    if (!item->resource) {
        fail(error, photoNotFound());
        return {};
    }
    // Refers to this method's locals, so it must not be kept beyond the call.
    const auto write = [&](const QString &path, Error *reason) {
        return library->writeResource(
            item->asset.identifier, *item->resource, path, handlerFor(progress), reason);
    };
    return contentsOfLocalCopy(tempPathForURL(url), write, error, cacheAbsolutePath);
}

// An identifier can be found whatever path leads to it, so finding the item isn't enough. Each
// level must also belong to the one above, and the method calls itself on the parent until it
// reaches the root. For root/folder/album/file it checks the file in the album, the album in the
// folder, then the folder below the root.
bool KTPHFileManager::doFileExists(const Url &url, Error *error, const Progress &progress) {
    const Library library = usableLibrary(error);
    if (!library)
        return false;
    const PhotoItemType type = photoItemType(*library, url);
    const Url parent = url.deletingLastPathComponent();
    if (type == PhotoItemType::Root)
        return true;
    if (type == PhotoItemType::Unknown)
        return fail(error, photoMalformedPath(3));
    if (type == PhotoItemType::Collection) {
        // Looked up without the error, as here and below an absent item is an answer and not a
        // failure.
        const auto collection = photoCollection(*library, url);
        if (!collection || photoItemType(*library, parent) == PhotoItemType::Root)
            return bool(collection);
        const auto folder = photoCollection(*library, parent);
        return folder && library->foldersContaining(collection->identifier).contains(folder->identifier) &&
               doFileExists(parent, error, progress);
    }
    const auto item = photoItem(*library, url);
    // An asset folder has no single resource, but a file needs one to exist.
    if (!item || (type != PhotoItemType::AssetFolder && !item->resource))
        return false;
    // A representation lies in an asset folder inside the album, so two components are taken off;
    // the other kinds lie directly in the album and lose one.
    const Url folder = type == PhotoItemType::Representation ? parent.deletingLastPathComponent() : parent;
    const auto album = photoCollection(*library, folder);
    return album && library->albumsContaining(item->asset.identifier).contains(album->identifier) &&
           doFileExists(folder, error, progress);
}

QImage KTPHFileManager::thumbnailForURL(
    const Url &url, const QSizeF &preferredSize, Error *error, const Progress &progress) {
    // Callers may leave out the progress, but the handler needs one to report to and to ask about
    // canceling.
    const Progress step = progress ? progress : newProgress(Transfer::None, url);
    // Gathered locally because both the caller and the progress are told the reason, and the
    // caller may pass no error.
    Error reason;
    const Library library = usableLibrary(&reason);
    const auto item = library ? photoItem(*library, url, &reason) : std::nullopt;
    const QImage image =
        item ? library->image(item->asset.identifier, preferredSize, handlerFor(step), &reason) : QImage();
    if (image.isNull())
        fail(error, reason);
    // Reached on every path, also after a failed lookup. An early return above would leave the
    // progress unfinished.
    step->setProgressFinishedWithError(image.isNull() ? reason : Error());
    return image;
}

// Making

Url KTPHFileManager::doCreateDirectory(
    const Url &url, bool, const QVariantMap &, Error *error, const Progress &) {
    const Library library = usableLibrary(error);
    if (!library)
        return {};
    if (photoItemType(*library, url) != PhotoItemType::Collection) {
        fail(error, photoMalformedPath(2));
        return {};
    }
    const Url parent = url.deletingLastPathComponent();
    // No error is passed, since a null result is expected at the root and is what selects
    // createAlbum over createFolder.
    const auto folder = photoCollection(*library, parent);
    const QString title = url.lastPathComponent();
    const QString identifier =
        folder ? library->createFolder(title, folder->identifier, error) : library->createAlbum(title, error);
    // The result ends in a name made from the new identifier, not in the title that was asked for,
    // so callers must go on with this URL.
    return identifier.isNull() ? Url() : parent.appendingPathComponent(photoCollectionName(identifier));
}

Url KTPHFileManager::doCreateFileWithContents(const Url &url, const MappedFile &contents,
    const QVariantMap &attributes, Error *error, const Progress &) {
    PhotoContents file = contentsNamed(url.lastPathComponent());
    // Only a view of the bytes, so contents has to stay alive until createAsset returns.
    file.data = contents.view();
    return createAsset(url, {file}, attributes, error);
}

Url KTPHFileManager::doCreateFileFromURL(const Url &url, const Url &contentsFromURL,
    const QVariantMap &attributes, Error *error, const Progress &) {
    QList<PhotoContents> files;
    const QString path = contentsFromURL.path();
    // A folder with the asset extension is one picture or film: its files all become resources of
    // a single asset.
    if (contentsFromURL.pathExtension() == photoAssetExtension) {
        for (const QString &name : FileManager::defaultManager().contentsOfFolder(path, error)) {
            files.append(contentsNamed(name));
            files.last().path = path + '/' + name;
        }
        if (files.isEmpty())
            return {};
    } else {
        // The name, and with it the type, comes from the target, because the source may be a
        // temporary copy with another name.
        files.append(contentsNamed(url.lastPathComponent()));
        files.last().path = path;
    }
    return createAsset(url, files, attributes, error);
}

Url KTPHFileManager::createAsset(
    const Url &url, QList<PhotoContents> files, const QVariantMap &attributes, Error *error) {
    const Library library = usableLibrary(error);
    if (!library)
        return {};
    const PhotoItemType type = photoItemType(*library, url);
    if (type != PhotoItemType::AssetFile && type != PhotoItemType::AssetFolder) {
        fail(error, photoMalformedPath(3));
        return {};
    }
    // Searched by display name, as the real name of the new file depends on an identifier that
    // doesn't exist yet. With m_groups, nothing is searched and equal names may stand side by
    // side.
    const Url existing = m_groups ? Url() : URLForURLWithDisplayNameAsLastComponent(url);
    // A file version among the attributes is the caller's consent to replace what is there.
    if (existing && !attributes.contains(KTNSFileVersion)) {
        fail(error, fileExists(url));
        return {};
    }
    const auto album = photoAlbum(*library, url, error);
    if (!album)
        return {};
    const bool isSmart = album->kind == PhotoCollection::SmartAlbum;
    // Other smart albums choose by themselves what they hold.
    const auto cameraRoll = library->collections(PhotoCollection::SmartAlbum, PhotoCollection::UserLibrary);
    if (isSmart && std::none_of(cameraRoll.begin(), cameraRoll.end(),
                       [&album](const auto &roll) { return roll.identifier == album->identifier; })) {
        fail(error, photoMalformedPath(3));
        return {};
    }
    setTypes(files);
    // For the camera roll no album is named: the asset is then created in the library alone.
    const QString identifier = library->createAsset(files, isSmart ? QString() : album->identifier, error);
    if (identifier.isNull())
        return {};
    // Comes after the creation, so a failure above leaves the old picture in place.
    if (existing)
        removeItemAtURL(existing);
    // The first file gives the readable part of the address, so files must not be empty.
    return url.deletingLastPathComponent().appendingPathComponent(
        m_groups ? photoAssetFolderName(identifier)
                 : photoAssetFileName(identifier, files.first().originalFileName));
}

// Copying and moving

Url KTPHFileManager::doCopyItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    return copyOrMoveAsset(true, url, toURL, error, progress);
}

Url KTPHFileManager::doMoveItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    const Library library = usableLibrary(error);
    if (!library)
        return {};
    // A collection with any other kind of target goes on to copyOrMoveAsset, which refuses it
    // because both ends must be assets.
    const bool isCollection = photoItemType(*library, url) == PhotoItemType::Collection;
    return isCollection && photoItemType(*library, toURL) == PhotoItemType::Collection
               ? moveCollection(library, url, toURL, error)
               : copyOrMoveAsset(false, url, toURL, error, progress);
}

Url KTPHFileManager::copyOrMoveAsset(
    bool copies, const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    const Library library = usableLibrary(error);
    if (!library)
        return {};
    // What can be moved is a whole asset folder when grouping, and otherwise a file in an album.
    // Single files inside an asset folder are refused.
    const PhotoItemType type = m_groups ? PhotoItemType::AssetFolder : PhotoItemType::AssetFile;
    if (photoItemType(*library, url) != type || photoItemType(*library, toURL) != type) {
        fail(error, photoMalformedPath(3));
        return {};
    }
    if (!m_groups && URLForURLWithDisplayNameAsLastComponent(toURL)) {
        fail(error, fileExists(toURL));
        return {};
    }
    const auto item = photoItem(*library, url, error);
    // Each lookup runs only if the one before succeeded, so the last result stands for all three
    // and the first error is kept.
    const auto from = item ? photoAlbum(*library, url, error) : std::nullopt;
    const auto to = from ? photoAlbum(*library, toURL, error) : std::nullopt;
    if (!to)
        return {};
    const QVariantMap attributes = m_groups ? QVariantMap() : doAttributesOfItem(url, error, progress);
    if (*error)
        return {};

    // With an unchanged name no content is copied. The target album takes up the same asset, and
    // for a copy no source album is named, so the asset stays there too. Within one album nothing
    // has to change.
    if (m_groups || attributes.value(KTNSFileDisplayName) == toURL.lastPathComponent()) {
        const bool isMoved = from->identifier == to->identifier ||
                             library->moveAsset(item->asset.identifier, copies ? QString() : from->identifier,
                                 to->identifier, error);
        // The address comes from the asset's identifier, so its last component survives the move
        // and only the parent differs.
        return isMoved ? toURL.deletingLastPathComponent().appendingPathComponent(url.lastPathComponent())
                       : Url();
    }

    // Pictures keep their names, so this becomes another one.
    if (!copies && !library->permitsRemovingContent(from->identifier)) {
        fail(error, Error::cocoa(CocoaError::FileWriteNoPermission, url.path()));
        return {};
    }
    const auto reading = KTNSProgress::downloadingURLProgress(url);
    const auto creating = KTNSProgress::uploadingURLProgress(toURL);
    progress->addSubprogress(reading);
    progress->addSubprogress(creating);
    QString path;
    Url created;
    // The contents are fetched for the local copy whose path they leave behind; the new asset is
    // made from that file.
    if (!contentsAtURL(url, error, &path, reading).isNull())
        created = urlForCreatingFileAtURL(toURL, Url::fromFilePath(path, false), attributes, error, creating);
    // The copy goes whether or not the creation worked. The path stays null when none was made.
    if (!path.isNull())
        FileManager::defaultManager().removeItem(path);
    // A move counts as done only when the original could be removed as well.
    return created && (copies || removeItemAtURL(url, error)) ? created : Url();
}

Url KTPHFileManager::moveCollection(const Library &library, const Url &url, const Url &toURL, Error *error) {
    const auto collection = photoCollection(*library, url, error);
    if (!collection)
        return {};
    const Url existing = URLForURLWithDisplayNameAsLastComponent(toURL);
    // A collection may keep its own name: finding itself under the wanted title isn't a conflict.
    if (existing && existing.path() != url.path()) {
        fail(error, fileExists(toURL));
        return {};
    }
    const Url fromParent = url.deletingLastPathComponent(), toParent = toURL.deletingLastPathComponent();
    // Null stands for the root here, so no error is passed.
    const auto from = photoCollection(*library, fromParent), to = photoCollection(*library, toParent);
    // Changing the parent needs a real folder on both sides, so nothing moves into or out of the
    // root. Renaming at the root still works, as both parents are equal there.
    if (fromParent.path() != toParent.path() && (!from || !to)) {
        fail(error, photoMalformedPath(2));
        return {};
    }
    const QString title = toURL.lastPathComponent();
    // A null title means that the name stays, and equal parent identifiers that the place does.
    const bool isMoved =
        library->changeCollection(collection->identifier, title == collection->title ? QString() : title,
            from ? from->identifier : QString(), to ? to->identifier : QString(), error);
    return isMoved ? toParent.appendingPathComponent(url.lastPathComponent()) : Url();
}

// Removing

bool KTPHFileManager::doRemoveItem(const Url &url, Error *error, const Progress &progress) {
    const Library library = usableLibrary(error);
    if (!library)
        return false;
    const PhotoItemType type = photoItemType(*library, url);
    if (type == PhotoItemType::Collection) {
        const auto collection = photoCollection(*library, url, error);
        if (!collection || !removeFromLibrary({}, collection->identifier, error, progress))
            return false;
        // Taken only after removeFromLibrary has returned. Held during its wait, the lock would
        // keep removePending from ever starting.
        const std::lock_guard lock(monitor());
        m_listings.remove(listingKey(url));
        return true;
    }
    if (type != PhotoItemType::AssetFile && type != PhotoItemType::AssetFolder)
        return fail(error, photoMalformedPath(3));
    const auto item = photoItem(*library, url, error);
    const auto album = item ? photoAlbum(*library, url, error) : std::nullopt;
    if (!album)
        return false;
    // Leaving an album is done at once, while a deletion from the library waits for its batch.
    return library->permitsRemovingContent(album->identifier)
               ? library->moveAsset(item->asset.identifier, album->identifier, {}, error)
               : removeFromLibrary(item->asset.identifier, {}, error, progress);
}

bool KTPHFileManager::removeFromLibrary(
    const QString &asset, const QString &collection, Error *error, const Progress &progress) {
    // Shared, because both this waiting thread and the background queue use it.
    const auto deletion = std::make_shared<Deletion>();
    deletion->asset = asset;
    deletion->collection = collection;
    deletion->progress = progress;
    {
        // Appending and setting the timer belong under one lock: a request is then either in the
        // list that removePending takes or has a timer set after it.
        const std::lock_guard lock(monitor());
        m_pendingDeletions.append(deletion);
        m_deleteTimer = MainLoop::shared().after(0.5, whileAlive(this, &KTPHFileManager::removePending));
    }
    // Blocks until removePending's work signals. The lock is released by now, as removePending
    // needs it, and the timer fires on the main loop, so waiting there would never end.
    deletion->done.wait();
    return !deletion->error || fail(error, deletion->error);
}

void KTPHFileManager::removePending() {
    QList<std::shared_ptr<Deletion>> deletions;
    {
        const std::lock_guard lock(monitor());
        // Empties the shared list in one step; requests that come later form the next batch.
        deletions.swap(m_pendingDeletions);
    }
    // Removing may take long, so it leaves the main loop free. The block holds the list and not
    // the manager, so it can finish without it.
    DispatchQueue::global()->async([deletions] {
        QStringList assets, collections;
        for (const auto &deletion : deletions) {
            // Canceled requests get their error now and are left out of the batch, while the
            // others go on.
            if (deletion->progress->isCanceled())
                deletion->error = Error::cocoa(CocoaError::UserCancelled);
            else
                (deletion->asset.isNull() ? collections : assets)
                    .append(deletion->asset.isNull() ? deletion->collection : deletion->asset);
        }
        Error error;
        const Library library = usableLibrary(&error);
        // When every request was canceled, the library isn't asked at all.
        const bool isDone = assets.isEmpty() && collections.isEmpty()
                                ? true
                                : library && library->remove(assets, collections, &error);
        // Each entry must be signaled, or its thread waits forever. The batch succeeds or fails as
        // a whole: if one of three is canceled and the removal fails, two get the library's error
        // and the third keeps UserCancelled.
        for (const auto &deletion : deletions) {
            if (!isDone && !deletion->error)
                deletion->error = error ? error : Error::cocoa(CocoaError::FileWriteUnknown);
            // Comes last, since the waiting thread reads the error as soon as it wakes.
            deletion->done.signal();
        }
    });
}
