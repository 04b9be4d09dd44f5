#include "InHouseLibrary/Storage/Transfers/KTNSURLSessionRestorationManager.h"

#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Settings/Defaults.h"
#include "Tests/Support/WebDavServer.h"

#include <csignal>

namespace {
using Manager = KTNSURLSessionRestorationManager;

/// Sends or fetches the file. As soon as some of it has gone, the program ends: while it sends, it is killed.
/// Before a PUT it locks the place.
[[noreturn]] void transferAndDie(HttpRequest request, const QString &identifier, const Url &file) {
    if (request.method == "PUT") {
        const auto lock = make<KTNSURLDownload>(HttpRequest{.url = request.url,
            .method = "LOCK",
            .body = "<lockinfo xmlns='DAV:'><lockscope><exclusive/></lockscope><locktype><write/></locktype>"
                    "</lockinfo>"});
        lock->getSynchronousData();
        request.headers.set("If", '(' + lock->response().headers.value("Lock-Token") + ')');
    }
    Manager::sessionWillStartWithIdentifier(identifier);
    const bool isDownload = request.method == "GET";
    const auto transfer =
        make<KTNSURLDownload>(request, isDownload ? Url() : file, identifier, nullptr, nullptr);
    Semaphore begun;
    const Observation died = transfer->progress()->observe(KTNSProgressKey, [&](const Change &) {
        if (!isDownload)
            ::kill(::getpid(), SIGKILL);
        begun.signal();
        Semaphore().wait();
    });
    DispatchQueue::global()->async([&] {
        if (isDownload)
            transfer->startDownloadToDestination(file, KTNSURLDownload::Always, true);
        else
            transfer->getSynchronousData();
        Manager::sessionDidStopWithIdentifier(identifier);
    });
    begun.wait();
    ::exit(0);
}

// The first test of this program: the one that dies is a copy of a process that has no threads yet.
TEST(KTNSURLSessionRestorationManagerTest, FinishesTransfersOfAKilledProgramOnce) {
    WebDavServer server;
    FileManager &files = FileManager::defaultManager();
    const QByteArray sound(20000000, 's');
    const Url original = Url::fromFilePath(server.folder() + "/open/file", false);
    const Url remote = Url::fromString("http://bob:a%42@" + server.http + "/basic/new%20memo");
    const Url copy = Manager::temporaryURLForItemAtURL(original);
    const Url postCopy = Manager::temporaryURLForItemAtURL(original);
    ASSERT_TRUE(files.writeFile(sound, copy.path()));
    ASSERT_TRUE(files.writeFile(sound, postCopy.path()));
    const auto identifierFor = [&](const Url &local) {
        return Manager::sessionIdentifierForTransfer({KTNSURLSessionRestorationManagerRelatedClassWebDAV,
            BackgroundTransfer::Upload, local, original, remote, "bob"});
    };
    const QString put = identifierFor(copy), post = identifierFor(postCopy);
    EXPECT_EXIT(
        transferAndDie({.url = remote, .method = "PUT"}, put, copy), testing::KilledBySignal(SIGKILL), "");
    EXPECT_EXIT(transferAndDie({.url = remote, .method = "POST"}, post, postCopy),
        testing::KilledBySignal(SIGKILL), "");
    const Url fetched = Url::fromFilePath(Containers::documents() + "/fetched", false);
    const Url source = Url::fromString("http://bob:a%42@" + server.http + "/basic/old");
    ASSERT_TRUE(files.writeFile(sound, server.folder() + "/basic/old"));
    const QString get =
        Manager::sessionIdentifierForTransfer({KTNSURLSessionRestorationManagerRelatedClassWebDAV,
            BackgroundTransfer::Download, fetched, Url(), source, "bob"});
    EXPECT_EXIT(transferAndDie({.url = source}, get, fetched), testing::ExitedWithCode(0), "");
    EXPECT_FALSE(files.fileExists(server.folder() + "/basic/new memo"));
    EXPECT_FALSE(files.fileExists(fetched.path()));

    // What can't be read doesn't hold up the rest.
    EXPECT_EQ(TransferJournal::identifiers().size(), 3);
    Defaults::standard().set(KTNSURLSessionRestorationManagerIdentifiersKey, QVariantList{"no identifier"});
    // Nor does it touch what this run has begun.
    const QString running = identifierFor(original);
    Manager::sessionWillStartWithIdentifier(running);
    const WorkNotes notes("Transfers");
    for (const QString &key : notes.keys())
        for (const QString &secret : {"a%42", "aB"})
            EXPECT_FALSE((key + QDebug::toString(notes.read(key).value_or(QVariantMap()))).contains(secret));
    // The password is right only as it stands in the address.
    Manager::setAccountList([&] {
        return QList<TransferAccount>{
            {"WebDAV", "bob", server.http, Url::fromString("http://bob:a%42@" + server.http + "/")}};
    });
    int ended = 0;
    Manager::restoreSessionsWithCompletionHandler([&] { ++ended; });
    QHash<QString, KTNSProgress::Pointer> progresses;
    for (const auto &manager : Manager::restoredSessionManagers())
        progresses[manager->sessionIdentifier()] = manager->progress();
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return ended > 0; }, 60));
    MainLoop::shared().runPending();

    EXPECT_EQ(ended, 1);
    ASSERT_EQ(progresses.size(), 3);
    EXPECT_TRUE(progresses[put]->isComplete())
        << progresses[put]->error().localizedDescription().toStdString();
    EXPECT_TRUE(progresses[post]->error().is(UrlErrorDomain, UrlError::NetworkConnectionLost));
    EXPECT_TRUE(files.contentsOfFile(server.folder() + "/basic/new memo") == sound);
    EXPECT_TRUE(progresses[get]->isComplete());
    EXPECT_TRUE(files.contentsOfFile(fetched.path()) == sound);
    EXPECT_FALSE(files.fileExists(copy.path()));
    EXPECT_FALSE(files.fileExists(postCopy.path()));
    EXPECT_EQ(Manager::sessionIdentifiers(), QStringList(running));
    Manager::sessionDidStopWithIdentifier(running);
    EXPECT_TRUE(TransferJournal::identifiers().isEmpty());
}

