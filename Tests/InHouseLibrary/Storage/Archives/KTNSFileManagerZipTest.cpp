/*
 * Tests the ZIP file manager on real archives in a temporary folder, from listing and reading
 * through adding to unpacking. Archives come from Python's zipfile, from bytes kept here or from
 * the store itself, and what the store writes is handed to 7z and unzip, so that it isn't judged
 * by its own reader alone. Two ways lead in: a store made for an archive, whose items have "zip:"
 * URLs, and the static unzipFileAtURL(), which fills a folder. Much of it is about names that
 * point out of the archive, links, and wrong passwords.
 */
#include "InHouseLibrary/Storage/Archives/KTNSFileManagerZip.h"

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "Platform/Kernel/ClassRegistry.h"
#include "Quillar/Quillar.h"
#include "Tests/Quillar/ZipFixture.h"
#include "Tests/Support/FileManagerContract.h"

class KTNSFileManagerZipTest : public ZipFixture {
protected:
    void SetUp() override {
        ZipFixture::SetUp();
        // Done before each test, as the registry is shared and one test removes a class from it.
        registerQuillar();
    }

    Url fileURL(const QString &name) const { return Url::fromFilePath(path(name), false); }
    std::shared_ptr<KTNSFileManagerZip> store(const QString &name) const {
        return KTNSFileManagerZip::managerForArchiveAtURL(fileURL(name));
    }
    /// An item's URL, with the password of the operation.
    static Url at(const QString &path, const QString &password = {}) {
        const Url root = Url::fromString("zip://" + (password.isNull() ? QString() : ':' + password + '@'));
        return path.isEmpty() ? root.appendingPathComponent({}) : root.appendingPathComponent(path);
    }

