#include "Platform/Interface/DeviceIdiom.h"

#include <atomic>

namespace {
std::atomic current = DeviceIdiom::Pad;
}

DeviceIdiom deviceIdiom() {
    return current;
}
void setDeviceIdiom(DeviceIdiom idiom) {
    current = idiom;
}
