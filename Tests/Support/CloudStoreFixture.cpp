#include "Tests/Support/CloudStoreFixture.h"

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "Platform/Kernel/DispatchQueue.h"

void offMainThread(const std::function<void()> &work, double seconds) {
    std::atomic<bool> isDone = false;
    DispatchQueue::global()->async([&] {
        work();
        isDone = true;
    });
    // What the work uses must outlive it.
    if (!MainLoop::shared().runUntil([&] { return isDone.load(); }, seconds))
        qFatal("The work hangs");
}

void CloudStoreFixture::SetUp() {
    server->control("clear");
    root = accounts.add(m_service.scheme, "ann", {"t", "r", std::nullopt});
}

void CloudStoreFixture::expectContract(
    const std::shared_ptr<KTNSFileManager> &store, unsigned habits, int pageSize) const {
    offMainThread([&] {
        expectFileManagerContract([&] {
            server->control("clear");
            server->control("pages", {{"size", pageSize}});
            return StoreUnderTest{.manager = store, .root = root, .habits = habits, .pageSize = pageSize};
        });
    });
}

void CloudStoreFixture::expectLoginsToBeKept(const std::shared_ptr<KTNSFileManager> &store) {
    expectOneRenewal(*store);
    expectLoginToBeForgottenOnlyIfRefused(*store);
    expectPauses(*store);
}

void CloudStoreFixture::expectOneRenewal(KTNSFileManager &store) {
    server->control("expire");
    offMainThread([&] {
        constexpr int requests = 5;
        std::atomic<int> successes = 0;
        const auto queue = DispatchQueue::concurrent("requests");
        for (int index = 0; index < requests; ++index)
            queue->async([&] { successes += store.contentsOfDirectoryAtURL(root).has_value(); });
        queue->drain();
        EXPECT_EQ(successes, requests);
    });
    EXPECT_EQ(server->requests(m_service.tokenAddress).size(), 1);
    const auto login = accounts.login("ann");
    ASSERT_TRUE(login);
    EXPECT_NE(login->accessToken, "t");
    EXPECT_FALSE(login->refreshToken.isEmpty());
    EXPECT_GT(login->expirationDate.value_or(Date()).secondsSinceNow(), 600);

    // It is the account's from now on, and is known to the client that has renewed it.
    offMainThread([&] { EXPECT_TRUE(store.contentsOfDirectoryAtURL(root)); });
    EXPECT_TRUE(server->requests(m_service.tokenAddress).isEmpty());
}

void CloudStoreFixture::expectLoginToBeForgottenOnlyIfRefused(KTNSFileManager &store) {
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
    // Each has an account of its own, as the store knows what the last one's login has become.
    const CloudLogin login = {"t", "r", std::nullopt};
    const QString path = root.encodedPath().mid(1);
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        server->control("clear");
        root = Url::fromString(accounts.add(m_service.scheme, c.name, login).toString() + path);
        server->control("expire");
        if (c.isForgotten)
            server->control("revoke");
        QVariantMap fault = c.fault;
        fault["on"] = m_service.tokenAddress;
        if (!c.fault.isEmpty())
            server->control("fault", fault);
        Error error;
        offMainThread([&] { EXPECT_FALSE(store.contentsOfDirectoryAtURL(root, &error)); });
        EXPECT_EQ(error.is(UrlErrorDomain, UrlError::UserAuthenticationRequired), c.wantsLogin)
            << error.localizedDescription().toStdString();
        EXPECT_EQ(!accounts.login(c.name), c.isForgotten);
        // The next one begins anew, or asks for nothing any more.
        server->requests();
        offMainThread([&] { EXPECT_EQ(store.contentsOfDirectoryAtURL(root).has_value(), !c.isForgotten); });
        EXPECT_EQ(server->requests().isEmpty(), c.isForgotten);
    }
    // Linked anew, it works at once.
    server->control("clear");
    accounts.setLogin(login, root.user());
    offMainThread([&] { EXPECT_TRUE(store.contentsOfDirectoryAtURL(root)); });
}

void CloudStoreFixture::expectPauses(KTNSFileManager &store) {
    const auto refuse = [&](int status, const char *seconds) {
        server->control("fault", {{"on", m_service.itemsAddress}, {"status", status},
                                     {"headers", QVariantMap{{"Retry-After", seconds}}}});
    };
    refuse(429, "0.2");
    refuse(503, "0.2");
    const double start = MainLoop::shared().uptime();
    offMainThread([&] { EXPECT_TRUE(store.contentsOfDirectoryAtURL(root)); });
    EXPECT_GE(MainLoop::shared().uptime() - start, 0.4);

    // Cancelling ends it at once.
    refuse(429, "200");
    const auto progress = KTNSProgress::progress();
    Error error;
    const auto timer = MainLoop::shared().after(0.1, [&] { progress->cancel(); });
    offMainThread([&] { EXPECT_FALSE(store.contentsOfDirectoryAtURL(root, &error, nullptr, progress)); });
    EXPECT_TRUE(error.isCancelled());
}
