#include "InHouseLibrary/Storage/Local/KTNSFileManagerSecurityScopedURL.h"

#include "InHouseLibrary/Storage/Local/PickedFolder.h"

std::shared_ptr<KTNSFileManagerSecurityScopedURL> KTNSFileManagerSecurityScopedURL::defaultManager() {
    static const auto manager = make<KTNSFileManagerSecurityScopedURL>();
    return manager;
}

Url KTNSFileManagerSecurityScopedURL::ubiquitousURLForURL(const Url &url) const {
    // Where the folder has gone, as with a drive that isn't there, none is made in its place.
    if (!url.encodedHost().isEmpty() && !bookmarkedFolderOfServiceURL(url))
        return {};
    return fileBelow(folderOfServiceURL(url), url);
}
