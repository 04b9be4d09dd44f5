#include "SonveraShared/AudioFiles/Repair/RepairProgress.h"

#include <algorithm>

Progress_s *ProgressInit(Progress_s *progress, quint64 totalUnitCount, Progress_s *parent) {
    *progress = {.totalUnitCount = totalUnitCount, .parent = parent};
    return progress;
}

Progress_s *ProgressInitWithBlock(
    Progress_s *progress, quint64 totalUnitCount, const ProgressCallback &callback) {
    *progress = {.totalUnitCount = totalUnitCount, .callback = callback};
    return progress;
}

Progress_s *ProgressBecomeCurrentWithPendingUnitCount(Progress_s *progress, quint64 pendingUnitCount) {
    progress->pendingUnitCount = pendingUnitCount;
    progress->baseUnitCount = progress->completedUnitCount;
    return progress;
}

bool ProgressSetCompletedUnitCount(Progress_s *progress, quint64 completedUnitCount) {
    progress->completedUnitCount = completedUnitCount;
    bool goesOn = true;
    if (Progress_s *parent = progress->parent) {
        const quint64 total = progress->totalUnitCount;
        const quint64 share = total ? completedUnitCount * parent->pendingUnitCount / total : 0;
        goesOn = ProgressSetCompletedUnitCount(
            parent, parent->baseUnitCount + std::min(share, parent->pendingUnitCount));
    } else if (progress->callback) {
        goesOn = progress->callback(completedUnitCount, progress->totalUnitCount);
    }
    if (!goesOn)
        progress->isStopRequested = true;
    return goesOn;
}

bool ProgressResignCurrent(Progress_s *progress) {
    if (progress->parent && progress->parent->ignoresChildren)
        return true;
    return ProgressSetCompletedUnitCount(progress, progress->baseUnitCount + progress->pendingUnitCount);
}
