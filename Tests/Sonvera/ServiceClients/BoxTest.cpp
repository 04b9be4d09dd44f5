// Labels: threads
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerBox.h"
#include "Sonvera/ServiceClients/Box/BoxClient.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Storage/Transfers/KTNSURLSessionRestorationManager.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Tests/Support/CloudStoreFixture.h"

#include <QTemporaryDir>

#include <gmock/gmock.h>

#include "Tests/Support/QtPrinters.h"

// The store and its client, with a made-up service at the other end, which numbers files and folders alike.

namespace {
const QString api = u"api.box.com/2.0/"_s;

class BoxTest : public CloudStoreFixture {
protected:
    BoxTest()
        : CloudStoreFixture({"box", "api.box.com/oauth2/token", api}) {
        // The store and CloudClient::create() get their client by this name. The factory asks for
        // the server's addresses anew for each client it makes.
        ClassRegistry::shared().add("BoxClient", [] {
            return std::make_shared<BoxClient>(
                BoxAddresses{server->address("api.box.com"), server->address("upload.box.com/api")});
        });
    }

    // Names serve for creating. The store returns an address that ends with the service's number
    // for the item, and later calls on the item use that one.
    Url at(const QString &name, bool isFolder = false) const {
        return root.appendingPathComponent(name, isFolder);
    }
    // Without KTNSFileVersion among the attributes, a name that is already taken is an error; with
    // it, the file of that name gets new contents. A failed call returns an address that tests as
    // false.
    Url create(const Url &url, const QByteArray &contents, Error *error = nullptr,
        const QVariantMap &attributes = {}) const {
        return store->urlForCreatingFileAtURL(url, MappedFile(contents), attributes, error);
    }
    Url createFolder(const Url &url) const { return store->urlForCreatingDirectoryAtURL(url, false); }
    /// What a search finds: paths by name.
    QMap<QString, QString> find(const Url &url, const QString &name, const QString &type = {},
        const QString &text = {}, Error *error = nullptr) const;

