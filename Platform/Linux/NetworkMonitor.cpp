#include "Platform/Linux/NetworkMonitor.h"

#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Thread.h"
#include "Platform/Network/NetworkRoute.h"

#include <QDir>
#include <QFile>
#include <QString>

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <linux/netlink.h>
#include <linux/rtnetlink.h>
#include <net/if.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {
/// Changes that come within this time are told together.
constexpr double settlingSeconds = 0.1;

bool isCellularInterface(const QString &name) {
    QFile events(u"/sys/class/net/"_s + name + u"/uevent"_s);
    return events.open(QFile::ReadOnly) && events.readAll().contains("DEVTYPE=wwan");
}

bool isUnspecified(const sockaddr *address) {
    if (address->sa_family == AF_INET)
        return reinterpret_cast<const sockaddr_in *>(address)->sin_addr.s_addr == INADDR_ANY;
    return IN6_IS_ADDR_UNSPECIFIED(&reinterpret_cast<const sockaddr_in6 *>(address)->sin6_addr);
}

bool sameNetwork(const sockaddr *left, const sockaddr *right, const sockaddr *mask) {
    if (!left || !right || !mask || left->sa_family != right->sa_family)
        return false;
    const auto bytes = [&](const sockaddr *address) {
        return address->sa_family == AF_INET
                   ? reinterpret_cast<const uchar *>(
                         &reinterpret_cast<const sockaddr_in *>(address)->sin_addr)
                   : reinterpret_cast<const uchar *>(
                         &reinterpret_cast<const sockaddr_in6 *>(address)->sin6_addr);
    };
    const int length = left->sa_family == AF_INET ? 4 : 16;
    for (int index = 0; index < length; ++index)
        if ((bytes(left)[index] ^ bytes(right)[index]) & bytes(mask)[index])
            return false;
    return true;
}

/// Calls the block for each address of an interface that is up, until it answers true.
bool anyInterface(const std::function<bool(const ifaddrs &)> &block) {
    ifaddrs *interfaces = nullptr;
    if (::getifaddrs(&interfaces) != 0)
        return false;
    bool found = false;
    for (const ifaddrs *entry = interfaces; entry && !found; entry = entry->ifa_next) {
        const int family = entry->ifa_addr ? entry->ifa_addr->sa_family : AF_UNSPEC;
        found = (family == AF_INET || family == AF_INET6) && (entry->ifa_flags & IFF_UP) && block(*entry);
    }
    ::freeifaddrs(interfaces);
    return found;
}
} // namespace

NetworkPath networkPathTo(const QByteArray &socketAddress) {
    NetworkPath path;
    sockaddr_storage storage = {};
    std::memcpy(&storage, socketAddress.constData(), std::min(size_t(socketAddress.size()), sizeof storage));
    auto *address = reinterpret_cast<sockaddr *>(&storage);
    const int family = address->sa_family;
    const size_t needed = family == AF_INET ? sizeof(sockaddr_in) : sizeof(sockaddr_in6);
    if ((family != AF_INET && family != AF_INET6) || size_t(socketAddress.size()) < needed)
        return path;
    if (isUnspecified(address)) {
        const QString interface = defaultRouteInterface();
        path.isReachable = !interface.isEmpty();
        path.isCellular = path.isReachable && isCellularInterface(interface);
        return path;
    }

    // Connecting a datagram socket sends nothing; it asks the routing table.
    auto &port = family == AF_INET ? reinterpret_cast<sockaddr_in *>(address)->sin_port
                                   : reinterpret_cast<sockaddr_in6 *>(address)->sin6_port;
    if (port == 0)
        port = htons(9);
    const int handle = ::socket(family, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    sockaddr_storage own = {};
    socklen_t ownLength = sizeof own;
    path.isReachable = handle >= 0 && ::connect(handle, address, socklen_t(needed)) == 0 &&
                       ::getsockname(handle, reinterpret_cast<sockaddr *>(&own), &ownLength) == 0;
    if (handle >= 0)
        ::close(handle);
    if (!path.isReachable)
        return path;
    const sockaddr_storage anyMask = [] {
        sockaddr_storage mask;
        std::memset(&mask, 0xff, sizeof mask);
        return mask;
    }();
    anyInterface([&](const ifaddrs &entry) {
        if (!sameNetwork(entry.ifa_addr, reinterpret_cast<sockaddr *>(&own),
                reinterpret_cast<const sockaddr *>(&anyMask)))
            return false;
        path.isCellular = isCellularInterface(QString::fromLocal8Bit(entry.ifa_name));
        path.isDirect = sameNetwork(entry.ifa_addr, address, entry.ifa_netmask);
        return true;
    });
    return path;
}

NetworkPath networkPathToLocalNetwork() {
    const bool found = anyInterface([](const ifaddrs &entry) {
        return !(entry.ifa_flags & IFF_LOOPBACK) && (entry.ifa_flags & IFF_RUNNING) &&
               !isCellularInterface(QString::fromLocal8Bit(entry.ifa_name));
    });
    return {found, found, false};
}

bool hasCellularInterface() {
    const QStringList names = QDir(u"/sys/class/net"_s).entryList(QDir::Dirs | QDir::NoDotAndDotDot);
    return std::any_of(names.begin(), names.end(), isCellularInterface);
}

struct NetworkMonitor::Private {
    int netlink = -1;
    int ending = -1;
    std::thread thread;
    std::function<void()> changed;

    void watch(const std::weak_ptr<Private> &weak) {
        pollfd handles[] = {{netlink, POLLIN, 0}, {ending, POLLIN, 0}};
        char messages[16384];
        Timer settling;
        while (!(handles[1].revents & POLLIN)) {
            if (::poll(handles, 2, -1) <= 0 || !handles[0].revents)
                continue;
            while (::recv(netlink, messages, sizeof messages, MSG_DONTWAIT) > 0) {
            }
            settling = MainLoop::shared().after(settlingSeconds, [weak] {
                if (const auto self = weak.lock())
                    self->changed();
            });
        }
    }
};

NetworkMonitor::NetworkMonitor(std::function<void()> changed)
    : d(std::make_shared<Private>()) {
    d->changed = std::move(changed);
    d->netlink = ::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_ROUTE);
    sockaddr_nl address = {};
    address.nl_family = AF_NETLINK;
    address.nl_groups =
        RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV4_ROUTE | RTMGRP_IPV6_IFADDR | RTMGRP_IPV6_ROUTE;
    if (d->netlink < 0 || ::bind(d->netlink, reinterpret_cast<sockaddr *>(&address), sizeof address) != 0)
        return;
    d->ending = ::eventfd(0, EFD_CLOEXEC);
    if (d->ending >= 0)
        d->thread = newThread([state = d.get(), weak = std::weak_ptr(d)] { state->watch(weak); });
}

NetworkMonitor::~NetworkMonitor() {
    if (d->thread.joinable()) {
        ::eventfd_write(d->ending, 1);
        d->thread.join();
    }
    for (int handle : {d->netlink, d->ending})
        if (handle >= 0)
            ::close(handle);
}

bool NetworkMonitor::isRunning() const {
    return d->thread.joinable();
}
