// Labels: threads
#include "InHouseLibrary/Storage/KTPHFileManager.h"

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "Platform/Kernel/DispatchQueue.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>

namespace {
/// A photo library in memory. Identifiers hold a "/", as real ones do.
class SimulatedLibrary : public Object, public PhotoLibrary {
public:
    struct Place {
        PhotoCollection collection;
        QStringList content = {};
    };
    QList<Place> places;
    QHash<QString, PhotoAsset> assets;
    Authorization granted = Authorization::NotDetermined;
    int removals = 0;

    SimulatedLibrary() {
        addPlace("roll/0", PhotoCollection::SmartAlbum, "Recents");
        addPlace("best/0", PhotoCollection::SmartAlbum, "Favorites");
    }
    void addPlace(const QString &identifier, PhotoCollection::Kind kind, const QString &title) {
        places.append(Place{{identifier, kind, title}});
    }
    Place &place(const QString &identifier) {
        return *std::find_if(places.begin(), places.end(),
            [&](const Place &place) { return place.collection.identifier == identifier; });
    }
    const Place &place(const QString &identifier) const {
        return const_cast<SimulatedLibrary *>(this)->place(identifier);
    }
    void add(const QString &identifier, const QString &album, const QList<PhotoResource> &resources,
        const QString &name = {}) {
        assets.insert(identifier, {identifier, name, {}, {}, resources});
        place("roll/0").content.append(identifier);
        if (!album.isNull())
            place(album).content.append(identifier);
    }

    Error unavailabilityReason() const override { return {}; }
    Authorization authorization() const override { return granted; }
    QList<PhotoCollection> collections(
        PhotoCollection::Kind kind, PhotoCollection::Subtype subtype) const override {
        QList<PhotoCollection> found;
        for (const Place &place : places) {
            const bool isWanted =
                subtype == PhotoCollection::Any ||
                (subtype == PhotoCollection::UserLibrary && place.collection.identifier == "roll/0") ||
                (subtype == PhotoCollection::Favorites && place.collection.identifier == "best/0");
            if (place.collection.kind == kind && isWanted)
                found.append(place.collection);
        }
        return found;
    }
    QList<PhotoCollection> collectionsInFolder(const QString &folder) const override {
        QList<PhotoCollection> found;
        for (const QString &identifier : place(folder).content)
            found.append(place(identifier).collection);
        return found;
    }
    std::optional<PhotoCollection> collection(const QString &identifier) const override {
        for (const Place &place : places) {
            if (place.collection.identifier == identifier)
                return place.collection;
        }
        return std::nullopt;
    }
    QStringList containing(const QString &item) const {
        QStringList found;
        for (const Place &place : places) {
            if (place.content.contains(item))
                found.append(place.collection.identifier);
        }
        return found;
    }
    QStringList foldersContaining(const QString &collection) const override { return containing(collection); }
    QStringList albumsContaining(const QString &asset) const override { return containing(asset); }
    bool permitsRemovingContent(const QString &album) const override {
        return place(album).collection.kind == PhotoCollection::Album;
    }
    QList<PhotoAsset> assetsInAlbum(const QString &album) const override {
        QList<PhotoAsset> found;
        for (const QString &identifier : place(album).content)
            found.append(assets.value(identifier));
        return found;
    }
    std::optional<PhotoAsset> asset(const QString &identifier) const override {
        return assets.contains(identifier) ? std::optional(assets.value(identifier)) : std::nullopt;
    }