TEST(KTNSURLSessionRestorationManagerTest, ReplacesNothingThatHasComeSinceTheProgramsEnd) {
    WebDavServer server;
    FileManager &files = FileManager::defaultManager();
    Manager::setAccountList([&] {
        return QList<TransferAccount>{
            {"WebDAV", "", server.http, Url::fromString("http://" + server.http + "/")}};
    });
    const struct {
        QString name, header, condition;
        bool isTaken;
    } cases[] = {
        {"locked once", "If", "(<opaquelocktoken:gone>)(Not <DAV:no-lock>)", true},
        {"free", "If-None-Match", "*", false},
        {"taken", "If-None-Match", "*", true},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name.toStdString());
        const Url local = Manager::temporaryURLForItemAtURL(Url::fromFilePath("/memo", false));
        ASSERT_TRUE(files.writeFile("ours", local.path()));
        const QString path = server.folder() + "/open/" + c.name;
        if (c.isTaken)
            ASSERT_TRUE(files.writeFile("another's", path));
        const Url remote = Url::fromString("http://" + server.http + "/open/").appendingPathComponent(c.name);
        const QString identifier =
            Manager::sessionIdentifierForTransfer({KTNSURLSessionRestorationManagerRelatedClassWebDAV,
                BackgroundTransfer::Upload, local, Url(), remote, ""});
        Manager::sessionWillStartWithIdentifier(identifier);
        HttpHeaders headers;
        headers.set(c.header, c.condition);
        TransferJournal::add(identifier,
            {.method = "PUT", .address = remote.toString(), .headers = headers, .bodyFile = local});
        bool hasEnded = false;
        const auto manager =
            Manager::restorationManagerWithSessionIdentifier(identifier, [&] { hasEnded = true; });
        EXPECT_TRUE(MainLoop::shared().runUntil([&] { return hasEnded; }, 60));
        EXPECT_EQ(manager->progress()->isComplete(), !c.isTaken);
        EXPECT_EQ(files.contentsOfFile(path), c.isTaken ? "another's" : "ours");
    }
}

