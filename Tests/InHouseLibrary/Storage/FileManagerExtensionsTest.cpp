/*
 * Tests the free functions that work on file URLs: temporary files, merging, free names,
 * attributes and searches through folders. Each test builds its files in a folder of its own
 * through write(), which can also set their dates, and then looks at what is on disk rather than
 * at results alone. Temporary files are the exception, as they lie in one shared directory that
 * outlasts a single call.
 */
#include "InHouseLibrary/Storage/FileManagerExtensions.h"

#include "InHouseLibrary/Storage/KTNSMetadataItem.h"

#include <QTemporaryDir>

#include <unistd.h>

namespace {
// The folder has to be declared before the root, which is made from its path, because members are
// initialised in the order of their declaration.
class FileManagerExtensionsTest : public testing::Test {
protected:
    FileManager &files = FileManager::defaultManager();
    QTemporaryDir folder;
    const Url root = Url::fromFilePath(folder.path(), true);
    Error error;

    Url at(const QString &name) const { return root.appendingPathComponent(name); }
    // Makes the folders above the file as well. The date is explicit because merging and the
    // search for the latest change depend on it, and files written in quick succession could not
    // be told apart.
    Url write(const QString &name, const QByteArray &contents, double date = 700000000) {
        const Url url = at(name);
        files.createFolder(url.deletingLastPathComponent().path(), true);
        EXPECT_TRUE(files.writeFile(contents, url.path(), &error,
            {{FileAttribute::modificationDate, QVariant::fromValue(Date(date))}}));
        return url;
    }
    QByteArray read(const QString &name) { return files.contentsOfFile(at(name).path()); }
};

TEST_F(FileManagerExtensionsTest, RemovesTemporaryFilesOnly) {
    const Url original = write("memo.m4a", "text");
    const Url copy = KT_createTemporaryCopyOfFileAtURLCoordinately(original, &error);
    const Url other = KT_sharedTemporaryFileURLWithName({});
    EXPECT_EQ(copy.lastPathComponent(), "memo.m4a");
    EXPECT_EQ(other.lastPathComponent(), "file.tmp");
    // Neither a file elsewhere nor the folder around a temporary file may be removed this way. The
    // next call is given the file itself, and its folder goes with it.
    KT_removeTemporaryFileURL(original);
    KT_removeTemporaryFileURL(copy.deletingLastPathComponent());
    EXPECT_EQ(files.contentsOfFile(copy.path()), "text");
    KT_removeTemporaryFileURL(copy);
    EXPECT_FALSE(files.fileExists(copy.deletingLastPathComponent().path()));
    EXPECT_TRUE(files.fileExists(other.deletingLastPathComponent().path()));
    EXPECT_EQ(read("memo.m4a"), "text");

    // The link is relative and would point to nothing from the temporary folder, so the copy has
    // to hold the text of its target.
    files.createSymbolicLink(at("link").path(), "memo.m4a");
    const Url linked = KT_createTemporaryCopyOfFileAtURL(at("link"), &error);
    EXPECT_EQ(files.contentsOfFile(linked.path()), "text");
    KT_removeTemporaryFileURL(linked);

    const Url moved = KT_makeFileAtURLTemporaryCoordinately(original, &error);
    EXPECT_EQ(files.contentsOfFile(moved.path()), "text");
    EXPECT_FALSE(KT_fileExistsAtURLCoordinately(original));
    EXPECT_FALSE(KT_makeFileAtURLTemporary(original, &error));
    EXPECT_TRUE(error.isNoSuchFile());

    // Age is judged by the folder around the file, so this one is made old. One item is left then,
    // the folder of the file that was named but never written.
    files.setAttributes({{FileAttribute::modificationDate, QVariant::fromValue(Date(0))}},
        moved.deletingLastPathComponent().path());
    EXPECT_TRUE(KT_removeOldTemporaryItemsReturningError(&error));
    EXPECT_EQ(files.contentsOfFolder(KT_sharedTemporaryDirectoryURL().path()).size(), 1);
}

TEST_F(FileManagerExtensionsTest, MergesFoldersWithoutLosingContent) {
    struct Case {
        unsigned options;
        QByteArray older, newer;
        QStringList remaining;
    };
    // Without options the later date wins: "older" from 100 loses against 200 and stays in the
    // source, while "newer" from 300 replaces its counterpart. The other two options ignore the
    // dates.
    for (const auto &[options, older, newer, remaining] :
        {Case{0, "kept", "new", {"older"}}, Case{KTMergeKeepsExisting, "kept", "kept", {"newer", "older"}},
            Case{KTMergeReplacesExisting, "new", "new", {}}}) {
        SCOPED_TRACE(options);
        write("to/both/older", "kept", 200);
        write("to/both/newer", "kept", 200);
        write("from/both/older", "new", 100);
        write("from/both/newer", "new", 300);
        write("from/both/only/here", "new");
        // False means that something stayed behind, which isn't an error. "only" is missing from
        // the remaining names in each case, as its file has no counterpart and an emptied folder
        // goes, too.
        EXPECT_EQ(KT_mergeFileAtURL(at("from/both"), at("to/both"), options, &error), remaining.isEmpty());
        EXPECT_FALSE(error);
        QStringList left = files.contentsOfFolder(at("from/both").path());
        left.sort();
        EXPECT_EQ(left, remaining);
        EXPECT_EQ(read("to/both/older"), older);
        EXPECT_EQ(read("to/both/newer"), newer);
        EXPECT_EQ(read("to/both/only/here"), "new");
        // One level higher the merge succeeds and removes the source, even where the first one
        // left files in it.
        EXPECT_TRUE(KT_mergeDirectoryAtURL(at("from"), at("to"), KTMergeKeepsExisting, &error));
        EXPECT_FALSE(KT_fileExistsAtURL(at("from")));
        files.removeItem(at("to").path());
    }
    // A copy leaves its source, also where it replaces.
    write("from/file", "new", 300);
    write("to/file", "old", 200);
    EXPECT_TRUE(KT_copyFileAtURL(at("from"), at("to"), 0, &error));
    EXPECT_EQ(read("from/file") + read("to/file"), "newnew");
    // What fails stays, and the rest arrives.
    write("from/clash/inner", "new", 300);
    write("to/clash", "old", 200);
    write("from/other", "new");
    // A folder meets a file of the same name here, and neither may replace the other.
    EXPECT_FALSE(KT_mergeDirectoryAtURL(at("from"), at("to"), 0, &error));
    EXPECT_EQ(error.code(), CocoaError::FileWriteFileExists);
    EXPECT_EQ(read("from/clash/inner"), "new");
    EXPECT_EQ(read("to/clash"), "old");
    EXPECT_EQ(read("to/other"), "new");
    // Nor is a folder merged into itself.
    for (const char *target : {"to", "to/inner"})
        EXPECT_FALSE(KT_mergeDirectoryAtURL(at("to"), at(target), 0, &error));
    EXPECT_EQ(read("to/other"), "new");
}

TEST_F(FileManagerExtensionsTest, FindsFreeNamesThatFit) {
    write("Memo.m4a", "");
    write("Memo 2.m4a", "");
    EXPECT_EQ(KT_uniqueFileURLWithName("Memo", "m4a", root).lastPathComponent(), "Memo 3.m4a");
    EXPECT_EQ(KT_uniqueFileURLWithName({}, {}, root).lastPathComponent().size(), 19);
    // 249 and the four of ".m4a" make 253, which leaves room for " 2" within the usual 255 bytes.
    EXPECT_EQ(KT_uniqueFileURLWithName(QString(260, 'x'), "m4a", root).lastPathComponent().size(), 249 + 4);

    // Each of these characters takes three bytes in UTF-8, 750 in all. Counted in characters the
    // name would nearly fit, but the limit is in bytes.
    const QString title(250, QChar(0x96F2));
    const Url first = KT_uniqueFileURLWithName(title, "m4a", root);
    write(first.lastPathComponent(), "1");
    const Url second = KT_uniqueFileURLWithName(title, "m4a", root);
    write(second.lastPathComponent(), "2");
    EXPECT_EQ(files.contentsOfFile(first.path()) + files.contentsOfFile(second.path()), "12");
    // The name is shortened before the number and between whole characters, so the number that
    // sets it apart from the first isn't cut off.
    EXPECT_TRUE(second.lastPathComponent().endsWith(QString(QChar(0x96F2)) + " 2.m4a"));
    // Such names survive whatever makes new ones of them.
    EXPECT_TRUE(KT_createTemporaryCopyOfFileAtURL(first, &error));
    Url trashed;
    EXPECT_TRUE(KT_trashItemAtURL(first, nullptr, &error));
    write(first.lastPathComponent(), "3");
    // An item of this name is in the trash already, so this one needs another, again within the
    // limit. Its contents show that the returned URL is the right one.
    EXPECT_TRUE(KT_trashItemAtURL(first, &trashed, &error));
    EXPECT_EQ(files.contentsOfFile(trashed.path()), "3");
    const Url shared = KT_sharedTemporaryFileURLWithName("../" + title + ".txt");
    EXPECT_TRUE(files.writeFile("text", shared.path(), &error));
    EXPECT_TRUE(shared.path().startsWith(KT_sharedTemporaryDirectoryURL().path() + '/'));
    EXPECT_EQ(shared.pathExtension(), "txt");
    // A link takes its name, too.
    files.createSymbolicLink(at("Link").path(), "nowhere");
    EXPECT_EQ(KT_uniqueFileURLWithName("Link", {}, root).lastPathComponent(), "Link 2");
}

TEST_F(FileManagerExtensionsTest, GivesPermissionsBackAsTheyWere) {
    const Url file = write("file", "");
    files.setAttributes({{FileAttribute::permissions, 0751}}, file.path());
    const QVariantMap attributes = KT_attributesOfItemAtURLCoordinately(file, &error);
    // This is decimal: the octal digits of the mode, read as an ordinary number.
    // KT_setAttributes() has to turn it back, since 0751 is really 489. KT_attributesOfItemAtURL()
    // below gives the mode itself.
    EXPECT_EQ(attributes.value(FileAttribute::permissions), 751);
    files.setAttributes({{FileAttribute::permissions, 0600}}, file.path());
    EXPECT_TRUE(KT_setAttributes(attributes, file, &error));
    EXPECT_EQ(KT_attributesOfItemAtURL(file).value(FileAttribute::permissions), 0751);
}

TEST_F(FileManagerExtensionsTest, CountsAndDatesWhatLiesBelow) {
    write("a.M4A", "12", 100);
    write("deep/b.wav", "123", 300);
    write("deep/c.txt", "1234", 200);
    files.createFolder(at("empty.wav").path(), false);
    // There is one number for each ending and a last one for all other files. Case doesn't matter,
    // and the folder "empty.wav" isn't counted.
    EXPECT_THAT(KT_countItemsAtURL(root, 0, QStringList{"m4a", "wav"}), testing::ElementsAre(1, 1, 1));
    // With 1 the sizes are added up instead: 2 and 3 bytes for the first group, none for the
    // second, and 4 for the text file.
    EXPECT_THAT(KT_countItemsAtURL(root, 1, QList<QStringList>{{"wav", "m4a"}, {"mp3"}}),
        testing::ElementsAre(5, 0, 4));
    EXPECT_EQ(KT_sizeOfDirectoryAtURL(root), 9);
    // The folders were made just now and are much newer, so only files count.
    EXPECT_EQ(KT_latestModificationDateAtURL(root), Date(300));
    const Predicate notDeep =
        Predicate::comparison(NSMetadataItemFSNameKey, Predicate::Operator::NotEqual, "deep");
    // Leaving out a folder leaves out what is in it, and only the file from 100 remains.
    EXPECT_EQ(KT_latestModificationDateAtURL(root, notDeep), Date(100));
    EXPECT_EQ(KT_latestModificationDateAtURL(at("none"), true, &error), std::nullopt);
    // The URL comes back in the spelling on disk, not in the one asked for.
    EXPECT_EQ(KT_URLForExistingFileAtURL(at("A.m4a"), Qt::CaseInsensitive), at("a.M4A"));
    EXPECT_FALSE(KT_URLForExistingFileAtURL(at("A.m4a"), Qt::CaseSensitive));
}
} // namespace
