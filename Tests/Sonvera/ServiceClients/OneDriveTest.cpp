// Labels: threads
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerOneDrive.h"
#include "Sonvera/ServiceClients/OneDriveClient.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "InHouseLibrary/Storage/Transfers/KTNSURLSessionRestorationManager.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Settings/Defaults.h"
#include "Tests/Support/CloudStoreFixture.h"

#include <QJsonDocument>
#include <QTemporaryDir>

#include <gmock/gmock.h>

#include <thread>

#include "Tests/Support/QtPrinters.h"

// The store and its client, with a made-up service at the other end.

namespace {
using Store = KTNSFileManagerOneDrive;
using testing::ElementsAre;

// Stands without a scheme so that it serves both as the pattern a fault is set on and as the path
// from which the server makes an address. The slash at the end lets item paths be appended
// directly.
const QString graph = "graph.microsoft.com/v1.0/";

class OneDriveTest : public CloudStoreFixture {
protected:
    // The member store is built before this body runs, so the class registered here reaches only
    // clients that are made afterwards.
    OneDriveTest()
        : CloudStoreFixture({"onedrive", "login.microsoftonline.com/common/oauth2/v2.0/token", graph}) {
        // The lambda captures nothing and still uses server, which therefore has to be static. It
        // is read when a client is made, not when the class is registered.
        ClassRegistry::shared().add("OneDriveClient", [] {
            return std::make_shared<OneDriveClient>(
                OneDriveAddresses{server->address("graph.microsoft.com/v1.0"),
                    server->address("login.microsoftonline.com/common")});
        });
    }
    // The base has to go first, since it supplies root. That value is kept as service before root
    // is moved down to the user's own drive.
    void SetUp() override {
        CloudStoreFixture::SetUp();
        service = root;
        root = Url::fromString(service.toString() + "users/me/drive/");
    }
    // Builds on whatever root is at the time of the call, so a test that replaces root sends all
    // later names to another drive.
    Url at(const QString &name) const { return root.appendingPathComponent(name); }
    /// What a search finds, by name, with the path.
    QMap<QString, QString> search(
        const Url &folder, const QString &name, const QString &type, const QString &contains) const;

