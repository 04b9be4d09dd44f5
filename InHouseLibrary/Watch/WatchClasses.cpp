/*
 * Registers two classes for JSON and a factory for the watch's file store under fixed names. The
 * factory checks availability whenever it is called, not at registration, and gives null while the
 * session manager isn't available.
 */
#include "InHouseLibrary/Watch/WatchClasses.h"

#include "InHouseLibrary/Watch/KTMPSharedNowPlayingInfoCenter.h"
#include "InHouseLibrary/Watch/KTWCFileManager.h"
#include "InHouseLibrary/Watch/KTWCSessionManager.h"

void registerWatchClasses() {
    registerJSONClass<KTNSSharedObject>(u"KTNSSharedObject"_s);
    registerJSONClass<KTMPSharedNowPlayingInfoCenter>(u"KTMPSharedNowPlayingInfoCenter"_s);
    // Accounts ask for it, and show the watch where there is one.
    ClassRegistry::shared().add(u"KTWCFileManager"_s, [] {
        return KTWCSessionManager::sharedManager()->isAvailable() ? KTWCFileManager::defaultManager()
                                                                  : nullptr;
    });
}
