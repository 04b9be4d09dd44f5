#pragma once

#include <functional>

/// At the program's start: ends what its last run has begun to transfer for storage accounts. Each transfer
/// has one try, and needs its account's password; when those can't be read, all wait for another start, and
/// the completion doesn't come. Else it comes once the last one has ended, and at once when there are none.
///
/// For the main thread, which doesn't wait.
void resumeAccountTransfers(const std::function<void()> &completion);