    /// Above all drives.
    Url service;
    const std::shared_ptr<Store> store = make<Store>();
};

TEST_F(OneDriveTest, KeepsTheContract) {
    expectContract(store, StoreUnderTest::RefusesFileSystem);
}

TEST_F(OneDriveTest, KeepsLogins) {
    expectLoginsToBeKept(store);
}

// The type follows from the URL's text alone; no store and no server take part. The first path
// component counts: "/music/me/drive/A1" is Unknown although the rest has the shape of an item. A
// slash at the end makes no difference.
TEST_F(OneDriveTest, KnowsWhatAUrlLeadsTo) {
    // The host is a whole service address, percent-encoded. For a site, paths are shorter: "/" is
    // already the Owner, for which the other URLs need "/users/me", and "/drive/A1" is an Item.
    // The encoded address of Graph itself keeps the long form.
    const QString site = "onedrive://ann@https%3A%2F%2Fcontoso.sharepoint.com%2F_api%2Fv2.0";
    const struct {
        QString url;
        Store::ResourceType type;
    } cases[] = {
        {"onedrive://ann@/", Store::Root},
        {"onedrive://ann@/users", Store::Users},
        {"onedrive://ann@/sites/", Store::Sites},
        {"onedrive://ann@/groups", Store::Groups},
        {"onedrive://ann@/users/me", Store::Owner},
        {"onedrive://ann@/users/me/drive/", Store::Drive},
        {"onedrive://ann@/users/me/drive/A1/B2", Store::Item},
        {"onedrive://ann@/music/me/drive/A1", Store::Unknown},
        {"onedrive://ann@https%3A%2F%2Fgraph.microsoft.com%2Fv1.0/users", Store::Users},
        {site + "/", Store::Owner},
        {site + "/drive/", Store::Drive},
        {site + "/drive/A1", Store::Item},
    };
    for (const auto &c : cases)
        EXPECT_EQ(Store::URLResourceType(Url::fromString(c.url)), c.type) << c.url.toStdString();
}

TEST_F(OneDriveTest, ListsWhatLiesAboveDrives) {
    // Joins plain strings, so a path with several components such as
    // "sites/contoso.sharepoint.com,1,2" stays as written.
    const auto list = [&](const QString &path) {
        return store->contentsOfDirectoryAtURL(Url::fromString(service.toString() + path));
    };
    offMainThread([&] {
        EXPECT_THAT(*list(""), ElementsAre("groups", "sites", "users"));
        // The three names at the top are known without asking. This has to be checked before the
        // next listing, which does reach the server.
        EXPECT_TRUE(server->requests().isEmpty());
        EXPECT_THAT(*list("groups"), ElementsAre("g1"));
        EXPECT_THAT(*list("sites"), ElementsAre("contoso.sharepoint.com,1,2"));
        EXPECT_THAT(*list("sites/contoso.sharepoint.com,1,2"), ElementsAre("d1", "drive"));
        EXPECT_THAT(*list("users"), ElementsAre("me")) << "The service tells of no others";
        Error error;
        EXPECT_FALSE(store->contentsOfDirectoryAtURL(service.appendingPathComponent("music"), &error));
        // An unknown name at the top is reported like a missing file, not like a failure of the
        // service.
        EXPECT_TRUE(error.isNoSuchFile());
        // A wait of 1000 seconds is too long to sit out, so the listing has to fail. Compare the
        // Retry-After of 0 in a later test, where the upload still succeeds.
        server->control("fault",
            {{"on", graph + "users"}, {"status", 429}, {"headers", QVariantMap{{"Retry-After", "1000"}}}});
        EXPECT_FALSE(store->contentsOfDirectoryAtURL(service.appendingPathComponent("users"), &error));

        // 3 matches the three names that the listing of the top gave.
        EXPECT_EQ(store->attributesOfItemAtURL(service).value(FileAttribute::size), 3);
        // 4 GiB, or 4294967296 bytes. The shift has to be done in 64 bits, as the result doesn't
        // fit into an int.
        EXPECT_EQ(store->attributesOfItemAtURL(root).value(KTNSFileSystemFreeSize), 4LL << 30);
        // Neither is an item.
        EXPECT_FALSE(store->removeItemAtURL(root, &error));
        // The error comes from the store's own domain, so callers can tell a URL that leads to no
        // item from a refusal by the service.
        EXPECT_TRUE(error.is(KTNSFileManagerOneDriveErrorDomain, KTNSFileManagerOneDriveMissingComponent));
        EXPECT_FALSE(store->createFileAtURL(service.appendingPathComponent("users"), MappedFile("x")));
    });
}

// The service first refuses the whole file with 413, which makes the store open an upload session
// and send pieces. Two faults on the session then interrupt it, and the file must still arrive
// whole.
TEST_F(OneDriveTest, SendsInPiecesWhatIsTooLargeAndGoesOnWhereItStopped) {
    QByteArray contents(10000000, 'a');
    // Marks each block of 4096 bytes with its number modulo 256, so that a piece put in the wrong
    // place shows up in the comparison. Byte 4096 holds 1, for example, and byte 1048576 holds 0
    // again, since 256 wraps around.
    for (qsizetype place = 0; place < contents.size(); place += 4096)
        contents[place] = static_cast<char>(place / 4096);
    const QString session = "storage.live.com/session/";
    offMainThread([&] {
        // Kept in a variable because it is set anew before each upload that has to take the way
        // through a session.
        const QVariantMap tooLarge = {{"on", graph + "me/drive/items/root:/"}, {"status", 413}};
        server->control("fault", tooLarge);
        server->control("fault", {{"on", session}, {"cut", 1000000}});
        server->control("fault", {{"on", session}, {"status", 500}});
        Error error;
        const Url file = store->urlForCreatingFileAtURL(at("large"), MappedFile(contents), {}, &error);
        EXPECT_TRUE(file) << error.localizedDescription().toStdString();
        EXPECT_TRUE(store->contentsAtURL(file).view() == contents);
        const QStringList requests = server->requests(session);
        // Counted before any other upload opens a session, so both numbers belong to this file
        // alone. The sum depends on the size of the pieces and on the two faults above.
        EXPECT_EQ(requests.filter("PUT").size(), 2 + 3);
        EXPECT_EQ(requests.filter("GET").size(), 1);

        // "large" exists by now and no version is given, so the file mustn't be replaced. The
        // refusal has to hold on the way through a session too.
        server->control("fault", tooLarge);
        EXPECT_FALSE(store->createFileAtURL(at("large"), MappedFile("x"), {}, &error));
        EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileWriteFileExists));
        // No session is left behind; nobody waits for that.
        qsizetype discarded = 0;
        // The session is discarded after the call has returned, so this looks every 100 ms, up to
        // 300 times, which is about 30 seconds, and stops at the first DELETE.
        for (int round = 0; discarded == 0 && round < 300; ++round) {
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
            discarded = server->requests(session).filter("DELETE").size();
        }
        EXPECT_EQ(discarded, 1);
        server->control("fault", tooLarge);
        // Naming the version that is to be replaced turns the same call, refused above, into an
        // overwrite.
        EXPECT_TRUE(store->createFileAtURL(at("large"), MappedFile("x"), {{KTNSFileVersion, "1"}}, &error));
        // Reads through the URL from the first upload: the item kept its identity and only its
        // contents changed.
        EXPECT_EQ(store->contentsAtURL(file).toByteArray(), "x");

        // A session that has ended begins anew.
        server->control("fault", tooLarge);
        server->control("fault", {{"on", session}, {"status", 404}});
        EXPECT_TRUE(store->createFileAtURL(at("other"), MappedFile("y"), {}, &error));
    });
}

