#include "InHouseLibrary/Storage/Remote/KTNSFileManagerWebDAV.h"

#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "Tests/Support/FileManagerContract.h"
#include "Tests/Support/ScriptedServer.h"
#include "Tests/Support/WebDavServer.h"

#include <fstream>

namespace {
/// That keeps names as they are.
std::shared_ptr<KTNSFileManagerWebDAV> exactManager() {
    return KTNSFileManagerWebDAV::defaultManagerWithOptions({{"UnicodeNormalization", 0}});
}

void expectContract(const QString &address, unsigned habits) {
    const Url root = Url::fromString("http://" + address + "/");
    const auto manager = exactManager();
    expectFileManagerContract([&] {
        for (const QString &name : manager->directoryContentsAtURL(root))
            EXPECT_TRUE(manager->removeItemAtURL(root.appendingPathComponent(name)));
        return StoreUnderTest{.manager = manager,
            .root = root,
            .habits = StoreUnderTest::RefusesFileSystem | habits,
            .pageSize = 20};
    });
}

TEST(KTNSFileManagerWebDAVTest, KeepsTheContractWithApache) {
    const WebDavServer server;
    expectContract("ann:a%20b@" + server.store, StoreUnderTest::RefusesAttributes);
}

TEST(KTNSFileManagerWebDAVTest, KeepsTheContractWithLighttpd) {
    const PeerServer server("lighttpd-server");
    expectContract("127.0.0.1:" + server.firstLine(),
        StoreUnderTest::RefusesAttributes | StoreUnderTest::RefusesOddNames);
}
TEST(KTNSFileManagerWebDAVTest, ReadsAndChangesNamesAsTheyLieOnTheServersDisk) {
    const WebDavServer server;
    const auto manager = exactManager();
    const Url root = Url::fromString("http://ann:a%20b@" + server.store + "/");
    QList<QByteArray> names = {"e\xCC\x81 #1", "\xE9t\xE9", "50%25 \"a\" 'b'&<c>", " ; ?=+~", "a%2Fb"};
    const std::string folder = server.storeFolder().toStdString() + '/';
    for (const QByteArray &name : names)
        std::ofstream(folder + name.toStdString()) << name.toStdString();
    const QStringList found = manager->directoryContentsAtURL(root);
    EXPECT_EQ(found.size(), names.size());
    for (const QString &name : found) {
        SCOPED_TRACE(name.toStdString());
        const Url file = root.appendingPathComponent(name);
        const QByteArray contents = manager->contentsAtURL(file).toByteArray();
        EXPECT_TRUE(names.removeOne(contents)) << contents.toStdString();
        const Url moved = root.appendingPathComponent(name + " moved");
        Error error;
        EXPECT_TRUE(manager->moveItemAtURL(file, moved, &error))
            << error.localizedDescription().toStdString();
        EXPECT_TRUE(std::ifstream(folder + contents.toStdString() + " moved").is_open());
        EXPECT_TRUE(manager->removeItemAtURL(moved));
    }
    EXPECT_TRUE(manager->directoryContentsAtURL(root).isEmpty());
}

/// A server that answers each method in a way of its own, others with 404, and notes what it was asked. It
/// knows what was put there.
class PeculiarServer {
public:
    /// A careful one replaces nothing unasked.
    explicit PeculiarServer(const QHash<QByteArray, QByteArray> &answers, bool isCareful = false)
        : m_answers(answers)
        , m_isCareful(isCareful)
        , m_server([this](ServerConnection &client) { serve(client); }) {}

    Url url(const QString &path) const { return Url::fromString(m_server.address + path); }
    /// The requests since the last call, or only those with this method.
    QByteArrayList requests(const QByteArray &method = {}) {
        const std::lock_guard lock(m_mutex);
        QByteArrayList result;
        for (const QByteArray &request : std::exchange(m_requests, {}))
            if (request.startsWith(method))
                result.append(request);
        return result;
    }

private:
    void serve(ServerConnection &client) {
        for (QByteArray head = client.readHead(); !head.isEmpty(); head = client.readHead()) {
            const qsizetype length = head.toLower().indexOf("content-length: ");
            const QByteArray body = client.read(
                length < 0 ? 0
                           : head.mid(length + 16, head.indexOf('\r', length) - length - 16).toLongLong());
            const QByteArray method = head.left(head.indexOf(' '));
            QByteArray answer = m_answers.value(method, "404 Not Found");
            const QByteArray path = head.split(' ').value(1);
            const std::lock_guard lock(m_mutex);
            const bool isThere = m_files.contains(path);
            if (method == "PUT" && isThere && m_isCareful && head.contains("If-None-Match: *"))
                answer = "412 Precondition Failed";
            else if (method == "PUT" && answer.startsWith('2'))
                m_files.insert(path);
            else if (method == "PROPFIND" && isThere && !m_answers.contains(method))
                answer =
                    "207 Multi-Status\n<multistatus xmlns='DAV:'><response><href>/a</href><propstat><prop>"
                    "<getcontentlength>4</getcontentlength></prop><status>HTTP/1.1 200 OK</status>"
                    "</propstat></response></multistatus>";
            m_requests.append(head + body);
            const QByteArray status = answer.split('\n').first(), text = answer.mid(status.size());
            client.write("HTTP/1.1 " + status + "\r\nContent-Length: " + QByteArray::number(text.size()) +
                         "\r\n\r\n" + text);
        }
    }

