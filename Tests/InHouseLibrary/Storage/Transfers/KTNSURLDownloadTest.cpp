// Labels: threads
#include "InHouseLibrary/Storage/Transfers/KTNSURLDownload.h"

#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/SystemLog.h"
#include "Tests/Support/FailingFileWrites.h"
#include "Tests/Support/ScriptedServer.h"
#include "Tests/Support/WebDavServer.h"

#include <QTemporaryDir>

#include <dlfcn.h>
#include <netdb.h>

namespace {
Semaphore lookupBegan, lookupMayEnd;
}

/// The system's, but for one name that isn't found before the test wants it.
extern "C" int getaddrinfo(const char *name, const char *service, const addrinfo *hints, addrinfo **result) {
    static const auto system = reinterpret_cast<decltype(&getaddrinfo)>(::dlsym(RTLD_NEXT, "getaddrinfo"));
    if (!name || std::string_view(name) != "slow.example")
        return system(name, service, hints, result);
    lookupBegan.signal();
    lookupMayEnd.wait();
    return EAI_AGAIN;
}

namespace {
class KTNSURLDownloadTest : public testing::Test {
protected:
    static void SetUpTestSuite() { server = std::make_unique<WebDavServer>(); }
    static void TearDownTestSuite() { server.reset(); }

    static HttpRequest request(const QString &path, const QString &login = {}) {
        return {.url = Url::fromString("http://" + login + server->http + path)};
    }
    static Url file(const QString &name) { return Url::fromFilePath(files().filePath(name), false); }
    static QTemporaryDir &files() {
        static QTemporaryDir result;
        return result;
    }
    static QByteArray contents(const Url &url) {
        return FileManager::defaultManager().contentsOfFile(url.path());
    }

    static inline std::unique_ptr<WebDavServer> server;
};

TEST_F(KTNSURLDownloadTest, EndsAsTheServerAnswers) {
    const QString domain = KTNSURLDownloadErrorDomain;
    const struct {
        QString path, login;
        QByteArray body;
        QString domain;
        qint64 code;
        QString text;
    } cases[] = {
        {"/open/file", "", "open", "", 0, ""},
        {"/none", "", "", domain, 1, "not found (404)"},
        {"/busy", "", "", domain, 1, "service unavailable (503)"},
        {"/digest/file", "ann:a%20b@", "digest", "", 0, ""},
        {"/basic/file", "ann:a%20b@", "basic", "", 0, ""},
        // Right only as it stands in the address, which is tried last.
        {"/digest/file", "bob:a%42@", "digest", "", 0, ""},
        {"/basic/file", "bob:a%42@", "basic", "", 0, ""},
        {"/digest/file", "ann:wrong@", "", UrlErrorDomain, UrlError::UserAuthenticationRequired, ""},
        {"/basic/file", "ann:wrong@", "", UrlErrorDomain, UrlError::UserAuthenticationRequired, ""},
        {"/basic/file", "", "", UrlErrorDomain, UrlError::UserAuthenticationRequired, ""},
        {"/near", "ann:a%20b@", "digest", "", 0, ""},
        // The login would be right there, but isn't that host's to see.
        {"/far", "ann:a%20b@", "", UrlErrorDomain, UrlError::UserAuthenticationRequired, ""},
        {"/basic/away", "ann:a%20b@", "", UrlErrorDomain, UrlError::UserAuthenticationRequired, ""},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE((c.login + c.path).toStdString());
        const auto transfer = make<KTNSURLDownload>(request(c.path, c.login));
        const QByteArray body = transfer->getSynchronousData();
        EXPECT_EQ(body, c.body);
        EXPECT_FALSE(body.isNull());
        EXPECT_EQ(transfer->error().domain(), c.domain);
        EXPECT_EQ(transfer->error().code(), c.code);
        EXPECT_EQ(transfer->progress()->error(), transfer->error());
        EXPECT_FALSE(transfer->progress()->isCanceled());
        if (!c.text.isEmpty())
            EXPECT_EQ(transfer->error().localizedDescription(), c.text);
    }
}

TEST_F(KTNSURLDownloadTest, RefusesOtherAddresses) {
    const std::pair<QString, qint64> cases[] = {
        {"", UrlError::BadURL},
        {"http:///open/file", UrlError::CannotFindHost},
        {server->http + "/open/file", UrlError::UnsupportedURL},
        {"file:///etc/passwd", UrlError::UnsupportedURL},
    };
    for (const auto &[address, code] : cases) {
        const auto transfer = make<KTNSURLDownload>(HttpRequest{.url = Url::fromString(address)});
        EXPECT_EQ(transfer->getSynchronousData(), "");
        EXPECT_EQ(transfer->error().code(), code) << address.toStdString();
    }
}

TEST_F(KTNSURLDownloadTest, AcceptsOnlyTrustedCertificates) {
    const struct {
        QString path;
        QStringList trusted;
        QByteArray body;
    } cases[] = {
        {"/open/file", {}, ""},
        {"/open/file", {"127.0.0.1"}, "open"},
        // Trust in one host doesn't reach the next.
        {"/far-open", {"127.0.0.1"}, ""},
        {"/far-open", {"127.0.0.1", "localhost"}, "open"},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.path.toStdString());
        const auto transfer =
            make<KTNSURLDownload>(HttpRequest{.url = Url::fromString("https://" + server->https + c.path)});
        transfer->setTrustedHosts(c.trusted);
        EXPECT_EQ(transfer->getSynchronousData(), c.body);
        EXPECT_EQ(
            transfer->error().is(UrlErrorDomain, UrlError::ServerCertificateUntrusted), c.body.isEmpty());
    }
}

