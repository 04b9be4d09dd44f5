// Labels: threads
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Storage/KTNSFileManagerObservable.h"
#include "InHouseLibrary/Storage/KTNSFileSystemWalker.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerLocal.h"
#include "InHouseLibrary/Storage/Transfers/KTNSURLSessionRestorationManager.h"
#include "Tests/Support/FileManagerContract.h"

#include <QTemporaryDir>

namespace {
/// A store that can neither copy nor make parents: the base class does it.
class PlainStore : public KTNSFileManagerLocal {
public:
    QString unreadable;
    /// Why no folder can be made.
    Error refusal;
    QStringList triedFolders;

protected:
    Url doCreateDirectory(const Url &url, bool withIntermediateDirectories, const QVariantMap &attributes,
        Error *error, const Progress &progress) override {
        if (withIntermediateDirectories)
            return KTNSFileManager::doCreateDirectory(url, true, attributes, error, progress);
        triedFolders.append(url.lastPathComponent());
        if (!refusal)
            return KTNSFileManagerLocal::doCreateDirectory(url, false, attributes, error, progress);
        fail(error, refusal);
        return {};
    }
    Url doCreateFileFromURL(const Url &url, const Url &contentsFromURL, const QVariantMap &attributes,
        Error *error, const Progress &progress) override {
        return KTNSFileManager::doCreateFileFromURL(url, contentsFromURL, attributes, error, progress);
    }
    Url doCreateFileWithContents(const Url &url, const MappedFile &contents, const QVariantMap &attributes,
        Error *error, const Progress &progress) override {
        const std::lock_guard lock(monitor());
        if (attributes.contains(KTNSFileVersion) || !doFileExists(url, error, progress))
            return KTNSFileManagerLocal::doCreateFileWithContents(url, contents, attributes, error, progress);
        fail(error, Error::cocoa(CocoaError::FileWriteFileExists));
        return {};
    }
    Url doCopyItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) override {
        return urlForCopyingItemAtURLCreatingItemAtURL(url, toURL, error, progress);
    }
    MappedFile doContents(
        const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &progress) override {
        if (url.lastPathComponent() != unreadable)
            return KTNSFileManagerLocal::doContents(url, error, cacheAbsolutePath, progress);
        setError(error);
        return {};
    }
};

/// Takes files of any name.
class Sender : public KTNSFileManager {
public:
    QString sent;

protected:
    Url doCreateFileFromURL(
        const Url &url, const Url &contentsFromURL, const QVariantMap &, Error *, const Progress &) override {
        sent = contentsFromURL.standardized().path();
        return FileManager::defaultManager().contentsOfFile(sent) == "1" ? url : Url();
    }
};

class KTNSFileManagerTest : public testing::Test {
protected:
    void SetUp() override {
        store->setBaseURL(Url::fromFilePath(folder.path(), true));
        for (const char *name : {"from/1", "from/2", "from/inner/3"})
            store->createDirectoryAtURL(at(name).deletingLastPathComponent(), true),
                store->createFileAtURL(at(name), MappedFile("x"));
    }
    Url at(const QString &path) const { return Url::fromString("any:///" + path); }
    QStringList items(const QString &path) {
        QStringList result = FileManager::defaultManager().subpaths(folder.filePath(path));
        result.sort();
        return result;
    }

    QTemporaryDir folder;
    const std::shared_ptr<PlainStore> store = make<PlainStore>();
    Error error;
};

TEST_F(KTNSFileManagerTest, CopiesByReadingAndCreating) {
    const auto progress = KTNSProgress::progress();
    EXPECT_TRUE(store->copyItemAtURL(at("from/"), at("to/"), &error, progress));
    EXPECT_TRUE(progress->isComplete());
    EXPECT_EQ(items("to"), (QStringList{"1", "2", "inner", "inner/3"}));
    EXPECT_TRUE(store->copyItemAtURL(at("from/"), at("again/"), &error));
    // One that fails doesn't stop the others.
    store->unreadable = "2";
    EXPECT_FALSE(store->copyItemAtURL(at("from/"), at("most/"), &error));
    EXPECT_TRUE(error.is(KTNSFileManagerErrorDomain, KTNSFileManagerNotImplemented));
    EXPECT_EQ(items("most"), (QStringList{"1", "inner", "inner/3"}));
}