    const QHash<QByteArray, QByteArray> m_answers;
    const bool m_isCareful;
    std::mutex m_mutex;
    // Guarded by the mutex.
    QByteArrayList m_requests;
    QSet<QByteArray> m_files;
    ScriptedServer m_server;
};
const QByteArray lockAnswer =
    "\n<prop "
    "xmlns='DAV:'><lockdiscovery><activelock><owner>a</owner><locktoken><href>urn:1</href></locktoken>"
    "</activelock></lockdiscovery></prop>";

TEST(KTNSFileManagerWebDAVTest, TouchesNothingWhenItCantSeeWhatIsThere) {
    PeculiarServer server({{"PROPFIND", "503 Busy"}, {"LOCK", "200 OK" + lockAnswer}});
    const auto manager = exactManager();
    const Url url = server.url("/folder/a"), to = server.url("/folder/b");
    Error error;
    EXPECT_FALSE(manager->createFileAtURL(to, MappedFile("x"), {}, &error));
    EXPECT_EQ(error.localizedDescription(), "service unavailable (503)");
    EXPECT_FALSE(manager->copyItemAtURL(url, to, &error));
    EXPECT_FALSE(manager->moveItemAtURL(url, to, &error));
    EXPECT_EQ(error.localizedDescription(), "service unavailable (503)");
    EXPECT_TRUE(server.requests("PUT").isEmpty());
}

TEST(KTNSFileManagerWebDAVTest, TellsHowLongAServerWantsToBeLeftAlone) {
    ScriptedServer server([](ServerConnection &client) {
        if (!client.readHead().isEmpty())
            client.write("HTTP/1.1 429 Wait\r\nRetry-After: 5\r\nContent-Length: 0\r\n\r\n");
    });
    Error error;
    exactManager()->contentsOfDirectoryAtURL(Url::fromString(server.address + "/"), &error);
    EXPECT_EQ(error.localizedDescription(), "Too many tries. Try again in 5 seconds.");
}

TEST(KTNSFileManagerWebDAVTest, TakesNoFileForSentThatIsntThere) {
    PeculiarServer server({{"PUT", "201 Created"}, {"PROPFIND", "404 Not Found"}});
    Error error;
    EXPECT_FALSE(exactManager()->createFileAtURL(server.url("/a"), MappedFile("x"), {}, &error));
    EXPECT_TRUE(error.isNoSuchFile());
}

TEST(KTNSFileManagerWebDAVTest, TakesNoLoginPageForTheServer) {
    const QByteArray page = "200 OK\n<html><body>Welcome</body></html>";
    PeculiarServer server({{"PROPFIND", page}, {"LOCK", page}, {"PUT", page}, {"DELETE", page}});
    for (const QVariantMap &attributes : {QVariantMap(), QVariantMap{{KTNSFileVersion, 1}}}) {
        Error error;
        EXPECT_FALSE(exactManager()->createFileAtURL(server.url("/a"), MappedFile("x"), attributes, &error));
        EXPECT_TRUE(error.is(UrlErrorDomain, UrlError::CannotParseResponse));
    }
    Error error;
    EXPECT_FALSE(exactManager()->removeItemAtURL(server.url("/a"), &error));
    EXPECT_TRUE(error.is(UrlErrorDomain, UrlError::CannotParseResponse));
    // Some servers answer so, too.
    EXPECT_TRUE(exactManager()->removeItemAtURL(PeculiarServer({{"DELETE", page}}).url("/a")));
}

TEST(KTNSFileManagerWebDAVTest, CopiesWithoutReplacing) {
    const struct {
        QByteArray answer;
        QString text;
        qsizetype requests;
    } cases[] = {
        {"201 Created", "", 1},
        {"207 Multi-Status", "multi-status (207)", 1},
        // Something has come there meanwhile.
        {"412 Precondition Failed", "conflict", 1},
        {"423 Locked", "locked (423)", 2},
    };
    for (const auto &c : cases) {
        PeculiarServer server({{"COPY", c.answer}});
        const Url to = server.url("/%7Ea%2fb/%C3%A9");
        Error error;
        EXPECT_EQ(exactManager()->copyItemAtURL(server.url("/a"), to, &error), c.text.isEmpty());
        EXPECT_EQ(error ? error.localizedDescription() : "", c.text);
        const QByteArrayList requests = server.requests("COPY");
        EXPECT_EQ(requests.size(), c.requests);
        EXPECT_TRUE(requests.value(0).contains("\r\nDestination: " + to.toString().toUtf8() + "\r\n"));
        EXPECT_TRUE(requests.value(0).contains("\r\nOverwrite: F\r\n"));
    }
}

TEST(KTNSFileManagerWebDAVTest, LeavesNeitherLocksNorEmptyFiles) {
    const QByteArray lock = "If: (<urn:1>)(Not <DAV:no-lock>)", nothing = "If-None-Match: *";
    const struct {
        QByteArray lock, put;
        QByteArrayList conditions;
        QByteArray tidying;
    } cases[] = {
        // An empty file that the lock has made would be in the way.
        {"201 Created" + lockAnswer, "204 No Content", {lock}, "UNLOCK /a HTTP/1.1\r\nLock-Token: <urn:1>"},
        {"201 Created" + lockAnswer, "507 Full", {lock}, "DELETE /a HTTP/1.1\r\nIf: <ADDRESS> (<urn:1>)"},
        {"200 OK" + lockAnswer, "507 Full", {lock, nothing}, "UNLOCK /a HTTP/1.1\r\nLock-Token: <urn:1>"},
        {"405 Not Allowed", "201 Created", {nothing}, ""},
    };
    for (const auto &c : cases) {
        PeculiarServer server({{"LOCK", c.lock}, {"PUT", c.put}, {"DELETE", "204 No Content"}});
        const Url url = server.url("/a");
        Error error;
        const bool isFull = c.put == "507 Full";
        EXPECT_EQ(exactManager()->createFileAtURL(url, MappedFile("x"), {}, &error), !isFull);
        EXPECT_EQ(error.is(CocoaErrorDomain, CocoaError::FileWriteOutOfSpace), isFull);
        const QByteArrayList requests = server.requests();
        const auto put =
            *std::ranges::find_if(requests, [](auto &request) { return request.startsWith("PUT"); });
        for (const QByteArray &condition : {lock, nothing})
            EXPECT_EQ(put.contains("\r\n" + condition + "\r\n"), c.conditions.contains(condition))
                << put.toStdString();
        // It is asked beside a last look.
        const auto tidying = std::ranges::count_if(requests, [&](const QByteArray &request) {
            return request.startsWith("UNLOCK") || request.startsWith("DELETE");
        });
        EXPECT_EQ(tidying, c.tidying.isEmpty() ? 0 : 1);
        QByteArrayList lines = QByteArray(c.tidying).replace("ADDRESS", url.toString().toUtf8()).split('\n');
        EXPECT_TRUE(std::ranges::any_of(requests, [&](const QByteArray &request) {
            return std::ranges::all_of(lines, [&](auto &line) { return request.contains(line.trimmed()); });
        })) << c.tidying.toStdString();
    }
}

TEST(KTNSFileManagerWebDAVTest, EndsTheLockOfAnUploadThatGotNoFurther) {
    PeculiarServer server({{"LOCK", "201 Created" + lockAnswer}, {"PUT", "201 Created"}});
    const Url url = server.url("/a");
    const WorkNotes locks("Locks");
    locks.write(url.toString(), {{"Token", "<urn:2>"}}, WorkNotes::Outlives::Program);
    exactManager()->createFileAtURL(url, MappedFile("x"));
    const QByteArrayList unlocks = server.requests("UNLOCK");
    ASSERT_EQ(unlocks.size(), 2);
    EXPECT_TRUE(unlocks[0].contains("<urn:2>"));
    EXPECT_TRUE(locks.keys().isEmpty());
}

TEST(KTNSFileManagerWebDAVTest, LocksNothingForSmallFilesWhereNothingIsReplacedUnasked) {
    for (const bool isCareful : {true, false}) {
        PeculiarServer server({{"LOCK", "201 Created" + lockAnswer}, {"PUT", "201 Created"}}, isCareful);
        const auto methodsFor = [&](const char *path) {
            server.requests();
            EXPECT_TRUE(exactManager()->createFileAtURL(server.url(path), MappedFile("memo")));
            QByteArrayList methods;
            for (const QByteArray &request : server.requests())
                methods << request.left(request.indexOf(' '));
            std::ranges::sort(methods);
            return methods.join(' ');
        };
        EXPECT_EQ(methodsFor("/first"), "LOCK PROPFIND PUT PUT UNLOCK");
        EXPECT_EQ(methodsFor("/second"), isCareful ? "PROPFIND PUT" : "LOCK PROPFIND PUT UNLOCK");
        if (!isCareful)
            continue;
        Error error;
        EXPECT_FALSE(exactManager()->createFileAtURL(server.url("/second"), MappedFile("x"), {}, &error));
        EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileWriteFileExists));
    }
}

