#pragma once

#include <QtGlobal>

#include <functional>

/// Makes the call if the device has so much memory left. Else the user is told, and the answer is false. From
/// any thread.
bool KT_performIfAvailableFreeMemory(quint64 bytes, const std::function<void()> &call);
