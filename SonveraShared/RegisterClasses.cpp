#include "SonveraShared/RegisterClasses.h"

#include "InHouseLibrary/Foundation/KTNSRecentItemList.h"
#include "InHouseLibrary/Foundation/KTNSURI.h"
#include "SonveraShared/Model/LegacyBookmarkContainers.h"

void registerSharedClasses() {
    registerURIClass();
    registerRecentItemListClasses();
    registerBookmarkClasses();
}
