#include "Platform/Interface/DeviceIdiom.h"

#include <algorithm>
#include <atomic>

namespace {
std::atomic current = DeviceIdiom::Pad;

/// Phones have some 360 to 430, and a notebook's screen keeps 465 at the largest scale that GNOME offers.
constexpr int LeastPadWidth = 450;
} // namespace

DeviceIdiom deviceIdiom() {
    return current;
}
void setDeviceIdiom(DeviceIdiom idiom) {
    current = idiom;
}
DeviceIdiom idiomForScreen(const QSize &size) {
    return std::min(size.width(), size.height()) < LeastPadWidth ? DeviceIdiom::Phone : DeviceIdiom::Pad;
}