TEST_F(KTNSFileManagerTest, KeepsTheContractWithWhatOthersAreMadeOf) {
    int count = 0;
    expectFileManagerContract([&] {
        const auto plain = make<PlainStore>();
        const QString base = folder.filePath("store" + QString::number(++count));
        FileManager::defaultManager().createFolder(base, false);
        plain->setBaseURL(Url::fromFilePath(base, true));
        return StoreUnderTest{plain, at("")};
    });
}

TEST_F(KTNSFileManagerTest, MakesParentsOnlyWhereTheyAreMissing) {
    store->triedFolders.clear();
    store->refusal = Error::url(UrlError::UserAuthenticationRequired);
    EXPECT_FALSE(store->createDirectoryAtURL(at("a/b/c/"), true, {}, &error));
    EXPECT_EQ(error, store->refusal);
    EXPECT_EQ(store->triedFolders, QStringList{"c"});
    store->refusal = {};
    EXPECT_TRUE(store->createDirectoryAtURL(at("a/b/c/"), true, {}, &error));
    EXPECT_EQ(store->triedFolders, (QStringList{"c", "c", "b", "a", "b", "c"}));
}

TEST_F(KTNSFileManagerTest, SendsDataByWayOfAFileOfItsOwn) {
    EXPECT_TRUE(store->urlForCreatingFileAtURLCreatingURLWithContents(at("a/x"), MappedFile("1")).isNull());
    EXPECT_TRUE(store->urlForCreatingFileAtURLCreatingURLWithContents(at("x"), MappedFile("1")));
    EXPECT_TRUE(store->urlForCreatingFileAtURLCreatingURLWithContents(at("inner/x"), MappedFile()).isNull());
    const QString sent = KTNSURLSessionRestorationManager::temporaryFolderURL().path();
    EXPECT_EQ(FileManager::defaultManager().subpaths(sent).filter("/x").size(), 3);
    // The store may allow longer names than this device, and any character in them.
    for (const QString &name : {QString(250, QChar(0x96F2)), u"..%2F..%2Foutside"_s}) {
        const auto sender = make<Sender>();
        EXPECT_TRUE(sender->urlForCreatingFileAtURLCreatingURLWithContents(
            Url::fromString("any:///" + percentEncoded(name, UrlCharacters::path + '%')), MappedFile("1")));
        EXPECT_TRUE(sender->sent.startsWith(sent + '/'));
    }
}

TEST_F(KTNSFileManagerTest, WalksAsDeepAsAllowed) {
    const auto walk = [&](const QString &path, quint64 depth) {
        KTNSFileSystemWalker walker(store, at(path), depth);
        QStringList result;
        while (const Url url = walker.nextFileAndAttributes())
            result.append(url.lastPathComponent());
        return result;
    };
    EXPECT_EQ(walk("from/", 0), QStringList{"from"});
    EXPECT_EQ(walk("from/1", 1), QStringList{"1"});
    EXPECT_EQ(walk("none", 1), QStringList());
    EXPECT_THAT(walk("from/", 1), testing::UnorderedElementsAre("from", "1", "2", "inner"));
    EXPECT_THAT(walk("from/", 2), testing::UnorderedElementsAre("from", "1", "2", "inner", "3"));
}

