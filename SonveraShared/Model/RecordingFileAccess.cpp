/*
 * Hands out the queue and the loggers that all memos share, and refuses coordinated access through
 * a single memo with FeatureUnsupported.
 */
#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "SonveraShared/Model/RecordingList.h"

// Made by the first call, which may come from any thread. The queue is concurrent, so blocks may
// overlap and can't count on their order.
const std::shared_ptr<DispatchQueue> &Recording::fileOperationQueue() {
    static const auto queue = DispatchQueue::concurrent(QStringLiteral("Memo files"));
    return queue;
}

const std::shared_ptr<KTNSLogger> &Recording::iCloudLogger() {
    static const auto logger = KTNSLogger::loggerForIdentifier(QStringLiteral("iCloud"));
    return logger;
}

const std::shared_ptr<KTNSLogger> &Recording::memosLogger() {
    static const auto logger = KTNSLogger::loggerForIdentifier(QStringLiteral("Memos"));
    return logger;
}

std::shared_ptr<FilePresenter> Recording::filePresenter() const {
    return recordingList();
}

// The accessor isn't called; the progress returned has already finished with the error.
KTNSProgress::Pointer Recording::queueWriteBlock(const Accessor &, const Url &, unsigned, bool) {
    return KTNSProgress::finishedProgressWithError(Error::cocoa(CocoaError::FeatureUnsupported));
}

KTNSProgress::Pointer Recording::queueReadBlock(const Accessor &, const Url &, bool) {
    return KTNSProgress::finishedProgressWithError(Error::cocoa(CocoaError::FeatureUnsupported));
}

// The null URL tells of the failure also where no error was asked for.
Url Recording::coordinateReadingURLError(Error *error) {
    fail(error, Error::cocoa(CocoaError::FeatureUnsupported));
    return {};
}

Url Recording::coordinateWritingURLError(Error *error) {
    fail(error, Error::cocoa(CocoaError::FeatureUnsupported));
    return {};
}
