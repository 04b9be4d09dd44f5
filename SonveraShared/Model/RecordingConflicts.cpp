/*
 * Answers file coordination for a memo with the least that lets others go on: readers and writers
 * are let through at once, saving is declined, and changes are ignored.
 */
#include "Platform/Kernel/DispatchQueue.h"
#include "SonveraShared/Model/Recording.h"

std::shared_ptr<DispatchQueue> Recording::presentedItemQueue() const {
    // One queue for all recordings, made on the first call and never replaced.
    static const auto queue = DispatchQueue::concurrent(QStringLiteral("Memo conflicts"));
    return queue;
}

void Recording::relinquishToReader(const std::function<void(const Reacquirer &)> &ready) {
    ready({});
}

void Recording::relinquishToWriter(const std::function<void(const Reacquirer &)> &ready) {
    ready({});
}

void Recording::savePresentedItemChanges(const std::function<void(const Error &)> &done) {
    done(Error::cocoa(CocoaError::FeatureUnsupported));
}

void Recording::presentedItemDidMove(const Url &) {}

void Recording::presentedItemDidChange() {}

void Recording::presentedItemDidGainVersion(const Url &) {}

void Recording::checkForConflicts() {}

void Recording::checkForConflictsNow() {}
