#pragma once

#include "InHouseLibrary/Services/Actions/KTSCommandRegistry.h"

/// Notices that appear later and run action URLs when they're opened.
class KTSCommandDoSetNotification {
public:
    static QVariantList schedule(const KTSCommandCall &call);
    /// To be asked first about every notice that the user opens. False for one of somebody else.
    static bool executeActionInNotification(const QVariantMap &userInfo, const KTSExecutorContext &context);
};
