#include "InHouseLibrary/Watch/WatchClasses.h"

#include "InHouseLibrary/Watch/KTMPSharedNowPlayingInfoCenter.h"

void registerWatchClasses() {
    registerJSONClass<KTNSSharedObject>(QStringLiteral("KTNSSharedObject"));
    registerJSONClass<KTMPSharedNowPlayingInfoCenter>(QStringLiteral("KTMPSharedNowPlayingInfoCenter"));
}
