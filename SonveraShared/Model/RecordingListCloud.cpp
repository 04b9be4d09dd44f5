#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Model/RecordingList.h"

KTNSProgress::Pointer RecordingList::updateAndAddUbiquitousRecordings() {
    return KTNSProgress::finishedProgressWithError(Error::cocoa(CocoaError::FeatureUnsupported));
}

void RecordingList::requestHasUbiquitousRecordingsWithHandler(const std::function<void(bool)> &handler) {
    MainLoop::shared().post([handler] { handler(false); });
}

KTNSProgress::Pointer RecordingList::setRecordingsAreUbiquitous(bool) {
    return KTNSProgress::finishedProgressWithError(Error::cocoa(CocoaError::FeatureUnsupported));
}

KTNSProgress::Pointer RecordingList::removeUbiquitousRecordingsWithoutDeletingFiles() {
    return KTNSProgress::finishedProgressWithError(Error::cocoa(CocoaError::FeatureUnsupported));
}

void RecordingList::accommodatePresentedSubitemDeletion(
    const Url &, const std::function<void(const Error &)> &done) {
    done({});
}

void RecordingList::presentedSubitemDidAppear(const Url &) {}

void RecordingList::presentedSubitemDidChange(const Url &) {}

void RecordingList::presentedSubitemDidMove(const Url &, const Url &) {}

void RecordingList::presentedSubitemDidGainVersion(const Url &, const Url &) {}
