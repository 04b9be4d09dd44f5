#include "InHouseLibrary/Foundation/Progress/ProgressExtensions.h"

#include "Platform/Kernel/DispatchQueue.h"

namespace {

const QString errorKey = u"KTNSProgressExtensionErrorKey"_s;
const QString statusKey = u"KTNSProgressExtensionStatusKey"_s;

void end(const std::shared_ptr<PlatformProgress> &progress, const Error &error, bool hasFailed) {
    if (error)
        KT_setError(progress, error);
    if (KT_status(progress) != KTNSProgressStatus::Running)
        return;
    // Without any units a progress never reads as finished.
    if (progress->totalUnitCount() < 1)
        progress->setTotalUnitCount(1);
    progress->setCompletedUnitCount(progress->totalUnitCount());
    KT_setStatus(progress,
        hasFailed || KT_error(progress) ? KTNSProgressStatus::Failed : KTNSProgressStatus::Finished);
}

} // namespace

Error KT_error(const std::shared_ptr<PlatformProgress> &progress) {
    return progress ? progress->userInfo(errorKey).value<Error>() : Error();
}

void KT_setError(const std::shared_ptr<PlatformProgress> &progress, const Error &error) {
    progress->setUserInfo(QVariant::fromValue(error), errorKey);
}

KTNSProgressStatus KT_status(const std::shared_ptr<PlatformProgress> &progress) {
    return KTNSProgressStatus(progress->userInfo(statusKey).toInt());
}

void KT_setStatus(const std::shared_ptr<PlatformProgress> &progress, KTNSProgressStatus status) {
    progress->setUserInfo(int(status), statusKey);
    const auto parent = progress->parent();
    if (!parent)
        return;
    const Error error = KT_error(progress);
    if (parent->isFinished())
        end(parent, error, status != KTNSProgressStatus::Finished);
    else if (error)
        KT_setError(parent, error);
}

void KT_setFinishedWithError(const std::shared_ptr<PlatformProgress> &progress, const Error &error) {
    end(progress, error, false);
}

void KT_setFailedWithError(const std::shared_ptr<PlatformProgress> &progress, const Error &error) {
    end(progress, error, true);
}

void KT_waitWhilePaused(const std::shared_ptr<PlatformProgress> &progress) {
    if (!progress->isPaused())
        return;
    const auto changed = std::make_shared<Semaphore>();
    const auto signal = [changed](const Change &) { changed->signal(); };
    const Observation pausing = progress->observe("paused", signal);
    const Observation cancelling = progress->observe("cancelled", signal);
    while (progress->isPaused() && !progress->isCancelled())
        changed->wait();
}
