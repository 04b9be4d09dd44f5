/*
 * Ties a progress to the step that does its work. Figures are copied from the step to the
 * progress, cancelling goes the other way, and the outcome follows when the step ends.
 */
#include "InHouseLibrary/Watch/ProgressSteps.h"

void showStep(const KTNSProgress::Pointer &progress, const KTNSProgress::Pointer &step) {
    const auto update = whileAlive(progress.get(), [shown = step.get()](KTNSProgress &shows) {
        shows.setMaxProgress(shown->maxProgress());
        shows.setCurrentProgress(shown->currentProgress());
    });
    const auto observation = std::make_shared<Observation>(step->observe(KTNSProgressKey, update));
    // The listener also holds the step, to which the observer has a bare pointer.
    progress->addProgressListeningBlock([observation, step](const auto &) { observation->end(); });
}

void endWithStep(const KTNSProgress::Pointer &progress, const KTNSProgress::Pointer &step) {
    showStep(progress, step);
    progress->setProgressProcessorBlock([step](const auto &) { step->cancel(); });
    // Covers a progress that was cancelled before the step was attached.
    if (progress->isCanceled())
        step->cancel();
    step->addProgressListeningBlock([progress](const KTNSProgress::Pointer &ended) {
        progress->setProgressFinishedWithError(failureOf(ended));
    });
}

Error failureOf(const KTNSProgress::Pointer &progress) {
    const Error error = progress->error();
    return error || progress->isComplete() ? error : Error::cocoa(CocoaError::UserCancelled);
}
