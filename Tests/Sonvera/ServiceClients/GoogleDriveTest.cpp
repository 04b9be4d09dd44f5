// Labels: threads
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerGoogleDrive.h"
#include "Sonvera/ServiceClients/GoogleDriveClient.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Tests/Support/CloudStoreFixture.h"

#include <QTemporaryDir>

#include <gmock/gmock.h>

#include "Tests/Support/QtPrinters.h"

// The store and its client, with a made-up service at the other end.

namespace {
// Doesn't occur in the upload addresses, which have "/upload" before "/drive", so a fault set on
// it leaves uploads alone.
const QString files = u"www.googleapis.com/drive/v3/files"_s;
const QString pieces = u"www.googleapis.com/upload/drive/v3/files?uploadType=resumable&upload_id="_s;

// Joins the store under test to the simulated service. Its server is static, so lambdas here use
// it without capturing anything.
class GoogleDriveTest : public CloudStoreFixture {
protected:
    GoogleDriveTest()
        : CloudStoreFixture({"googledrive", "oauth2.googleapis.com/token", files}) {
        // The store is a member and thus made before this body runs, so the registration counts
        // only for a client that is looked up later.
        ClassRegistry::shared().add("GoogleDriveClient", [] {
            return std::make_shared<GoogleDriveClient>(GoogleDriveAddresses{
                server->address("www.googleapis.com"), server->address("oauth2.googleapis.com")});
        });
    }

    // Returns the address of the new item, which the tests must keep: its last component is the
    // service's id and not the name asked for.
    Url create(const Url &url, const QByteArray &contents, Error *error = nullptr,
        const QVariantMap &attributes = {}) const {
        return store->urlForCreatingFileAtURL(url, MappedFile(contents), attributes, error);
    }
    Url createFolder(const Url &url) const { return store->urlForCreatingDirectoryAtURL(url, false); }

    struct Found {
        QStringList names;
        /// Of the last one.
        Url url;
        Error error;
    };
    // Turns the search with callbacks into a call that blocks until the end is reported. The
    // callbacks write to locals of this function, so it must not return before the signal.
    Found find(
        const Url &url, const QString &name, const QString &type = {}, const QString &text = {}) const {
        Found found;
        Semaphore ended;
        const auto progress = store->searchAtURL(
            url, name, type, text,
            [&](const Url &item, quint64 index, bool *) {
                // Items are numbered without gaps from 0: the first comes with index 0 while names
                // is still empty, the second with 1.
                EXPECT_EQ(index, found.names.size());
                // The name has to come from the attributes, since the address ends in an id.
                found.names.append(KT_fileAttributes(item).value(KTNSFileDisplayName).toString());
                found.url = item;
            },
            [&](const Error &reason) {
                found.error = reason;
                ended.signal();
            });
        ended.wait();
        EXPECT_FALSE(found.error) << found.error.localizedDescription().toStdString();
        return found;
    }