    // Members are initialised before the constructor's body runs, so in the first test the store
    // is made before the factory above has been registered.
    const std::shared_ptr<KTNSFileManagerBox> store = make<KTNSFileManagerBox>();
};

TEST_F(BoxTest, KeepsTheContract) {
    expectContract(store, StoreUnderTest::RefusesFileSystem | StoreUnderTest::RefusesAttributes);
}

TEST_F(BoxTest, KeepsLogins) {
    expectLoginsToBeKept(store);
}

TEST_F(BoxTest, RenewsALoginOnceForCallsAndTransfers) {
    offMainThread([&] {
        const Url file = create(at("file"), "contents");
        // From here on the server refuses the token that the store holds, so the calls below all
        // start with one that has ended.
        server->control("expire");
        // Reading the log also empties it, so the count below leaves out whatever came before.
        server->requests();
        std::atomic<int> successes = 0;
        const auto queue = DispatchQueue::concurrent("calls");
        constexpr int uploads = 10;
        // The index is copied because it changes while the blocks wait; the rest may be taken by
        // reference, as drain() comes before the end of this scope.
        for (int index = 0; index < uploads; ++index)
            queue->async([&, index] { successes += bool(create(at(QString::number(index)), "x")); });
        queue->async([&] { successes += store->contentsAtURL(file).toByteArray() == "contents"; });
        queue->async([&] { successes += bool(createFolder(at("folder", true))); });
        queue->drain();
        // Ten uploads, one read and one new folder make twelve calls, and none may fail because
        // another was renewing the login at the same time.
        EXPECT_EQ(successes, uploads + 2);
        EXPECT_EQ(server->requests("oauth2/token").size(), 1);

        // Nor does an upload begin with a token that is known to have ended.
        auto login = *accounts.login("ann");
        // One second in the past: the store can tell by the date alone that the token is of no
        // use, without sending the file and being refused.
        login.expirationDate = Date::now().addingSeconds(-1);
        accounts.setLogin(login, "ann");
        EXPECT_TRUE(make<KTNSFileManagerBox>()->createFileAtURL(at("late"), MappedFile("x")));
        // One again, not two, because the request counted above has already been taken from the
        // log.
        EXPECT_EQ(server->requests("oauth2/token").size(), 1);
    });
}

TEST_F(BoxTest, KeepsALoginWhoseNewTokenIsRefusedToo) {
    offMainThread([&] {
        // A fault is used up by one request. The first 401 makes the client renew its login, and
        // the second one meets the new token.
        for (int times = 0; times < 2; ++times)
            server->control("fault", {{"on", api}, {"status", 401}});
        Error error;
        EXPECT_FALSE(store->contentsOfDirectoryAtURL(root, &error));
        EXPECT_TRUE(error.is(UrlErrorDomain, UrlError::UserAuthenticationRequired));
        // A refusal of a fresh token isn't a reason to forget the account: the next call finds no
        // fault waiting and succeeds with the same login.
        EXPECT_TRUE(accounts.login("ann"));
        EXPECT_TRUE(store->contentsOfDirectoryAtURL(root));
    });
}

TEST_F(BoxTest, TakesNoFileForTheFolderOfItsNumber) {
    offMainThread([&] {
        // Both are the second of their kind, one in the other's neighbour.
        const Url outer = createFolder(at("outer", true));
        create(at("first"), "first");
        const Url file = create(outer.appendingPathComponent("file"), "file");
        // The test proves something only if file and folder share a number, so it stops here when
        // they don't.
        ASSERT_EQ(file.lastPathComponent(), outer.lastPathComponent());
        const Url other = createFolder(at("other", true));
        create(other.appendingPathComponent("kept"), "kept");

        // What was removed is gone; the folder of its number isn't.
        EXPECT_TRUE(store->removeItemAtURL(file));
        Error error;
        // The file's address now ends with a number that belongs only to a folder. Each call on it
        // has to report a missing file instead of reaching for that folder.
        EXPECT_FALSE(store->removeItemAtURL(file, &error));
        EXPECT_TRUE(error.isNoSuchFile());
        EXPECT_FALSE(store->moveItemAtURL(file, at("moved"), &error));
        EXPECT_FALSE(store->copyItemAtURL(file, at("copied"), &error));
        EXPECT_FALSE(store->setAttributes({{KTNSFileDisplayName, "x"}}, file, &error));
        EXPECT_TRUE(store->fileExistsAtURL(outer));
        // These are "outer", "first" and "other": the failed calls have left nothing behind under
        // "moved" or "copied".
        EXPECT_EQ(store->directoryContentsAtURL(root).size(), 3);

        // A service that can't tell isn't one that says no.
        server->control("fault", {{"on", api + "files/"}, {"status", 403}});
        server->requests();
        // This address doesn't tell that its number is a folder's, so the store has to ask about
        // files first. The 403 leaves that question open, and going on to delete the folder would
        // be a guess.
        const Url folder = root.appendingPathComponent(other.lastPathComponent());
        EXPECT_FALSE(store->removeItemAtURL(folder, &error));
        EXPECT_TRUE(error.is(CloudClientErrorDomain, 403));
        EXPECT_TRUE(server->requests("DELETE").isEmpty());
        // With the fault used up, the same address is recognised as the folder's and removed.
        EXPECT_TRUE(store->removeItemAtURL(folder));

        // A file doesn't replace a folder, nor the file of that one's number.
        const Url twin = create(at("twin"), "twin");
        // The version would allow a file to be replaced, but the name belongs to a folder, so the
        // upload is refused as if no version had been given.
        EXPECT_FALSE(create(at("outer"), "x", &error, {{KTNSFileVersion, "1"}}));
        EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileWriteFileExists));
        EXPECT_EQ(store->contentsAtURL(twin).toByteArray(), "twin");
    });
}

