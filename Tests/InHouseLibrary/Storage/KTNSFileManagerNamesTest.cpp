#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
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
                         url, error, progress);
    }
    Url doCreateFileWithContents(const Url &url, const MappedFile &contents, const QVariantMap &attributes,
        Error *error, const Progress &progress) override {
        const Url existing = URLForURLWithDisplayNameAsLastComponent(url);
        if (existing && !attributes.contains(KTNSFileVersion))
            return finish(Url(), CocoaError::FileWriteFileExists, error, progress);
        const QByteArray bytes = contents.toByteArray();
        const QVariantMap described = {
            {FileAttribute::type, FileAttribute::typeRegular}, {FileAttribute::size, bytes.size()}};
        return place(existing ? existing.lastPathComponent() : newIdentifier(), {{}, described, bytes}, url,
            error, progress);
    }
    Url doMoveItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) override {
        const auto item = m_items.find(identifierOf(url));
        return item == m_items.end() ? finish(Url(), CocoaError::FileNoSuchFile, error, progress)
                                     : place(item->first, item->second, toURL, error, progress);
    }
    bool doRemoveItem(const Url &url, Error *error, const Progress &progress) override {
        const bool removed = m_items.erase(identifierOf(url)) > 0;
        return finish(removed, removed ? 0 : CocoaError::FileNoSuchFile, error, progress);
    }
    std::optional<QStringList> doContentsOfDirectory(
        const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) override {
        if (!isFolder(identifierOf(url)))
            return finish(std::optional<QStringList>(), CocoaError::FileNoSuchFile, error, progress);
        QStringList names;
        AttributesList items;
        for (const auto &[identifier, item] : m_items) {
            if (item.folder != identifierOf(url) || identifier == "/")
                continue;
            names.append(identifier);
            items.append(item.attributes);
        }
        if (contentsAttributes)
            *contentsAttributes = items;
        return finish(std::optional(names), 0, error, progress);
    }
    QVariantMap doAttributesOfItem(const Url &url, Error *error, const Progress &progress) override {
        const auto item = m_items.find(identifierOf(url));
        return item == m_items.end() ? finish(QVariantMap(), CocoaError::FileNoSuchFile, error, progress)
                                     : finish(item->second.attributes, 0, error, progress);
    }
    MappedFile doContents(
        const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &progress) override {
        const auto item = m_items.find(identifierOf(url));
        if (item == m_items.end() || isFolder(item->first))
            return finish(MappedFile(), CocoaError::FileNoSuchFile, error, progress);
        if (cacheAbsolutePath) {
            *cacheAbsolutePath = tempPathForURL(url);
            FileManager::defaultManager().writeFile(item->second.contents, *cacheAbsolutePath);
        }
        return finish(MappedFile(item->second.contents), 0, error, progress);
    }

private:
    static QString identifierOf(const Url &url) { return url.lastPathComponent(); }
    QString newIdentifier() { return "id" + QString::number(++m_count); }
    bool isFolder(const QString &identifier) const {
        const auto item = m_items.find(identifier);
        return item != m_items.end() && FileAttribute::isFolder(item->second.attributes);
    }
    /// Puts an item where the URL, whose last component is a readable name, wants it.
    Url place(const QString &identifier, Item item, const Url &url, Error *error, const Progress &progress) {
        const Url folder = url.deletingLastPathComponent();
        item.folder = identifierOf(folder);
        if (!isFolder(item.folder))
            return finish(Url(), CocoaError::FileNoSuchFile, error, progress);
        item.attributes.insert(KTNSFileName, identifier);
        item.attributes.insert(KTNSFileDisplayName, url.lastPathComponent());
        const Url placed =
            folder.appendingPathComponent(identifier, FileAttribute::isFolder(item.attributes));
        const Url answer = finish(placed, 0, error, progress);
        if (answer)
            m_items[identifier] = item;
        return answer;
    }
    template <typename Answer>
    static Answer finish(const Answer &answer, qint64 code, Error *error, const Progress &progress) {
        const Error reason = progress && progress->isCanceled() ? Error::url(UrlError::Cancelled)
                             : code != 0                        ? Error::cocoa(code)
                                                                : Error();
        return KTNSFileManager::finish(answer, reason, error, progress);
    }

    std::map<QString, Item> m_items = {
        {"/", {{}, {{FileAttribute::type, FileAttribute::typeDirectory}}, {}}}};
    int m_count = 0;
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
    EXPECT_TRUE(store->URLForURLWithDisplayNameAsLastComponent(folder.appendingPathComponent("x")).isNull());
    EXPECT_EQ(store->URLWithDisplayNamesForURL(lower).path(), "/Memos/memo");
}
} // namespace
