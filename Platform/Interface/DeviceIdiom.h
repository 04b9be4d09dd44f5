#pragma once

/// What the interface is made for. Desktops count as pads: both show lists and details side by side.
enum class DeviceIdiom { Phone, Pad };
DeviceIdiom deviceIdiom();
void setDeviceIdiom(DeviceIdiom idiom);
