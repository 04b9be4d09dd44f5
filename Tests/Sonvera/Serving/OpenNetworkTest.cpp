#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "Sonvera/Serving/MemoSharing.h"
#include "SonveraShared/Settings/UserDefaults.h"
#include "Tests/Support/InterfaceTest.h"

#include <QProcess>

#include <sched.h>

namespace {
bool run(const QString &command) {
    return QProcess::execute(u"sh"_s, {u"-c"_s, command}) == 0;
}

/// As if the device came to another place: there, the router has another device, though the same address.
void moveTo(const QString &hardwareAddress) {
    ASSERT_TRUE(run(u"ip link set wlan down; ip link set wlan up"_s));
    if (!hardwareAddress.isEmpty())
        ASSERT_TRUE(run(format("ip neigh replace 192.168.7.1 lladdr %@ dev wlan nud permanent && "
                               "ip route replace default via 192.168.7.1",
            hardwareAddress)));
}
} // namespace

using OpenNetworkTest = InterfaceTest;

TEST_F(OpenNetworkTest, TheLaptopIsOpenOnlyWhereItsUserWantsThat) {
    // The kernel's tables are those of this thread's own network, and of all that it starts.
    if (unshare(CLONE_NEWNET) != 0)
        GTEST_SKIP() << "only root can make networks";
    ASSERT_TRUE(run(u"ip link set lo up && ip link add wlan type veth peer name air && ip link set air up && "
                    "ip address add 192.168.7.2/24 dev wlan"_s));
    const QString home = u"02:00:00:00:00:01"_s, cafe = u"02:00:00:00:00:02"_s;
    {
        // The password has been off since an earlier version, and Wi-Fi comes after the start.
        UserDefaults::setWebDAVServerRequiresAuthentication(false);
        OpenNetwork updated([] {});
        EXPECT_FALSE(updated.isHere());
        moveTo(home);
        EXPECT_TRUE(updated.isHere());
    }
    UserDefaults::setWebDAVServerPreferedHTTPPort(0);
    UserDefaults::setWebDAVPassword(u"known"_s);
    const auto server = SVWebDAVRecordingServer::sharedServer();
    for (const auto &one : {server, SVWebDAVRecordingServer::sharedHTTPSServer()})
        one->setInterface(u"lo"_s);
    const auto sharing = MemoSharing::shared();
    const auto choosePassword = [&](bool isAsked) {
        UserDefaults::setWebDAVServerRequiresAuthentication(isAsked);
        sharing->update();
    };
    const auto expectOpen = [&](bool isOpen, const char *where) {
        EXPECT_TRUE(MainLoop::shared().runUntil(
            [&] {
                settle(1);
                return server->authenticationManager()->usesDigestAuthentication() != isOpen;
            },
            20))
            << where;
    };
    moveTo(home);
    UserDefaults::setWebDAVServerEnabled(true);
    choosePassword(false);
    expectOpen(true, "at home");
    moveTo(cafe);
    expectOpen(false, "in a café");
    moveTo(home);
    expectOpen(true, "at home again");
    moveTo({});
    expectOpen(false, "on the way");
    // What is chosen without a network doesn't open the next one.
    for (const bool isAsked : {true, false})
        choosePassword(isAsked);
    moveTo(home);
    expectOpen(false, "at home, where it wasn't chosen");
    for (const bool isAsked : {true, false})
        choosePassword(isAsked);
    expectOpen(true, "at home, where it was");
    UserDefaults::setWebDAVServerEnabled(false);
    sharing->update();
    DispatchQueue::global()->drain();
}
