#include "Platform/Network/NetworkRoute.h"

#include <QFile>
#include <QStringList>

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <net/if_arp.h>
#include <netinet/in.h>
#include <resolv.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstring>
#include <limits>

namespace {
using Choice = bool (*)(const QString &interface);

bool isNotLoopback(const QString &interface) {
    return interface != u"lo";
}

/// Whether it is a wire or the air, and no tunnel.
bool isLocal(const QString &interface) {
    ifreq request{};
    const QByteArray name = interface.toLocal8Bit();
    std::memcpy(request.ifr_name, name.constData(), std::min<size_t>(size_t(name.size()), IFNAMSIZ - 1));
    const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    const bool isKnown = ::ioctl(socket, SIOCGIFHWADDR, &request) == 0;
    ::close(socket);
    return isKnown && request.ifr_hwaddr.sa_family == ARPHRD_ETHER;
}

struct Route {
    QString interface;
    /// As the table has it.
    QStringList columns;
    quint32 metric = std::numeric_limits<quint32>::max();
};

// The best route of one of the system's tables, given the columns that matter.
Route bestRoute(const QString &table, const QList<int> &zeroColumns, int metricColumn, int metricBase,
    int interfaceColumn, Choice isWanted) {
    Route best;
    QFile file(table);
    if (!file.open(QFile::ReadOnly))
        return best;
    for (const QString &line : QString::fromLatin1(file.readAll()).split(u'\n')) {
        const QStringList columns = line.simplified().split(u' ');
        if (columns.size() <= std::max(metricColumn, interfaceColumn))
            continue;
        const bool isDefault = std::all_of(zeroColumns.begin(), zeroColumns.end(),
            [&](int column) { return columns[column].count(u'0') == columns[column].size(); });
        bool isNumber = false;
        const quint32 metric = columns[metricColumn].toUInt(&isNumber, metricBase);
        if (isDefault && isNumber && metric < best.metric && isWanted(columns[interfaceColumn]))
            best = {columns[interfaceColumn], columns, metric};
    }
    return best;
}

Route bestIPv4Route(Choice isWanted) {
    return bestRoute(u"/proc/net/route"_s, {1, 7}, 6, 10, 0, isWanted);
}

QString defaultInterface(Choice isWanted) {
    const Route route = bestIPv4Route(isWanted);
    return route.interface.isNull()
               ? bestRoute(u"/proc/net/ipv6_route"_s, {0, 1}, 5, 16, 9, isWanted).interface
               : route.interface;
}
} // namespace

QString defaultRouteInterface() {
    return defaultInterface(isNotLoopback);
}

QString localNetworkInterface() {
    QString result = defaultInterface(isLocal);
    // A local network may do without a way to the internet.
    ifaddrs *all = nullptr;
    if (result.isNull() && ::getifaddrs(&all) == 0)
        for (const ifaddrs *one = all; one && result.isNull(); one = one->ifa_next) {
            const QString name = QString::fromLocal8Bit(one->ifa_name);
            if (one->ifa_flags & IFF_RUNNING && one->ifa_addr && one->ifa_addr->sa_family == AF_INET &&
                isLocal(name))
                result = name;
        }
    ::freeifaddrs(all);
    return result;
}

NetworkRouter localNetworkRouter() {
    const Route route = bestIPv4Route(isLocal);
    // As the four bytes stand in memory.
    const in_addr gateway{route.columns.value(2).toUInt(nullptr, 16)};
    if (gateway.s_addr == INADDR_ANY)
        return {};
    NetworkRouter router{QString::fromLatin1(::inet_ntoa(gateway)), {}};
    QFile file(u"/proc/net/arp"_s);
    if (!file.open(QFile::ReadOnly))
        return router;
    for (const QString &line : QString::fromLatin1(file.readAll()).split(u'\n')) {
        const QStringList columns = line.simplified().split(u' ');
        const bool isRouter =
            columns.size() > 5 && columns[0] == router.address && columns[5] == route.interface;
        if (isRouter && columns[2].toUInt(nullptr, 16) & ATF_COM)
            router.hardwareAddress = columns[3];
    }
    return router;
}

void greetRouter(const NetworkRouter &router) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    // Whatever comes there is thrown away.
    address.sin_port = htons(9);
    ::inet_pton(AF_INET, router.address.toLatin1().constData(), &address.sin_addr);
    const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    ::sendto(socket, "", 1, MSG_DONTWAIT, reinterpret_cast<const sockaddr *>(&address), sizeof address);
    ::close(socket);
}

QStringList searchDomains() {
    struct __res_state state {};
    QStringList domains;
    if (res_ninit(&state) == 0)
        for (char **domain = state.dnsrch; *domain; ++domain)
            domains.append(QString::fromLatin1(*domain));
    res_nclose(&state);
    return domains;
}