    QString newIdentifier() { return "new/" + QString::number(++m_count); }
    QString createAlbum(const QString &title, Error *) override {
        addPlace(newIdentifier(), PhotoCollection::Album, title);
        return places.last().collection.identifier;
    }
    QString createFolder(const QString &title, const QString &parent, Error *) override {
        addPlace(newIdentifier(), PhotoCollection::Folder, title);
        const QString identifier = places.last().collection.identifier;
        place(parent).content.append(identifier);
        return identifier;
    }
    QString createAsset(const QList<PhotoContents> &files, const QString &album, Error *) override {
        QList<PhotoResource> resources;
        for (const PhotoContents &file : files)
            resources.append({file.type, file.originalFileName, quint64(file.data.size())});
        const QString identifier = newIdentifier();
        add(identifier, album, resources);
        return identifier;
    }
    bool moveAsset(const QString &asset, const QString &from, const QString &to, Error *) override {
        if (!to.isNull())
            place(to).content.append(asset);
        if (!from.isNull())
            place(from).content.removeAll(asset);
        return true;
    }
    bool changeCollection(const QString &collection, const QString &title, const QString &from,
        const QString &to, Error *) override {
        if (!title.isNull())
            place(collection).collection.title = title;
        if (from != to) {
            place(from).content.removeAll(collection);
            place(to).content.append(collection);
        }
        return true;
    }
    bool remove(const QStringList &items, const QStringList &collections, Error *) override {
        ++removals;
        for (const QString &item : items + collections) {
            assets.remove(item);
            for (Place &place : places)
                place.content.removeAll(item);
        }
        places.removeIf(
            [&](const Place &place) { return collections.contains(place.collection.identifier); });
        return true;
    }
    bool writeResource(const QString &asset, const PhotoResource &resource, const QString &path,
        const Handler &handler, Error *error) override {
        return handler(0.5) && FileManager::defaultManager().writeFile(
                                   (asset + ':' + resource.originalFileName).toUtf8(), path, error);
    }
    QImage image(const QString &, const QSizeF &size, const Handler &, Error *) override {
        QImage image(size.toSize(), QImage::Format_RGB32);
        image.fill(Qt::red);
        return image;
    }

private:
    int m_count = 0;
};

class KTPHFileManagerTest : public testing::Test {
protected:
    void SetUp() override {
        ClassRegistry::shared().add("PhotoLibrary", [this] { return library; });
        library->addPlace("album/0", PhotoCollection::Album, "Holidays");
        library->addPlace("album/1", PhotoCollection::Album, "Holidays");
        library->addPlace("folder/0", PhotoCollection::Folder, "Years");
    }
    void TearDown() override { ClassRegistry::shared().remove("PhotoLibrary"); }

    static Url root() { return Url::fromString("photoslibrary:///"); }
    /// By readable names.
    Url at(const QString &path) {
        Url url = root();
        for (const QString &name : path.split('/')) {
            const Url item = store->URLForURLWithDisplayNameAsLastComponent(url.appendingPathComponent(name));
            url = item ? item : url.appendingPathComponent(name);
        }
        return url;
    }
    QStringList list(const Url &folder) {
        KTNSFileManager::AttributesList items;
        QStringList names;
        store->contentsOfDirectoryAtURL(folder, nullptr, &items);
        for (const QVariantMap &item : items)
            names.append(item.value(KTNSFileDisplayName).toString());
        return names;
    }
    QStringList list(const QString &folder) { return list(at(folder)); }
    /// Runs what has to be off the main thread.
    template <typename Work>
    static void inBackground(const std::vector<Work> &works) {
        std::atomic<size_t> done = 0;
        for (const Work &work : works)
            DispatchQueue::global()->async([&done, &work] {
                work();
                ++done;
            });
        EXPECT_TRUE(MainLoop::shared().runUntil([&] { return done == works.size(); }, 20));
    }

    const std::shared_ptr<SimulatedLibrary> library = make<SimulatedLibrary>();
    const std::shared_ptr<KTPHFileManager> store = make<KTPHFileManager>();
};

using Resource = PhotoResource;
} // namespace

