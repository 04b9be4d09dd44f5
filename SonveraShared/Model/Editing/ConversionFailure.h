#pragma once

#include "InHouseLibrary/Interface/Alerts/FailureGroups.h"

#include <mutex>

/// That no new sound could be made of a memo, and why, where that's known.
UserAlert conversionFailure(const QString &memoTitle, const QString &reason = {});
