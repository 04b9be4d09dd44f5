#pragma once

#include <QString>

/// What the firmware calls this device, for example "PinePhone" or "XPS 13 9310". Null when it doesn't tell.
QString deviceModel();
