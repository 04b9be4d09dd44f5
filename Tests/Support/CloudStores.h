#pragma once

#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"

#include <gtest/gtest.h>

/// Has a test's work done beside the main loop, as stores of cloud services want it. Clients' pauses need the
/// loop.
inline void offMainThread(const std::function<void()> &work, double seconds = 120) {
    std::atomic<bool> isDone = false;
    DispatchQueue::global()->async([&] {
        work();
        isDone = true;
    });
    // What the work uses must outlive it.
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return isDone.load(); }, seconds)) << "The work hangs";
}
