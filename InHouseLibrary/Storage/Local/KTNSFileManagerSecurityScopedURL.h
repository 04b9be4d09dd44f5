#pragma once

#include "InHouseLibrary/Storage/Local/KTNSFileManagerUbiquitous.h"

/// Folders that the user picked, as stores: an item's URL names the folder itself, by its account's
/// credential.
class KTNSFileManagerSecurityScopedURL : public KTNSFileManagerUbiquitous {
public:
    /// Serves every folder.
    static std::shared_ptr<KTNSFileManagerSecurityScopedURL> defaultManager();

    bool isBaseURLSecurityScoped() const override { return true; }
    Url ubiquitousURLForURL(const Url &url) const override;
};
