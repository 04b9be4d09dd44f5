#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"

// A progress and the platform's progress object, in both directions.

namespace {

/// Brings one side up to date with the other, never on two threads at a time: the slower one would leave an
/// old value behind. A request that comes meanwhile is seen to by the thread that is at it.
void bringUpToDate(std::atomic<quint64> &requests, const auto &update) {
    if (requests++ > 0)
        return;
    quint64 seen;
    do {
        seen = requests;
        update();
    } while (!requests.compare_exchange_strong(seen, 0));
}

} // namespace

std::shared_ptr<PlatformProgress> KTNSProgress::existingNSProgress() const {
    std::lock_guard lock(monitor());
    return m_nsprogress;
}

std::shared_ptr<PlatformProgress> KTNSProgress::nsprogress() {
    std::lock_guard lock(monitor());
    if (!m_nsprogress) {
        m_nsprogress = make<PlatformProgress>(qint64(m_maxProgress.load()));
        m_nsprogress->setLocalizedDescription(m_name);
        m_nsprogress->setCompletedUnitCount(qint64(m_currentProgress.load()));
        m_nsprogress->setCancellable(m_cancelable);
        m_nsprogress->setCancellationHandler(whileAlive(this, &KTNSProgress::cancel));
    }
    return m_nsprogress;
}

void KTNSProgress::updateNSProgress() {
    const auto outgoing = existingNSProgress();
    if (!outgoing)
        return;
    bringUpToDate(m_nsprogressUpdates, [&] {
        if (const auto total = qint64(maxProgress()); total != outgoing->totalUnitCount())
            outgoing->setTotalUnitCount(total);
        if (const auto completed = qint64(currentProgress()); completed != outgoing->completedUnitCount())
            outgoing->setCompletedUnitCount(completed);
    });
}

std::shared_ptr<PlatformProgress> KTNSProgress::childNSProgress() const {
    std::lock_guard lock(monitor());
    return m_childNSProgress;
}

void KTNSProgress::setChildNSProgress(const std::shared_ptr<PlatformProgress> &progress) {
    Observation fraction, cancelled;
    if (progress) {
        setCancelable(progress->isCancellable());
        const auto update = whileAlive(this, &KTNSProgress::updateProgressWithChildNSProgress);
        fraction = progress->observe(u"fractionCompleted"_s, update);
        cancelled = progress->observe(u"cancelled"_s, update);
    }
    {
        std::lock_guard lock(monitor());
        m_childNSProgress = progress;
        std::swap(m_childFraction, fraction);
        std::swap(m_childCancelled, cancelled);
    }
    updateProgressWithChildNSProgress();
}

void KTNSProgress::updateProgressWithChildNSProgress() {
    bringUpToDate(m_childNSProgressUpdates, [this] {
        const auto followed = childNSProgress();
        if (!followed)
            return;
        const qint64 total = followed->totalUnitCount();
        const double fraction = followed->fractionCompleted();
        setMaxProgress(total < 1 ? 1 : float(total));
        setCurrentProgress(float(total < 1 ? fraction : fraction * double(total)));
        if (fraction >= 1)
            progressFinished();
        if (followed->isCancelled() && !isCanceled())
            cancel();
    });
}
