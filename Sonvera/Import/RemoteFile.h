#pragma once

#include "InHouseLibrary/Accounts/KTACAccount.h"
#include "Platform/Kernel/Date.h"

/// A file of a storage account, as its folder lists it.
struct RemoteFile {
    /// With the account's login: neither for logs nor for the screen.
    Url url;
    QString name;
    /// Nothing where the store doesn't tell.
    std::optional<quint64> sizeInBytes = {};
    std::optional<Date> modificationDate = {};
};
