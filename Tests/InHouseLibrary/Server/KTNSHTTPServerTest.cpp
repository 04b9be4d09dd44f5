// Labels: threads
#include "InHouseLibrary/Server/KTNSHTTPServer.h"

#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Network/HttpTransfer.h"

#include <gtest/gtest.h>

#include "Tests/Support/QtPrinters.h"

namespace {
/// Notes what a server says of itself.
class Listener : public KTNSHTTPServerDelegate {
public:
    // Errors may come in on another thread than the one a test reads codes() from, so both sides
    // take the lock.
    void serverDidFailWithError(const Server &, const Error &error) override {
        const std::lock_guard lock(m_mutex);
        m_codes.append(error.code());
    }
    QList<qint64> codes() const {
        const std::lock_guard lock(m_mutex);
        return m_codes;
    }

private:
    mutable std::mutex m_mutex;
    QList<qint64> m_codes;
};

class KTNSHTTPServerTest : public testing::Test {
protected:
    void SetUp() override { qputenv("no_proxy", "*"); }

    // Port 0 asks for no particular port, so tests read port() once the server is Running. The
    // loopback interface and the disabled Bonjour keep it off the network.
    std::shared_ptr<KTNSHTTPServer> newServer(quint16 port = 0) const {
        const auto server = make<KTNSHTTPServer>(port, listener);
        server->setInterface(u"lo"_s);
        server->setBonjourEnabled(false);
        return server;
    }
    static bool waitFor(const std::shared_ptr<KTNSHTTPServer> &server, KTNSHTTPServer::State state) {
        return MainLoop::shared().runUntil([&] { return server->state() == state; }, 20);
    }
    /// The status of the discovery script; 0 when nobody answers.
    static int statusAt(quint16 port) {
        int status = 0;
        // Makes the transfer synchronous: the handlers hold references to these locals, so the
        // function may not return before finished has signalled. A failed connection brings no
        // response and leaves status at 0.
        Semaphore ended;
        HttpTransfer::create(
            {.request = {.url = Url::fromString(format("http://127.0.0.1:%d/is_iphone.js", port))}},
            {.response = [&](const HttpResponse &response) { status = response.status; },
                .finished = [&](const Error &, const QByteArray &) { ended.signal(); }})
            ->resume();
        ended.wait();
        return status;
    }

    const std::shared_ptr<Listener> listener = std::make_shared<Listener>();
};

TEST_F(KTNSHTTPServerTest, ServesUntilItStopsAndMovesWithItsPort) {
    const auto server = newServer();
    EXPECT_EQ(server->connectionDescriptionString(), u"Stopped");
    server->startWithCompletion();
    ASSERT_TRUE(waitFor(server, KTNSHTTPServer::Running));
    const quint16 first = server->port();
    EXPECT_EQ(statusAt(first), 200);
    server->setEnabled(false);
    EXPECT_EQ(statusAt(first), 0);
    EXPECT_TRUE(listener->codes().contains(KTNSHTTPServer::NotEnabled));
    server->setEnabled(true);

    // Borrows a free port: this server gets one, tells it and stops, after which the port can be
    // given to the first server.
    const auto other = newServer();
    other->startWithCompletion();
    ASSERT_TRUE(waitFor(other, KTNSHTTPServer::Running));
    const quint16 second = other->port();
    other->stop();
    EXPECT_EQ(other->state(), KTNSHTTPServer::Stopped);
    server->setPort(second);
    // Asks the new port itself instead of waiting for Running, a state that the server may still
    // have from its old port.
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return statusAt(second) == 200; }, 20));
    EXPECT_EQ(statusAt(first), 0);

    AppLifecycle::shared()->setState(AppLifecycle::State::Background);
    ASSERT_TRUE(waitFor(server, KTNSHTTPServer::Suspended));
    AppLifecycle::shared()->setState(AppLifecycle::State::Active);
    ASSERT_TRUE(waitFor(server, KTNSHTTPServer::Running));
    EXPECT_EQ(statusAt(second), 200);
    server->stop();
    EXPECT_EQ(statusAt(second), 0);
}

TEST_F(KTNSHTTPServerTest, TakesAnotherPortWhenItsOwnIsInUse) {
    // The retry is due by the clock, so it can't happen before advance(5), and the Failed state
    // can be looked at first.
    MainLoop::shared().useManualClock();
    const auto first = newServer(), second = newServer();
    first->startWithCompletion();
    ASSERT_TRUE(waitFor(first, KTNSHTTPServer::Running));
    second->setPort(first->port());
    second->startWithMaxRetries(5, true);
    ASSERT_TRUE(waitFor(second, KTNSHTTPServer::Failed));
    EXPECT_TRUE(second->failureError().is(PosixErrorDomain, EADDRINUSE));
    EXPECT_EQ(listener->codes(), QList<qint64>{KTNSHTTPServer::PortInUse});
    MainLoop::shared().advance(5);
    ASSERT_TRUE(waitFor(second, KTNSHTTPServer::Running));
    EXPECT_GT(second->port(), first->port());
    EXPECT_EQ(statusAt(second->port()), 200);
    second->stop();
    // The port found by the retry lasts until stop(); then port() gives the one that was set.
    EXPECT_EQ(second->port(), first->port());

    // Nobody waits for it any more.
    second->startWithMaxRetries(5, true);
    ASSERT_TRUE(waitFor(second, KTNSHTTPServer::Failed));
    // Stopping drops the retry that is due, so the state stays Failed even when its time has
    // passed.
    second->stop();
    MainLoop::shared().advance(5);
    EXPECT_EQ(second->state(), KTNSHTTPServer::Failed);
    MainLoop::shared().useSystemClock();
}
} // namespace
