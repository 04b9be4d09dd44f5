// Labels: threads
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerDropbox.h"
#include "Sonvera/ServiceClients/DropboxClient.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "Tests/Support/CloudServer.h"
#include "Tests/Support/CloudStores.h"
#include "Tests/Support/FileManagerContract.h"
#include "Tests/Support/SimulatedAccounts.h"

#include <QTemporaryDir>

#include <gmock/gmock.h>

#include "Tests/Support/QtPrinters.h"

// The store and its client, with a made-up service at the other end.

namespace {
class DropboxTest : public testing::Test {
protected:
    static void SetUpTestSuite() {
        server = std::make_unique<CloudServer>();
        ClassRegistry::shared().add("DropboxClient", [] {
            return std::make_shared<DropboxClient>(DropboxAddresses{
                server->address("api.dropboxapi.com"), server->address("content.dropboxapi.com")});
        });
    }
    static void TearDownTestSuite() { server.reset(); }
    void SetUp() override {
        server->control("clear");
        root = accounts.add("dropbox", "ann", {"t", "r", std::nullopt});
    }

    static std::unique_ptr<CloudServer> server;
    const SimulatedAccounts accounts;
    /// Each test has a client of its own.
    const std::shared_ptr<KTNSFileManagerDropbox> store = make<KTNSFileManagerDropbox>();
    Url root;
};
std::unique_ptr<CloudServer> DropboxTest::server;

TEST_F(DropboxTest, KeepsTheContract) {
    offMainThread([&] {
        expectFileManagerContract([&] {
            server->control("clear");
            server->control("pages", {{"size", 3}});
            return StoreUnderTest{.manager = store,
                .root = root,
                .habits = StoreUnderTest::RefusesFileSystem | StoreUnderTest::RefusesAttributes |
                          StoreUnderTest::MakesParents,
                .pageSize = 3};
        });
    });
}

TEST_F(DropboxTest, RenewsALoginOnceForAllWhoWaitForIt) {
    server->control("expire");
    offMainThread([&] {
        constexpr int requests = 5;
        std::atomic<int> successes = 0;
        const auto queue = DispatchQueue::concurrent("requests");
        for (int index = 0; index < requests; ++index)
            queue->async([&] { successes += store->contentsOfDirectoryAtURL(root).has_value(); });
        queue->drain();
        EXPECT_EQ(successes, requests);
    });
    const QStringList requests = server->requests();
    EXPECT_EQ(requests.filter("/oauth2/token").size(), 1);
    EXPECT_LE(requests.filter("/list_folder").size(), 10);
    const auto login = accounts.login("ann");
    ASSERT_TRUE(login);
    EXPECT_NE(login->accessToken, "t");
    EXPECT_EQ(login->refreshToken, "r");
    EXPECT_GT(login->expirationDate.value_or(Date()).secondsSinceNow(), 3600);

    // It is the account's from now on, and is known to the client that has renewed it.
    offMainThread([&] { EXPECT_TRUE(store->contentsOfDirectoryAtURL(root)); });
    EXPECT_EQ(server->requests().size(), 1);
}

TEST_F(DropboxTest, ForgetsALoginOnlyWhenTheServiceTakesTheRefreshTokenNoMore) {
    const struct {
        const char *name;
        QVariantMap fault;
        bool isForgotten, wantsLogin;
    } cases[] = {
        {"the service fails", {{"status", 500}}, false, false},
        {"the service is closed", {{"status", 404}}, false, false},
        {"another key is wanted", {{"status", 401}, {"body", QVariantMap{{"error", "invalid_client"}}}},
            false, true},
        {"revoked", {}, true, true},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        SetUp();
        server->control("expire");
        if (c.isForgotten)
            server->control("revoke");
        QVariantMap fault = c.fault;
        fault["on"] = "api.dropboxapi.com/oauth2/token";
        if (!c.fault.isEmpty())
            server->control("fault", fault);
        Error error;
        offMainThread([&] { EXPECT_FALSE(store->contentsOfDirectoryAtURL(root, &error)); });
        EXPECT_EQ(error.is(UrlErrorDomain, UrlError::UserAuthenticationRequired), c.wantsLogin)
            << error.localizedDescription().toStdString();
        EXPECT_EQ(!accounts.login("ann"), c.isForgotten);
        // The next one begins anew, or asks for nothing any more.
        server->requests();
        offMainThread([&] { EXPECT_EQ(store->contentsOfDirectoryAtURL(root).has_value(), !c.isForgotten); });
        EXPECT_EQ(server->requests().isEmpty(), c.isForgotten);
    }
    // Linked anew, it works at once.
    server->control("clear");
    accounts.setLogin(CloudLogin{"t", "r", std::nullopt}, "ann");
    offMainThread([&] { EXPECT_TRUE(store->contentsOfDirectoryAtURL(root)); });
}

TEST_F(DropboxTest, WaitsAsLongAsTheServiceAsksFor) {
    for (const int status : {429, 503})
        server->control("fault", {{"on", "api.dropboxapi.com/2/files/"}, {"status", status},
                                     {"headers", QVariantMap{{"Retry-After", "0.2"}}}});
    const double start = MainLoop::shared().uptime();
    offMainThread([&] { EXPECT_TRUE(store->contentsOfDirectoryAtURL(root)); });
    EXPECT_GE(MainLoop::shared().uptime() - start, 0.4);

    // Cancelling ends it at once.
    server->control("fault", {{"on", "api.dropboxapi.com/2/files/"}, {"status", 429},
                                 {"headers", QVariantMap{{"Retry-After", "200"}}}});
    const auto progress = KTNSProgress::progress();
    Error error;
    const auto timer = MainLoop::shared().after(0.1, [&] { progress->cancel(); });
    offMainThread([&] { EXPECT_FALSE(store->contentsOfDirectoryAtURL(root, &error, nullptr, progress)); });
    EXPECT_TRUE(error.isCancelled());
}

TEST_F(DropboxTest, GoesOnWithALargeFileWhereItStopped) {
    QTemporaryDir folder;
    const QString file = folder.filePath("file");
    QByteArray contents(DropboxClient::largestSingleUpload + 1, 'a');
    for (qsizetype place = 0; place < contents.size(); place += 4096)
        contents[place] = static_cast<char>(place / 4096);
    ASSERT_TRUE(FileManager::defaultManager().writeFile(contents, file));
    const QString append = "content.dropboxapi.com/2/files/upload_session/append_v2";
    server->control("fault", {{"on", append}, {"cut", 1000000}});
    server->control("fault", {{"on", append}, {"status", 500}});
    const Url url = root.appendingPathComponent("large");
    offMainThread([&] {
        Error error;
        EXPECT_TRUE(store->urlForCreatingFileAtURL(url, Url::fromFilePath(file), {}, &error))
            << error.localizedDescription().toStdString();
        EXPECT_TRUE(store->contentsAtURL(url).view() == contents);
        EXPECT_FALSE(store->urlForCreatingFileAtURL(url, Url::fromFilePath(file), {}, &error));
        EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileWriteFileExists));
    });
    const QStringList requests = server->requests("upload");
    // Twice, as the second is refused at its end only.
    EXPECT_EQ(requests.filter("/start").size(), 2);
    EXPECT_EQ(requests.filter("/append_v2").size(), 2 + 2 + 2);
}