TEST_F(KTNSFileManagerTest, AnotherStoreIsUsedUnderAPolicy) {
    class Policy : public KTNSFileManagerObservableDelegate {
    public:
        bool canAccessItemAtURL(Manager *, const Url &url, Error *error) override {
            return !url.path().contains("secret") || fail(error, Error::cocoa(CocoaError::FileLocking));
        }
        bool shouldRemoveItemAtURL(Manager *, const Url &) override { return false; }
        void didCopyItemAtURL(Manager *, const Url &from, const Url &to) override {
            copied.append(from.lastPathComponent() + to.lastPathComponent());
        }
        /// Goes while the operation runs.
        bool shouldMoveItemAtURL(Manager *, const Url &, const Url &) override {
            owner->reset();
            return true;
        }
        void didMoveItemAtURL(Manager *, const Url &, const Url &) override { ADD_FAILURE(); }
        QStringList copied;
        std::shared_ptr<Policy> *owner = nullptr;
    };
    auto policy = std::make_shared<Policy>();
    policy->owner = &policy;
    const auto manager = KTNSFileManagerObservable::fileManagerWithFileManager(store, policy);
    EXPECT_TRUE(manager->copyItemAtURL(at("from/1"), at("3"), &error));
    EXPECT_FALSE(manager->copyItemAtURL(at("from/1"), at("secret"), &error));
    EXPECT_EQ(error.code(), CocoaError::FileLocking);
    EXPECT_FALSE(manager->copyItemAtURL(at("none"), at("4"), &error));
    EXPECT_EQ(policy->copied, QStringList{"13"});
    const auto progress = KTNSProgress::progress();
    EXPECT_FALSE(manager->removeItemAtURL(at("3"), &error, progress));
    EXPECT_TRUE(error.is("KTNSFileManagerObservable", 0));
    EXPECT_EQ(progress->error(), error);
    EXPECT_TRUE(manager->moveItemAtURL(at("3"), at("4"), &error));
    EXPECT_TRUE(manager->removeItemAtURL(at("4"), &error));

    int count = 0;
    expectFileManagerContract([&] {
        const auto inner = make<KTNSFileManagerLocal>();
        inner->setBaseURL(Url::fromFilePath(folder.filePath("store" + QString::number(++count)), true));
        inner->createDirectoryAtURL(at(""), false);
        return StoreUnderTest{
            KTNSFileManagerObservable::fileManagerWithFileManager(inner, policy), at(""), 0, "../from/1"};
    });
}

TEST_F(KTNSFileManagerTest, NamesLocalCopiesByTheirUrl) {
    const auto name = [&](const QString &url) { return store->uniqueFileNameForURL(Url::fromString(url)); };
    EXPECT_EQ(name("s://u@h1.h2.h3/a/b.txt"), "s_h1_h2_h3_u__a_b.txt");
    EXPECT_EQ(name("s://h/" + QString(250, 'x')).size(), 255);
    EXPECT_EQ(name("s://h/" + QString(251, 'x')).size(), 4 + 32);
    QSet<QString> names;
    const QStringList urls = {"s://h/a/b.txt", "s://h/a_b.txt", "s://h/a:b.txt", "s://h:1/a/b.txt"};
    for (const QString &url : urls)
        names.insert(name(url));
    EXPECT_EQ(names.size(), urls.size());
    EXPECT_EQ(KTNSFileManager::mimeTypeForFileExtensionAtPath("/a.jpg"), "image/jpeg");
    EXPECT_EQ(KTNSFileManager::fileExtensionForUTI(KTNSFileManager::UTIForMIMEType("image/jpeg")), "jpg");
    EXPECT_EQ(KTNSFileManager::mimeTypeForFileExtensionAtPath("/a"), "binary/octet-stream");
}

TEST(KTNSFileManagerBaseTest, ImplementsNothing) {
    const auto manager = KTNSFileManager::defaultManager();
    EXPECT_EQ(manager, KTNSFileManager::defaultManager());
    const auto progress = KTNSProgress::progress();
    Error error;
    EXPECT_FALSE(manager->fileExistsAtURL(Url::fromString("any:///x"), &error, progress));
    EXPECT_TRUE(error.is(KTNSFileManagerErrorDomain, KTNSFileManagerNotImplemented));
    EXPECT_EQ(progress->error(), error);
    // The root is never made, which is no success.
    const auto creation = KTNSProgress::progress();
    EXPECT_FALSE(manager->createDirectoryAtURL(Url::fromString("any:///"), true, {}, &error, creation));
    EXPECT_FALSE(creation->isComplete());
    EXPECT_EQ(creation->error(), error);
}
} // namespace