// When the connection breaks after the service has stored a file, a repeated upload would meet
// that file and look like a conflict. The store has to recognise its own file, whether it was sent
// at once or through a session.
TEST_F(OneDriveTest, KnowsAFileThatHasArrivedWithoutAnAnswer) {
    const QString upload = graph + "me/drive/items/root:/", session = "storage.live.com/session/";
    // 1004 bytes, which can't be confused with the five of "other" below.
    const QByteArray contents = QByteArray(1000, 'a') + "memo";
    offMainThread([&] {
        Error error;
        server->control("fault", {{"on", upload}, {"lost", true}});
        EXPECT_TRUE(store->createFileAtURL(at("small"), MappedFile(contents), {}, &error))
            << error.localizedDescription().toStdString();
        server->control("fault", {{"on", upload}, {"status", 413}});
        server->control("fault", {{"on", session}, {"lost", true}});
        EXPECT_TRUE(store->createFileAtURL(at("large"), MappedFile(contents), {}, &error))
            << error.localizedDescription().toStdString();
        // Another one is no reason to believe that.
        server->control("fault", {{"on", upload}, {"lost", true}});
        // The name is taken by the 1004 bytes from above. A file that merely exists there mustn't
        // count as this upload's success.
        EXPECT_FALSE(store->createFileAtURL(at("small"), MappedFile("other"), {}, &error));
        // Here an answer does come, but it is a 503 for an upload that was carried out. The
        // Retry-After of 0 allows a repeat at once, and the file it then meets is the store's own.
        server->control("fault", {{"on", upload}, {"done", true}, {"status", 503},
                                     {"headers", QVariantMap{{"Retry-After", "0"}}}});
        EXPECT_TRUE(store->createFileAtURL(at("busy"), MappedFile("x")));
    });
}

// The service copies in the background and reports at a monitor address, so the outcome has to be
// read from what the monitor says.
TEST_F(OneDriveTest, TakesNoFailedCopyForOne) {
    offMainThread([&] {
        const Url first = store->urlForCreatingFileAtURL(at("first"), MappedFile("first"));
        store->createFileAtURL(at("second"), MappedFile("second"));
        Error error;
        EXPECT_FALSE(store->copyItemAtURL(first, at("second"), &error));
        EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileWriteFileExists));
        // The HTTP status is 200 and only the body tells that the copy was cancelled. Going by the
        // status alone would report a copy that doesn't exist.
        server->control("fault", {{"on", "storage.live.com/monitor/"}, {"status", 200},
                                     {"body", QVariantMap{{"status", "cancelled"}}}});
        EXPECT_FALSE(store->copyItemAtURL(first, at("third"), &error));
        // Some say it together with the copy's address, which takes a login.
        server->control(
            "fault", {{"on", "storage.live.com/monitor/"}, {"status", 303},
                         {"headers", QVariantMap{{"Location", server->address(graph + "me/drive/items/7")}}},
                         {"body", QVariantMap{{"status", "completed"}, {"resourceId", "7"}}}});
        // The new item's identifier is the resourceId from the body, which is also the end of the
        // Location, so the URL has to end in "7".
        EXPECT_EQ(store->urlForCopyingItemAtURL(first, at("third"), &error).lastPathComponent(), "7")
            << error.localizedDescription().toStdString();
    });
}