TEST_F(BoxTest, FindsWhatIsFarDownInAList) {
    // Two entries to a page spread the five files over three pages, so a store that stopped after
    // the first would miss names that are taken.
    server->control("pages", {{"size", 2}});
    offMainThread([&] {
        for (const char *name : {"1", "2", "3", "4", "5"})
            create(at(name), "old");
        Error error;
        EXPECT_FALSE(create(at("5"), "new", &error));
        EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileWriteFileExists));
        const Url replaced = create(at("5"), "new", nullptr, {{KTNSFileVersion, "1"}});
        EXPECT_EQ(store->contentsAtURL(replaced).toByteArray(), "new");
        // Still five: the new contents went into the existing file and not into a second one of
        // the same name.
        EXPECT_EQ(store->directoryContentsAtURL(root).size(), 5);
    });
}

TEST_F(BoxTest, TakesNoStrangeAnswerForNothing) {
    offMainThread([&] {
        const Url file = create(at("file"), "x"), folder = createFolder(at("folder", true));
        const QVariantMap noType = {{"id", "1"}, {"name", "file"}};
        // Each answer comes with status 200 but lacks something the store needs. Taken at its
        // word, a list without entries would pass for an empty folder, and an upload could go
        // ahead without knowing which names are taken.
        const struct {
            const char *description;
            QString on;
            QVariantMap answer;
            // Returns true if the store took the answer for a good one, so false is expected
            // throughout.
            std::function<bool(Error *)> call;
        } cases[] = {
            {"no list", "folders/0/items", {{"total_count", 1}},
                [&](Error *error) { return store->contentsOfDirectoryAtURL(root, error).has_value(); }},
            {"a list of unknown length", "folders/0/items", {{"entries", QVariantList()}},
                [&](Error *error) { return store->contentsOfDirectoryAtURL(root, error).has_value(); }},
            {"a list before an upload", "folders/0/items", {},
                [&](Error *error) { return bool(create(at("file"), "y", error)); }},
            {"no item", "files/", {},
                [&](Error *error) { return !store->attributesOfItemAtURL(file, error).isEmpty(); }},
            {"an item of no kind", "folders/", noType,
                [&](Error *error) { return store->removeItemAtURL(folder, error); }},
            {"a new folder without a number", "folders", {{"type", "folder"}},
                [&](Error *error) {
                    return bool(store->urlForCreatingDirectoryAtURL(at("new", true), false, {}, error));
                }},
        };
        for (const auto &c : cases) {
            SCOPED_TRACE(c.description);
            server->control("fault", {{"on", api + c.on}, {"status", 200}, {"body", c.answer}});
            Error error;
            EXPECT_FALSE(c.call(&error));
            EXPECT_TRUE(error.is(UrlErrorDomain, UrlError::CannotParseResponse))
                << error.localizedDescription().toStdString();
        }
        // The refused upload of "y" must not have reached the file.
        EXPECT_EQ(store->contentsAtURL(file).toByteArray(), "x");
    });
}

TEST_F(BoxTest, KeepsAFileUntilAnotherHasCome) {
    QTemporaryDir folder;
    const QString path = folder.filePath("file");
    ASSERT_TRUE(FileManager::defaultManager().writeFile("old", path));
    offMainThread([&] {
        const Url file = create(at("file"), "contents");
        const auto client = CloudClient::create("BoxClient", {.login = {"t", "r", std::nullopt}});
        const QString content = api + "files/" + file.lastPathComponent() + "/content";
        // The size isn't known in advance, hence -1.
        const auto progress = make<PlatformProgress>(-1);
        Error error;
        // The body "no" belongs to the error. Were it written to the path, the older file would be
        // lost to a failed download.
        server->control("fault", {{"on", content}, {"status", 403}, {"body", "no"}});
        EXPECT_FALSE(client->download("files/" + file.lastPathComponent(), path, {}, &error, progress));
        EXPECT_TRUE(error.is(CloudClientErrorDomain, 403));
        EXPECT_EQ(FileManager::defaultManager().contentsOfFile(path), "old");
        // Not ready yet.
        const QVariantMap later = {{"Retry-After", "0"}};
        // Two answers say that the content isn't ready, and the third request gets it. The zero in
        // the header keeps the test from waiting in between.
        server->control("fault", {{"on", content}, {"status", 202}, {"headers", later}, {"times", 2}});
        EXPECT_TRUE(client->download("files/" + file.lastPathComponent(), path, {}, &error, progress));
        EXPECT_EQ(FileManager::defaultManager().contentsOfFile(path), "contents");
        // The eight bytes of "contents" and nothing else: neither the body of the refusal nor the
        // unready answers count as progress.
        EXPECT_EQ(progress->completedUnitCount(), 8);
    });
}

