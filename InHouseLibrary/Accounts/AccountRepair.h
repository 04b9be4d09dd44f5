#pragma once

#include "InHouseLibrary/Accounts/KTACAccount.h"

class KTNSProgress;

/// Tells the user why a server can't be used with the account, and lets them correct that, which is then
/// stored. Answers it once that is done; null when they don't or can't, or the progress is cancelled
/// meanwhile. All who come with the same account until then wait for the same answer. Waits: not for the main
/// thread.
KTACAccount::Pointer repairAccount(
    const KTACAccount::Pointer &account, const Error &error, const std::shared_ptr<KTNSProgress> &progress);
