#pragma once

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"

/// Has a block called when an operation is cancelled, at once if it was. One at a time for each progress. The
/// block may still run when this has gone, on the thread that cancels.
class CancelHook {
public:
    CancelHook(const KTNSProgress::Pointer &operation, const std::function<void()> &cancel)
        : m_operation(operation) {
        m_operation->setProgressProcessorBlock([cancel](const KTNSProgress::Pointer &) { cancel(); });
        if (m_operation->isCanceled())
            cancel();
    }
    ~CancelHook() { m_operation->setProgressProcessorBlock({}); }
    CancelHook(const CancelHook &) = delete;
    CancelHook &operator=(const CancelHook &) = delete;

private:
    const KTNSProgress::Pointer m_operation;
};

/// One request of an operation that may take several: it has a progress of its own, so that neither its end
/// nor its failure is the operation's, and is cancelled with the operation.
class OperationStep {
public:
    enum class Display { Hidden, Shown };

    /// The operation's progress shows how far a shown one is.
    OperationStep(const KTNSProgress::Pointer &operation, Display display)
        : progress(std::make_shared<KTNSProgress>())
        , m_cancelling(operation, [step = progress] { step->cancel(); }) {
        operation->setCancelable(true);
        if (display == Display::Shown)
            m_showing =
                progress->observe(KTNSProgressKey, [operation, step = progress.get()](const Change &) {
                    operation->setMaxProgress(step->maxProgress());
                    operation->setCurrentProgress(step->currentProgress());
                });
    }

    const KTNSProgress::Pointer progress;

private:
    const CancelHook m_cancelling;
    Observation m_showing;
};