TEST_F(BoxTest, SendsLargeFilesInParts) {
    // The slash at the end keeps these faults away from the request that opens a session, so they
    // strike the parts and what follows them.
    const QString sessions = "upload.box.com/api/2.0/files/upload_sessions/";
    QTemporaryDir folder;
    const QString path = folder.filePath("file");
    // One byte more than may be sent in a single request, the smallest size that has to go in
    // parts.
    QByteArray contents(BoxClient::largestSingleUpload + 1, 'a');
    // Marks the start of each block of 4096 bytes with its number, as byte 8192 with 2, so that a
    // piece put in a slightly wrong place changes the contents.
    for (qsizetype place = 0; place < contents.size(); place += 4096)
        contents[place] = static_cast<char>(place / 4096);
    ASSERT_TRUE(FileManager::defaultManager().writeFile(contents, path));
    const auto date = QVariant::fromValue(Date(500000000));
    offMainThread([&] {
        // Sends whatever is at the path at that moment, so the file has to be written anew before
        // a changed version is sent.
        const auto send = [&](const QVariantMap &attributes) {
            Error error;
            const Url made =
                store->urlForCreatingFileAtURL(at("large"), Url::fromFilePath(path), attributes, &error);
            EXPECT_TRUE(made) << error.localizedDescription().toStdString();
            return made;
        };
        // A part that breaks, one that fails, and a file that takes its time to be put together.
        server->control("fault", {{"on", sessions}, {"cut", 1000000}});
        // Faults for the same address are used in turn: one part is cut off, and another request
        // for a part gets this 500.
        server->control("fault", {{"on", sessions}, {"status", 500}});
        server->control("fault", {{"on", sessions + "S1/commit"}, {"status", 202},
                                     {"headers", QVariantMap{{"Retry-After", "0"}}}});
        // Once told to ask again, the client meets an error in the commit too, and has to repeat
        // it without sending the parts again.
        server->control("fault", {{"on", sessions + "S1/commit"}, {"status", 500}});
        const Url file = send({{FileAttribute::modificationDate, date}});
        EXPECT_TRUE(store->contentsAtURL(file).view() == contents);
        EXPECT_EQ(store->attributesOfItemAtURL(file).value(FileAttribute::modificationDate), date);
        // Six parts make up the file, and the two that failed are sent once more. A higher count
        // would mean that good parts had been repeated as well.
        EXPECT_EQ(server->requests(sessions).filter("PUT").size(), 2 + 6);

        // A new version, in a session that ends early, and in one whose last answer is lost.
        contents[0] = 'b';
        ASSERT_TRUE(FileManager::defaultManager().writeFile(contents, path));
        // The session is gone, so its parts are lost with it and the upload has to start over in a
        // new one, which is S3.
        server->control("fault", {{"on", sessions}, {"status", 404}});
        // The commit is carried out but its answer doesn't arrive, so the client has to find out
        // for itself that the new version is there.
        server->control("fault", {{"on", sessions + "S3/commit"}, {"lost", true}});
        // A new version keeps the file's number, and with it the address.
        EXPECT_EQ(send({{KTNSFileVersion, "1"}}), file);
        EXPECT_TRUE(store->contentsAtURL(file).view() == contents);

        // No session is left behind.
        server->requests();
        // Unlike the 500 above, a 403 ends the upload, and the session that was opened for it has
        // to be deleted.
        server->control("fault", {{"on", sessions}, {"status", 403}});
        EXPECT_FALSE(store->createFileAtURL(at("other"), Url::fromFilePath(path)));
    });
    // Nobody waits for the answer to that.
    qsizetype deletions = 0;
    // The deletion may arrive after the call has returned, so the log is read repeatedly for up to
    // 60 seconds. Since reading empties it, the counts are added up.
    MainLoop::shared().runUntil(
        [&] { return (deletions += server->requests("DELETE " + sessions).size()) > 0; }, 60);
    EXPECT_EQ(deletions, 1);
}

