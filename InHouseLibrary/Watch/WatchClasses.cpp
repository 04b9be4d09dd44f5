#include "InHouseLibrary/Watch/WatchClasses.h"

#include "InHouseLibrary/Watch/KTMPSharedNowPlayingInfoCenter.h"
#include "InHouseLibrary/Watch/KTWCFileManager.h"
#include "InHouseLibrary/Watch/KTWCSessionManager.h"

void registerWatchClasses() {
    registerJSONClass<KTNSSharedObject>(QStringLiteral("KTNSSharedObject"));
    registerJSONClass<KTMPSharedNowPlayingInfoCenter>(QStringLiteral("KTMPSharedNowPlayingInfoCenter"));
    // Accounts ask for it, and show the watch where there is one.
    ClassRegistry::shared().add(QStringLiteral("KTWCFileManager"), [] {
        return KTWCSessionManager::sharedManager()->isAvailable() ? KTWCFileManager::defaultManager()
                                                                  : nullptr;
    });
}
