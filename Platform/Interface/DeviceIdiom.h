#pragma once

#include <QSize>

/// What the interface is made for. Desktops count as pads: both show lists and details side by side.
enum class DeviceIdiom { Phone, Pad };
DeviceIdiom deviceIdiom();
void setDeviceIdiom(DeviceIdiom idiom);
/// Of a screen in points: a notebook's has few of them at a large scale, too.
DeviceIdiom idiomForScreen(const QSize &size);
