/*
 * Checks how reachability flags become a status, first with a table of flags and then with real
 * route changes in a separate network namespace. The second test counts notices from the notifier
 * and completions from the one-time check while it alters the network with the ip tool.
 */
#include "InHouseLibrary/Foundation/Network/KTNSNetworkReachability.h"

#include "Platform/Kernel/MainLoop.h"

#include <sched.h>

TEST(KTNSNetworkReachability, ReadsFlagsByItsRules) {
    using R = KTNSNetworkReachability;
    // ConnectionRequired cancels Reachable unless ConnectionOnDemand is there without
    // InterventionRequired. IsWWAN gives 2 even with ConnectionRequired. Without Reachable the
    // other flags count for nothing, as the last case shows.
    const struct {
        unsigned flags;
        int network, localWiFi;
    } cases[] = {
        {0, 0, 0},
        {R::Reachable, 1, 0},
        {R::Reachable | R::IsDirect, 1, 1},
        {R::Reachable | R::IsWWAN | R::ConnectionRequired, 2, 0},
        {R::Reachable | R::ConnectionRequired, 0, 0},
        {R::Reachable | R::ConnectionRequired | R::ConnectionOnDemand, 1, 0},
        {R::Reachable | R::ConnectionRequired | R::ConnectionOnDemand | R::InterventionRequired, 0, 0},
        {R::ConnectionOnDemand | R::IsDirect, 0, 0},
    };
    for (const auto &[flags, network, localWiFi] : cases) {
        EXPECT_EQ(R::networkStatusForFlags(flags), network) << flags;
        EXPECT_EQ(R::localWiFiStatusForFlags(flags), localWiFi) << flags;
    }
}

// In a network of its own, where nothing else happens.
TEST(KTNSNetworkReachability, ANewDefaultRouteGivesOneNotice) {
    if (::unshare(CLONE_NEWNET) != 0)
        GTEST_SKIP() << "only root may make a network";
    // The address alone gives no default route, so the test starts as not reachable. The peer d1
    // is brought up too, because one end of a veth pair has no carrier while the other is down.
    ASSERT_EQ(std::system("ip link set lo up && ip link add d0 type veth peer name d1 && ip link set d1 up "
                          "&& ip addr add 192.0.2.2/24 dev d0 && "
                          "ip link set d0 up"),
        0);
    int notices = 0, completions = 0;
    const auto internet = KTNSNetworkReachability::reachabilityForInternetConnection();
    ASSERT_TRUE(internet->startNotifierWithBlock([&](const auto &) { ++notices; }));
    const auto check =
        KTNSNetworkReachability::checkForReachableInternetConnection([&](auto) { ++completions; });
    EXPECT_EQ(internet->currentReachabilityStatus(), KTNSNetworkReachability::NotReachable);
    ASSERT_EQ(std::system("ip route add default via 192.0.2.1"), 0);
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return notices > 0 && completions > 0; }, 60));
    EXPECT_EQ(internet->currentReachabilityStatus(), KTNSNetworkReachability::ReachableViaWiFi);
    // Another address leaves the reachability as it was, so it must bring no second notice. The
    // condition below is never true, which makes the loop run for the full half second.
    ASSERT_EQ(std::system("ip addr add 192.0.2.3/24 dev d0"), 0);
    MainLoop::shared().runUntil([] { return false; }, 0.5);
    EXPECT_EQ(notices, 1);
    EXPECT_EQ(completions, 1);
}
