/*
 * Checks the RAR file manager against a simulated reader, so no real archive is needed. The store
 * gets its reader from the shared class registry under the name "RarArchive"; a listing or a read
 * then goes through the reader's entriesAtPath() or extractEntry(), and the reader's errors have
 * to come back unchanged. The first test registers the reader, makes the store and unregisters the
 * reader again. The second relies on that, since it expects a store that finds no reader and
 * behaves like an empty archive.
 */
#include "InHouseLibrary/Storage/Archives/KTNSFileManagerRAR.h"

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"

#include <gtest/gtest.h>

namespace {
/// Has /a.txt, /folder/b.txt and, twice, /folder/twice.
class SimulatedReader : public Object, public RarArchive {
public:
    // The store chooses the key under which it wants to find names, so it has to set it before it
    // asks for entries; entriesAtPath() builds its maps with it.
    void setFileNameKey(const QString &key) override { m_key = key; }
    std::optional<QList<QVariantMap>> entriesAtPath(
        const QString &path, bool includingHidden, Error *error) override {
        EXPECT_TRUE(includingHidden);
        // Folders are listed under a path with a slash at the end only. The store has to add the
        // slash to "/folder" itself, or the lookup fails with code 7.
        const QHash<QString, QStringList> entries = {
            {"/", {"a.txt", "folder"}},
            {"/folder/", {"b.txt", "twice", "twice"}},
            {"/folder/b.txt", {"b.txt"}},
            {"/folder/twice", {"twice", "twice"}},
        };
        if (!entries.contains(path)) {
            fail(error, Error("Reader", 7));
            return std::nullopt;
        }
        QList<QVariantMap> list;
        for (const QString &name : entries.value(path))
            list.append({{m_key, name}});
        return list;
    }
    bool extractEntry(const QString &path, const Url &toURL, Error *error) override {
        // What a broken archive leaves behind.
        FileManager::defaultManager().writeFile(path.toUtf8(), toURL.path());
        return path == "/folder/b.txt" || fail(error, Error("Reader", 8));
    }

protected:
    void open(const Url &url) override { EXPECT_EQ(url.path(), "/x/archive.rar"); }

private:
    QString m_key;
};

Url at(const QString &path) {
    return Url::fromString("rar://" + path);
}
} // namespace

TEST(KTNSFileManagerRARTest, ShowsAnArchiveThatCanOnlyBeRead) {
    ClassRegistry::shared().add("RarArchive", [] { return make<SimulatedReader>(); });
    const auto store = KTNSFileManagerRAR::managerForArchiveAtURL(Url::fromFilePath("/x/archive.rar", false));
    // From here on the store has to manage with the reader it already has.
    ClassRegistry::shared().remove("RarArchive");

    const QStringList names = {"b.txt", "twice", "twice"};
    KTNSFileManager::AttributesList attributes;
    EXPECT_EQ(store->contentsOfDirectoryAtURL(at("/folder"), nullptr, &attributes), names);
    EXPECT_EQ(store->contentsOfDirectoryAtURL(at("/folder/")), names);
    EXPECT_EQ(attributes.size(), 3);
    EXPECT_EQ(store->attributesOfItemAtURL(at("/folder/b.txt")).value(KTNSFileName), "b.txt");
    // The reader answers with two entries for this path, and the store gives no attributes rather
    // than those of one of them.
    EXPECT_TRUE(store->attributesOfItemAtURL(at("/folder/twice")).isEmpty());
    Error error;
    EXPECT_FALSE(store->contentsOfDirectoryAtURL(at("/none"), &error));
    EXPECT_EQ(error, Error("Reader", 7));

    QString path;
    EXPECT_EQ(store->contentsAtURL(at("/folder/b.txt"), &error, &path).toByteArray(), "/folder/b.txt");
    EXPECT_EQ(FileManager::defaultManager().contentsOfFile(path), "/folder/b.txt");
    // Taken before the failing read, to show that the file which the reader leaves for /a.txt is
    // gone afterwards.
    const auto contents =
        FileManager::defaultManager().contentsOfFolder(KTNSFileManager::pathForTemporaryDirectory());
    EXPECT_TRUE(store->contentsAtURL(at("/a.txt"), &error, &path).isNull());
    EXPECT_EQ(error, Error("Reader", 8));
    EXPECT_EQ(FileManager::defaultManager().contentsOfFolder(KTNSFileManager::pathForTemporaryDirectory()),
        contents);

    const auto progress = KTNSProgress::progress();
    // No error pointer is given here, so the progress is the one place where the reason can be
    // found.
    EXPECT_FALSE(store->removeItemAtURL(at("/a.txt"), nullptr, progress));
    EXPECT_TRUE(progress->error().is(KTNSFileManagerRARErrorDomain, KTNSFileManagerRARReadOnly));
    EXPECT_FALSE(store->createDirectoryAtURL(at("/new"), true));
    EXPECT_FALSE(store->createFileAtURL(at("/new"), MappedFile("x"), {}, &error));
    EXPECT_TRUE(error.is(KTNSFileManagerRARErrorDomain, KTNSFileManagerRARReadOnly));
}

TEST(KTNSFileManagerRARTest, IsEmptyWithoutAReader) {
    const auto store = KTNSFileManagerRAR::managerForArchiveAtURL(Url::fromFilePath("/x/archive.rar", false));
    Error error;
    EXPECT_EQ(store->contentsOfDirectoryAtURL(at("/"), &error), QStringList());
    EXPECT_FALSE(error);
    EXPECT_TRUE(store->attributesOfItemAtURL(at("/a.txt")).isEmpty());
    EXPECT_TRUE(store->contentsAtURL(at("/a.txt")).isNull());
}