    /// Makes archives: each name ending in ".zip" begins one, the others are its entries. These have the text
    /// "x", or none when they end in "/" or "\"; "@" stands before the names of links to /etc/passwd.
    void makeArchives(const QStringList &names) const {
        // The first name has to be that of an archive, since there is nothing to write an entry to
        // before. A link is an entry whose Unix mode, in the upper 16 bits of external_attr, says
        // so and whose text is its target. Closing an archive writes its directory, without which
        // it can't be read.
        run("python3", QStringList{"-c", R"(
import sys, warnings, zipfile
warnings.simplefilter('ignore')
z = None
for name in sys.argv[1:]:
    if name.endswith('.zip'):
        if z: z.close()
        z = zipfile.ZipFile(name, 'w')
        continue
    info = zipfile.ZipInfo()
    info.filename = name.lstrip('@')
    info.external_attr = (0o120777 if name[0] == '@' else 0) << 16
    z.writestr(info, '/etc/passwd' if name[0] == '@' else '' if name[-1] in '/\\' else 'x')
z.close())"} + names);
    }

    static QStringList sorted(QStringList names) {
        names.sort();
        return names;
    }
};

TEST_F(KTNSFileManagerZipTest, KeepsTheContract) {
    int count = 0;
    // Lies beside the archives, where a path that leaves its archive could reach it.
    const QString outside = write("outside", "secret");
    expectFileManagerContract([&] {
        using Store = StoreUnderTest;
        // Each call gives the contract a new, empty place: "1.zip", "2.zip" and so on. The flags
        // name what this store refuses or does in its own way. In the last path "%2E%2E" is ".."
        // once decoded, so together with the plain ".." it leads one level above the root.
        return Store{store(QString::number(++count) + ".zip"), at({}),
            Store::RefusesMove | Store::RefusesAttributes | Store::RefusesFileSystem |
                Store::RefusesReplacing | Store::RefusesRemoving | Store::RefusesData |
                Store::ListsMissingFolders | Store::MakesParents | Store::FindsFreeNames,
            "x/%2E%2E/../outside"};
    });
    EXPECT_EQ(read("outside"), "secret");
    // Whatever the contract did, each archive it left is tested by another program.
    for (const QString &archive : QDir(m_folder.path()).entryList({"*.zip"}))
        run("7z", {"t", archive});
}

TEST_F(KTNSFileManagerZipTest, ShowsTheEntriesOfOtherPrograms) {
    const QString composed = "メモが.m4a", decomposed = composed.normalized(QString::NormalizationForm_D);
    // If an editor had saved the literal decomposed, the lookup by the other form below would
    // prove nothing.
    ASSERT_NE(composed, decomposed);
    // Backslashes separate folders as slashes do, and a leading "/" or "./" and a doubled slash
    // don't count. Names that climb above the root, such as "a/../../out.txt", appear nowhere.
    // "late/" comes after its own file and still makes one folder only.
    makeArchives({"a.zip", "a/b/c.txt", "a/d.txt", "dir/file2.txt", "dir/file", "win\\sub\\e.txt",
        "win\\empty\\", "/root.txt", "./here.txt", "twice//f.txt", "../out.txt", "a/../../out.txt", "/",
        "late/g.txt", "late/", composed, "e\u0301/x"});
    const auto zip = store("a.zip");
    const std::vector<std::pair<QString, QStringList>> folders = {
        {"", {"a", "dir", "here.txt", "late", "root.txt", "twice", "win", "e\u0301", composed}},
        {"a", {"b", "d.txt"}},
        {"a/b", {"c.txt"}},
        {"dir", {"file", "file2.txt"}},
        {"win", {"empty", "sub"}},
        {"win/sub", {"e.txt"}},
        {"twice", {"f.txt"}},
        {"late", {"g.txt"}},
        {"\u00e9", {"x"}},
        {"..", {}},
        {"none", {}},
    };
    for (const auto &[folder, names] : folders)
        EXPECT_EQ(sorted(zip->directoryContentsAtURL(at(folder))), sorted(names)) << folder.toStdString();

    // An empty type means that nothing is found. "dir/fil" is only the beginning of two names and
    // must not match either of them.
    const std::vector<std::pair<QString, QString>> items = {
        {"", FileAttribute::typeDirectory},
        {"a", FileAttribute::typeDirectory},
        {"late", FileAttribute::typeDirectory},
        {"win/empty", FileAttribute::typeDirectory},
        {"win/sub/e.txt", FileAttribute::typeRegular},
        {"dir/fil", {}},
        {"../out.txt", {}},
        {decomposed, FileAttribute::typeRegular},
    };
    for (const auto &[item, type] : items) {
        const QVariantMap attributes = zip->attributesOfItemAtURL(at(item));
        EXPECT_EQ(attributes.value(FileAttribute::type).toString(), type) << item.toStdString();
        EXPECT_EQ(zip->contentsAtURL(at(item)).toByteArray(),
            type == FileAttribute::typeRegular ? QByteArray("x") : QByteArray())
            << item.toStdString();
    }
    // "dir/file2.txt" stands first in the archive and begins with the same letters, so a search by
    // prefix would answer with the wrong entry.
    EXPECT_EQ(zip->attributesOfItemAtURL(at("dir/file")).value(KTNSFileName), "file");
}

TEST_F(KTNSFileManagerZipTest, ReadsWhatIsEncryptedWithTheRightPasswordOnly) {
    // Made by 7-Zip, once: with other random bytes, a wrong password now and then seems right at first.
    const std::vector<std::tuple<const char *, int, int, const char *>> archives = {
        {"ZipCrypto", KTNSFileManagerZipEncryptionTypeTraditional,
            KTNSFileManagerZipEncryptionTypeTraditional,
            "UEsDBBQAAQgAAO4mmV1a/cL1EwAAAAcAAAAKAAAA44Oh44OiLnR4dHmvDzslXAFPsq/uSrXm9VceIYtQSwECPwMUAAEI"
            "AADuJpldWv3C9RMAAAAHAAAACgAkAAAAAAAAACCApIEAAAAA44Oh44OiLnR4dAoAIAAAAAAAAQAYACBtCikslN0BAAAA"
            "AAAAAAAAAAAAAAAAAFBLBQYAAAAAAQABAFwAAAA7AAAAAAA="},
        {"AES128", KTNSFileManagerZipEncryptionTypeAES256, 1,
            "UEsDBDMAAQhjAO4mmV0AAAAAGwAAAAcAAAAKAAsA44Oh44OiLnR4dAGZBwACAEFFAQAA6PS4SUEgHfXMTn1opzTJJBYj"
            "Ic/F1cqRc5P6UEsBAj8DMwABCGMA7iaZXQAAAAAbAAAABwAAAAoALwAAAAAAAAAggKSBAAAAAOODoeODoi50eHQKACAA"
            "AAAAAAEAGAAgbQopLJTdAQAAAAAAAAAAAAAAAAAAAAABmQcAAgBBRQEAAFBLBQYAAAAAAQABAGcAAABOAAAAAAA="},
        {"AES256", KTNSFileManagerZipEncryptionTypeAES256, KTNSFileManagerZipEncryptionTypeAES256,
            "UEsDBDMAAQhjAO4mmV0AAAAAIwAAAAcAAAAKAAsA44Oh44OiLnR4dAGZBwACAEFFAwAAjJ+l2TGAsF+5yQnybxsM3v5T"
            "3xtvNoKDAyGEx54PK2Vk3cNQSwECPwMzAAEIYwDuJpldAAAAACMAAAAHAAAACgAvAAAAAAAAACCApIEAAAAA44Oh44Oi"
            "LnR4dAoAIAAAAAAAAQAYACBtCikslN0BAAAAAAAAAAAAAAAAAAAAAAGZBwACAEFFAwAAUEsFBgAAAAABAAEAZwAAAFYA"
            "AAAAAA=="},
    };
    for (const auto &[method, first, type, bytes] : archives) {
        SCOPED_TRACE(method);
        const QString name = QString(method) + ".zip";
        write(name, QByteArray::fromBase64(bytes));
        const auto plain = store(name);
        EXPECT_EQ(plain->firstEncryptionType(), first);
        EXPECT_EQ(plain->attributesOfItemAtURL(at("メモ.txt")).value(KTNSFileEncryptionKey).toInt(), type);
        for (const char *wrong : {"", "falsch"}) {
            const auto progress = KTNSProgress::progress();
            Error error;
            // Starts with a value, so that the check below shows that a failed read clears it.
            QString copy = "unset";
            EXPECT_TRUE(plain->contentsAtURL(at("メモ.txt", wrong), &error, &copy, progress).isNull());
            EXPECT_TRUE(error.is(UrlErrorDomain, UrlError::UserAuthenticationRequired)) << wrong;
            EXPECT_EQ(progress->error(), error);
            EXPECT_TRUE(copy.isNull());
        }
        // The URL holds the password encoded, whereas unzipFileAtURL() and 7z below take it as
        // plain text.
        EXPECT_EQ(plain->contentsAtURL(at("メモ.txt", "pass%25wort")).toByteArray(), "geheim!");

        // Here the password belongs to the store. An empty one in an item's URL falls back to it,
        // but another one takes precedence, and so "falsch" fails although the store knows the
        // right one.
        const auto open = KTNSFileManagerZip::managerForArchiveAtURL(
            Url::fromString("file://:pass%25wort@" + fileURL(name).encodedPath()));
        EXPECT_EQ(open->contentsAtURL(at("メモ.txt", "")).toByteArray(), "geheim!");
        EXPECT_TRUE(open->contentsAtURL(at("メモ.txt", "falsch")).isNull());
        // A copy is encrypted, too.
        EXPECT_TRUE(open->copyItemAtURL(at("メモ.txt"), at("copy.txt")));
        EXPECT_TRUE(open->attributesOfItemAtURL(at("copy.txt")).contains(KTNSFileEncryptionKey));
        // One password has to open both entries, so the copy was encrypted with that of the store.
        run("7z", {"t", "-ppass%wort", name});

        Error error;
        // The failed try must not get in the way of the next one, which unpacks into the same
        // folder.
        EXPECT_TRUE(
            KTNSFileManagerZip::unzipFileAtURL(fileURL(name), fileURL(method), "falsch", &error).isNull());
        EXPECT_TRUE(error.is(UrlErrorDomain, UrlError::UserAuthenticationRequired));
        EXPECT_EQ(KTNSFileManagerZip::unzipFileAtURL(fileURL(name), fileURL(method), "pass%wort", &error)
                      .lastPathComponent(),
            "メモ.txt");
        EXPECT_EQ(read(QString(method) + "/メモ.txt"), "geheim!");
    }
}

TEST_F(KTNSFileManagerZipTest, AddsWhatOtherProgramsRead) {
    const Url source = Url::fromFilePath(write("source", sampleText(20000)));
    ASSERT_TRUE(QFile::link("source", path("link")));
    // Encryption needs a type and a password. The second entry has a type but an empty password
    // and stays readable for everyone, which unzip confirms at the end without being given one.
    const std::vector<std::tuple<QString, int, const char *>> entries = {
        {"plain.txt", 0, ""},
        {"AES, no password.txt", KTNSFileManagerZipEncryptionTypeAES256, ""},
        {"old.txt", KTNSFileManagerZipEncryptionTypeTraditional, "geheim"},
        {"録音/メモ.txt", KTNSFileManagerZipEncryptionTypeAES256, "geheim"},
    };
    const auto zip = store("a.zip");
    Error error;
    for (const auto &[name, type, password] : entries)
        EXPECT_EQ(
            zip->urlForCreatingFileAtURL(at(name, password), source, {{KTNSFileEncryptionKey, type}}, &error),
            at(name, password));
    // The source is a link, and what it points to is added. The entry is unpacked as a file with
    // the full text below.
    EXPECT_TRUE(zip->createFileAtURL(at("linked.txt"), fileURL("link"), {}, &error));
    EXPECT_TRUE(zip->createDirectoryAtURL(at("empty"), false, {}, &error));
    // A file whose name is taken gets the next free one, whereas making a folder a second time is
    // an error.
    EXPECT_EQ(zip->urlForCreatingFileAtURL(at("plain.txt"), source), at("plain 2.txt"));
    EXPECT_FALSE(zip->createDirectoryAtURL(at("empty"), false, {}, &error));
    EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileWriteFileExists));
    // A folder can't be the source of a file, and nothing may be left of the attempt, or the count
    // below would be off.
    EXPECT_FALSE(zip->createFileAtURL(at("folder"), Url::fromFilePath(m_folder.path(), true)));

    run("7z", {"x", "-pgeheim", "-oout", "a.zip"});
    for (const char *name :
        {"plain.txt", "plain 2.txt", "AES, no password.txt", "old.txt", "録音/メモ.txt", "linked.txt"})
        EXPECT_EQ(read(u"out/"_s + name), sampleText(20000)) << name;
    // The six files make six items, as "録音" counts for the one within it, and the empty folder is
    // the seventh.
    EXPECT_EQ(QDir(path("out")).entryList(QDir::AllEntries | QDir::NoDotAndDotDot).size(), 7);
    run("unzip", {"-tqq", "a.zip", "plain.txt", "AES, no password.txt"});
}

