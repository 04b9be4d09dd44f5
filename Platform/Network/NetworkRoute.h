#pragma once

#include <QStringList>

/// The network interface, wired or wireless, that traffic to the internet takes; null when there is none.
QString defaultRouteInterface();

/// The interface by which others in the same building reach this device: that one, unless it leads into a
/// private network elsewhere. Null when there is none.
QString localNetworkInterface();

/// The domains in which the system looks for names without one.
QStringList searchDomains();
