#pragma once

#include "Platform/Kernel/MainLoop.h"
#include "Tests/Support/SocketWatchSession.h"

#include <gtest/gtest.h>

/// Both ends of a watch session in one process.
struct WatchPair {
    QTemporaryDir folder;
    SocketWatchSession::Pointer phone =
        make<SocketWatchSession>(folder.filePath("watch"), SocketWatchSession::End::Answers);
    SocketWatchSession::Pointer watch =
        make<SocketWatchSession>(folder.filePath("watch"), SocketWatchSession::End::Calls);

    /// To be called once both are activated.
    void connect() const {
        ASSERT_TRUE(phone->waitUntilReachable());
        ASSERT_TRUE(watch->waitUntilReachable());
    }
};

/// Runs the main loop until the condition holds.
inline void waitUntil(const std::function<bool()> &condition) {
    ASSERT_TRUE(MainLoop::shared().runUntil(condition, 60));
}