/// After a broken upload, whatever has the name would be removed.
TEST(KTNSFileManagerWebDAVTest, SendsNoLargeFileToAnothersPlace) {
    PeculiarServer server({{"LOCK", "200 OK" + lockAnswer}, {"PUT", "201 Created"}}, true);
    const Url url = server.url("/folder/a");
    EXPECT_TRUE(exactManager()->createFileAtURL(url, MappedFile("memo")));
    EXPECT_EQ(server.requests("PUT").size(), 2);
    Error error;
    EXPECT_FALSE(exactManager()->createFileAtURL(url, MappedFile(QByteArray(300 << 10, 'x')), {}, &error));
    EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileWriteFileExists));
    EXPECT_TRUE(server.requests("PUT").isEmpty());
}

TEST(KTNSFileManagerWebDAVTest, SetsWhatXmlCanName) {
    PeculiarServer server({{"PROPPATCH",
        "207 Multi-Status\n<multistatus xmlns='DAV:'><response><href>/a</href><propstat><status>HTTP/1.1 200 "
        "OK"
        "</status></propstat><propstat><status>HTTP/1.1 409 Conflict</status></propstat></response>"
        "</multistatus>"}});
    const auto date = [](double seconds) { return QVariant::fromValue(Date::since1970(seconds)); };
    Error error;
    EXPECT_FALSE(exactManager()->setAttributes(
        {{FileAttribute::modificationDate, date(0)}, {FileAttribute::creationDate, date(86400)},
            {"a/><b", "c"}, {"Tags", "<&>"}},
        server.url("/a"), &error));
    EXPECT_EQ(error.localizedDescription(), "HTTP/1.1 409 Conflict");
    const QByteArray request = server.requests().value(0);
    EXPECT_TRUE(request.contains("<D:prop><D:creationdate>1970-01-02T00:00:00"));
    EXPECT_TRUE(
        request.endsWith("</D:creationdate><Tags>&lt;&amp;&gt;</Tags></D:prop></D:set></D:propertyupdate>"))
        << request.toStdString();
}

