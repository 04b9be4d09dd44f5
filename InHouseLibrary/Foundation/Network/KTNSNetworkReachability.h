#pragma once

#include "Platform/Kernel/Object.h"
#include "Platform/Linux/NetworkMonitor.h"

#include <QByteArray>

/// Posted with the reachability object when no block was given.
inline const QString KTNSNetworkReachabilityReachabilityChangedNotification =
    u"KTNSNetworkReachabilityReachabilityChangedNotification"_s;
inline const QString KTNSNetworkReachabilityReachabilityWWANProhibitedKey =
    u"KTNSNetworkReachabilityReachabilityWWANProhibitedKey"_s;

/// Whether traffic to a place can leave this device, and how. Nothing is sent to find out.
///
/// Start, stop and all notices belong to the main thread.
class KTNSNetworkReachability : public Object {
public:
    enum Status : int { NotReachable = 0, ReachableViaWiFi = 1, ReachableViaWWAN = 2 };
    enum Flag : unsigned {
        Reachable = 0x2,
        ConnectionRequired = 0x4,
        ConnectionOnTraffic = 0x8,
        InterventionRequired = 0x10,
        ConnectionOnDemand = 0x20,
        IsDirect = 0x20000,
        IsWWAN = 0x40000,
    };
    using Block = std::function<void(const std::shared_ptr<KTNSNetworkReachability> &)>;

    static std::shared_ptr<KTNSNetworkReachability> reachabilityWithHostName(const QString &hostName);
    /// Null when the bytes are no socket address.
    static std::shared_ptr<KTNSNetworkReachability> reachabilityWithAddress(const QByteArray &socketAddress);
    static std::shared_ptr<KTNSNetworkReachability> reachabilityForInternetConnection();
    static std::shared_ptr<KTNSNetworkReachability> reachabilityForLocalWiFi();
    /// Calls the completion once, as soon as the internet can be reached; at once if it can be now. Keep the
    /// answer until then: the watch ends with it. Null when the network can't be watched.
    static std::shared_ptr<KTNSNetworkReachability> checkForReachableInternetConnection(
        std::function<void(Status)> completion);
    // The user's choice; whoever transfers data asks for it.
    static bool isWWANProhibited();
    static void setWWANProhibited(bool prohibited);

    /// Notices come when the way to the place has changed.
    bool startNotifier();
    bool startNotifierWithBlock(const Block &block);
    void stopNotifier();

    Status currentReachabilityStatus() const;
    bool connectionRequired() const;
    QString currentReachabilityDescription() const;
    static Status localWiFiStatusForFlags(unsigned flags);
    static Status networkStatusForFlags(unsigned flags);

private:
    unsigned flags() const;
    void pathMayHaveChanged();

    QByteArray m_address;
    bool m_isLocalWiFi = false;
    Block m_notifyingBlock;
    std::unique_ptr<NetworkMonitor> m_monitor;
    unsigned m_knownFlags = 0;
};