TEST(KTNSURLSessionRestorationManagerTest, ForgetsTransfersThatEndWithTheirFirstFailure) {
    const HttpRequest request = {.url = Url::fromString("http://127.0.0.1:1/")};
    // The caller's operation may be cancelled before it comes to the transfer.
    const auto cancelled = KTNSProgress::progress();
    cancelled->cancel();
    make<KTNSURLDownload>(request, Url(), "cancelled", nullptr, cancelled)->getSynchronousData();
    EXPECT_EQ(TransferJournal::identifiers(), QStringList());

    // An unwanted answer is told twice; after the first time the same transfer may have begun again.
    WebDavServer server;
    const auto delegate = make<KTNSURLDownloadBlockDelegate>();
    Semaphore failed;
    delegate->setDidFailHandler([&](const auto &, const Error &error) {
        if (!error.isCancelled())
            TransferJournal::add("again", {.method = "GET", .address = "http://127.0.0.1/"});
        failed.signal();
    });
    const auto refused =
        make<KTNSURLDownload>(HttpRequest{.url = Url::fromString("http://" + server.http + "/none")}, Url(),
            "again", delegate, nullptr);
    refused->getSynchronousData();
    failed.wait();
    failed.wait();
    EXPECT_EQ(TransferJournal::identifiers(), QStringList("again"));
    TransferJournal::remove("again");
}

TEST(KTNSURLSessionRestorationManagerTest, MakesCopiesThatOutliveTheCleaning) {
    FileManager &files = FileManager::defaultManager();
    const Date start = Date::now();
    const Url memo = Url::fromFilePath(Containers::documents() + "/old memo", false);
    ASSERT_TRUE(files.writeFile("sound", memo.path()));
    files.setAttributes({{FileAttribute::modificationDate, QVariant::fromValue(Date{1000})}}, memo.path());
    const Url copy = Manager::temporaryCopyOfItemAtURL(memo);
    EXPECT_EQ(files.contentsOfFile(copy.path()), "sound");
    EXPECT_GE(
        files.attributesOfItem(copy.path()).value(FileAttribute::modificationDate).value<Date>(), start);
}

