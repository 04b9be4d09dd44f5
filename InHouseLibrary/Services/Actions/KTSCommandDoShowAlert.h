#pragma once

#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "InHouseLibrary/Services/Actions/KTSExecutor.h"

/// Alerts that come as dictionaries, whose answers run action URLs.
class KTSCommandDoShowAlert {
public:
    /// Answers whether the alert's condition holds; then it appears soon. Waits for the condition, and for
    /// the picture: not for the main thread. What is to follow the user's answer is called on that one.
    static bool showAlertIfNeededForDictionary(const QVariantMap &description,
        const KTSExecutorContext &context, const std::function<void()> &whenAnswered = {});
    /// Main thread.
    static KTUIAlertControllerManager::Pointer alertControllerWithDictionary(
        const QVariantMap &description, const KTSExecutorContext &context);
};