// Path components may be identifiers or readable names. "new" is no identifier, and a service that
// answers 400 to it, instead of 404, mustn't keep the store from creating the folder.
TEST_F(OneDriveTest, MakesParentsWhoseNamesAreNoIdentifiers) {
    offMainThread([&] {
        // The error in the body is empty, so the store has nothing but the status to go by.
        const QVariantMap refusal = {{"status", 400}, {"body", QVariantMap{{"error", QVariantMap()}}}};
        // Refuses both requests that take "new" for an identifier: the one for its children and
        // the one for the item itself.
        for (const char *request : {"/children", ""}) {
            QVariantMap fault = refusal;
            fault["on"] = graph + "me/drive/items/new" + request;
            server->control("fault", fault);
        }
        Error error;
        // The true asks for missing parents as well; neither "new" nor "inner" exists yet.
        const Url folder = store->urlForCreatingDirectoryAtURL(at("new/inner/"), true, {}, &error);
        EXPECT_TRUE(folder) << error.localizedDescription().toStdString();
        EXPECT_TRUE(store->fileExistsAtURL(at("new/inner")));
    });
}

TEST_F(OneDriveTest, FindsItemsByReadableAndOtherNames) {
    offMainThread([&] {
        const Url folder = store->urlForCreatingDirectoryAtURL(at("Folder"), false);
        store->createFileAtURL(folder.appendingPathComponent("Memo"), MappedFile("x"));
        // Here the folder is given by its identifier and the file by its name, in other capitals.
        // The next line gives both by name.
        EXPECT_TRUE(store->fileExistsAtURL(folder.appendingPathComponent("memo")));
        EXPECT_TRUE(store->fileExistsAtURL(at("folder/memo")));
        EXPECT_FALSE(store->fileExistsAtURL(at("folder/other")));
        // A folder that can't be listed isn't empty.
        server->control("fault", {{"on", graph}, {"status", 404}});
        server->control("fault", {{"on", folder.lastPathComponent()}, {"status", 403}});
        // With the drive's own listing refused, the store can't know whether one of its items is
        // called "memo".
        server->control("fault", {{"on", graph + "me/drive/items/root/children"}, {"status", 403}});
        Error error;
        EXPECT_FALSE(store->fileExistsAtURL(at("memo"), &error));
        // Without an error, false would mean that the file is absent, and a caller could go on to
        // create it a second time.
        EXPECT_TRUE(error);
    });
}

TEST_F(OneDriveTest, GivesNewFilesTheUrlsNameAndTheDates) {
    offMainThread([&] {
        const auto date = QVariant::fromValue(Date(500000000));
        // The URL's last component wins over the display name in the attributes. Both quotes and
        // the bar each become an underscore while the spaces stay.
        const Url file = store->urlForCreatingFileAtURL(at("a \"name\" | b"), MappedFile("x"),
            {{KTNSFileDisplayName, "other"}, {FileAttribute::modificationDate, date}});
        const QVariantMap attributes = store->attributesOfItemAtURL(file);
        // Without the characters that the service refuses.
        EXPECT_EQ(attributes.value(KTNSFileDisplayName), "a _name_ _ b");
        EXPECT_EQ(attributes.value(FileAttribute::modificationDate), date);
    });
}

