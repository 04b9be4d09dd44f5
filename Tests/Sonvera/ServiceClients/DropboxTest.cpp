// Labels: threads
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerDropbox.h"
#include "Sonvera/ServiceClients/DropboxClient.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Tests/Support/CloudStoreFixture.h"

#include <QTemporaryDir>

#include <gmock/gmock.h>

#include "Tests/Support/QtPrinters.h"

// The store and its client, with a made-up service at the other end.

namespace {
class DropboxTest : public CloudStoreFixture {
protected:
    DropboxTest()
        : CloudStoreFixture({"dropbox", "api.dropboxapi.com/oauth2/token", "api.dropboxapi.com/2/files/"}) {
        ClassRegistry::shared().add("DropboxClient", [] {
            return std::make_shared<DropboxClient>(DropboxAddresses{
                server->address("api.dropboxapi.com"), server->address("content.dropboxapi.com")});
        });
    }

    /// Each test has a client of its own.
    const std::shared_ptr<KTNSFileManagerDropbox> store = make<KTNSFileManagerDropbox>();
};

TEST_F(DropboxTest, KeepsTheContract) {
    expectContract(store,
        StoreUnderTest::RefusesFileSystem | StoreUnderTest::RefusesAttributes | StoreUnderTest::MakesParents);
}

TEST_F(DropboxTest, KeepsLogins) {
    expectLoginsToBeKept(store);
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

TEST_F(DropboxTest, KnowsAFileThatHasArrivedWithoutAnAnswer) {
    const Url url = root.appendingPathComponent("memo");
    const QVariantMap lost = {{"on", "content.dropboxapi.com/2/files/upload"}, {"lost", true}};
    offMainThread([&] {
        Error error;
        server->control("fault", lost);
        EXPECT_TRUE(store->createFileAtURL(url, MappedFile(QByteArray(5 << 20, 'a')), {}, &error))
            << error.localizedDescription().toStdString();
        server->control("fault", lost);
        EXPECT_FALSE(store->createFileAtURL(url, MappedFile("other"), {}, &error));
        // Nor when the service only says that it's busy, and is asked again.
        const QVariantMap busy = {{"on", "content.dropboxapi.com/2/files/upload"}, {"done", true},
            {"status", 503}, {"headers", QVariantMap{{"Retry-After", "0"}}}};
        server->control("fault", busy);
        EXPECT_TRUE(store->createFileAtURL(root.appendingPathComponent("late"), MappedFile("x")));
    });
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

TEST_F(DropboxTest, SaysWhyTheServiceRefuses) {
    const struct {
        int status;
        QVariant body;
        Error expected;
    } cases[] = {
        {400, "Error in call: OAuth token is malformed", Error::url(UrlError::UserAuthenticationRequired)},
        {400, "Error in call: path", {KTNSFileManagerDropboxErrorDomain, 0, "Error in call: path"}},
        {403, QVariantMap{{"error_summary", "no_permission/"}},
            {KTNSFileManagerDropboxErrorDomain, 0, "no_permission/"}},
        {409,
            QVariantMap{{"error",
                QVariantMap{{".tag", "path"}, {"path", QVariantMap{{".tag", "restricted_content"}}}}}},
            {KTNSFileManagerDropboxErrorDomain, 1, "path"}},
        {409, QVariantMap{{"error", QVariantMap{{".tag", "to"}, {"to", QVariantMap{{".tag", "conflict"}}}}}},
            Error::cocoa(CocoaError::FileWriteFileExists)},
        {409, QVariantMap{{"error", QVariantMap{{".tag", "from_lookup"}, {"from_lookup", "not_found"}}}},
            Error::cocoa(CocoaError::FileNoSuchFile)},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.expected.localizedDescription().toStdString());
        server->control("fault", {{"on", "api.dropboxapi.com/2/"}, {"status", c.status}, {"body", c.body}});
        Error error;
        offMainThread([&] {
            EXPECT_FALSE(store->moveItemAtURL(
                root.appendingPathComponent("a"), root.appendingPathComponent("b"), &error));
        });
        EXPECT_TRUE(error.is(c.expected.domain(), c.expected.code()));
        if (error.domain() == KTNSFileManagerDropboxErrorDomain)
            EXPECT_EQ(error.localizedDescription(), c.expected.localizedDescription());
    }
    Error error;
    EXPECT_FALSE(store->contentsOfDirectoryAtURL(root, &error));
    EXPECT_TRUE(error.isCancelled()) << "The main thread waits for nothing";
}

TEST_F(DropboxTest, TakesNoDateFromTheFuture) {
    const auto date = [](const char *given, const char *received) {
        return KTNSFileManagerDropbox::attributesFromMetadata(
            {{".tag", "file"}, {"name", "a"}, {"client_modified", given}, {"server_modified", received}},
            false)
            .value(FileAttribute::modificationDate);
    };
    const QVariant early = QVariant::fromValue(Date(0)), late = QVariant::fromValue(Date(86400));
    EXPECT_EQ(date("2001-01-01T00:00:00Z", "2001-01-02T00:00:00Z"), early);
    EXPECT_EQ(date("2030-01-01T00:00:00Z", "2001-01-02T00:00:00Z"), late);
    EXPECT_EQ(date("", "2001-01-02T00:00:00Z"), late);
    EXPECT_FALSE(date("", "").isValid());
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
        {"by type alone", {}, "public.plain-text", {}, {"/in/memo 2.txt", "/in/other"}, 0},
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