TEST_F(BoxTest, EndsAllPartsWhenCancelled) {
    const QString sessions = "upload.box.com/api/2.0/files/upload_sessions/";
    QTemporaryDir folder;
    QFile file(folder.filePath("file"));
    // Three times the largest single upload gives several parts, so that some can be under way
    // while another waits.
    ASSERT_TRUE(file.open(QFile::WriteOnly) && file.resize(3 * BoxClient::largestSingleUpload));
    // One part is told to wait longer than this test does; the others may be anywhere.
    server->control(
        "fault", {{"on", sessions}, {"status", 429}, {"headers", QVariantMap{{"Retry-After", "299"}}}});
    const auto progress = KTNSProgress::progress();
    const Observation cancelling = progress->observe(KTNSProgressKey, [&](const Change &) {
        // Cancels when more than 1000000 units are done, so that sending has surely begun. The
        // part that was told to wait must give up as well, or the call would go on for almost five
        // minutes.
        if (progress->currentProgress() > 1000000)
            progress->cancel();
    });
    offMainThread([&] {
        Error error;
        EXPECT_FALSE(
            store->createFileAtURL(at("large"), Url::fromFilePath(file.fileName()), {}, &error, progress));
        EXPECT_TRUE(error.isCancelled());
        // A commit after cancelling could still create the file.
        EXPECT_TRUE(server->requests(sessions).filter("commit").isEmpty());
    });
}

TEST_F(BoxTest, KnowsAFileThatHasArrivedWithoutAnAnswer) {
    // Without a slash at the end, this covers uploads of new files as well as those of new
    // versions.
    const QString uploads = "upload.box.com/api/2.0/files";
    offMainThread([&] {
        // The server keeps the file but its answer is lost. The store has to look for the file and
        // return its address instead of an error.
        server->control("fault", {{"on", uploads}, {"lost", true}});
        Error error;
        const Url file = create(at("file"), "x", &error);
        EXPECT_TRUE(file) << error.localizedDescription().toStdString();
        server->control("fault", {{"on", uploads}, {"lost", true}});
        // The same for a new version: the address has to be that of the file which was there
        // before.
        EXPECT_EQ(create(at("file"), "y", &error, {{KTNSFileVersion, "1"}}), file);
        // Another one of that name isn't it.
        server->control("fault", {{"on", uploads}, {"status", 500}});
        // This time nothing was stored. A file of that name exists, and its "y" is as long as "z",
        // so neither name nor size may be taken as proof of success.
        EXPECT_FALSE(create(at("file"), "z", &error, {{KTNSFileVersion, "1"}}));
        // The file is stored although the answer says 503, so whoever tries again finds the name
        // taken by the very file that was sent. That still has to count as success.
        server->control("fault", {{"on", uploads}, {"done", true}, {"status", 503},
                                     {"headers", QVariantMap{{"Retry-After", "0"}}}});
        EXPECT_TRUE(create(at("busy"), "x"));
    });
}

