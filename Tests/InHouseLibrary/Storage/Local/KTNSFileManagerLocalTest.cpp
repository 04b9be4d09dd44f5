/*
 * Runs the local file manager through the shared store contract, then checks what that contract
 * leaves open. One test reads files and links twice over and compares both the contents and the
 * paths handed back. The other maps made-up URLs to paths, first without a base folder and then
 * with one. The first two work on real temporary folders.
 */
#include "InHouseLibrary/Storage/Local/KTNSFileManagerLocal.h"

#include "Tests/Support/FileManagerContract.h"

#include <QTemporaryDir>

namespace {
TEST(KTNSFileManagerLocalTest, KeepsTheContract) {
    QTemporaryDir folder;
    FileManager &files = FileManager::defaultManager();
    const QString outside = folder.filePath("outside");
    int count = 0;
    files.writeFile("secret", outside);
    expectFileManagerContract([&] {
        const auto manager = make<KTNSFileManagerLocal>();
        const QString base = folder.filePath("store" + QString::number(++count));
        files.createFolder(base, false);
        manager->setBaseURL(Url::fromFilePath(base, true));
        // Decoded, the last string is x/../../outside, which climbs from store1 to the file beside
        // it that holds "secret".
        return StoreUnderTest{manager, Url::fromString("any://host/"), 0, "x/%2E%2E/../outside"};
    });
    EXPECT_EQ(files.contentsOfFile(outside), "secret");
    // One folder per store plus "outside", so nothing else was left next to them.
    EXPECT_EQ(files.contentsOfFolder(folder.path()).size(), count + 1);
}

TEST(KTNSFileManagerLocalTest, KeepsOneLocalCopyOfEachFile) {
    QTemporaryDir folder;
    FileManager &files = FileManager::defaultManager();
    const auto manager = make<KTNSFileManagerLocal>();
    manager->setBaseURL(Url::fromFilePath(folder.path(), true));
    files.createSymbolicLink(folder.filePath("link"), "file");
    const QString longName(200, u'x');
    files.createSymbolicLink(folder.filePath(longName), "file");
    QStringList paths;
    for (const char *contents : {"old", "new"}) {
        files.writeFile(contents, folder.filePath("file"));
        for (const QString &name : {u"file"_s, u"link"_s, longName}) {
            QString path;
            manager->contentsAtURL(Url::fromString(u'/' + name), nullptr, &path);
            EXPECT_EQ(files.contentsOfFile(path), contents);
            paths.append(path);
        }
    }
    // Each round appends three paths, so equal halves mean that new contents came under the old
    // paths.
    EXPECT_EQ(paths.first(3), paths.last(3));
}

TEST(KTNSFileManagerLocalTest, MapsPathsBelowItsFolder) {
    const auto manager = make<KTNSFileManagerLocal>();
    const Url file = Url::fromString("file:///a/b");
    EXPECT_EQ(manager->localURLForURL(file), file);
    manager->setBaseURL(Url::fromString("file:///B/"));
    // Scheme, user, host, port and query don't reach the path, but an encoded slash inside a
    // component yields no path.
    for (const auto &[url, path] : std::vector<std::pair<const char *, const char *>>{{"trash:///", "/B"},
             {"trash://", "/B"}, {"x://u:p@host:1/x/y?q", "/B/x/y"}, {"x:///a%2F..%2Fb", ""}})
        EXPECT_EQ(manager->localURLForURL(Url::fromString(url)).path(), path) << url;
}
} // namespace
