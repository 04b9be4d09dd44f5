#include "InHouseLibrary/Foundation/Network/KTNSNetworkReachability.h"

#include "InHouseLibrary/Foundation/Application/KTLibraryBundle.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Settings/Defaults.h"

#include <QHostAddress>

#include <netinet/in.h>

namespace {
QByteArray socketAddressOf(const QHostAddress &address) {
    if (address.protocol() == QAbstractSocket::IPv6Protocol) {
        sockaddr_in6 bytes = {};
        bytes.sin6_family = AF_INET6;
        const Q_IPV6ADDR host = address.toIPv6Address();
        std::memcpy(&bytes.sin6_addr, &host, sizeof host);
        return QByteArray(reinterpret_cast<const char *>(&bytes), sizeof bytes);
    }
    sockaddr_in bytes = {};
    bytes.sin_family = AF_INET;
    bytes.sin_addr.s_addr = htonl(address.toIPv4Address());
    return QByteArray(reinterpret_cast<const char *>(&bytes), sizeof bytes);
}
} // namespace

std::shared_ptr<KTNSNetworkReachability> KTNSNetworkReachability::reachabilityWithHostName(
    const QString &hostName) {
    if (hostName.isEmpty())
        return nullptr;
    // A name is looked up only when it is used, so until then the way to it is the way to the internet.
    const QHostAddress address(hostName == u"localhost" ? u"127.0.0.1"_s : hostName);
    return reachabilityWithAddress(socketAddressOf(address));
}

std::shared_ptr<KTNSNetworkReachability> KTNSNetworkReachability::reachabilityWithAddress(
    const QByteArray &socketAddress) {
    if (socketAddress.size() < qsizetype(sizeof(sockaddr_in)))
        return nullptr;
    auto reachability = make<KTNSNetworkReachability>();
    reachability->m_address = socketAddress;
    return reachability;
}

std::shared_ptr<KTNSNetworkReachability> KTNSNetworkReachability::reachabilityForInternetConnection() {
    return reachabilityWithAddress(socketAddressOf(QHostAddress(QHostAddress::AnyIPv4)));
}

std::shared_ptr<KTNSNetworkReachability> KTNSNetworkReachability::reachabilityForLocalWiFi() {
    auto reachability = reachabilityWithAddress(socketAddressOf(QHostAddress(u"169.254.0.0"_s)));
    reachability->m_isLocalWiFi = true;
    return reachability;
}

std::shared_ptr<KTNSNetworkReachability> KTNSNetworkReachability::checkForReachableInternetConnection(
    std::function<void(Status)> completion) {
    auto reachability = reachabilityForInternetConnection();
    const Block check = [completion = std::move(completion)](const auto &watched) {
        const Status status = watched->currentReachabilityStatus();
        if (status == NotReachable)
            return;
        const auto complete = completion;
        watched->stopNotifier();
        complete(status);
    };
    if (!reachability->startNotifierWithBlock(check))
        return nullptr;
    check(reachability);
    return reachability;
}

bool KTNSNetworkReachability::isWWANProhibited() {
    return Defaults::standard().boolean(KTNSNetworkReachabilityReachabilityWWANProhibitedKey);
}

void KTNSNetworkReachability::setWWANProhibited(bool prohibited) {
    Defaults::standard().set(KTNSNetworkReachabilityReachabilityWWANProhibitedKey, prohibited);
}

bool KTNSNetworkReachability::startNotifier() {
    m_knownFlags = flags();
    m_monitor =
        std::make_unique<NetworkMonitor>(whileAlive(this, &KTNSNetworkReachability::pathMayHaveChanged));
    return m_monitor->isRunning();
}

bool KTNSNetworkReachability::startNotifierWithBlock(const Block &block) {
    m_notifyingBlock = block;
    return startNotifier();
}

void KTNSNetworkReachability::stopNotifier() {
    m_monitor.reset();
}

void KTNSNetworkReachability::pathMayHaveChanged() {
    const unsigned current = flags();
    if (!m_monitor || std::exchange(m_knownFlags, current) == current)
        return;
    const auto self = sharedFrom(this);
    if (const Block block = m_notifyingBlock)
        block(self);
    else
        NotificationCenter::defaultCenter().post(
            KTNSNetworkReachabilityReachabilityChangedNotification, self);
}

unsigned KTNSNetworkReachability::flags() const {
    const NetworkPath path = m_isLocalWiFi ? networkPathToLocalNetwork() : networkPathTo(m_address);
    return (path.isReachable ? Reachable : 0u) | (path.isDirect ? IsDirect : 0u) |
           (path.isCellular ? IsWWAN : 0u);
}

KTNSNetworkReachability::Status KTNSNetworkReachability::currentReachabilityStatus() const {
    return m_isLocalWiFi ? localWiFiStatusForFlags(flags()) : networkStatusForFlags(flags());
}

bool KTNSNetworkReachability::connectionRequired() const {
    return flags() & ConnectionRequired;
}

QString KTNSNetworkReachability::currentReachabilityDescription() const {
    switch (currentReachabilityStatus()) {
    case ReachableViaWiFi:
        return u"WiFi"_s;
    case ReachableViaWWAN:
        return u"WWAN"_s;
    default:
        return KTLibraryBundle::mainBundle()->localizedStringForKey(u"CannotConnectToServer"_s);
    }
}

KTNSNetworkReachability::Status KTNSNetworkReachability::localWiFiStatusForFlags(unsigned flags) {
    return (flags & Reachable) && (flags & IsDirect) ? ReachableViaWiFi : NotReachable;
}

KTNSNetworkReachability::Status KTNSNetworkReachability::networkStatusForFlags(unsigned flags) {
    if (!(flags & Reachable))
        return NotReachable;
    if (flags & IsWWAN)
        return ReachableViaWWAN;
    const bool connectsByItself =
        (flags & (ConnectionOnTraffic | ConnectionOnDemand)) && !(flags & InterventionRequired);
    return !(flags & ConnectionRequired) || connectsByItself ? ReachableViaWiFi : NotReachable;
}
