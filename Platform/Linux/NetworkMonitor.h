#pragma once

#include <QByteArray>

#include <functional>
#include <memory>

/// What the routing table says of the way to a place.
struct NetworkPath {
    bool isReachable = false;
    /// No router lies between.
    bool isDirect = false;
    bool isCellular = false;

    bool operator==(const NetworkPath &) const = default;
};

/// The way to a socket address, given as its bytes. The address of all zeros stands for the internet.
NetworkPath networkPathTo(const QByteArray &socketAddress);
/// The way to the local network: any one that isn't cellular.
NetworkPath networkPathToLocalNetwork();
/// Whether the device has a modem for a mobile network.
bool hasCellularInterface();

/// Calls `changed` on the main thread after interfaces, addresses or routes have changed, once for changes
/// that come together, until it goes.
class NetworkMonitor {
public:
    explicit NetworkMonitor(std::function<void()> changed);
    ~NetworkMonitor();
    bool isRunning() const;

private:
    struct Private;
    std::shared_ptr<Private> d;
};
