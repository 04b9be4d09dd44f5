#pragma once

#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "InHouseLibrary/Services/Actions/KTSExecutor.h"

/// Alerts that come as dictionaries, whose answers run action URLs.
class KTSCommandDoShowAlert {
public:
    /// Answers whether the alert's condition holds; then it appears soon. Waits for the condition, and for
    /// the picture: not for the main thread.
    static bool showAlertIfNeededForDictionary(
        const QVariantMap &description, const KTSExecutorContext &context);
    /// Main thread.
    static KTUIAlertControllerManager::Pointer alertControllerWithDictionary(
        const QVariantMap &description, const KTSExecutorContext &context);
};