TEST_F(KTNSFileManagerZipTest, ALinkIsNeverFollowed) {
    // The second entry treats the link as a folder. Only the link itself is read here, and neither
    // its target's contents nor a local copy may come out.
    makeArchives({"a.zip", "@link", "link/inner.txt"});
    const auto zip = store("a.zip");
    QString copy;
    Error error;
    EXPECT_TRUE(zip->contentsAtURL(at("link"), &error, &copy).isNull());
    EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileReadNoPermission));
    EXPECT_TRUE(copy.isNull());
}

TEST_F(KTNSFileManagerZipTest, UnpacksAllThatTheFolderCanHold) {
    // Most file systems allow 255 bytes for a name, so this one is too long by one, both as a file
    // and as a folder.
    const QString tooLong(256, 'n');
    makeArchives({"a.zip", "@link", "link/inner.txt", tooLong, tooLong + "/inner.txt", "last.txt"});
    Error error;
    // One entry that fails doesn't stop the others. The link is refused, but "link" can then be
    // made as a real folder for the file in it, and "last.txt" arrives after both long names
    // failed. The error is still that of the link, the first to fail, and the link's name is also
    // the result.
    const Url first = KTNSFileManagerZip::unzipFileAtURL(fileURL("a.zip"), fileURL("out"), {}, &error);
    EXPECT_EQ(first.lastPathComponent(), "link");
    EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileReadNoPermission));
    EXPECT_EQ(sorted(FileManager::defaultManager().subpaths(path("out"))),
        QStringList({"last.txt", "link", "link/inner.txt"}));
}