    /// Each test has a client of its own.
    const std::shared_ptr<KTNSFileManagerGoogleDrive> store = make<KTNSFileManagerGoogleDrive>();
};

TEST_F(GoogleDriveTest, KeepsTheContract) {
    expectContract(store, StoreUnderTest::RefusesFileSystem);
}

TEST_F(GoogleDriveTest, KeepsLogins) {
    expectLoginsToBeKept(store);
}

// Both refusals have status 403, so the reason in the body has to decide: the first is asked again
// and succeeds, the second is reported at once as a failure.
TEST_F(GoogleDriveTest, WaitsWhenItHasAskedTooOften) {
    const auto refuse = [](const char *reason) {
        const QVariantMap detail = {{"domain", "usageLimits"}, {"reason", reason}};
        const QVariantMap body = {{"error", QVariantMap{{"code", 403}, {"errors", QVariantList{detail}}}}};
        // A fault is spent on one request, so a repeated request gets a proper answer. Retry-After
        // of 0 keeps the test from waiting.
        server->control("fault",
            {{"on", files}, {"status", 403}, {"body", body}, {"headers", QVariantMap{{"Retry-After", "0"}}}});
    };
    offMainThread([&] {
        refuse("userRateLimitExceeded");
        EXPECT_TRUE(store->contentsOfDirectoryAtURL(root));
        refuse("insufficientFilePermissions");
        EXPECT_FALSE(store->contentsOfDirectoryAtURL(root));
    });
}

TEST_F(GoogleDriveTest, GoesOnWithALargeFileWhereItStopped) {
    QTemporaryDir folder;
    const QString file = folder.filePath("file");
    // One byte more than a piece holds, so the upload takes two pieces, the second of a single
    // byte.
    QByteArray contents(GoogleDriveClient::pieceSize + 1, 'a');
    // Marks each block of 4096 bytes with its number, so the byte at 8192 is 2. The marks repeat
    // after 256 blocks, or 1 MiB; a piece stored at a wrong place would otherwise go unnoticed
    // among equal letters.
    for (qsizetype place = 0; place < contents.size(); place += 4096)
        contents[place] = static_cast<char>(place / 4096);
    ASSERT_TRUE(FileManager::defaultManager().writeFile(contents, file));
    // Meets the request that opens the session, which therefore has to be repeated. Neither
    // attempt has an upload_id yet, so the count below leaves them out.
    server->control(
        "fault", {{"on", "www.googleapis.com/upload/drive/v3/files?uploadType"}, {"status", 500}});
    // Breaks the connection within the first piece, after which the client must ask how much has
    // arrived. The next fault then meets that question.
    server->control("fault", {{"on", pieces}, {"cut", 1000000}});
    server->control("fault", {{"on", pieces}, {"status", 500}});
    offMainThread([&] {
        Error error;
        const Url created = store->urlForCreatingFileAtURL(
            root.appendingPathComponent("large"), Url::fromFilePath(file), {}, &error);
        // Compared within EXPECT_TRUE, so that a mismatch prints the error and not megabytes of
        // contents.
        EXPECT_TRUE(store->contentsAtURL(created).view() == contents)
            << error.localizedDescription().toStdString();
    });
    // One that breaks, a question that fails, another, and both pieces.
    EXPECT_EQ(server->requests("upload_id").size(), 5);

    // A session that has ended begins anew.
    server->control("fault", {{"on", pieces}, {"status", 404}});
    offMainThread([&] { EXPECT_TRUE(create(root.appendingPathComponent("small"), "small")); });
    // Asking for the requests also takes them off the record, so the five above no longer count.
    // These two are the one answered with 404 and the one in the new session.
    EXPECT_EQ(server->requests("upload_id").size(), 2);
}

// The service allows two items of one name in a folder. Moving an item onto a taken name keeps
// both, while creating one there is refused unless the attributes carry a version.
TEST_F(GoogleDriveTest, KeepsItemsOfOneNameApart) {
    const Url place = root.appendingPathComponent("name");
    offMainThread([&] {
        const Url first = create(place, "first");
        const Url second =
            store->urlForMovingItemAtURL(create(root.appendingPathComponent("other"), "second"), place);
        EXPECT_EQ(store->contentsAtURL(first).toByteArray(), "first");
        EXPECT_EQ(store->contentsAtURL(second).toByteArray(), "second");
        Error error;
        EXPECT_FALSE(create(place, "third", &error));
        EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileWriteFileExists));
        // With a version given, creating means replacing. Which of the two is replaced isn't
        // settled, but there must still be two items afterwards.
        const Url replaced = create(place, "third", nullptr, {{KTNSFileVersion, "1"}});
        EXPECT_TRUE(replaced == first || replaced == second);
        EXPECT_EQ(store->contentsAtURL(replaced).toByteArray(), "third");
        EXPECT_EQ(store->directoryContentsAtURL(root).size(), 2);

        // Nor is there a new one where nobody can tell whether the name is free.
        server->control("fault", {{"on", files + "?q="}, {"status", 403}});
        EXPECT_FALSE(create(place, "fourth", &error));
        EXPECT_TRUE(error.is(CloudClientErrorDomain, 403));
        // The fault before was spent on the failed creation, so the next lookup needs one of its
        // own.
        server->control("fault", {{"on", files + "?q="}, {"status", 403}});
        // Without this, the 403 of the failed creation would still be there and the check below
        // would pass even if fileExistsAtURL set no error.
        error = {};
        // False alone doesn't mean that the name is free; the error tells that the lookup failed.
        EXPECT_FALSE(store->fileExistsAtURL(place, &error));
        EXPECT_TRUE(error.is(CloudClientErrorDomain, 403));
        EXPECT_EQ(store->directoryContentsAtURL(root).size(), 2);
    });
}

