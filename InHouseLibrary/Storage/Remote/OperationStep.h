#pragma once

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "Platform/Kernel/PlatformProgress.h"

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

/// A request of a service's client: cancelled with the operation, whose progress shows the bytes that it
/// moves.
class ClientStep {
public:
    explicit ClientStep(const KTNSProgress::Pointer &operation)
        : m_cancelling(operation, [step = progress] { step->cancel(); })
        , m_showing(
              progress->observe(u"completedUnitCount"_s, [operation, step = progress.get()](const Change &) {
                  if (step->totalUnitCount() > 0)
                      operation->setMaxProgress(static_cast<float>(step->totalUnitCount()));
                  operation->setCurrentProgress(static_cast<float>(step->completedUnitCount()));
              })) {
        operation->setCancelable(true);
        operation->setDisplaysNetworkActivity(true);
    }

    const std::shared_ptr<PlatformProgress> progress = make<PlatformProgress>(-1);

private:
    const CancelHook m_cancelling;
    const Observation m_showing;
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