// Catches the note that the transfer manager keeps during an upload, then writes it back as if the
// program had died in between, and lets the manager start from it. The note must hold no
// credentials, so the resumed upload gets its login from the account list.
TEST_F(OneDriveTest, BeginsABrokenOffUploadAnewWithoutKeepingAToken) {
    Store::registerTransferService();
    using Manager = KTNSURLSessionRestorationManager;
    const WorkNotes notes("Transfers");
    QString identifier;
    QVariantMap note;
    // What is on the disk while the file is being sent.
    Manager::setTaskStartingHandler([&](const BackgroundTransfer &transfer) {
        if (transfer.operationType == BackgroundTransfer::Upload)
            note = notes.read(identifier = notes.keys().value(0)).value_or(QVariantMap());
    });
    // Must be set before a transfer is resumed, as the note alone doesn't tell how to log in.
    Manager::setAccountList([&] { return QList<TransferAccount>{{"OneDrive", "ann", "", service}}; });
    QTemporaryDir folder;
    const QString source = folder.filePath("memo");
    ASSERT_TRUE(FileManager::defaultManager().writeFile("contents", source));
    offMainThread([&] {
        const Url file = store->urlForCreatingFileAtURL(at("memo é"), Url::fromFilePath(source));
        // Leaves the drive empty, so that the first resumed upload finds its name free and the
        // later count of one item holds.
        EXPECT_TRUE(store->removeItemAtURL(file));
    });
    // The handler writes to note and identifier, so it has to go before the resumed uploads start
    // and overwrite them.
    Manager::setTaskStartingHandler({});
    // Stays empty when the handler never saw an upload or found no note, and then the check for
    // secrets below would prove nothing.
    ASSERT_FALSE(note.isEmpty());
    // The identifier is searched along with the note. A question mark would betray a URL with a
    // query, which can carry a token.
    const QByteArray text = identifier.toUtf8() + QJsonDocument::fromVariant(note).toJson();
    EXPECT_FALSE(text.contains("Bearer") || text.contains("credential") || text.contains('?'))
        << text.toStdString();

    // The old token has ended since.
    server->control("expire");
    // The order matters: the first round uploads to an empty drive, and the file it leaves is what
    // makes the name taken in the second.
    for (const bool isTaken : {false, true}) {
        SCOPED_TRACE(isTaken);
        // Written in each round, so that the second one starts from the same state as the first.
        notes.write(identifier, note, WorkNotes::Outlives::Program);
        bool hasEnded = false;
        const auto transfer =
            Manager::restorationManagerWithSessionIdentifier(identifier, [&] { hasEnded = true; });
        ASSERT_TRUE(transfer);
        ASSERT_TRUE(MainLoop::shared().runUntil([&] { return hasEnded; }, 30));
        // With the name free the upload succeeds; with the name taken it has to end with an error
        // and not replace the file or add another.
        EXPECT_EQ(bool(transfer->progress()->error()), isTaken);
        offMainThread([&] {
            const auto names = store->contentsOfDirectoryAtURL(root);
            // Leaves only the lambda, but that is enough to keep first() from an empty list.
            ASSERT_EQ(names->size(), 1);
            EXPECT_EQ(store->contentsAtURL(at(names->first())).toByteArray(), "contents");
            if (!isTaken)
                EXPECT_EQ(transfer->remoteURL().lastPathComponent(), names->first());
        });
    }
    // The list's lambda reads a member of this fixture, so it mustn't outlive the test.
    Manager::setAccountList({});
}

TEST_F(OneDriveTest, SpeaksWithASiteAsItWants) {
    // The account's "api" address has "/sites/memos" in it, which the URL below lacks. Requests
    // have to follow the account, as the fault set on the longer path shows.
    accounts.add("onedrive", "ann", {"t", "r", std::nullopt},
        {{"api", server->address("contoso.sharepoint.com/sites/memos/_api/v2.0")}});
    // A site's drive lies directly below the top, without "users/me". From here on at() leads
    // there.
    root = Url::fromString("onedrive://ann@https%3A%2F%2Fcontoso.sharepoint.com%2F_api%2Fv2.0/drive/");
    offMainThread([&] {
        Error error;
        const Url folder = store->urlForCreatingDirectoryAtURL(at("folder"), false, {}, &error);
        const Url file = store->urlForCreatingFileAtURL(at("file"), MappedFile("x"), {}, &error);
        server->control("fault",
            {{"on", "contoso.sharepoint.com/sites/memos/_api/v2.0/drive/items/root:/"}, {"status", 413}});
        EXPECT_TRUE(store->createFileAtURL(at("pieces"), MappedFile("y"), {}, &error));
        EXPECT_TRUE(store->copyItemAtURL(file, folder.appendingPathComponent("copy"), &error));
        EXPECT_TRUE(store->moveItemAtURL(file, folder.appendingPathComponent("moved"), &error));
        // All the calls above share one error, so a single check at the end covers them.
        EXPECT_FALSE(error) << error.localizedDescription().toStdString();
        EXPECT_THAT(
            *store->contentsOfDirectoryAtURL(root.deletingLastPathComponent()), ElementsAre("d1", "drive"));
    });
    // "pieces" is there as well but has no "o" in it. The keys come sorted, since QMap orders
    // them.
    EXPECT_THAT(search(root, "o", {}, {}).keys(), ElementsAre("copy", "folder", "moved"));
}

