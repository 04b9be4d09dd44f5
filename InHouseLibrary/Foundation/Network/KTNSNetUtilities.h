#pragma once

#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Url.h"

#include <QStringList>

#include <functional>

/// What the local network's users share.
class KTNSNetUtilities {
public:
    /// Whether the program has ever served or searched the local network: the user has then been asked for
    /// it.
    static bool hasAccessedLocalNetwork();
    static void setHasAccessedLocalNetwork(bool accessed);

    /// The name by which others in the local network find this device, "localhost" when none is known. The
    /// completion comes at once, or from a background queue after a look-up, which needs the permission.
    static void requestHostNameAllowingLocalNetworkRequest(
        bool allowed, const std::function<void(const QString &)> &completion);
    /// The interfaces with an address that has one of the attributes of KTNSSocketAddress, or any for 0;
    /// without those that have an address with an excluded one.
    static QStringList interfaceNamesWithAddressAttribute(
        unsigned attributes, unsigned excludingInterfacesWithAddressAttribute);
    /// Without parameters. Null, with an error, when no server answers, and without one when it doesn't tell.
    /// The completion comes on a background queue.
    static void requestMimeTypeForContentAtHTTPURL(
        const Url &url, const std::function<void(const QString &, const Error &)> &completion);
};
