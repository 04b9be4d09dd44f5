#include "InHouseLibrary/Foundation/Network/KTNSSocketAddress.h"

#include "InHouseLibrary/Foundation/Network/KTNSNetUtilities.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Network/NetworkRoute.h"

#include <ifaddrs.h>
#include <net/if.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netpacket/packet.h>

#include <array>
#include <cstring>

namespace {
int familyOf(const QByteArray &data) {
    sa_family_t family = AF_UNSPEC;
    if (data.size() >= qsizetype(sizeof family))
        std::memcpy(&family, data.constData(), sizeof family);
    return family;
}

qsizetype sizeOfFamily(int family) {
    switch (family) {
    case AF_INET:
        return sizeof(sockaddr_in);
    case AF_INET6:
        return sizeof(sockaddr_in6);
    case AF_PACKET:
        return sizeof(sockaddr_ll);
    default:
        return sizeof(sa_family_t);
    }
}

// The address itself in network byte order: 4 or 16 bytes, all zero for other families.
std::array<quint8, 16> bytesOf(const QByteArray &data) {
    std::array<quint8, 16> bytes{};
    if (familyOf(data) == AF_INET)
        std::memcpy(bytes.data(), data.constData() + offsetof(sockaddr_in, sin_addr), 4);
    else if (familyOf(data) == AF_INET6)
        std::memcpy(bytes.data(), data.constData() + offsetof(sockaddr_in6, sin6_addr), 16);
    return bytes;
}

// The first address that the system finds; null on failure.
QByteArray resolved(const QByteArray &host, const char *service) {
    addrinfo *found = nullptr;
    if (getaddrinfo(host.constData(), service, nullptr, &found) != 0 || !found)
        return {};
    const QByteArray data(reinterpret_cast<const char *>(found->ai_addr), found->ai_addrlen);
    freeaddrinfo(found);
    return data;
}
} // namespace

KTNSSocketAddress::KTNSSocketAddress(const QByteArray &data) {
    // Shorter ones would be read past their end.
    if (data.size() >= sizeOfFamily(familyOf(data)))
        m_data = data;
}

QByteArray KTNSSocketAddress::nativeAddressDataFromString(const QString &string) {
    if (string.isEmpty())
        return {};
    const qsizetype colon = string.indexOf(u':');
    if (colon < 0)
        return resolved(string.toUtf8(), nullptr);
    QString name = string.left(colon);
    if (name.startsWith(u'['))
        name.remove(0, 1);
    if (name.endsWith(u']'))
        name.chop(1);
    const QByteArray host = name.toUtf8(), service = string.mid(colon + 1).toUtf8();
    if (host.isEmpty())
        return {};
    if (const QByteArray data = resolved(host, service.constData()); !data.isNull())
        return data;
    const quint16 port = htons(quint16(std::strtol(service.constData(), nullptr, 10)));
    QByteArray data = port ? resolved(host, nullptr) : QByteArray();
    if (familyOf(data) != AF_INET && familyOf(data) != AF_INET6)
        return {};
    // Both families have the port in the same place.
    static_assert(offsetof(sockaddr_in, sin_port) == offsetof(sockaddr_in6, sin6_port));
    std::memcpy(data.data() + offsetof(sockaddr_in, sin_port), &port, sizeof port);
    return data;
}

std::optional<QList<KTNSSocketAddress>> KTNSSocketAddress::addressesForInterface(const QString &interface) {
    ifaddrs *first = nullptr;
    if (getifaddrs(&first) != 0)
        return {};
    QList<KTNSSocketAddress> result;
    for (const ifaddrs *entry = first; entry; entry = entry->ifa_next)
        if (entry->ifa_addr && (interface.isNull() || interface == QString::fromLocal8Bit(entry->ifa_name)))
            result.append({entry->ifa_addr, quint32(sizeOfFamily(entry->ifa_addr->sa_family))});
    freeifaddrs(first);
    return result;
}

KTNSSocketAddress KTNSSocketAddress::preferredPrivateLocalAddress() {
    const KTNSSocketAddress address = preferredPrivateLocalAddressIsIPv4(true);
    return address ? address : preferredPrivateLocalAddressIsIPv4(false);
}