TEST_F(KTNSURLDownloadTest, ShowsItsOwnCertificateToTheHostItIsFor) {
    const QByteArray pkcs12 = FileManager::defaultManager().contentsOfFile(server->clientCertificateFile());
    const struct {
        QHash<QString, ClientCertificate> credentials;
        QByteArray body;
        qint64 code;
    } cases[] = {
        {{{"127.0.0.1", {pkcs12, "wrong"}}}, "", UrlError::ClientCertificateRejected},
        {{{"127.0.0.1", {pkcs12, "a b"}}}, "certificate", 0},
        {{{"localhost", {pkcs12, "a b"}}}, "", UrlError::ClientCertificateRequired},
    };
    for (const auto &c : cases) {
        const auto transfer = make<KTNSURLDownload>(
            HttpRequest{.url = Url::fromString("https://" + server->https + "/certificate/file")});
        transfer->setTrustedHosts({"127.0.0.1"});
        transfer->setClientCredentials(c.credentials);
        EXPECT_EQ(transfer->getSynchronousData(), c.body);
        EXPECT_EQ(transfer->error().code(), c.code)
            << transfer->error().underlying().localizedDescription().toStdString();
    }
}

TEST_F(KTNSURLDownloadTest, SendsAFileAndFetchesItBack) {
    const QByteArray sound = QByteArray(3000000, 'a') + "end";
    const Url source = file("source");
    ASSERT_TRUE(FileManager::defaultManager().writeFile(sound, source.path()));
    for (const char *place : {"/open/new", "/digest/new", "/basic/new"}) {
        SCOPED_TRACE(place);
        HttpRequest put = request(place, "ann:a%20b@");
        put.method = "PUT";
        const auto upload = make<KTNSURLDownload>(put, source, QString(), nullptr, nullptr);
        upload->getSynchronousData();
        EXPECT_FALSE(upload->error()) << upload->error().localizedDescription().toStdString();
        EXPECT_EQ(upload->response().status, 201);
        EXPECT_EQ(upload->request().headers.value("expect"), "100-continue");
        EXPECT_TRUE(upload->progress()->isComplete());

        const Url target = file("target");
        ASSERT_TRUE(FileManager::defaultManager().writeFile("old", target.path()));
        const auto download = make<KTNSURLDownload>(request(place, "ann:a%20b@"));
        download->startDownloadToDestination(target, KTNSURLDownload::Always, true);
        EXPECT_FALSE(download->error());
        EXPECT_TRUE(contents(target) == sound);
        const QVariant modified = FileManager::defaultManager()
                                      .attributesOfItem(target.path())
                                      .value(FileAttribute::modificationDate);
        EXPECT_EQ(KTNSURLDownload::headerDateFormatter().text(modified.value<Date>()).left(25),
            download->response().headers.value("Last-Modified").left(25));

        // The same file again: nothing new comes, and what is there stays.
        const auto again = make<KTNSURLDownload>(request(place, "ann:a%20b@"));
        again->startDownloadToDestination(target, KTNSURLDownload::IfModified, true);
        EXPECT_EQ(again->response().status, 304);
        EXPECT_TRUE(contents(target) == sound);
    }
}

TEST_F(KTNSURLDownloadTest, SendsAgainWhatWasRefusedForWantOfALogin) {
    // This server offers HTTP/2 as well.
    const HttpRequest put = {.url = Url::fromString("https://ann:a%20b@" + server->https + "/digest/large"),
        .method = "PUT",
        .body = QByteArray(3000000, 'a')};
    const auto transfer = make<KTNSURLDownload>(put);
    transfer->setTrustedHosts({"127.0.0.1"});
    transfer->getSynchronousData();
    EXPECT_EQ(transfer->response().status, 201) << transfer->error().localizedDescription().toStdString();
}