TEST(KTNSFileManagerWebDAVTest, ReadsOnlyThePropertiesThatAreThere) {
    PeculiarServer server({{"PROPFIND", R"(207 Multi-Status
<D:multistatus xmlns:D="DAV:"><D:response><D:href>/dav/folder/</D:href></D:response>
<D:response><D:href>http://other/dav/folder/a%20b.m4a</D:href>
 <D:propstat><D:prop><D:getcontentlength/><D:displayname/></D:prop><D:status>HTTP/1.1 404 Not Found</D:status></D:propstat>
 <D:propstat><D:prop><D:getcontentlength>12</D:getcontentlength><D:resourcetype/>
  <D:creationdate>2019-03-04T05:06:07Z</D:creationdate>
  <D:getlastmodified>Mon, 04 Mar 2019 05:06:07 GMT</D:getlastmodified>
 </D:prop><D:status>HTTP/1.1 200 OK</D:status></D:propstat></D:response>
<D:response><D:href>/dav/folder/..</D:href></D:response></D:multistatus>)"}});
    KTNSFileManager::AttributesList attributes;
    EXPECT_EQ(exactManager()->contentsOfDirectoryAtURL(server.url("/dav/folder"), nullptr, &attributes),
        QStringList("a b.m4a"));
    const QVariant date = QVariant::fromValue(Date::since1970(1551675967));
    EXPECT_EQ(attributes.value(0),
        (QVariantMap{{KTNSFileName, "a b.m4a"}, {FileAttribute::size, 12},
            {FileAttribute::type, FileAttribute::typeRegular}, {FileAttribute::creationDate, date},
            {FileAttribute::modificationDate, date}}));
}
} // namespace