KTNSSocketAddress KTNSSocketAddress::preferredPrivateLocalAddressIsIPv4(bool isIPv4) {
    // A local network may do without a way to the internet; then any interface will do.
    const QList<KTNSSocketAddress> addresses =
        addressesForInterface(defaultRouteInterface()).value_or(QList<KTNSSocketAddress>());
    return sortAddresses(addresses, (isIPv4 ? IPv6 : IPv4) | External | LinkLocal | Loopback).value(0);
}

QList<KTNSSocketAddress> KTNSSocketAddress::sortAddresses(
    const QList<KTNSSocketAddress> &addresses, unsigned excludingAttributes) {
    QList<KTNSSocketAddress> result;
    for (const KTNSSocketAddress &address : addresses) {
        if (address.attributes() & excludingAttributes)
            continue;
        if (address.isIPv4())
            result.prepend(address);
        else
            result.append(address);
    }
    return result;
}

bool KTNSSocketAddress::isIPv4() const {
    return familyOf(m_data) == AF_INET;
}
bool KTNSSocketAddress::isIPv6() const {
    return familyOf(m_data) == AF_INET6;
}

bool KTNSSocketAddress::isTypeLoopback() const {
    const auto bytes = bytesOf(m_data);
    return isIPv4()
               ? bytes[0] == 127
               : isIPv6() && bytes == std::array<quint8, 16>{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1};
}

bool KTNSSocketAddress::isTypeLinkLocal() const {
    const auto bytes = bytesOf(m_data);
    return isIPv4() ? bytes[0] == 169 && bytes[1] == 254 : bytes[0] == 0xFE && (bytes[1] & 0xC0) == 0x80;
}

bool KTNSSocketAddress::isTypePrivateLocal() const {
    const auto bytes = bytesOf(m_data);
    if (isIPv4())
        return bytes[0] == 10 || (bytes[0] == 172 && (bytes[1] & 0xF0) == 16) ||
               (bytes[0] == 192 && bytes[1] == 168);
    return (bytes[0] == 0xFE && bytes[1] >= 0xC0) || (bytes[0] & 0xFE) == 0xFC;
}

bool KTNSSocketAddress::isTypeExternal() const {
    return !isTypeLoopback() && !isTypeLinkLocal() && !isTypePrivateLocal();
}

bool KTNSSocketAddress::isTypeMulticast() const {
    const quint8 first = bytesOf(m_data)[0];
    return isIPv4() ? (first & 0xF0) == 224 : first == 0xFF;
}

unsigned KTNSSocketAddress::attributes() const {
    return isTypeLoopback() * Loopback | isTypeLinkLocal() * LinkLocal | isTypePrivateLocal() * PrivateLocal |
           isTypeExternal() * External | isIPv4() * IPv4 | isIPv6() * IPv6 | isTypeMulticast() * Multicast;
}

void KTNSSocketAddress::requestNamedAddressStringWithCompletion(
    const std::function<void(const QString &)> &completion) const {
    DispatchQueue::global()->async(
        [address = *this, completion] { completion(address.stringWithNumericHost(false, true)); });
}

QString KTNSSocketAddress::stringWithNumericHost(bool numericHost, bool numericService) const {
    if (isTypeLinkLocal())
        KTNSNetUtilities::setHasAccessedLocalNetwork(true);
    std::array<char, NI_MAXHOST> host{};
    std::array<char, NI_MAXSERV> service{};
    const auto *address = reinterpret_cast<const sockaddr *>(m_data.constData());
    const int flags = NI_NOFQDN | (numericHost ? NI_NUMERICHOST : 0) | (numericService ? NI_NUMERICSERV : 0);
    if (!*this || getnameinfo(address, socklen_t(m_data.size()), host.data(), host.size(), service.data(),
                      service.size(), flags) != 0)
        return {};
    if (!service[0] && getnameinfo(address, socklen_t(m_data.size()), nullptr, 0, service.data(),
                           service.size(), NI_NUMERICSERV) != 0)
        return {};
    const QString name = QString::fromUtf8(host.data());
    const QString text = isIPv6() ? format("[%@]", name) : name;
    return service[0] == '0' ? text : format("%@:%@", text, service.data());
}

QString KTNSSocketAddress::description() const {
    return format("<KTNSSocketAddress: \"%@\">", numericAddressString());
}