TEST_F(KTNSURLDownloadTest, KeepsTheOldFileWhenTheNewOneCantBeWritten) {
    const Url old = file("old");
    for (const bool deletes : {true, false}) {
        ASSERT_TRUE(FileManager::defaultManager().writeFile("old", old.path()));
        const auto missing = make<KTNSURLDownload>(request("/none"));
        missing->setDeletesFileUponFailure(deletes);
        missing->startDownloadToDestination(old, KTNSURLDownload::Always, true);
        EXPECT_EQ(missing->error().code(), 1);
        EXPECT_EQ(FileManager::defaultManager().fileExists(old.path()), !deletes);
    }

    const auto skipped = make<KTNSURLDownload>(request("/none"));
    skipped->startDownloadToDestination(old, KTNSURLDownload::KeepExisting, true);
    EXPECT_TRUE(skipped->progress()->isComplete());

    for (int failing = 1; failing <= 3; ++failing) {
        const auto unwritten = make<KTNSURLDownload>(request("/open/file"));
        const FailingFileWrites disk(failing);
        unwritten->startDownloadToDestination(old, KTNSURLDownload::Always, true);
        EXPECT_EQ(unwritten->error().code(), CocoaError::FileWriteOutOfSpace) << failing;
        EXPECT_EQ(contents(old), "old");
    }

    const auto nowhere = make<KTNSURLDownload>(request("/open/file"));
    nowhere->startDownloadToDestination(file("no/such/folder"), KTNSURLDownload::Always, true);
    EXPECT_EQ(nowhere->error().domain(), CocoaErrorDomain);
    EXPECT_FALSE(nowhere->progress()->isComplete());
}

TEST_F(KTNSURLDownloadTest, RunsOnce) {
    QStringList lines;
    setSystemLogHandler([&](const QString &line) { lines << line; });
    const auto transfer = make<KTNSURLDownload>(request("/open/file"));
    EXPECT_EQ(transfer->getSynchronousData(), "open");
    EXPECT_TRUE(transfer->getSynchronousData().isNull());
    setSystemLogHandler({});
    EXPECT_EQ(lines, QStringList("KTLibrary: KTNSURLDonwload: download already in progress"));
}

TEST_F(KTNSURLDownloadTest, CanBeCancelledAndWaitedForInItsOwnCallbacks) {
    const auto delegate = make<KTNSURLDownloadBlockDelegate>();
    QByteArray inner;
    delegate->setDidReceiveResponseHandler([&](const auto &transfer, const HttpResponse &) {
        inner = KTNSURLDownload::getSynchronousDataForRequest(request("/open/file"));
        transfer->progress()->cancel();
    });
    Semaphore ended;
    delegate->setDidFinishHandler([&](const auto &) { ended.signal(); });
    delegate->setDidFailHandler([&](const auto &, const Error &) { ended.signal(); });
    const auto transfer = make<KTNSURLDownload>(request("/open/file"), delegate);
    transfer->getSynchronousData();
    ended.wait();
    EXPECT_EQ(inner, "open");
    EXPECT_TRUE(transfer->progress()->isCanceled());

    const auto early = make<KTNSURLDownload>(request("/open/file"));
    early->cancel();
    early->getSynchronousData();
    EXPECT_TRUE(early->error().isCancelled());
}

TEST_F(KTNSURLDownloadTest, StartsAnUploadWithoutWaitingForTheServer) {
    MainLoop::shared().useManualClock(); // So that no waiting ever ends.
    ScriptedServer silent([](ServerConnection &client) { client.read(1 << 30); });
    const Url source = file("silent");
    ASSERT_TRUE(FileManager::defaultManager().writeFile("sound", source.path()));
    const auto upload =
        make<KTNSURLDownload>(HttpRequest{.url = Url::fromString(silent.address), .method = "PUT"}, source,
            QString(), nullptr, nullptr);
    Semaphore ended;
    upload->getDataWithHandler([&](const QByteArray &, const Error &) { ended.signal(); });
    EXPECT_FALSE(upload->progress()->isStopped());
    upload->cancel();
    ended.wait();
    EXPECT_TRUE(upload->error().isCancelled());
    MainLoop::shared().useSystemClock();
}

TEST_F(KTNSURLDownloadTest, GoesOnWhileTheNameOfACancelledOneIsLookedUp) {
    const auto slow = make<KTNSURLDownload>(HttpRequest{.url = Url::fromString("http://slow.example/")});
    slow->getDataWithHandler([](const QByteArray &, const Error &) {});
    lookupBegan.wait();
    slow->cancel();
    EXPECT_EQ(KTNSURLDownload::getSynchronousDataForRequest(request("/open/file")), "open");
    lookupMayEnd.signal();
}
} // namespace
