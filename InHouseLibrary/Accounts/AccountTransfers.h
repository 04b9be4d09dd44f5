#pragma once

#include <functional>

/// At the program's start: ends what its last run has begun to transfer for storage accounts. Each transfer
/// has one try. The completion comes once the last one has ended, and at once when there are none.
///
/// They need the accounts' passwords, and so may what the completion goes on with. While these can't be read,
/// all wait until the user has unlocked them for something else, or for another start.
///
/// For the main thread, which doesn't wait.
void resumeAccountTransfers(bool needsPasswords, const std::function<void()> &completion);
