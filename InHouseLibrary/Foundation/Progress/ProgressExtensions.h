#pragma once

#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/PlatformProgress.h"

// An error and an end for the platform's progress object. The end climbs to its parents.

enum class KTNSProgressStatus { Running, Finished, Failed };

Error KT_error(const std::shared_ptr<PlatformProgress> &progress);
void KT_setError(const std::shared_ptr<PlatformProgress> &progress, const Error &error);
KTNSProgressStatus KT_status(const std::shared_ptr<PlatformProgress> &progress);
void KT_setStatus(const std::shared_ptr<PlatformProgress> &progress, KTNSProgressStatus status);
/// Ends it, as failed when an error is given or was recorded. Only the first end counts.
void KT_setFinishedWithError(const std::shared_ptr<PlatformProgress> &progress, const Error &error = {});
void KT_setFailedWithError(const std::shared_ptr<PlatformProgress> &progress, const Error &error = {});
/// Blocks while it is paused and not cancelled.
void KT_waitWhilePaused(const std::shared_ptr<PlatformProgress> &progress);
/// A waiting step of one unit below the parent.
std::shared_ptr<PlatformProgress> KT_syncProgressWithParent(const std::shared_ptr<PlatformProgress> &parent);
