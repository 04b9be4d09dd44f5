// Labels: threads
#include "InHouseLibrary/Server/KTNSHTTPConnection.h"

#include "Tests/Support/MemorySocket.h"

#include <QCryptographicHash>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include "Tests/Support/QtPrinters.h"

namespace {
/// Answers each request with what it was, once its body is there.
class Echo : public KTNSHTTPConnectionDelegate {
public:
    // One delegate serves many requests, so the body has to be emptied for each. Passing on to
    // connectionDidContinueRequest() answers requests without a body, and refused ones, right
    // away.
    void connectionDidReceiveRequest(const Connection &connection, const Request &request) override {
        m_body.clear();
        request->setWaitsForFullBody(request->method() == u"WHOLE");
        connectionDidContinueRequest(connection, request);
    }
    void connectionDidContinueRequest(const Connection &connection, const Request &request) override {
        const bool isRefused = request->method() == u"REFUSED";
        // When the full body is awaited, bodyData() replaces what was there; otherwise it holds
        // the next piece and is appended.
        m_body = request->waitsForFullBody() ? request->bodyData() : m_body + request->bodyData();
        // A refused request is answered before its body has come, which is what the tests of
        // left-over bodies need.
        if (request->isBodyComplete() || isRefused)
            connection->replyWithStatusCode(
                isRefused ? 415 : 200, format("%@ %@ %@|", request->method(), request->url(),
                                           isRefused ? QString() : QString::fromLatin1(m_body.left(20))));
    }
    bool connectionShouldReplyRequest(const Connection &, const Request &, int, quint64) override {
        return true;
    }
    void connectionDidClose(const Connection &, const Error &) override {}

private:
    QByteArray m_body;
};

const auto echo = std::make_shared<Echo>();

/// The status of the last answer; 0 without one.
int statusIn(const QByteArray &answers) {
    // "HTTP/1.1 " has 9 characters, so the status follows it directly. Without an answer the text
    // is empty and toInt() gives 0. Taking the last one skips a preceding "100 Continue".
    return answers.mid(answers.lastIndexOf("HTTP/1.1 ") + 9, 3).toInt();
}

TEST(KTNSHTTPConnection, CutsMakeNoDifference) {
    // Several requests in a row, among them a chunked body with an extension and a trailer, an
    // empty line before a request, and one with bare line feeds. The body of the refused request
    // must be skipped to find "GET /f", and nothing after "Connection: Close" may be answered.
    const QByteArray requests = "GET /a%20b?c HTTP/1.1\r\nHost: x\r\n\r\n"
                                "PUT /b HTTP/1.1\r\ncontent-length: 5\r\n\r\nhello"
                                "\r\nWHOLE /c HTTP/1.1\r\nTransfer-Encoding: Chunked\r\n\r\n"
                                "4;x=y\r\nWiki\r\n5\r\npedia\r\n0\r\nTrailer: x\r\n\r\n"
                                "HEAD /d HTTP/1.1\r\n\r\n"
                                "REFUSED /e HTTP/1.1\nContent-Length: 3\n\nabc"
                                "GET /f HTTP/1.1\r\nConnection: Close\r\n\r\nGET /never HTTP/1.1\r\n\r\n";
    const QByteArray answers = answersTo(echo, {requests});
    // The length 8 is that of "GET /f |", the last answer.
    for (const char *answer : {"GET /a%20b?c |", "PUT /b hello|", "WHOLE /c Wikipedia|", "REFUSED /e |",
             "GET /f |", "Connection: close", "Content-Length: 8"})
        EXPECT_TRUE(answers.contains(answer)) << answer;
    // The answer to HEAD has headers but no body, so the echoed text must not appear.
    for (const char *missing : {"HEAD /d", "never"})
        EXPECT_FALSE(answers.contains(missing)) << missing;
    // Splits the requests in two at every position, also within a line ending or a chunk size; the
    // answers must be the same byte for byte.
    for (qsizetype cut = 1; cut < requests.size(); ++cut)
        EXPECT_EQ(answersTo(echo, {requests.left(cut), requests.mid(cut)}), answers) << cut;
    QByteArrayList bytes;
    for (const char byte : requests)
        bytes.append(QByteArray(1, byte));
    EXPECT_EQ(answersTo(echo, bytes), answers);
}

TEST(KTNSHTTPConnection, RefusesWhatItCannotServeSafely) {
    // 64 KiB. Seventeen of them are 1,114,112 bytes, enough to fill the declared 1,048,577, which
    // is one more than 1 MiB and gets a 413.
    const QByteArray long64 = QByteArray(64 * 1024, 'x');
    const struct {
        QByteArray request;
        // 0 means that the connection ends without an answer.
        int status;
    } cases[] = {
        {"\x16\x03\x01\x02", 0},
        {"GET /\r\n\r\n", 0},
        {"GET /a#b HTTP/1.1\r\n\r\n", 400},
        {"DELETE /a/..%2fb/%2e%2e/c HTTP/1.1\r\n\r\n", 400},
        {"DELETE /a%00b HTTP/1.1\r\n\r\n", 400},
        {"GET //other/a HTTP/1.1\r\n\r\n", 200},
        {"GET http://other/a HTTP/1.1\r\n\r\n", 200},
        {"GET / HTTP/1.1\r\nNo field\r\n\r\n", 400},
        {"GET / HTTP/1.1\r\nBad name: x\r\n\r\n", 400},
        {"PUT / HTTP/1.1\r\nContent-Length: -1\r\n\r\n", 400},
        {"PUT / HTTP/1.1\r\nContent-Length: +1\r\n\r\na", 400},
        {"PUT / HTTP/1.1\r\nContent-Length: 99999999999999999999\r\n\r\n", 400},
        {"PUT / HTTP/1.1\r\nContent-Length: 1\r\nContent-Length: 1\r\n\r\na", 400},
        {"PUT / HTTP/1.1\r\nContent-Length: 1\r\nTransfer-Encoding: chunked\r\n\r\n1\r\na\r\n0\r\n\r\n", 400},
        {"PUT / HTTP/1.1\r\nTransfer-Encoding: gzip\r\n\r\n", 501},
        {"PUT / HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\nxyz\r\n", 0},
        {"PUT / HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n1\r\nab\r\n", 0},
        {"GET / HTTP/1.1\r\nA: " + long64 + "\r\n\r\n", 431},
        {long64 + long64, 431},
        {"WHOLE / HTTP/1.1\r\nContent-Length: 1048577\r\n\r\n" + long64.repeated(17), 413},
        {"WHOLE / HTTP/1.1\r\nContent-Length: 65536\r\n\r\n" + long64, 200},
    };
    for (const auto &c : cases) {
        // The empty lines end a header that the case may have left open, so "/next" would be seen
        // as a request if the connection went on. It may do so only after a 200.
        const QByteArray answers = answersTo(echo, {c.request + "\r\n\r\nGET /next HTTP/1.1\r\n\r\n"});
        EXPECT_EQ(answers.contains("/next"), c.status == 200) << c.request.left(80).toStdString();
        EXPECT_EQ(statusIn(answersTo(echo, {c.request})), c.status) << c.request.left(80).toStdString();
    }
}

TEST(KTNSHTTPConnection, TellsTheClientToGoOnUnlessItsBodyIsRefused) {
    // The odd capital in "100-Continue" shows that the case of the value doesn't matter.
    const QByteArray rest = " / HTTP/1.1\r\nExpect: 100-Continue\r\nContent-Length: 1\r\n\r\n";
    EXPECT_TRUE(
        answersTo(echo, {"PUT" + rest, "a"}).startsWith("HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 200 OK"));
    // Nobody knows whether this "a" is the body or the next request.
    const QByteArray refused = answersTo(echo, {"REFUSED" + rest, "aGET /next HTTP/1.1\r\n\r\n"});
    // The refusal comes at once, without a "100 Continue" before it, and the connection is closed
    // as what follows can't be told apart.
    EXPECT_TRUE(refused.startsWith("HTTP/1.1 415 ") && refused.contains("Connection: close"));
    EXPECT_FALSE(refused.contains("/next"));
}

/// Says nothing after its bytes, and doesn't hang up.
class SilentSocket : public MemorySocket {
public:
    // The deadline is a reference to the test's variable, which therefore has to outlive the
    // socket.
    SilentSocket(const QByteArray &bytes, QByteArray &answers, Semaphore &ended, QDeadlineTimer &deadline)
        : MemorySocket({bytes}, answers, ended)
        , m_deadline(deadline) {}