TEST_F(BoxTest, SendsNoBrokenOffUploadTwice) {
    using Manager = KTNSURLSessionRestorationManager;
    QString identifier;
    std::optional<TransferJournal::Entry> entry;
    // What is on the disk while the file is being sent.
    Manager::setTaskStartingHandler([&](const BackgroundTransfer &) {
        identifier = TransferJournal::identifiers().value(0);
        entry = TransferJournal::takeOnce(identifier);
    });
    offMainThread([&] { EXPECT_TRUE(create(at("file"), "x")); });
    // The handler refers to locals of this test and belongs to the class, so it must not stay
    // behind.
    Manager::setTaskStartingHandler({});
    ASSERT_TRUE(entry);
    // With the entry back in the journal, things look as if the program had ended in the middle of
    // the upload.
    TransferJournal::add(identifier, *entry);
    server->requests();
    bool hasEnded = false;
    const auto transfer =
        Manager::restorationManagerWithSessionIdentifier(identifier, [&] { hasEnded = true; });
    ASSERT_TRUE(transfer);
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return hasEnded; }, 30));
    // The upload did arrive the first time. Restoring it therefore has to end with an error and
    // without a request, since sending again could store the file twice.
    EXPECT_TRUE(transfer->progress()->error());
    EXPECT_TRUE(server->requests().isEmpty());
}

TEST_F(BoxTest, SendsNamesThatWouldEndAHeader) {
    // Quotes, a semicolon, a line break and a letter outside ASCII: put into a header as they are,
    // they would end the name early or begin a header of their own.
    const QString name = "a \"b\"; c=\"d\"\r\nX: é";
    offMainThread([&] {
        // The contents look like the closing line of a multipart body, which must not end the
        // upload early.
        const Url file = create(at(name), "--\r\n--x--\r\n");
        EXPECT_EQ(store->attributesOfItemAtURL(file).value(KTNSFileDisplayName), name);
        EXPECT_EQ(store->contentsAtURL(file).toByteArray(), "--\r\n--x--\r\n");
    });
}

TEST_F(BoxTest, SendsNoFileThatCannotBeRead) {
    offMainThread([&] {
        const Url file = create(at("file"), "old");
        Error error;
        // The version permits replacing, so the unreadable source is what makes this fail, and it
        // has to do so before the old contents are touched.
        EXPECT_FALSE(store->createFileAtURL(
            at("file"), Url::fromString("file:///none"), {{KTNSFileVersion, "1"}}, &error));
        EXPECT_TRUE(error.isNoSuchFile());
        EXPECT_EQ(store->contentsAtURL(file).toByteArray(), "old");
    });
}

TEST_F(BoxTest, LetsTheMainLoopGoOnWhileItWaits) {
    bool hasRun = false;
    // Runs only when the main loop turns. This test stays on the main thread on purpose: if
    // create() merely blocked it, the flag would still be false afterwards.
    MainLoop::shared().post([&] { hasRun = true; });
    EXPECT_TRUE(create(at("file"), "x"));
    EXPECT_TRUE(hasRun);
    EXPECT_EQ(store->directoryContentsAtURL(root).size(), 1);
}

TEST_F(BoxTest, TellsThatItCannotSetDates) {
    offMainThread([&] {
        const Url file = create(at("file"), "x");
        const QVariantMap date = {{FileAttribute::creationDate, QVariant::fromValue(Date(1))}};
        Error error;
        // An attribute that can't be set has to be reported; returning true would make the caller
        // believe that the date had been changed.
        EXPECT_FALSE(store->setAttributes(date, file, &error));
        EXPECT_TRUE(error.is(KTNSFileManagerBoxErrorDomain, KTNSFileManagerBoxUnsupported));
        EXPECT_TRUE(store->setAttributes({{KTNSFileDisplayName, "new"}}, file));
        EXPECT_EQ(store->attributesOfItemAtURL(file).value(KTNSFileDisplayName), "new");
    });
}

