#pragma once

#include "Platform/Kernel/MainLoop.h"

/// Has a pass begin on the main thread that gathers changes: with its next turn for one made there, so that
/// it shows at once, and a little later for others, since more may follow.
template <typename Pass>
void schedulePass(const Pass &pass) {
    constexpr double gatheringSeconds = 0.1;
    if (MainLoop::shared().isMainThread())
        MainLoop::shared().post(pass);
    else
        MainLoop::shared().after(gatheringSeconds, pass).release();
}
