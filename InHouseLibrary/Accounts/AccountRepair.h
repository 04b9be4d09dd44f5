#pragma once

#include "InHouseLibrary/Accounts/KTACAccount.h"

class KTNSProgress;

/// Whether the user can help by correcting the account.
bool isRefusedLogin(const Error &error);

/// Tells the user that a server has refused the account's login, and lets them correct the account, which is
/// then stored. Answers it once that is done; null when they don't, or the progress is cancelled meanwhile.
/// Waits: not for the main thread.
KTACAccount::Pointer repairAccount(
    const KTACAccount::Pointer &account, const std::shared_ptr<KTNSProgress> &progress);