QMap<QString, QString> BoxTest::find(
    const Url &url, const QString &name, const QString &type, const QString &text, Error *error) const {
    QMap<QString, QString> found;
    Semaphore ended;
    Error reason;
    const auto progress = store->searchAtURL(
        url, name, type, text,
        [&](const Url &item, quint64 index, bool *) {
            // The index counts the items found so far, from zero. An item reported twice under one
            // name doesn't make the map grow, so the next index would no longer match.
            EXPECT_EQ(index, found.size());
            found[KT_fileAttributes(item).value(KTNSFileDisplayName).toString()] = item.path();
        },
        [&](const Error &why) {
            reason = why;
            ended.signal();
        });
    // The blocks write to locals of this method, so it must not return before the search has
    // ended.
    ended.wait();
    // A caller that passes no error expects success, so a failed search then fails the test
    // instead of looking like an empty result.
    if (error)
        *error = reason;
    else
        EXPECT_FALSE(reason) << reason.localizedDescription().toStdString();
    return found;
}

TEST_F(BoxTest, FindsItemsPageByPage) {
    server->control("pages", {{"size", 2}});
    offMainThread([&] {
        const Url folder = createFolder(at("folder", true));
        const Url inner = createFolder(folder.appendingPathComponent("memos", true));
        // All four files hold the same text, so a search by text alone can't tell them apart,
        // while "memos" is also the name of their folder.
        for (const char *name : {"Memo 1.m4a", "Mémo 2.m4a", "memo 3.txt", "other"})
            create(inner.appendingPathComponent(name), "note of memos");
        create(at("memo outside"), "x");
        // Different words for name and text must both match, which leaves out "other" in spite of
        // its text. The same word for both may match either one: "other" is found by its text, the
        // folder "memos" by its name. Empty values don't restrict the search.
        const struct {
            const char *description;
            QString matching, type, contains;
            QStringList found;
        } cases[] = {
            {"by name", "memo", {}, {}, {"Memo 1.m4a", "memo 3.txt", "memos"}},
            {"by type", "memo", "public.mpeg-4-audio", {}, {"Memo 1.m4a"}},
            {"folders", "memo", "public.folder", {}, {"memos"}},
            {"by text", {}, {}, "note", {"Memo 1.m4a", "Mémo 2.m4a", "memo 3.txt", "other"}},
            {"by name and text", "memo", {}, "note", {"Memo 1.m4a", "Mémo 2.m4a", "memo 3.txt"}},
            {"by one for both", "memos", {}, "memos",
                {"Memo 1.m4a", "Mémo 2.m4a", "memo 3.txt", "memos", "other"}},
            {"all", {}, {}, {}, {"Memo 1.m4a", "Mémo 2.m4a", "memo 3.txt", "memos", "other"}},
        };
        for (const auto &c : cases) {
            SCOPED_TRACE(c.description);
            // The order in which the service returns items doesn't matter, only which ones they
            // are.
            EXPECT_THAT(find(folder, c.matching, c.type, c.contains).keys(),
                testing::UnorderedElementsAreArray(c.found));
        }
        // Searching from the root adds "memo outside" to the three found by name in the folder.
        EXPECT_EQ(find(root, "memo").size(), 4);
        // Paths that are found start with the root's own number, 0, and then lead through the
        // folders. The check below shows that such a longer address works as well.
        EXPECT_EQ(find(root, "memos").value("memos"), "/0" + inner.path());
        EXPECT_TRUE(store->fileExistsAtURL(Url::fromString(
            root.toString() + "0/" + folder.lastPathComponent() + '/' + inner.lastPathComponent() + '/')));
        server->control("fault", {{"on", api + "search"}, {"status", 403}});
        Error error;
        find(root, "memo", {}, {}, &error);
        EXPECT_TRUE(error.is(CloudClientErrorDomain, 403));
        // The token has ended and can't be renewed either. Here the login is forgotten, unlike
        // after a fresh token that is merely refused.
        server->control("expire");
        server->control("revoke");
        find(root, "memo", {}, {}, &error);
        EXPECT_FALSE(accounts.login("ann"));
    });
}
} // namespace