// A folder is copied item by item. A refused item makes the whole call fail with its error, but
// the others are copied all the same and stay.
TEST_F(GoogleDriveTest, SaysWhenAPartOfAFolderCouldNotBeCopied) {
    offMainThread([&] {
        const Url folder = createFolder(root.appendingPathComponent("folder", true));
        const Url first = create(folder.appendingPathComponent("a"), "a");
        create(folder.appendingPathComponent("b"), "b");
        // The last component of the address is the id that the service's copy request names, so
        // the fault meets "a" and not "b".
        server->control(
            "fault", {{"on", files + '/' + first.lastPathComponent() + "/copy"}, {"status", 403}});
        Error error;
        EXPECT_FALSE(store->copyItemAtURL(folder, root.appendingPathComponent("copy", true), &error));
        EXPECT_TRUE(error.is(CloudClientErrorDomain, 403));
        // The copy has an id that the test doesn't know, so it is looked up by the path of its
        // names.
        const Url copy = store->URLForURLWithDisplayNames(root.appendingPathComponent("copy/b"), false);
        EXPECT_EQ(store->contentsAtURL(copy).toByteArray(), "b") << "The others are there";

        // Beside its folder, not in it.
        EXPECT_TRUE(store->copyItemAtURL(first, root.appendingPathComponent("beside")));
        // Still "a" and "b" alone: had the copy landed beside its source, there would be three.
        EXPECT_EQ(store->directoryContentsAtURL(folder).size(), 2);
    });
}

// Such documents have no bytes to download, so the store reads the type first and then asks for an
// export. For a drawing that is a PDF and not an Office file.
TEST_F(GoogleDriveTest, ReadsDocumentsOfTheServiceAsOfficeFiles) {
    const QString office = "application/vnd.openxmlformats-officedocument.";
    const struct {
        QString kind, type;
    } cases[] = {{"document", office + "wordprocessingml.document"}, {"drawing", "application/pdf"},
        {"presentation", office + "presentationml.presentation"},
        {"spreadsheet", office + "spreadsheetml.sheet"}};
    for (const auto &c : cases) {
        const QString item = files + '/' + c.kind;
        // The question mark ends the id, so this answers the request for the attributes and not
        // the one for the export, where "/export" follows the id.
        server->control("fault",
            {{"on", item + '?'},
                {"body", QVariantMap{{"id", c.kind}, {"mimeType", "application/vnd.google-apps." + c.kind}}},
                {"status", 200}});
        // The type must arrive encoded, with "application/pdf" as "application%2Fpdf". The body is
        // the kind itself, so contents equal to it prove that this very export was asked for.
        server->control(
            "fault", {{"on", item + "/export?mimeType=" + percentEncoded(c.type, UrlCharacters::unreserved)},
                         {"body", c.kind}, {"status", 200}});
        offMainThread([&] {
            EXPECT_EQ(
                store->contentsAtURL(root.appendingPathComponent(c.kind)).toByteArray(), c.kind.toUtf8());
        });
    }
}

// A 404 for the root counts as a folder only when drive.file is the sole scope. With the full
// drive scope beside it, or with the scopes an account starts with, it means that there is
// nothing.
TEST_F(GoogleDriveTest, TakesForAFolderWhatItMayOnlyList) {
    const auto refuse = [] { server->control("fault", {{"on", files + "/root?"}, {"status", 404}}); };
    const auto exists = [&] {
        // Set anew for each question, since the one before has used up its fault.
        refuse();
        return FileAttribute::isFolder(store->attributesOfItemAtURL(root));
    };
    offMainThread([&] {
        EXPECT_FALSE(exists());
        accounts.setScopes({"https://www.googleapis.com/auth/drive.file"});
        EXPECT_TRUE(exists());
        accounts.setScopes(
            {"https://www.googleapis.com/auth/drive.file", "https://www.googleapis.com/auth/drive"});
        EXPECT_FALSE(exists());
    });
}

