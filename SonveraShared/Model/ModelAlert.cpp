#include "SonveraShared/Model/ModelAlert.h"

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Model/Recording.h"

std::function<void(const ModelAlert &)> &ModelAlert::presenter() {
    static std::function<void(const ModelAlert &)> presenter;
    return presenter;
}

void ModelAlert::present() const {
    MainLoop::shared().post([alert = *this] {
        if (const auto &present = presenter())
            present(alert);
        else
            Recording::memosLogger()->error("%@: %@", alert.title, alert.message);
    });
}
