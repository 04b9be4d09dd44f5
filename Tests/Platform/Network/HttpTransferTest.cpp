// Labels: threads
#include "Platform/Network/HttpTransfer.h"

#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Network/PlainAnswer.h"
#include "Tests/Support/PeerServer.h"
#include "Tests/Support/ScriptedServer.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include "Tests/Support/QtPrinters.h"

namespace {
struct Outcome {
    Error error;
    QByteArray data;
    HttpResponse response;
};

Outcome run(const HttpTransferOptions &options) {
    Outcome outcome;
    Semaphore ended;
    HttpTransfer::create(
        options, {.response = [&](const HttpResponse &response) { outcome.response = response; },
                     .finished =
                         [&](const Error &error, const QByteArray &data) {
                             outcome.error = error;
                             outcome.data = data;
                             ended.signal();
                         }})
        ->resume();
    ended.wait();
    return outcome;
}

TEST(HttpTransferTest, AnUploadIsSentWhenAllOfItIs) {
    const QByteArray body(20000000, 'a');
    const struct {
        const char *name;
        qsizetype read;
        QByteArray answer;
        bool isSent;
        bool waits = false;
    } cases[] = {
        {"read", body.size(), "HTTP/1.1 201 Created\r\nContent-Length: 0\r\n\r\n", true},
        {"answered unread", 0, "HTTP/1.1 201 Created\r\nContent-Length: 0\r\n\r\n", false},
        {"answered unread, hangs up", 0, "HTTP/1.1 201 Created\r\nConnection: close\r\n\r\n", false},
        {"answered half-way", 1000000, "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok", false},
        {"answered without asking for it", 0, "HTTP/1.1 201 Created\r\nContent-Length: 0\r\n\r\n", false,
            true},
        {"moved to nowhere", body.size(), "HTTP/1.1 302 Found\r\nContent-Length: 0\r\n\r\n", false},
        {"half the answer's fields", body.size(), "HTTP/1.1 201 Created\r\nContent-Le", false},
        {"only asked for", body.size(), "", false, true},
        {"another protocol", body.size(), "HTTP/1.1 101 Switching Protocols\r\nUpgrade: x\r\n\r\n", false},
        {"asked for", body.size(), "HTTP/1.1 201 Created\r\nContent-Length: 0\r\n\r\n", true, true},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        ScriptedServer server([&](ServerConnection &client) {
            client.readHead();
            if (c.waits && c.read > 0)
                client.write("HTTP/1.1 100 Continue\r\n\r\n");
            client.read(c.read);
            client.write(c.answer);
        });
        HttpRequest request = {.url = Url::fromString(server.address + "/x"), .method = "PUT", .body = body};
        if (c.waits)
            request.headers.set("Expect", "100-continue");
        const Outcome outcome = run({.request = request});
        EXPECT_EQ(!outcome.error, c.isSent) << outcome.error.localizedDescription().toStdString();
        EXPECT_TRUE(c.isSent || outcome.error.domain() == UrlErrorDomain);
    }
}

TEST(HttpTransferTest, SendsABodyAgainToWhoeverWantsIt) {
    const QByteArray body(5000000, 'a');
    const QByteArray created = "HTTP/1.1 201 Created\r\nContent-Length: 0\r\n\r\n";
    const struct {
        const char *name;
        /// What the first request gets, before its body is read; then the server hangs up or goes on.
        QByteArray answer;
        bool hangsUp;
        bool waits = false;
    } cases[] = {
        {"moved", "HTTP/1.1 307 Moved\r\nLocation: /there\r\nContent-Length: 0\r\n\r\n", true},
        {"moved, with a text", "HTTP/1.1 301 Moved\r\nLocation: /there\r\nContent-Length: 4\r\n\r\ngone",
            true},
        {"moved, asked first", "HTTP/1.1 308 Moved\r\nLocation: /there\r\nContent-Length: 0\r\n\r\n", true,
            true},
        {"doesn't want to be asked", "HTTP/1.1 417 No\r\nContent-Length: 4\r\n\r\nnope", false, true},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        std::atomic<int> requests = 0, bodies = 0;
        ScriptedServer server([&](ServerConnection &client) {
            while (true) {
                const QByteArray head = client.readHead();
                if (head.isEmpty())
                    return;
                if (++requests == 1) {
                    client.write(c.answer);
                    if (c.hangsUp)
                        return client.finish();
                    continue;
                }
                if (head.contains("100-continue"))
                    client.write("HTTP/1.1 100 Continue\r\n\r\n");
                if (client.read(body.size()) != body)
                    return;
                ++bodies;
                client.write(created);
            }
        });
        HttpRequest request = {.url = Url::fromString(server.address + "/x"), .method = "PUT", .body = body};
        if (c.waits)
            request.headers.set("Expect", "100-continue");
        const Outcome outcome = run({.request = request});
        EXPECT_FALSE(outcome.error) << outcome.error.localizedDescription().toStdString();
        EXPECT_EQ(outcome.response.status, 201);
        EXPECT_EQ(bodies, 1);
    }
}

TEST(HttpTransferTest, SurvivesAServerThatLeavesAKeptConnection) {
    const QByteArray body(3000000, 'a');
    std::atomic<int> connections = 0, bodies = 0;
    ScriptedServer server([&](ServerConnection &client) {
        const bool isFirst = ++connections == 1;
        while (!client.readHead().isEmpty()) {
            if (isFirst && bodies > 0)
                return;
            client.read(body.size());
            ++bodies;
            client.write("HTTP/1.1 201 Created\r\nContent-Length: 0\r\n\r\n");
        }
    });
    for (int round = 1; round <= 2; ++round) {
        const Outcome outcome =
            run({.request = {.url = Url::fromString(server.address + "/x"), .method = "PUT", .body = body}});
        EXPECT_FALSE(outcome.error) << outcome.error.underlying().localizedDescription().toStdString();
        EXPECT_EQ(bodies, round);
        EXPECT_EQ(connections, round);
    }
}

TEST(HttpTransferTest, IsRefusedOnlyOnceForWantOfALogin) {
    std::atomic<int> requests = 0, nonce = 1;
    ScriptedServer server([&](ServerConnection &client) {
        while (true) {
            const QByteArray head = client.readHead();
            if (head.isEmpty())
                return;
            ++requests;
            const QByteArray current = "nonce=\"n" + QByteArray::number(nonce) + '"';
            if (head.contains(current) && head.contains("username=\"ann\""))
                client.write("HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok");
            else
                client.write(
                    "HTTP/1.1 401 No\r\nContent-Length: 0\r\nWWW-Authenticate: Basic realm=\"a, b\", "
                    "Digest realm=\"r\", algorithm=X, nonce=\"n0\"\r\nWWW-Authenticate: Digest "
                    "realm=\"r\", qop=\"auth-int, auth\", " +
                    current + "\r\n\r\n");
        }
    });
    const QString address = QString(server.address).replace("://", "://ann:b@") + "/x";
    for (const int expected : {2, 3, 5}) {
        nonce = expected == 5 ? 2 : 1;
        EXPECT_EQ(run({.request = {.url = Url::fromString(address)}}).data, "ok");
        EXPECT_EQ(requests, expected);
    }
    // Others have their own login, or none.
    const Outcome stranger = run({.request = {.url = Url::fromString(server.address + "/x")}});
    EXPECT_TRUE(stranger.error.is(UrlErrorDomain, UrlError::UserAuthenticationRequired));
    EXPECT_EQ(requests, 6);
    // A wrong one is a single guess to the server.
    const Url wrong = Url::fromString(QString(server.address).replace("://", "://bob:b@"));
    EXPECT_TRUE(
        run({.request = {.url = wrong}}).error.is(UrlErrorDomain, UrlError::UserAuthenticationRequired));
    EXPECT_EQ(requests, 8);
}

TEST(HttpTransferTest, LogsInWithNewerDigests) {
    const PeerServer server("lighttpd-server");
    const auto get = [&](const QString &password) {
        const QString address = "http://ann:" + password + "@127.0.0.1:" + server.firstLine() + "/secret/x";
        return run({.request = {.url = Url::fromString(address)}});
    };
    EXPECT_EQ(get("a%20b").response.status, 404);
    EXPECT_TRUE(get("ab").error.is(UrlErrorDomain, UrlError::UserAuthenticationRequired));
}

TEST(HttpTransferTest, LeavesNoSafeWayWhenItMust) {
    ScriptedServer server([](ServerConnection &client) {
        if (!client.readHead().isEmpty())
            client.write("HTTP/1.1 302 Found\r\nLocation: http://192.0.2.1:9/\r\nContent-Length: 0\r\n\r\n");
    });
    HttpRequest request{Url::fromString(server.address)};
    request.isSafeOnly = true;
    EXPECT_TRUE(run({request}).error.is(UrlErrorDomain, UrlError::SecureConnectionFailed));
    request.url = Url::fromString(u"http://192.0.2.1:9/"_s);
    EXPECT_TRUE(run({request}).error.is(UrlErrorDomain, UrlError::SecureConnectionFailed));
}

TEST(HttpTransferTest, FailsWhenItsBodyIsCutShort) {
    QTemporaryDir folder;
    const QString file = folder.filePath("file");
    FileManager::defaultManager().writeFile(QByteArray(20000000, 'a'), file);
    ScriptedServer server([&](ServerConnection &client) {
        client.readHead();
        ASSERT_EQ(::truncate(file.toUtf8().constData(), 1000000), 0);
        client.read(20000000);
        client.write("HTTP/1.1 201 Created\r\nContent-Length: 0\r\n\r\n");
    });
    const Outcome outcome =
        run({.request = {.url = Url::fromString(server.address), .method = "PUT"}, .body = {{.file = file}}});
    EXPECT_TRUE(outcome.error);
    EXPECT_FALSE(outcome.error.isCancelled());
}

TEST(HttpTransferTest, PutsABodyTogetherOfBytesAndStretchesOfFiles) {
    QTemporaryDir folder;
    const QString file = folder.filePath("file");
    const QByteArray contents = QByteArray(300000, 'a') + QByteArray(300000, 'b');
    FileManager::defaultManager().writeFile(contents, file);
    const QByteArray expected = "first" + contents.mid(200000, 200000) + "then" + contents + "last";
    QByteArray received;
    ScriptedServer server([&](ServerConnection &client) {
        for (QByteArray head = client.readHead(); !head.isEmpty(); head = client.readHead()) {
            EXPECT_TRUE(head.contains("Content-Length: " + QByteArray::number(expected.size())));
            received = client.read(expected.size());
            // The second time, as a service that takes files in pieces and wants the next one.
            client.write(head.contains("/moved") ? "HTTP/1.1 308 Go On\r\nContent-Length: 0\r\n\r\n"
                                                 : "HTTP/1.1 307 Moved\r\nLocation: /moved\r\n"
                                                   "Content-Length: 0\r\n\r\n");
        }
    });
    HttpTransferOptions options = {.request = {.url = Url::fromString(server.address), .method = "POST"},
        .body = {{.bytes = "first"}, {.file = file, .offset = 200000, .length = 200000}, {.bytes = "then"},
            {.file = file}, {.bytes = "last"}}};
    EXPECT_TRUE(run(options).error.is(UrlErrorDomain, UrlError::BadServerResponse));
    options.request.headers.set("Content-Range", "bytes 0-9/100");
    const Outcome outcome = run(options);
    EXPECT_FALSE(outcome.error) << outcome.error.localizedDescription().toStdString();
    EXPECT_EQ(outcome.response.status, 308);
    EXPECT_TRUE(received == expected);
    options.body = {{.file = file, .offset = 500000, .length = 100001}};
    EXPECT_TRUE(run(options).error.is(CocoaErrorDomain, CocoaError::FileReadCorruptFile));
}

TEST(HttpTransferTest, AFileIsWholeOrDoesntCome) {
    QTemporaryDir folder;
    FileManager &files = FileManager::defaultManager();
    const QString file = folder.filePath("file");
    const struct {
        const char *name;
        QByteArray answer;
        /// Null for none.
        QByteArray contents;
    } cases[] = {
        {"whole", "HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhello", "hello"},
        {"without a length", "HTTP/1.1 200 OK\r\n\r\nhello", "hello"},
        {"empty", "HTTP/1.1 204 No Content\r\n\r\n", ""},
        {"longer than told", "HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhello, and more", "hello"},
        {"shorter than told", "HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhello", {}},
        {"two lengths", "HTTP/1.1 200 OK\r\nContent-Length: 5\r\nContent-Length: 3\r\n\r\nhello", {}},
        {"no number", "HTTP/1.1 200 OK\r\nContent-Length: -5\r\n\r\nhello", {}},
        {"chunks", "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n5\r\nhello\r\n0\r\n\r\n", "hello"},
        {"chunks without an end", "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n5\r\nhello\r\n", {}},
        {"half the fields", "HTTP/1.1 200 OK\r\nContent-Le", {}},
        {"nothing", "", {}},
        {"a part nobody asked for",
            "HTTP/1.1 206 Partial Content\r\nContent-Range: bytes 0-4/9\r\nContent-Length: 5\r\n\r\nhello",
            {}},
        {"not modified since never", "HTTP/1.1 304 Not Modified\r\n\r\n", {}},
        {"moved to nowhere", "HTTP/1.1 302 Found\r\nContent-Length: 5\r\n\r\nhello", {}},
        {"moved out of the web", "HTTP/1.1 302 Found\r\nLocation: file:///etc/passwd\r\n\r\n", {}},
        {"moved to itself", "HTTP/1.1 302 Found\r\nLocation: /\r\nContent-Length: 0\r\n\r\n", {}},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        ScriptedServer server([&](ServerConnection &client) {
            client.readHead();
            client.write(c.answer);
        });
        files.writeFile("old", file);
        const HttpRequest request = {.url = Url::fromString(server.address)};
        const Outcome outcome = run({.request = request, .destinationFile = file});
        EXPECT_EQ(!outcome.error, !c.contents.isNull()) << outcome.error.localizedDescription().toStdString();
        EXPECT_EQ(files.contentsOfFile(file), c.contents.isNull() ? "old" : c.contents);
        EXPECT_EQ(files.contentsOfFolder(folder.path()), QStringList("file"));
    }
}

TEST(HttpTransferTest, KeepsNoEndlessAnswerInMemory) {
    // Packed, this much is small.
    ScriptedServer server([](ServerConnection &client) {
        client.readHead();
        client.write("HTTP/1.1 200 OK\r\nContent-Encoding: deflate\r\n\r\n" +
                     qCompress(QByteArray(100000, 'x')).mid(4));
    });
    const HttpRequest request = {.url = Url::fromString(server.address)};
    EXPECT_EQ(run({.request = request, .mostBytesInMemory = 100000}).data.size(), 100000);
    const Outcome outcome = run({.request = request, .mostBytesInMemory = 99999});
    EXPECT_TRUE(outcome.error.is(CocoaErrorDomain, CocoaError::FileReadTooLarge));
    EXPECT_TRUE(outcome.data.isEmpty());

    ScriptedServer plainServer([](ServerConnection &client) {
        client.readHead();
        client.write("HTTP/1.1 200 OK\r\n\r\n" + QByteArray(100000, 'x'));
    });
    const HttpRequest plain = {.url = Url::fromString(plainServer.address)};
    QTemporaryDir folder;
    for (const qint64 limit : {1000, 100000}) {
        const QString file = folder.filePath(QString::number(limit));
        EXPECT_EQ(
            !run({.request = plain, .destinationFile = file, .mostBytesInFile = limit}).error, limit > 1000);
        EXPECT_EQ(QFile::exists(file), limit > 1000);
    }
}

TEST(HttpTransferTest, FollowsNobodyWhoseAnswerNeverEnds) {
    ScriptedServer server([](ServerConnection &client) {
        client.readHead();
        client.write("HTTP/1.1 302 Found\r\nLocation: /there\r\n\r\n" + QByteArray(5000000, 'x'));
        client.read(1);
    });
    const Outcome outcome =
        run({.request = {.url = Url::fromString(server.address)}, .mostBytesInMemory = 1000000});
    EXPECT_TRUE(outcome.error.is(CocoaErrorDomain, CocoaError::FileReadTooLarge));
}

TEST(HttpTransferTest, GoesOnAsLongAsSomethingComes) {
    MainLoop::shared().useManualClock();
    Semaphore next, arrived;
    ScriptedServer server([&](ServerConnection &client) {
        client.readHead();
        client.write("HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\n");
        for (int byte = 0; byte < 20; ++byte) {
            next.wait();
            client.write("x");
        }
        client.read(1);
    });
    Semaphore ended;
    Error error;
    QByteArray data;
    const auto transfer = HttpTransfer::create({.request = {.url = Url::fromString(server.address)}},
        {.progress = [&](const HttpTransfer::Counts &) { arrived.signal(); },
            .finished =
                [&](const Error &reason, const QByteArray &received) {
                    error = reason;
                    data = received;
                    ended.signal();
                }});
    transfer->resume();
    for (int byte = 0; byte < 20; ++byte) {
        next.signal();
        arrived.wait();
        MainLoop::shared().advance(55);
    }
    EXPECT_FALSE(ended.wait(0));
    // The last byte may be looked at later than it came.
    do
        MainLoop::shared().advance(61);
    while (!ended.wait(1));
    EXPECT_TRUE(error.is(UrlErrorDomain, UrlError::TimedOut));
    EXPECT_EQ(data.size(), 20);
    MainLoop::shared().useSystemClock();
}

/// Listens on loopback with no room for another client, so that nothing answers, as behind a firewall.
class HiddenPort {
public:
    HiddenPort() {
        sockaddr_in address = {.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof address;
        auto *any = reinterpret_cast<sockaddr *>(&address);
        EXPECT_EQ(bind(m_listener, any, size), 0);
        EXPECT_EQ(listen(m_listener, 0), 0);
        EXPECT_EQ(getsockname(m_listener, any, &size), 0);
        EXPECT_EQ(connect(m_client, any, size), 0);
        url = Url::fromString("http://127.0.0.1:" + QString::number(ntohs(address.sin_port)));
    }
    ~HiddenPort() {
        close(m_client);
        close(m_listener);
    }
    Url url;

private:
    const int m_listener = socket(AF_INET, SOCK_STREAM, 0), m_client = socket(AF_INET, SOCK_STREAM, 0);
};

TEST(HttpTransferTest, TellsWhoNeverAnsweredFromWhoFellSilent) {
    const HiddenPort hidden;
    const Error unanswered = run({.request = {.url = hidden.url, .timeoutSeconds = 1}}).error;
    EXPECT_TRUE(unanswered.is(UrlErrorDomain, UrlError::TimedOut));
    EXPECT_TRUE(hasFoundNobody(unanswered));

    // It answers the first request on a connection only.
    ScriptedServer server([](ServerConnection &client) {
        client.readHead();
        client.write("HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n");
        while (!client.readHead().isEmpty()) {
        }
    });
    const HttpTransferOptions options = {
        .request = {.url = Url::fromString(server.address), .timeoutSeconds = 1}};
    EXPECT_FALSE(run(options).error);
    const Error silent = run(options).error;
    EXPECT_TRUE(silent.is(UrlErrorDomain, UrlError::TimedOut));
    EXPECT_FALSE(hasFoundNobody(silent));
}
} // namespace
