#pragma once

#include "InHouseLibrary/Interface/Settings/KTUISettingsHelper.h"

/// What the application's settings ask and do beside changing values.
class SettingsHelper : public KTUISettingsHelper {
public:
    void init();
};

/// Makes the application's settings and their screens known, and lets the memos follow the choice to keep
/// them in the cloud. Called once, at start.
void registerSettingsScreens();