TEST(KTNSURLSessionRestorationManagerTest, ReadsItsIdentifiers) {
    const Url local = Url::fromFilePath("/a \"quoted\\\" \n name", false);
    const Url remote = Url::fromString("https://ann:secret@example.org/x");
    const QString identifier =
        Manager::sessionIdentifierForTransfer({"C", BackgroundTransfer::Download, local, local, remote, "a"});
    EXPECT_FALSE(identifier.contains('\n'));
    EXPECT_TRUE(identifier.startsWith(R"({"class":"C","operation":"download","user":"a","local":")"));
    const auto manager = make<Manager>(identifier, Manager::Handler());
    ASSERT_TRUE(manager);
    EXPECT_EQ(manager->localURL(), local);
    EXPECT_EQ(manager->originalLocalURL(), local);
    EXPECT_EQ(manager->remoteURL().toString(), "https://example.org/x");
    EXPECT_EQ(manager->type(), BackgroundTransfer::Download);
    EXPECT_FALSE(make<Manager>(QString("{}"), Manager::Handler()));
}

TEST(KTNSURLSessionRestorationManagerTest, FindsTheAccountOfATransfer) {
    const Url login = Url::fromString("https://ann:secret@example.org/dav/");
    const struct {
        TransferAccount account;
        QString className, remote, found;
    } cases[] = {
        {{"WebDAV", "ann", "/example.org/dav/", login}, "KTNSFileManagerWebDAV",
            "https://example.org/dav/a%20b", "https://ann:secret@example.org/dav/a%20b"},
        {{"WebDAV", "ann", "", login}, "KTNSFileManagerWebDAV", "https://example.org/x",
            "https://ann:secret@example.org/x"},
        {{"WebDAV", "ann", "Example.org:81/my%20own", login}, "KTNSFileManagerWebDAV",
            "https://example.org:81/my%20own/x", "https://ann:secret@example.org/my%20own/x"},
        {{"SharePoint", "ann", "", login}, "KTNSFileManagerOneDrive", "onedrive://example.org/x",
            "https://ann:secret@example.org/x"},
        {{"WebDAV", "bob", "", login}, "KTNSFileManagerWebDAV", "https://example.org/x", ""},
        {{"Box", "ann", "", login}, "KTNSFileManagerWebDAV", "https://example.org/x", ""},
        {{"", "ann", "", login}, "Unknown", "https://example.org/x", ""},
        {{"WebDAV", "ann", "example.org/dav", login}, "KTNSFileManagerWebDAV", "https://example.org/da", ""},
        {{"WebDAV", "ann", "example.org", login}, "KTNSFileManagerWebDAV", "https://example.org:81/x", ""},
    };
    for (const auto &c : cases) {
        Manager::setAccountList([&] { return QList{c.account}; });
        EXPECT_EQ(Manager::serviceURLForSessionIdentifier(Manager::sessionIdentifierForTransfer({c.className,
                      BackgroundTransfer::Upload, Url(), Url(), Url::fromString(c.remote), "ann"})),
            Url::fromString(c.found))
            << c.remote.toStdString();
    }
}

TEST(KTNSURLSessionRestorationManagerTest, BeginsOtherServicesAnewWithTheirToken) {
    WebDavServer server;
    FileManager &files = FileManager::defaultManager();
    const Url account = Url::fromString("service://ann:token@example.org/");
    Manager::setAccountList([&] { return QList<TransferAccount>{{"OneDrive", "ann", "", account}}; });
    const auto restore = [&](const QString &info) {
        const Url local = Manager::temporaryURLForItemAtURL(Url::fromFilePath("/memo", false));
        EXPECT_TRUE(files.writeFile("sound", local.path()));
        const QString identifier = Manager::sessionIdentifierForTransfer(
            {KTNSURLSessionRestorationManagerRelatedClassOneDrive, BackgroundTransfer::Upload, local, Url(),
                Url::fromString("service://example.org/folder/memo"), "ann", info});
        Manager::sessionWillStartWithIdentifier(identifier);
        TransferJournal::add(identifier,
            {.method = "PUT", .address = "http://" + server.http + "/basic/" + info, .bodyFile = local});
        QStringList ended;
        const auto manager =
            Manager::restorationManagerWithSessionIdentifier(identifier, [&] { ended << "transfer"; });
        // The service knows the transfer by its own name.
        Manager::restoreSessionWithIdentifier(info, [&] { ended << "events"; });
        EXPECT_TRUE(MainLoop::shared().runUntil([&] { return ended.size() == 2; }, 60));
        EXPECT_EQ(ended, (QStringList{"events", "transfer"}));
        EXPECT_FALSE(files.fileExists(local.path()));
        return manager->progress()->error().code();
    };
    EXPECT_EQ(restore("first"), UrlError::UserAuthenticationRequired);
    const auto authorize = [](HttpRequest *request, const Url &serviceURL) {
        EXPECT_EQ(serviceURL.toString(), "service://ann:token@example.org/folder/memo");
        request->headers.set("Authorization", "Basic " + QString::fromUtf8(QByteArray("ann:a b").toBase64()));
        return Error();
    };
    Manager::registerService(
        {KTNSURLSessionRestorationManagerRelatedClassOneDrive, {"OneDrive"}, authorize, {"id"}});
    EXPECT_EQ(restore("second"), 0);
    EXPECT_EQ(files.contentsOfFile(server.folder() + "/basic/second"), "sound");
    EXPECT_TRUE(Manager::restoredSessionManagers().isEmpty());

    bool called = false;
    Manager::restoreSessionWithIdentifier("unknown", [&] { called = true; });
    EXPECT_TRUE(called);
}

TEST(KTNSURLSessionRestorationManagerTest, LearnsWhatTheServiceCallsTheNewFile) {
    const struct {
        QString className;
        BackgroundTransfer::Operation type;
        QByteArray answer;
        QString name;
    } cases[] = {
        {KTNSURLSessionRestorationManagerRelatedClassOneDrive, BackgroundTransfer::Upload, R"({"id":"7!1"})",
            "7!1"},
        {KTNSURLSessionRestorationManagerRelatedClassBox, BackgroundTransfer::Upload, R"({"id":"7"})", "7"},
        {KTNSURLSessionRestorationManagerRelatedClassGoogleDriveSession, BackgroundTransfer::Upload,
            R"({"result":{"id":"7"}})", "7"},
        {KTNSURLSessionRestorationManagerRelatedClassOneDrive, BackgroundTransfer::Upload, "no answer",
            "memo"},
        {KTNSURLSessionRestorationManagerRelatedClassOneDrive, BackgroundTransfer::Download, R"({"id":"7"})",
            "memo"},
        {KTNSURLSessionRestorationManagerRelatedClassWebDAV, BackgroundTransfer::Upload, R"({"id":"7"})",
            "memo"},
    };
    for (const auto &c : cases) {
        const auto manager =
            make<Manager>(Manager::sessionIdentifierForTransfer({c.className, c.type, Url(), Url(),
                              Url::fromString("service://example.org/folder/memo"), "ann"}),
                Manager::Handler());
        manager->processDownloadedData(c.answer);
        EXPECT_EQ(manager->remoteURL().lastPathComponent(), c.name);
    }
}
} // namespace
