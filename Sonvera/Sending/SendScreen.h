#pragma once

#include "Sonvera/Navigation/RootScreens.h"

/// The screen on which the user chooses where memos go, as others open it. It is registered as
/// "KTUISendSelectorViewController", with KTUIControllerPurpose.
class SendScreen {
public:
    virtual ~SendScreen() = default;
    virtual void setRecordings(const QList<Recording::Pointer> &recordings) = 0;

    static bool isAvailable();
    /// Does nothing when it isn't available, or there is nothing to send.
    static void present(const QList<Recording::Pointer> &recordings);
};
