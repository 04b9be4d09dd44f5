#include "Tests/Support/FileManagerContract.h"

#include <QTemporaryDir>

#include <map>

namespace {
/// What many services are like: items are addressed by identifiers, and new ones get theirs from the store.
class IdentifierStore : public KTNSFileManager {
public:
    bool areFileNamesGloballyUnique() const override { return true; }

protected:
    struct Item {
        QString folder;
        QVariantMap attributes;
        QByteArray contents;
    };

    Url doCreateDirectory(const Url &url, bool withIntermediateDirectories, const QVariantMap &attributes,
        Error *error, const Progress &progress) override {
        return withIntermediateDirectories
                   ? KTNSFileManager::doCreateDirectory(url, true, attributes, error, progress)
                   : place(newIdentifier(), {{}, {{FileAttribute::type, FileAttribute::typeDirectory}}, {}},
                         url, error);
    }
    Url doCreateFileWithContents(const Url &url, const MappedFile &contents, const QVariantMap &attributes,
        Error *error, const Progress &) override {
        const std::lock_guard lock(monitor());
        const Url existing = URLForURLWithDisplayNameAsLastComponent(url);
        if (existing && (!attributes.contains(KTNSFileVersion) ||
                            FileAttribute::isFolder(find(existing, error)->attributes))) {
            fail(error, Error::cocoa(CocoaError::FileWriteFileExists));
            return {};
        }
        const QByteArray bytes = contents.toByteArray();
        const QVariantMap described = {
            {FileAttribute::type, FileAttribute::typeRegular}, {FileAttribute::size, bytes.size()}};
        return place(
            existing ? existing.lastPathComponent() : newIdentifier(), {{}, described, bytes}, url, error);
    }
    Url doMoveItem(const Url &url, const Url &toURL, Error *error, const Progress &) override {
        const auto item = find(url, error);
        return item ? place(identifierOf(url), *item, toURL, error) : Url();
    }
    bool doRemoveItem(const Url &url, Error *error, const Progress &) override {
        const std::lock_guard lock(monitor());
        return find(url, error) && m_items.erase(identifierOf(url)) > 0;
    }
    std::optional<QStringList> doContentsOfDirectory(
        const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &) override {
        const std::lock_guard lock(monitor());
        if (!find(url, error))
            return std::nullopt;
        QStringList names;
        for (const auto &[identifier, item] : m_items) {
            if (item.folder != identifierOf(url) || identifier == "/")
                continue;
            names.append(identifier);
            if (contentsAttributes)
                contentsAttributes->append(item.attributes);
        }
        return names;
    }
    QVariantMap doAttributesOfItem(const Url &url, Error *error, const Progress &) override {
        const auto item = find(url, error);
        return item ? item->attributes : QVariantMap();
    }
    MappedFile doContents(
        const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &) override {
        const auto item = find(url, error);
        if (!item || FileAttribute::isFolder(item->attributes))
            return {};
        if (cacheAbsolutePath) {
            *cacheAbsolutePath = tempPathForURL(url);
            FileManager::defaultManager().writeFile(item->contents, *cacheAbsolutePath);
        }
        return MappedFile(item->contents);
    }

private:
    static QString identifierOf(const Url &url) { return url.lastPathComponent(); }
    QString newIdentifier() { return "id" + QString::number(++m_count); }
    std::optional<Item> find(const Url &url, Error *error) const {
        const std::lock_guard lock(monitor());
        const auto item = m_items.find(identifierOf(url));
        if (item != m_items.end())
            return item->second;
        fail(error, Error::cocoa(CocoaError::FileNoSuchFile));
        return std::nullopt;
    }
    /// Puts an item where the URL, whose last component is a readable name, wants it.
    Url place(const QString &identifier, Item item, const Url &url, Error *error) {
        const std::lock_guard lock(monitor());
        const Url folder = url.deletingLastPathComponent();
        if (!find(folder, error))
            return {};
        item.folder = identifierOf(folder);
        item.attributes.insert(KTNSFileName, identifier);
        item.attributes.insert(KTNSFileDisplayName, url.lastPathComponent());
        m_items[identifier] = item;
        return folder.appendingPathComponent(identifier, FileAttribute::isFolder(item.attributes));
    }

    /// Guarded by the monitor.
    std::map<QString, Item> m_items = {
        {"/", {{}, {{FileAttribute::type, FileAttribute::typeDirectory}}, {}}}};
    std::atomic<int> m_count = 0;
};

TEST(KTNSFileManagerNamesTest, StoresOfIdentifiersKeepTheContract) {
    expectFileManagerContract([] {
        return StoreUnderTest{make<IdentifierStore>(), Url::fromString("service://user@host/"),
            StoreUnderTest::RefusesCopy | StoreUnderTest::RefusesAttributes |
                StoreUnderTest::RefusesFileSystem};
    });
}

TEST(KTNSFileManagerNamesTest, ReadableNamesMatchLooselyWhereNoneIsExact) {
    const auto store = make<IdentifierStore>();
    const Url root = Url::fromString("service://host/");
    const Url folder = store->urlForCreatingDirectoryAtURL(root.appendingPathComponent("Memos"), false);
    const Url lower = store->urlForCreatingFileAtURL(folder.appendingPathComponent("memo"), MappedFile("x"));
    const auto find = [&](const QString &path, bool containsFileNames) {
        return store->URLForURLWithDisplayNames(Url::fromString("service://host" + path), containsFileNames)
            .path();
    };
    EXPECT_EQ(find("/MEMOS/Memo", false), lower.path());
    EXPECT_EQ(find("/memos/new/memo", false), folder.path() + "/new/memo");
    EXPECT_EQ(find(lower.path(), true), lower.path());
    EXPECT_EQ(find("/Memos/", false), folder.path());
    EXPECT_EQ(store->URLForURLWithDisplayNameAsLastComponent(folder.appendingPathComponent("MEMO")), lower);
    Error error;
    EXPECT_TRUE(
        store->URLForURLWithDisplayNameAsLastComponent(folder.appendingPathComponent("x"), &error).isNull());
    EXPECT_FALSE(error);
    EXPECT_TRUE(store->URLForURLWithDisplayNameAsLastComponent(folder.appendingPathComponent("x/y"), &error)
                    .isNull());
    EXPECT_TRUE(error);
    EXPECT_EQ(store->URLWithDisplayNamesForURL(lower).path(), "/Memos/memo");
}
} // namespace