TEST_F(KTNSFileManagerZipTest, UnpacksIntoItsFolderOnly) {
    // The result is relative to the folder, or empty if no URL is expected, and a code of 0 means
    // no error. The last list is all that may be found in the folder afterwards.
    struct Case {
        QStringList entries;
        QString result;
        qint64 code;
        QStringList unpacked;
    };
    // In the first case "__MACOSX" isn't unpacked at all, while "_b" and ".c" are but don't count
    // as the result, which is the topmost item "m.mlmodel". With "_b" alone there is no result and
    // no error either. A name that leads outside stops everything: not even "a", which comes
    // before "../evil", is written, so the names have to be checked first. In the last case "a"
    // can't be both folder and file.
    const std::vector<Case> cases = {
        {{"__MACOSX/a", "_b", ".c", "m.mlmodel/d/e", "m.mlmodel/f"}, "m.mlmodel", 0,
            {".c", "_b", "m.mlmodel", "m.mlmodel/d", "m.mlmodel/d/e", "m.mlmodel/f"}},
        {{"_b"}, {}, 0, {"_b"}},
        {{"a", "../evil"}, {}, CocoaError::FileWriteNoPermission, {}},
        {{"a", "b\\..\\..\\evil"}, {}, CocoaError::FileWriteNoPermission, {}},
        {{"/evil"}, "evil", 0, {"evil"}},
        {{"a/b", "a"}, {}, CocoaError::FileWriteFileExists, {"a"}},
    };
    QStringList archives;
    // Archives are numbered from 1 in the order of the cases, and the loop below counts in the
    // same way to find them.
    for (size_t index = 0; index < cases.size(); ++index)
        archives += QStringList(QString::number(index + 1) + ".zip") + cases[index].entries;
    makeArchives(archives);
    int count = 0;
    for (const Case &test : cases) {
        SCOPED_TRACE(test.entries.join(' ').toStdString());
        const QString name = QString::number(++count);
        Error error;
        const Url result =
            KTNSFileManagerZip::unzipFileAtURL(fileURL(name + ".zip"), fileURL("out/" + name), {}, &error);
        EXPECT_EQ(result.path(), test.result.isEmpty() ? QString() : path("out/" + name + '/' + test.result));
        EXPECT_EQ(error.code(), test.code);
        EXPECT_EQ(sorted(FileManager::defaultManager().subpaths(path("out/" + name))), test.unpacked);
    }
    // With "out/3" as the folder, "../evil" would end up as "out/evil".
    EXPECT_FALSE(QFile::exists(path("evil")) || QFile::exists(path("out/evil")));

    // A link that stands in the folder already.
    QDir().mkpath(path("target"));
    QDir().mkpath(path("elsewhere"));
    // The first archive has "m.mlmodel/d/e", which would be written to "elsewhere" through this
    // link although no name in the archive is suspicious.
    ASSERT_TRUE(QFile::link(path("elsewhere"), path("target/m.mlmodel")));
    Error error;
    EXPECT_TRUE(KTNSFileManagerZip::unzipFileAtURL(fileURL("1.zip"), fileURL("target"), {}, &error).isNull());
    EXPECT_EQ(error.code(), CocoaError::FileWriteNoPermission);
    EXPECT_TRUE(QDir(path("elsewhere")).isEmpty());

    // Files that aren't archives, and one that was cut off.
    error = Error::url(UrlError::Unknown);
    write("model", "no archive");
    for (const char *other : {"model", "missing"}) {
        EXPECT_TRUE(KTNSFileManagerZip::unzipFileAtURL(fileURL(other), fileURL("none"), {}, &error).isNull());
        EXPECT_FALSE(error);
    }
    // The beginning is that of an archive, but the directory at its end is missing, so it counts
    // as damaged and not as another kind of file.
    write("cut.zip", read("1.zip").left(60));
    EXPECT_TRUE(KTNSFileManagerZip::unzipFileAtURL(fileURL("cut.zip"), fileURL("none"), {}, &error).isNull());
    EXPECT_EQ(error.code(), CocoaError::FileReadCorruptFile);
}

