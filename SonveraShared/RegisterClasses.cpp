#include "SonveraShared/RegisterClasses.h"

#include "InHouseLibrary/Foundation/Addresses/KTNSURI.h"
#include "InHouseLibrary/Foundation/Collections/KTNSRecentItemList.h"
#include "InHouseLibrary/Interface/Lists/KTUIValueSelectorCoordinator.h"
#include "InHouseLibrary/Watch/WatchClasses.h"
#include "SonveraShared/Audio/AudioDeviceSelectorCoordinator.h"
#include "SonveraShared/Audio/AudioSessionAudioSource.h"
#include "SonveraShared/Bookmarks/LegacyBookmarkContainers.h"

void registerSharedClasses() {
    registerURIClass();
    registerRecentItemListClasses();
    registerValueSelectors();
    registerAudioDeviceSelector();
    registerBookmarkClasses();
    registerAudioSourceClass();
    registerWatchClasses();
}
