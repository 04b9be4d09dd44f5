#include "InHouseLibrary/Services/MemoryExtensions.h"

#include "InHouseLibrary/Foundation/Application/KTApplicationUtils.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "Platform/Kernel/MainLoop.h"

bool KT_performIfAvailableFreeMemory(quint64 bytes, const std::function<void()> &call) {
    if (KTApplicationUtils::freeMemoryBytesCount() >= bytes) {
        call();
        return true;
    }
    MainLoop::shared().post([] {
        KTUIAlertControllerManager::infoAlertControllerWithTitle(
            localizedText(u"LowMemoryAlertTitle"_s), localizedText(u"LowMemoryAlertMsg"_s))
            ->tryPresentInKeyWindow();
    });
    return false;
}