TEST_F(GoogleDriveTest, FindsItemsBelowAFolder) {
    // Names match in any case and anywhere, so "memo" finds "Memo 1.m4a". If name and text are the
    // same, either may match: "sound" finds that file by its contents alone. If they differ, both
    // must match, which leaves out "my memo.txt" with its contents "x". The quote and the
    // backslash have a meaning in the query language and must be escaped.
    const struct {
        const char *name;
        QString matching, type, contains;
        QStringList found;
    } cases[] = {
        {"by name", "memo", {}, {}, {"Memo 1.m4a", "my memo.txt"}},
        {"by name and type", "memo", "public.audio", {}, {"Memo 1.m4a"}},
        {"by text type", {}, "public.text", {}, {"my memo.txt"}},
        {"by extension", {}, "public.plain-text", {}, {"my memo.txt"}},
        {"folders", {}, "public.folder", {}, {"inner"}},
        {"by text", {}, {}, "sound", {"Memo 1.m4a", "it's\\"}},
        {"by name or the same text", "sound", {}, "sound", {"Memo 1.m4a", "it's\\"}},
        {"by name and another text", "memo", {}, "sound", {"Memo 1.m4a"}},
        {"with marks of the query", "it's\\", {}, {}, {"it's\\"}},
        {"all", {}, {}, {}, {"Memo 1.m4a", "my memo.txt", "inner", "it's\\"}},
    };
    // With two items to a page, a search that finds four has to go on past the first page.
    server->control("pages", {{"size", 2}});
    offMainThread([&] {
        const Url folder = createFolder(root.appendingPathComponent("folder", true));
        const Url inner = createFolder(folder.appendingPathComponent("inner", true));
        create(folder.appendingPathComponent("Memo 1.m4a"), "a sound");
        create(folder.appendingPathComponent("my memo.txt"), "x");
        const Url last = create(inner.appendingPathComponent("it's\\"), "sound");
        // Matches several cases by name or text but lies outside the folder, so it would show up
        // if a search weren't kept to what is below.
        create(root.appendingPathComponent("memo outside"), "sound");
        for (const auto &c : cases) {
            SCOPED_TRACE(c.name);
            EXPECT_THAT(find(folder, c.matching, c.type, c.contains).names,
                testing::UnorderedElementsAreArray(c.found));
        }
        EXPECT_EQ(find(root, "it's").url, last);
        // The folder, "inner", the three files in them and "memo outside". A search from the
        // folder finds four, as it doesn't count itself.
        EXPECT_EQ(find(root, {}).names.size(), 6);
    });
}

// To search below a folder the store must know the folders in it. It lists them once for each
// account and from then on keeps note of those it makes or moves.
TEST_F(GoogleDriveTest, AsksForFoldersOnlyWhenItMust) {
    const Url other = accounts.add("googledrive", "ben", {"t", "r", std::nullopt});
    // Counts the requests that list folders since the record was last emptied, and empties it
    // again.
    const auto scans = [] { return server->requests("q=mimeType%20%3D").size(); };
    offMainThread([&] {
        const Url first = createFolder(root.appendingPathComponent("first", true));
        find(first, "memo");
        EXPECT_EQ(scans(), 1);
        // What it makes and moves itself, it knows. Of so many folders, it asks in parts.
        const Url second = createFolder(root.appendingPathComponent("second", true));
        for (int number = 0; number < 50; ++number)
            createFolder(first.appendingPathComponent(QString::number(number), true));
        const Url inner = createFolder(second.appendingPathComponent("inner", true));
        const Url memo = create(inner.appendingPathComponent("memo"), "x");
        const Url moved = store->urlForMovingItemAtURL(inner, first.appendingPathComponent("moved", true));
        // Drops the requests made so far, so that the counts below cover the searches alone.
        server->requests();
        const Found found = find(first, "memo");
        EXPECT_EQ(found.names, QStringList("memo"));
        // The moved folder has a new address, while the memo in it keeps its id.
        EXPECT_EQ(found.url, moved.appendingPathComponent(memo.lastPathComponent()));
        EXPECT_TRUE(find(second, "memo").names.isEmpty());
        // Two requests cover the 52 folders of the first search: "first", the 50 numbered ones and
        // "moved". The third is for "second", which has no folder left in it.
        EXPECT_EQ(server->requests("in%20parents").size(), 3);

        // Each account has its own.
        find(other, "memo");
        // Also covers the two searches before, which therefore listed no folders: the one scan is
        // that of the other account.
        EXPECT_EQ(scans(), 1);
        find(root, "memo");
        find(other, "memo");
        EXPECT_EQ(scans(), 0);
        // What others have made isn't known.
        const auto elsewhere = make<KTNSFileManagerGoogleDrive>();
        const Url unknown =
            elsewhere->urlForCreatingDirectoryAtURL(root.appendingPathComponent("new", true), false);
        create(unknown.appendingPathComponent("memo"), "x");
        EXPECT_EQ(find(unknown, "memo").names, QStringList("memo"));
        EXPECT_EQ(scans(), 1);
    });
}
} // namespace
