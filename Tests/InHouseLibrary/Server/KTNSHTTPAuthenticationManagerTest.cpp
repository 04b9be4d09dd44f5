/*
 * Sends requests through an in-memory socket to a WebDAV server and checks who is let in by Digest
 * and Basic authentication. A test takes a nonce from a challenge, has login() compute the
 * matching header, and looks for the status, "stale" or "Retry-After" in the answer. The main loop
 * runs on a manual clock, so the age of a nonce and the waiting times change only through
 * advance().
 */
#include "InHouseLibrary/Server/KTNSWebDAVFileServer.h"

#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "Platform/Kernel/MainLoop.h"
#include "Tests/Support/MemorySocket.h"

#include <gtest/gtest.h>

#include "Tests/Support/QtPrinters.h"

namespace {
class KTNSHTTPAuthenticationManagerTest : public testing::Test {
protected:
    void SetUp() override {
        MainLoop::shared().useManualClock();
        manager->setSingleUser(u"ann"_s);
        // Basic authentication separates user and password by a colon, so a password containing
        // one shows that only the first colon splits.
        manager->setSinglePassword(u"a:b"_s);
    }
    // The main loop is shared, so later tests would otherwise stand still in time.
    void TearDown() override { MainLoop::shared().useSystemClock(); }

    /// Of the challenge in the answer; null without one.
    static QString nonceIn(const QByteArray &answer) {
        return KTNSHTTPRequest::valueOfParameterName(u"nonce"_s, QString::fromUtf8(answer));
    }
    // A request without a login is answered with a challenge, and that carries a new nonce.
    QString newNonce() { return nonceIn(ask({})); }

    QByteArray ask(const QByteArray &fields) { return answersTo(server, {request(fields)}); }
    static QByteArray request(const QByteArray &fields, const QByteArray &method = "OPTIONS") {
        return method + " /a HTTP/1.1\r\n" + fields + "\r\n";
    }

    // The response hashes user, password, nonce, count, method and path together. Changing an
    // argument gives a well-formed header that doesn't fit the request; the method must be the one
    // passed to request(), whose path is fixed to "/a".
    static QByteArray login(const QString &nonce, const QString &count, const QString &password = "a:b",
        const QString &user = "ann", const QString &uri = "/a", const QString &method = "OPTIONS") {
        const QString first = KT_md5HexString(user + ":Sonvera:" + password),
                      last = KT_md5HexString(method + ':' + uri);
        const QString response =
            KT_md5HexString(QStringList{first, nonce, count, "0a", "auth", last}.join(u':'));
        return format("Authorization: Digest username=\"%@\", realm=\"Sonvera\", cnonce=\"0a\", "
                      "nonce=\"%@\", uri=\"%@\", "
                      "qop=auth, nc=%@, response=\"%@\"\r\n",
            user, nonce, uri, count, response)
            .toUtf8();
    }