TEST_F(DropboxTest, ReplacesARevisionAndKeepsWhatOthersHaveWritten) {
    const Url url = root.appendingPathComponent("file");
    offMainThread([&] {
        const auto create = [&](const QByteArray &contents, const QString &version) {
            Error error;
            store->createFileAtURL(url, MappedFile(contents), {{KTNSFileVersion, version}}, &error);
            return error;
        };
        EXPECT_FALSE(create("one", "1"));
        const QString first = store->attributesOfItemAtURL(url).value(KTNSFileVersion).toString();
        EXPECT_FALSE(create("two", first));
        EXPECT_TRUE(create("three", first).is(CocoaErrorDomain, CocoaError::FileWriteFileExists));
        EXPECT_EQ(store->contentsAtURL(url).toByteArray(), "two");
        EXPECT_FALSE(create("four", "1"));
        EXPECT_EQ(store->contentsAtURL(url).toByteArray(), "four");
    });
}

TEST_F(DropboxTest, FindsItemsPageByPage) {
    server->control("pages", {{"size", 2}});
    const struct {
        const char *name;
        QString matching, type, contains;
        QStringList found;
        qint64 total;
    } cases[] = {
        {"by name", "memo", {}, {}, {"/in/Memo 1.m4a", "/in/memo 2.txt", "/in/Mémo memo 3.m4a"}, 3},
        {"by name and type", "memo", "public.audio", {}, {"/in/Memo 1.m4a", "/in/Mémo memo 3.m4a"}, 2},
        {"by extension", "memo", "public.plain-text", {}, {"/in/memo 2.txt"}, 1},
        {"by text", {}, {}, "sound", {"/in/Memo 1.m4a", "/in/other"}, 2},
        {"by name and another text", "MÉMO", {}, "sound", {"/in/Memo 1.m4a"}, 2},
        {"nothing", "none", {}, {}, {}, 0},
    };
    offMainThread([&] {
        for (const char *name : {"Memo 1.m4a", "other"})
            store->createFileAtURL(
                root.appendingPathComponent("in/").appendingPathComponent(name), MappedFile("sound"));
        for (const char *name : {"in/memo 2.txt", "in/Mémo memo 3.m4a", "memo outside"})
            store->createFileAtURL(root.appendingPathComponent(name), MappedFile("x"));
    });
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        QStringList found;
        Semaphore ended;
        Error error;
        const auto progress = store->searchAtURL(
            root.appendingPathComponent("in", true), c.matching, c.type, c.contains,
            [&](const Url &url, quint64 index, bool *) {
                EXPECT_EQ(index, found.size());
                EXPECT_FALSE(KT_fileAttributes(url).isEmpty());
                found.append(url.path());
            },
            [&](const Error &reason) {
                error = reason;
                ended.signal();
            });
        ended.wait();
        EXPECT_FALSE(error) << error.localizedDescription().toStdString();
        EXPECT_THAT(found, testing::UnorderedElementsAreArray(c.found));
        if (c.total > 0)
            EXPECT_EQ(progress->totalUnitCount(), c.total);
    }
}

TEST_F(DropboxTest, EndsASearchWhenItIsStoppedOrCancelled) {
    server->control("pages", {{"size", 2}});
    offMainThread([&] {
        for (int index = 0; index < 5; ++index)
            store->createFileAtURL(
                root.appendingPathComponent("memo" + QString::number(index)), MappedFile("x"));
    });
    for (const bool isStopped : {true, false}) {
        int count = 0;
        Semaphore ended, started;
        Error error;
        std::shared_ptr<PlatformProgress> progress;
        server->requests();
        progress = store->searchAtURL(
            root, "memo", {}, {},
            [&](const Url &, quint64, bool *stop) {
                started.wait();
                ++count;
                *stop = isStopped;
                if (!isStopped)
                    progress->cancel();
            },
            [&](const Error &reason) {
                error = reason;
                ended.signal();
            });
        started.signal();
        ended.wait();
        EXPECT_EQ(count, 1);
        EXPECT_EQ(server->requests("search").size(), 1);
        EXPECT_EQ(!error, isStopped);
        EXPECT_EQ(error.is(CocoaErrorDomain, CocoaError::UserCancelled), !isStopped);
    }
}
} // namespace
