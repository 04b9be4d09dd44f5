#pragma once

#include <QString>

/// The network interface, wired or wireless, that traffic to the internet takes; null when there is none.
QString defaultRouteInterface();