TEST_F(KTNSFileManagerZipTest, KeepsOneLocalCopyOfEachEntry) {
    // Both archives have an entry of the same name, whose copies must not be taken for each other.
    makeArchives({"a.zip", "m.txt", "b.zip", "m.txt"});
    const Url secret = Url::fromFilePath(write("secret", "geheim!"));
    const QVariantMap encrypted = {{KTNSFileEncryptionKey, KTNSFileManagerZipEncryptionTypeAES256}};
    auto first = store("a.zip");
    ASSERT_TRUE(first->createFileAtURL(at("s.txt", "pw"), secret, encrypted));
    // Checks that the copy matches the contents and returns its path. Equal paths from two calls
    // mean that the copy was used again.
    const auto copyOf = [&](KTNSFileManagerZip &zip, const Url &url) {
        QString copy;
        const QByteArray contents = zip.contentsAtURL(url, nullptr, &copy).toByteArray();
        EXPECT_FALSE(contents.isEmpty());
        EXPECT_EQ(FileManager::defaultManager().contentsOfFile(copy), contents);
        return copy;
    };
    const QString plain = copyOf(*first, at("m.txt")), decrypted = copyOf(*first, at("s.txt", "pw"));
    EXPECT_EQ(copyOf(*first, at("m.txt")), plain);
    EXPECT_EQ(copyOf(*first, at("s.txt", "pw")), decrypted);
    EXPECT_NE(copyOf(*store("b.zip"), at("m.txt")), plain);
    // Releases the store, which is why it isn't const. The copy of the plain entry outlives it,
    // but that of the encrypted one goes with it, along with its folder.
    first = nullptr;
    EXPECT_TRUE(QFile::exists(plain));
    // Nor does anything else stay of what was encrypted.
    EXPECT_FALSE(QFile::exists(QFileInfo(decrypted).path()));
}

