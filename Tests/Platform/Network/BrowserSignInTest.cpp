// Labels: threads
#include "Platform/Network/BrowserSignIn.h"

#include "Platform/Kernel/DispatchQueue.h"
#include "Tests/Support/Browse.h"
#include "Tests/Support/CloudServer.h"

#include <gtest/gtest.h>

#include "Tests/Support/QtPrinters.h"

namespace {
class BrowserSignInTest : public testing::Test {
protected:
    void start(const std::function<void(const QString &page)> &browser) {
        signIn = BrowserSignIn::start(
            service,
            [browser](const Url &page) { DispatchQueue::global()->async([=] { browser(page.toString()); }); },
            [this](const Error &reason, const CloudLogin &given, const QVariantMap &) {
                ++ends;
                error = reason;
                login = given;
            });
    }
    bool waitForEnd() {
        return MainLoop::shared().runUntil([&] { return ends > 0; }, 20);
    }

    const CloudServer server;
    BrowserSignIn::Service service = {.address = server.address("www.dropbox.com/oauth2/authorize"),
        .tokenAddress = server.address("api.dropboxapi.com/oauth2/token"),
        .keys = {"key", "secret", {"files", "profile"}},
        .fields = {{"token_access_type", "offline"}},
        .comingBack = {.farewell = "Bye & <thanks>"}};
    std::shared_ptr<BrowserSignIn> signIn;
    int ends = 0;
    Error error;
    CloudLogin login;
};

TEST_F(BrowserSignInTest, BringsTheLoginOfWhoAgrees) {
    QByteArray page;
    Semaphore read;
    start([&](const QString &address) {
        page = browse(address);
        read.signal();
    });
    ASSERT_TRUE(waitForEnd());
    EXPECT_FALSE(error) << error.localizedDescription().toStdString();
    EXPECT_FALSE(login.accessToken.isEmpty());
    EXPECT_FALSE(login.refreshToken.isEmpty());
    EXPECT_TRUE(login.expirationDate);
    read.wait();
    EXPECT_TRUE(page.contains("Bye &amp; &lt;thanks&gt;"));
    const QString asked = server.requests("authorize").value(0);
    for (const char *field : {"scope=files%20profile", "code_challenge_method=S256",
             "token_access_type=offline", "redirect_uri=http%3A%2F%2F127.0.0.1%3A"})
        EXPECT_TRUE(asked.contains(field)) << asked.toStdString();
}

TEST_F(BrowserSignInTest, TakesNoAnswerToAnotherQuestion) {
    start([](const QString &address) {
        const QString back = Url::fromString(address).query().section("redirect_uri=", 1).section('&', 0, 0);
        browse(back + "?code=c&state=guessed");
        browse(back + "?code=c");
        browse(back + "other?error=access_denied");
        const QString state = address.section("&state=", 1).section('&', 0, 0);
        browse(back + "?error=access_denied&state=" + state);
    });
    ASSERT_TRUE(waitForEnd());
    EXPECT_TRUE(error.isCancelled());
    EXPECT_TRUE(server.requests("token").isEmpty());
}

TEST_F(BrowserSignInTest, EndsOnceWhenItIsCancelledOrTakesTooLong) {
    start([](const QString &) {});
    signIn->cancel();
    signIn->cancel();
    EXPECT_EQ(ends, 1);
    EXPECT_TRUE(error.isCancelled());

    MainLoop::shared().useManualClock();
    start([](const QString &) {});
    MainLoop::shared().advance(service.comingBack.longestWaitSeconds + 1);
    EXPECT_EQ(ends, 2);
    EXPECT_TRUE(error.is(UrlErrorDomain, UrlError::TimedOut));
    MainLoop::shared().useSystemClock();
}

TEST_F(BrowserSignInTest, FailsWhenItsPortIsTaken) {
    const auto other = BrowserReturn::open({}, {}, {}, nullptr);
    service.comingBack.place.port = static_cast<quint16>(Url::fromString(other->address()).port());
    start([](const QString &) { FAIL() << "Nobody could come back"; });
    ASSERT_TRUE(waitForEnd());
    EXPECT_EQ(error.domain(), PosixErrorDomain);
}
} // namespace