    std::optional<size_t> read(void *bytes, size_t size, QDeadlineTimer deadline, Error *error) override {
        // 0 is the end of the bytes and becomes a timeout below. An empty optional differs from 0,
        // so a failure of the base class is passed on as it is.
        if (const auto read = MemorySocket::read(bytes, size, deadline, error); read != 0)
            return read;
        // Keeps the deadline the connection asked for and reports the timeout at once, so the test
        // needn't wait for it.
        m_deadline = deadline;
        fail(error, Error::posix(ETIMEDOUT));
        return {};
    }

private:
    QDeadlineTimer &m_deadline;
};

// There is room for only so many clients.
TEST(KTNSHTTPConnection, WaitsForNoClientForEver) {
    // Silence after a whole request is a normal end. It is a failure while a header or a body is
    // incomplete, even if the request was already refused.
    const struct {
        QByteArray bytes;
        bool isFailure;
    } cases[] = {
        {"GET / HTTP/1.1\r\n", true},
        {"GET / HTTP/1.1\r\n\r\n", false},
        {"PUT / HTTP/1.1\r\nContent-Length: 2\r\n\r\na", true},
        {"REFUSED / HTTP/1.1\r\nContent-Length: 2\r\n\r\na", true},
    };
    for (const auto &c : cases) {
        QByteArray answers;
        Semaphore ended;
        QDeadlineTimer deadline(QDeadlineTimer::Forever);
        auto connection =
            make<KTNSHTTPConnection>(std::make_shared<SilentSocket>(c.bytes, answers, ended, deadline), echo);
        connection->open();
        EXPECT_TRUE(MainLoop::shared().runUntil([&] { return connection->isClosed(); }, 20));
        EXPECT_EQ(bool(connection->error()), c.isFailure) << c.bytes.toStdString();
        // The socket refers to the local variables, so the connection is released and its end
        // awaited before the deadline is read and they go away.
        connection = nullptr;
        ended.wait();
        // Still being forever would mean that the connection waited for more bytes without a
        // limit.
        EXPECT_FALSE(deadline.isForever()) << c.bytes.toStdString();
    }
}

/// Sends a file that somebody else changes meanwhile.
class Sender : public Echo {
public:
    explicit Sender(std::function<void(QFile &)> change)
        : m_change(std::move(change)) {}
    void connectionDidReceiveRequest(const Connection &connection, const Request &) override {
        QTemporaryDir folder;
        QFile file(folder.filePath(u"file"_s));
        // Unbuffered, so that each change reaches the file before the reply is sent and not when
        // it is closed.
        ASSERT_TRUE(file.open(QFile::ReadWrite | QFile::Unbuffered));
        file.write(QByteArray(2'000'000, 'a'));
        // The data is taken before the change and sent after it, so the reply has to notice the
        // difference. The position in the file is still at its end, where "longer" adds its byte.
        const KTNSData64 data = KTNSData64::dataWithContentsOfMappedFile(file.fileName());
        m_change(file);
        wasSent = connection->replyWithStatusCode(200, {}, data);
    }
    // What replyWithStatusCode() returned; expected to be false if the file has changed.
    bool wasSent = false;

private:
    const std::function<void(QFile &)> m_change;
};

TEST(KTNSHTTPConnection, NeverPassesAChangedFileOffAsAWholeOne) {
    const struct {
        const char *name;
        std::function<void(QFile &)> change;
        bool isWhole;
    } cases[] = {
        {"as it was", [](QFile &) {}, true},
        {"shorter", [](QFile &file) { file.resize(1'000'000); }, false},
        {"longer", [](QFile &file) { file.write("b"); }, false},
        {"other bytes",
            [](QFile &file) {
                file.seek(0);
                file.write("b");
                // The size stays at 2,000,000 here, so the time has to tell. It is set a second
                // ahead because a write right after the first might leave the same time.
                file.setFileTime(QDateTime::currentDateTime().addSecs(1), QFile::FileModificationTime);
            },
            false},
    };
    for (const auto &c : cases) {
        const auto sender = std::make_shared<Sender>(c.change);
        const QByteArray answer = answersTo(sender, {"GET / HTTP/1.1\r\n\r\n"});
        EXPECT_EQ(sender->wasSent, c.isWhole) << c.name;
        // Counts the bytes after the empty line that ends the header. A changed file must not
        // yield a body of the full 2,000,000.
        EXPECT_EQ(answer.size() - answer.indexOf("\r\n\r\n") - 4 == 2'000'000, c.isWhole) << c.name;
    }
}
} // namespace
