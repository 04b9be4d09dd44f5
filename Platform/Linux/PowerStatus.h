#pragma once

#include <QString>

#include <functional>
#include <optional>

struct BatteryStatus {
    enum class State { Unknown = 0, Unplugged = 1, Charging = 2, Full = 3 };
    State state = State::Unknown;
    /// From 0 to 1.
    double level = 0;
};

/// That of the device itself. Nothing where it has none. Not for the main thread: some answer slowly.
std::optional<BatteryStatus> batteryStatus(const QString &folder = u"/sys/class/power_supply"_s);
/// From 0 to 1. Nothing for a screen whose light is its own affair. Not for the main thread.
std::optional<double> screenBrightness(const QString &folder = u"/sys/class/backlight"_s);
/// Whether the desktop's power profile saves energy. The answer comes on the main thread, where this is
/// called, too.
void askForPowerSaving(std::function<void(bool)> answer);
