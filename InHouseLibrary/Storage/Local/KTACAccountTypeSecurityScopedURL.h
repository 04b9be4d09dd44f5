#pragma once

#include "Platform/Kernel/Url.h"

/// Accounts that stand for a folder which the user picked.
class KTACAccountTypeSecurityScopedURL {
public:
    /// The folder that the account's service URL leads to. Null when it names none.
    static Url URLForServiceURL(const Url &url);
};