QMap<QString, QString> OneDriveTest::search(
    const Url &folder, const QString &name, const QString &type, const QString &contains) const {
    QMap<QString, QString> found;
    Semaphore ended;
    Error error;
    const auto progress = store->searchAtURL(
        folder, name, type, contains,
        [&](const Url &url, quint64 index, bool *) {
            // Compared before the item is added, so indexes must run 0, 1, 2 without gaps. A name
            // that is found twice doesn't enlarge the map, and the next index then fails.
            EXPECT_EQ(index, found.size());
            found[KT_fileAttributes(url).value(KTNSFileDisplayName).toString()] = url.path();
        },
        [&](const Error &reason) {
            error = reason;
            ended.signal();
        });
    // Blocks the calling thread, so the last handler has to run on another thread or before
    // searchAtURL returns; otherwise this waits forever.
    ended.wait();
    EXPECT_FALSE(error) << error.localizedDescription().toStdString();
    return found;
}

TEST_F(OneDriveTest, FindsItemsPageByPage) {
    // With two items to a page, the three files in the inner folder and the three hits for "memo"
    // can't come in one answer.
    server->control("pages", {{"size", 2}});
    QString folder, inner;
    offMainThread([&] {
        const Url outer = store->urlForCreatingDirectoryAtURL(at("my music"), false);
        const Url deep = store->urlForCreatingDirectoryAtURL(outer.appendingPathComponent("new"), false);
        folder = outer.path();
        inner = deep.lastPathComponent();
        for (const char *name : {"Memo 1.m4a", "it's a memo", "other"})
            store->createFileAtURL(deep.appendingPathComponent(name), MappedFile("sound of memos"));
        store->createFileAtURL(at("memo 2.txt"), MappedFile("x"));
    });
    // All conditions of a row have to hold together. "other" contains the word "memos" but isn't
    // found by "memo", since that is compared with names only. "it's a memo" counts as audio
    // although it has no extension, and its apostrophe has to survive the way into a query.
    const struct {
        QString matching, type, contains;
        QStringList found;
    } cases[] = {
        {"memo", {}, {}, {"Memo 1.m4a", "it's a memo", "memo 2.txt"}},
        {"it's", {}, {}, {"it's a memo"}},
        {"memo", "public.audio", {}, {"Memo 1.m4a", "it's a memo"}},
        {{}, {}, "sound", {"Memo 1.m4a", "it's a memo", "other"}},
        {"MEMO", {}, "sound", {"Memo 1.m4a", "it's a memo"}},
        {"none", {}, {}, {}},
    };
    for (const auto &c : cases)
        EXPECT_THAT(
            search(root, c.matching, c.type, c.contains).keys(), testing::UnorderedElementsAreArray(c.found))
            << c.matching.toStdString() << ' ' << c.contains.toStdString();
    const auto found = search(root, "memo", {}, {});
    // Four slashes, as in "/users/me/drive/X", mean that the item lies directly in the drive.
    EXPECT_EQ(found["memo 2.txt"].count(u'/'), 4);
    // The path of a deeper hit mixes both kinds of component: the outer folder by its name and the
    // inner one by its identifier.
    EXPECT_TRUE(found["Memo 1.m4a"].startsWith("/users/me/drive/my music/" + inner + '/'));
    // A search may also begin above the drive, and then finds the item just once.
    EXPECT_EQ(search(Url::fromString(service.toString() + "users/me"), "memo 2", {}, {}).size(), 1);
}
} // namespace