TEST_F(KTPHFileManagerTest, ShowsAlbumsAndWhatTheyHold) {
    library->add("a/L0", "album/0",
        {{Resource::Photo, "IMG_1.HEIC"}, {Resource::PairedVideo, "IMG_1.MOV"}, {7, "Adjustments.plist"},
            {Resource::FullSizePhoto, "FullSizeRender.jpg"}},
        "IMG_1.HEIC");
    library->add("b#/L0", "album/0", {{Resource::Photo, "IMG_1.HEIC"}, {Resource::PairedVideo, "IMG_1.MOV"}});
    library->add("c", "album/0", {{Resource::Video, "50%.mov"}});
    EXPECT_EQ(list(root()), QStringList({"Holidays", "Holidays 2", "Recents", "Favorites", "Years"}));
    EXPECT_EQ(list("Holidays"),
        QStringList({"IMG_1.HEIC", "IMG_1.MOV", "IMG_1E.JPG", "IMG_1 2.HEIC", "IMG_1 2.MOV", "50%.mov"}));
    EXPECT_EQ(list("Holidays 2"), QStringList());
    for (const auto &[name, text] : std::vector<std::pair<QString, QByteArray>>{
             {"IMG_1E.JPG", "a/L0:FullSizeRender.jpg"}, {"IMG_1 2.MOV", ""}, {"50%.mov", "c:50%.mov"}}) {
        const Url url = at("Holidays/" + name);
        EXPECT_TRUE(store->fileExistsAtURL(url));
        EXPECT_EQ(store->attributesOfItemAtURL(url).value(KTNSFileDisplayName), name);
        if (!text.isEmpty())
            EXPECT_EQ(store->contentsAtURL(url).toByteArray(), text);
    }
    EXPECT_FALSE(store->fileExistsAtURL(at("Holidays/none.jpg")));
    EXPECT_EQ(store->thumbnailForURL(at("Holidays/50%.mov"), {3, 2}).size(), QSize(3, 2));

    store->setHideAssociatedRepresentations(true);
    EXPECT_EQ(list("Holidays"), QStringList({"IMG_1.HEIC", "IMG_1E.JPG", "IMG_1 2.HEIC", "50%.mov"}));
    store->setGroupRepresentationsInDirectories(true);
    EXPECT_EQ(list("Holidays").first(), "IMG_1.HEIC.phasset");
    EXPECT_EQ(list("Holidays/IMG_1.HEIC.phasset"), QStringList({"IMG_1.HEIC", "IMG_1.MOV", "IMG_1E.JPG"}));
    EXPECT_EQ(
        store->contentsAtURL(at("Holidays/IMG_1.HEIC.phasset/IMG_1.MOV")).toByteArray(), "a/L0:IMG_1.MOV");
}

TEST_F(KTPHFileManagerTest, MakesRenamesAndMovesItems) {
    Error error;
    EXPECT_TRUE(store->createDirectoryAtURL(at("New"), false));
    EXPECT_TRUE(store->createDirectoryAtURL(at("Years/2026"), false));
    EXPECT_EQ(library->place("new/1").collection.kind, PhotoCollection::Album);
    EXPECT_EQ(list("Years"), QStringList{"2026"});
    EXPECT_FALSE(store->createDirectoryAtURL(at("New/inside"), false, {}, &error));
    EXPECT_EQ(error.code(), UrlError::UnsupportedURL);
    EXPECT_TRUE(store->moveItemAtURL(at("New"), root().appendingPathComponent("Newer")));
    EXPECT_TRUE(store->moveItemAtURL(at("Newer"), root().appendingPathComponent("newer")));
    EXPECT_FALSE(store->moveItemAtURL(at("newer"), root().appendingPathComponent("Years"), &error));
    EXPECT_EQ(error.code(), CocoaError::FileWriteFileExists);

    const Url made = store->urlForCreatingFileAtURL(at("newer/a.jpg"), MappedFile("x"));
    EXPECT_EQ(store->attributesOfItemAtURL(made).value(KTNSFileDisplayName), "a.jpg");
    EXPECT_FALSE(
        store->createFileAtURL(at("newer").appendingPathComponent("a.jpg"), MappedFile("y"), {}, &error));
    EXPECT_EQ(error.code(), CocoaError::FileWriteFileExists);
    EXPECT_TRUE(store->createFileAtURL(
        at("newer").appendingPathComponent("a.jpg"), MappedFile("yy"), {{KTNSFileVersion, 1}}));
    EXPECT_EQ(list("newer"), QStringList{"a.jpg"});
    EXPECT_EQ(store->attributesOfItemAtURL(at("newer/a.jpg")).value(FileAttribute::size), 2);
    EXPECT_FALSE(store->createFileAtURL(at("Favorites").appendingPathComponent("b.jpg"), MappedFile("x")));
    EXPECT_TRUE(store->createFileAtURL(at("Recents").appendingPathComponent("b.jpg"), MappedFile("x")));

    EXPECT_TRUE(store->copyItemAtURL(at("newer/a.jpg"), at("Holidays").appendingPathComponent("a.jpg")));
    EXPECT_TRUE(store->moveItemAtURL(at("newer/a.jpg"), at("Holidays 2").appendingPathComponent("c.jpg")));
    EXPECT_EQ(list("newer"), QStringList());
    EXPECT_EQ(list("Holidays"), QStringList{"a.jpg"});
    EXPECT_EQ(list("Holidays 2"), QStringList{"c.jpg"});

    const QTemporaryDir folder;
    const QString live = folder.filePath("x.phasset");
    FileManager::defaultManager().createFolder(live, true);
    for (const char *name : {"l.dng", "l.jpg", "l.mov"})
        FileManager::defaultManager().writeFile("x", live + '/' + name);
    EXPECT_TRUE(store->createFileAtURL(at("newer").appendingPathComponent("l.jpg"), Url::fromFilePath(live)));
    QMap<QString, int> types;
    const PhotoAsset newest = library->assetsInAlbum("new/1").last();
    for (const PhotoResource &resource : newest.resources)
        types.insert(resource.originalFileName, resource.type);
    const QMap<QString, int> expected = {
        {"l.dng", Resource::AlternatePhoto}, {"l.jpg", Resource::Photo}, {"l.mov", Resource::PairedVideo}};
    EXPECT_EQ(types, expected);
}

