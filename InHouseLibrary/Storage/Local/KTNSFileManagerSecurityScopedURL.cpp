#include "InHouseLibrary/Storage/Local/KTNSFileManagerSecurityScopedURL.h"

#include "InHouseLibrary/Storage/Local/KTACAccountTypeSecurityScopedURL.h"

std::shared_ptr<KTNSFileManagerSecurityScopedURL> KTNSFileManagerSecurityScopedURL::defaultManager() {
    static const auto manager = make<KTNSFileManagerSecurityScopedURL>();
    return manager;
}

Url KTNSFileManagerSecurityScopedURL::ubiquitousURLForURL(const Url &url) const {
    return fileBelow(KTACAccountTypeSecurityScopedURL::URLForServiceURL(url), url);
}
