#pragma once

#include <QString>

// What the library adds to the device.

/// The model's identifier, as its maker writes it. Null when unknown.
QString KT_platformExactString();
/// The model's readable name, or its identifier where no other name is known.
QString KT_platformString();
QString KT_platformStringForIdentifier(const QString &identifier);
/// Whether it can reach the internet through a mobile network.
bool KT_hasCellularCabability();
