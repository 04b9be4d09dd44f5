#include "InHouseLibrary/Foundation/Network/KTNSNetUtilities.h"

#include "InHouseLibrary/Foundation/Network/KTNSSocketAddress.h"
#include "Platform/Network/HttpTransfer.h"
#include "Platform/Settings/Defaults.h"

#include <net/if.h>

#include <array>
#include <unistd.h>

namespace {
const QString accessedKey = u"KTNSNetUtilitiesHasAccessedLocalNetwork"_s;
const QString unknownHost = u"localhost"_s;

/// Null when the machine has none of its own.
QString systemHostName() {
    std::array<char, 257> bytes{};
    if (gethostname(bytes.data(), bytes.size() - 1) != 0)
        return {};
    // The rest, if any, is the name of another domain.
    const QString name = QString::fromUtf8(bytes.data()).section(u'.', 0, 0);
    return name.isEmpty() || name.compare(unknownHost, Qt::CaseInsensitive) == 0 ? QString()
                                                                                 : name + u".local"_s;
}
} // namespace

bool KTNSNetUtilities::hasAccessedLocalNetwork() {
    return Defaults::standard().boolean(accessedKey);
}

void KTNSNetUtilities::setHasAccessedLocalNetwork(bool accessed) {
    Defaults::standard().set(accessedKey, accessed);
}

void KTNSNetUtilities::requestHostNameAllowingLocalNetworkRequest(
    bool allowed, const std::function<void(const QString &)> &completion) {
    if (const QString name = systemHostName(); !name.isNull())
        return completion(name);
    KTNSSocketAddress address = KTNSSocketAddress::preferredPrivateLocalAddress();
    if (allowed && !address)
        address = KTNSSocketAddress::sortAddresses(
            KTNSSocketAddress::addressesForInterface({}).value_or(QList<KTNSSocketAddress>()),
            KTNSSocketAddress::Loopback | KTNSSocketAddress::LinkLocal)
                      .value(0);
    if (!allowed || !address)
        return completion(unknownHost);
    address.requestNamedAddressStringWithCompletion(
        [completion](const QString &name) { completion(name.isEmpty() ? unknownHost : name); });
}

QStringList KTNSNetUtilities::interfaceNamesWithAddressAttribute(
    unsigned attributes, unsigned excludingInterfacesWithAddressAttribute) {
    QStringList names;
    struct if_nameindex *const all = if_nameindex();
    for (const struct if_nameindex *one = all; one && one->if_index; ++one) {
        const QString name = QString::fromLocal8Bit(one->if_name);
        unsigned found = 0;
        const auto addresses = KTNSSocketAddress::addressesForInterface(name);
        for (const KTNSSocketAddress &address : addresses.value_or(QList<KTNSSocketAddress>()))
            if (address.isIPv4() || address.isIPv6())
                found |= address.attributes();
        if (found && !(found & excludingInterfacesWithAddressAttribute) &&
            (!attributes || found & attributes))
            names.append(name);
    }
    if_freenameindex(all);
    return names;
}

void KTNSNetUtilities::requestMimeTypeForContentAtHTTPURL(
    const Url &url, const std::function<void(const QString &, const Error &)> &completion) {
    const auto type = std::make_shared<QString>();
    HttpTransfer::create({.request = {.url = url, .method = u"HEAD"_s}},
        {.response =
                [type](const HttpResponse &response) {
                    *type = response.headers.value(u"Content-Type"_s).section(u';', 0, 0).trimmed();
                },
            .finished = [type, completion](const Error &error,
                            const QByteArray &) { completion(error ? QString() : *type, error); }})
        ->resume();
}