TEST_F(KTPHFileManagerTest, DeletesInOneStepWhatIsDeletedTogether) {
    for (const char *name : {"1", "2", "3"})
        library->add(name, "album/0", {{Resource::Photo, QString(name) + ".jpg"}});
    EXPECT_TRUE(store->removeItemAtURL(at("Holidays/1.jpg")));
    EXPECT_EQ(list("Holidays"), QStringList({"2.jpg", "3.jpg"}));
    EXPECT_EQ(library->assets.size(), 3);

    const Url first = at("Recents/1.jpg"), second = at("Recents/2.jpg"), album = at("Holidays 2");
    inBackground(std::vector<std::function<void()>>{
        [&] { EXPECT_TRUE(store->removeItemAtURL(first)); },
        [&] { EXPECT_TRUE(store->removeItemAtURL(second)); },
        [&] { EXPECT_TRUE(store->removeItemAtURL(album)); },
    });
    EXPECT_EQ(library->removals, 1);
    EXPECT_EQ(library->assets.keys(), QStringList{"3"});
    EXPECT_EQ(list(root()), QStringList({"Holidays", "Recents", "Favorites", "Years"}));
    Error error;
    EXPECT_FALSE(store->removeItemAtURL(root(), &error));
    EXPECT_EQ(error.code(), CocoaError::FileWriteNoPermission);
}

TEST_F(KTPHFileManagerTest, NeedsALibraryAndLeaveToUseIt) {
    const auto expectRefusal = [this] {
        Error error;
        EXPECT_FALSE(store->contentsOfDirectoryAtURL(root(), &error));
        EXPECT_EQ(error, Error::url(UrlError::NoPermissionsToReadFile));
        EXPECT_FALSE(
            store->createFileAtURL(root().appendingPathComponent("a/b"), MappedFile("x"), {}, &error));
        EXPECT_FALSE(store->fileExistsAtURL(root(), &error));
        EXPECT_EQ(error, Error::url(UrlError::NoPermissionsToReadFile));
    };
    library->granted = PhotoLibrary::Authorization::Limited;
    expectRefusal();
    ClassRegistry::shared().remove("PhotoLibrary");
    expectRefusal();
    EXPECT_FALSE(KTPHFileManager::URLForCameraRoll());
}
