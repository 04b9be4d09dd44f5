/*
 * Presents a transfer that is already under way as a progress. Cancelling the progress cancels the
 * transfer, and the progress finishes once the transfer's state is Ended. Setting a transfer
 * observes it and then checks it once; both ways lead to update(), which reads the transfer under
 * the monitor.
 */
#include "InHouseLibrary/Watch/KTWCSessionManagerWithFileManagerProgress.h"

std::shared_ptr<KTWCSessionManagerWithFileManagerProgress>
KTWCSessionManagerWithFileManagerProgress::progressRestoringTransfer(
    const Transfer &transfer, const QString &remotePath) {
    const auto progress = make<KTWCSessionManagerWithFileManagerProgress>();
    progress->setName(uploadingProgress(remotePath)->name());
    progress->setCancelable(true);
    progress->setProgressProcessorBlock([transfer](const auto &) { transfer->cancel(); });
    progress->setTransfer(transfer);
    return progress;
}

KTWCSessionManagerWithFileManagerProgress::Transfer
KTWCSessionManagerWithFileManagerProgress::transfer() const {
    std::lock_guard lock(monitor());
    return m_transfer;
}

void KTWCSessionManagerWithFileManagerProgress::setTransfer(const Transfer &transfer) {
    Observation observation;
    if (transfer)
        observation = transfer->observe(
            u"transferring"_s, whileAlive(this, &KTWCSessionManagerWithFileManagerProgress::update));
    {
        std::lock_guard lock(monitor());
        m_transfer = transfer;
        // The swap leaves the former observation in the local variable, so it is destroyed after
        // the lock is released.
        std::swap(m_observation, observation);
    }
    // The transfer may have ended before it was observed.
    update();
}

void KTWCSessionManagerWithFileManagerProgress::update() {
    const Transfer transfer = this->transfer();
    if (transfer && transfer->state() == WatchTransfer::State::Ended)
        progressFinished();
}
