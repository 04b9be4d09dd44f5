#pragma once

#include <QStringList>

/// The network interface, wired or wireless, that traffic to the internet takes; null when there is none.
QString defaultRouteInterface();

/// The interface by which others in the same building reach this device: that one, unless it leads into a
/// private network elsewhere. Null when there is none.
QString localNetworkInterface();

/// The local network's router. No other network has one with the same addresses.
struct NetworkRouter {
    /// In the network. Null without a router.
    QString address;
    /// That of its hardware. Null until it has answered somebody.
    QString hardwareAddress;
};
NetworkRouter localNetworkRouter();
/// Has the router answer soon, if it's there.
void greetRouter(const NetworkRouter &router);

/// The domains in which the system looks for names without one.
QStringList searchDomains();
