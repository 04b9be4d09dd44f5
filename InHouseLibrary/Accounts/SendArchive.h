#pragma once

#include "InHouseLibrary/Accounts/KTUISendSelectorViewController.h"

/// Packs all files into one encrypted archive, and sends that. All items share one progress, and have arrived
/// when the archive has. The archive goes in the end, also after a crash.
KTUISendSelectorViewController::Progresses sendArchive(
    const SendRequest &request, const KTUISendSelectorViewController::Controller &usingViewController);