    const std::shared_ptr<KTNSWebDAVFileServer> server = make<KTNSWebDAVFileServer>();
    const std::shared_ptr<KTNSHTTPAuthenticationManager> manager = server->authenticationManager();
};

TEST_F(KTNSHTTPAuthenticationManagerTest, LetsInWhoKnowsThePassword) {
    const QString nonce = newNonce();
    EXPECT_TRUE(ask(login(nonce, "1")).contains(" 200 OK"));
    // These are wrong logins and not outdated ones, so "stale" must be absent: it would tell the
    // client to repeat the login without asking the user. The one for "/b" is hashed correctly but
    // doesn't fit the path of the request.
    for (const QByteArray &fields : {QByteArray(), login(nonce, "1", "wrong"),
             login(nonce, "1", "a:b", "bob"), login(nonce, "1", "a:b", "ann", "/b"),
             QByteArray("Authorization: Digest\r\n"), QByteArray("Authorization: Basic YW5uOmE6Yg==\r\n")}) {
        const QByteArray answer = ask(fields);
        EXPECT_TRUE(answer.contains(" 401 ") && !nonceIn(answer).isEmpty()) << fields.toStdString();
        EXPECT_FALSE(answer.contains("stale")) << fields.toStdString();
    }
    // An empty password lets nobody in, even with a response correctly computed from it.
    manager->setSinglePassword({});
    EXPECT_TRUE(ask(login(nonce, "1", "")).contains(" 401 "));

    manager->setSinglePassword(u"a:b"_s);
    // Basic authentication is still off here, so with neither kind in use the request passes
    // without a login.
    manager->setUsesDigestAuthentication(false);
    EXPECT_TRUE(ask({}).contains(" 200 OK"));
    manager->setUsesBasicAuthentication(true);
    EXPECT_TRUE(ask("Authorization: Basic YW5uOmE6Yg==\r\n").contains(" 200 OK"));
    for (const char *fields : {"", "Authorization: Basic YW5uOmE=\r\n", "Authorization: Basic ?\r\n"})
        EXPECT_TRUE(ask(fields).contains("WWW-Authenticate: Basic realm=\"iOS\"")) << fields;
}

TEST_F(KTNSHTTPAuthenticationManagerTest, WrongLoginsHaveToWait) {
    const QString nonce = newNonce();
    // A nonce is good for less than 600 seconds. The first one runs out at the next step, while
    // the one in the wrong login was made at 599 and stays good to the end of the test.
    MainLoop::shared().advance(599);
    const QByteArray outdated = login(nonce, "1"), wrong = login(newNonce(), "1", "wrong");
    MainLoop::shared().advance(1);
    // No guesses.
    for (int i = 0; i < 9; ++i)
        for (const QByteArray &fields : {QByteArray(), outdated, QByteArray("Authorization: Basic YTpi\r\n")})
            EXPECT_TRUE(ask(fields).contains(" 401 "));
    // Four wrong logins get a plain 401. After that even the right one has to wait, first for 5
    // seconds.
    for (int i = 0; i < 4; ++i)
        EXPECT_TRUE(ask(wrong).contains(" 401 "));
    const QByteArray right = login(newNonce(), "1");
    for (const QByteArray &fields : {wrong, right})
        EXPECT_TRUE(ask(fields).contains("Retry-After: 5\r\n"));
    // A request without a login isn't held up, so a client can still get a challenge.
    EXPECT_TRUE(ask({}).contains(" 401 "));
    MainLoop::shared().advance(5);
    // One more failure after the wait doubles it to 10 seconds.
    EXPECT_TRUE(ask(wrong).contains(" 401 "));
    EXPECT_TRUE(ask(right).contains("Retry-After: 10\r\n"));
    MainLoop::shared().advance(10);
    EXPECT_TRUE(ask(right).contains(" 200 OK"));
    // The successful login has cleared the count, so a single failure brings no wait for the next
    // login.
    EXPECT_TRUE(ask(wrong).contains(" 401 "));
    EXPECT_TRUE(ask(login(newNonce(), "1")).contains(" 200 OK"));
}

TEST_F(KTNSHTTPAuthenticationManagerTest, AsksAgainWithoutAskingTheUser) {
    const QString nonce = newNonce();
    // Another client that begins in the same second counts for itself.
    EXPECT_NE(newNonce(), nonce);
    // Sends all requests in one piece over one connection, with counts taken as they stand,
    // without padding.
    const auto answers = [&](const QStringList &counts) {
        QByteArray requests;
        for (const QString &count : counts)
            requests += request(login(nonce, count));
        return answersTo(server, {requests});
    };
    // Requests overtake each other, and those that change nothing may come twice.
    EXPECT_EQ(answers({"00000001", "00000003", "00000002", "00000002", "0000000a"}).count(" 200 OK"), 5);
    EXPECT_TRUE(answers({"2"}).contains(" 200 OK"));
    // A 404 here means that the login passed, as there is no "/a" to delete.
    const auto remove = [&](const QString &count) {
        return answersTo(server, {request(login(nonce, count, "a:b", "ann", "/a", "DELETE"), "DELETE")});
    };
    EXPECT_TRUE(remove("4").contains(" 404 "));
    // A request that changes something needs a count not used before: 4 went to the first DELETE,
    // 2 to the requests above.
    for (const char *count : {"4", "2"})
        EXPECT_TRUE(remove(count).contains("stale=true")) << count;
    // Even a harmless request can't repeat its count any more after 30 seconds.
    MainLoop::shared().advance(30);
    EXPECT_TRUE(answers({"2"}).contains("stale=true"));

    // 599 seconds in all: an unused count still works, and one second later the nonce is too old.
    MainLoop::shared().advance(569);
    EXPECT_TRUE(answers({"5"}).contains(" 200 OK"));
    MainLoop::shared().advance(1);
    const QByteArray old = answers({"6"});
    EXPECT_TRUE(old.contains("stale=true"));
    // The refusal itself brings the new nonce, so the client can go on at once.
    EXPECT_TRUE(ask(login(nonceIn(old), "1")).contains(" 200 OK"));
    // Made up by somebody who knows the password.
    EXPECT_TRUE(ask(login("ffffffff-", "1")).contains("stale=true"));
}
} // namespace
