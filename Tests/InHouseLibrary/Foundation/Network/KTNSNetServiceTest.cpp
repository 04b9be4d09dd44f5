/*
 * Announces, finds, resolves and loses local services through a real Avahi daemon that a
 * PeerServer runs for the whole suite. The fixture points the system bus address at that daemon,
 * and the tests are skipped when it has no first line to give. Answers arrive as callbacks while
 * the main loop runs, so the tests collect them in local variables and wait with runUntil, up to
 * `patience` seconds each time.
 */
#include "InHouseLibrary/Foundation/Network/KTNSNetService.h"

#include "Tests/Support/PeerServer.h"

#include <gtest/gtest.h>

#include "Tests/Support/QtPrinters.h"

namespace {
constexpr double patience = 20;

class KTNSNetServiceTest : public testing::Test {
protected:
    // One for all tests: a process knows the system bus by the first address that it was told.
    static void SetUpTestSuite() {
        s_daemon = std::make_unique<PeerServer>(u"avahi"_s);
        qputenv("DBUS_SYSTEM_BUS_ADDRESS", s_daemon->firstLine().toUtf8());
    }
    static void TearDownTestSuite() { s_daemon = nullptr; }
    void SetUp() override {
        if (s_daemon->firstLine().isNull())
            GTEST_SKIP() << "Needs root and an Avahi daemon.";
    }

    static inline std::unique_ptr<PeerServer> s_daemon;
};

TEST_F(KTNSNetServiceTest, FindsResolvesAndLosesWhatIsAnnounced) {
    QMap<quint16, QString> names;
    QStringList found, lost;
    const auto announce = [&](quint16 port) {
        return announceLocalService(
            u"_http._tcp."_s, port, {}, [&, port](const QString &name) { names[port] = name; });
    };
    const auto browser = make<KTNSNetServiceBrowser>(u"_http._tcp"_s, u"local"_s);
    KTNSNetService::Pointer service;
    browser->search(
        [&](const KTNSNetService::Pointer &one, const Error &error) {
            ASSERT_TRUE(one) << error.localizedDescription().toStdString();
            // Keeps whichever service was found last, so the checks after resolving choose the
            // expected port by the service's name.
            service = one;
            found.append(one->name());
        },
        [&](const KTNSNetService::Pointer &one) { lost.append(one->name()); });
    LocalServiceTask first = announce(8081), second = announce(8082);
    MainLoop &loop = MainLoop::shared();
    ASSERT_TRUE(loop.runUntil([&] { return names.size() == 2 && found.size() == 2; }, patience));
    // Both announcements leave the name to the library and either may get the plain one. If 8081
    // became "here", 8082 must be "here #2", and the other way round.
    EXPECT_EQ(names.value(8081) == u"here" ? names.value(8082) : names.value(8081), u"here #2");
    EXPECT_EQ(QSet<QString>(found.begin(), found.end()), QSet<QString>(names.begin(), names.end()));

    bool isResolved = false;
    service->resolveWithTimeout(60, [&](const KTNSNetService::Pointer &one, const Error &) {
        EXPECT_EQ(one, service);
        isResolved = true;
    });
    ASSERT_TRUE(loop.runUntil([&] { return isResolved; }, patience));
    EXPECT_EQ(service->hostName(), u"here.local");
    EXPECT_EQ(service->port(), service->name() == names.value(8081) ? 8081 : 8082);
    ASSERT_FALSE(service->addresses().isEmpty());
    EXPECT_EQ(service->addresses().first().numericAddressString(), u"10.9.0.3");

    const QString gone = names.value(8081);
    // Letting go of the task withdraws the announcement. `second` is still held, so the name from
    // port 8081 is the one that may be lost.
    first = nullptr;
    ASSERT_TRUE(loop.runUntil([&] { return !lost.isEmpty(); }, patience));
    EXPECT_EQ(lost, QStringList{gone});
}

TEST_F(KTNSNetServiceTest, GivesUpInTime) {
    const auto missing = make<KTNSNetService>(u"local."_s, u"_http._tcp."_s, u"nobody"_s);
    QList<qint64> codes;
    const auto note = [&](const KTNSNetService::Pointer &one, const Error &error) {
        EXPECT_FALSE(one);
        codes.append(error.code());
    };
    // A second resolve takes the place of the first, whose callback then gets no service and code
    // 0. The second runs out after 0.1 seconds, which gives the codes 0 and TimedOut in this
    // order.
    missing->resolveWithTimeout(60, note);
    missing->resolveWithTimeout(0.1, note);
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return codes.size() == 2; }, patience));
    EXPECT_EQ(codes, (QList<qint64>{0, LocalServiceError::TimedOut}));
}
} // namespace