TEST_F(KTNSFileManagerZipTest, ReadsFilesThatTheirOwnerMayNot) {
    run("python3", {"-c", R"(
import zipfile
info = zipfile.ZipInfo('a.txt')
info.external_attr = 0o100200 << 16
zipfile.ZipFile('a.zip', 'w').writestr(info, 'x'))"});
    QString copy;
    EXPECT_EQ(store("a.zip")->contentsAtURL(at("a.txt"), nullptr, &copy).toByteArray(), "x");
    EXPECT_EQ(
        FileManager::defaultManager().attributesOfItem(copy).value(FileAttribute::permissions).toInt(), 0600);
}

TEST_F(KTNSFileManagerZipTest, FailsWithoutAnArchiveOrTheMeansToReadOne) {
    makeArchives({"good.zip", "a"});
    write("bad.zip", "PK, but no more");
    // This store is made while archives can still be read, so it is the file that fails. The other
    // has a good file but no class to read it with. Callers get the same error for both.
    const auto bad = store("bad.zip");
    ClassRegistry::shared().remove("QLFileArchive");
    const auto off = store("good.zip");
    for (const auto &zip : {bad, off}) {
        EXPECT_FALSE(zip->archive());
        Error error;
        EXPECT_FALSE(zip->contentsOfDirectoryAtURL(at({}), &error));
        EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileReadCorruptFile));
        // Cleared, so that the next check sees what this call reports and not what the listing
        // left.
        error = {};
        EXPECT_FALSE(zip->fileExistsAtURL(at("a"), &error));
        EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileReadCorruptFile));
        EXPECT_FALSE(zip->createFileAtURL(at("b"), fileURL("good.zip"), {}, &error));
        EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileReadCorruptFile));
    }
}
