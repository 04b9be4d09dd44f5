#include "SonveraShared/Model/Recording.h"

KTNSProgress::Pointer Recording::mergeRecordingDescriptions(
    const QVariantList &, const RecordingMergeOptions &) {
    return KTNSProgress::finishedProgressWithError(Error::cocoa(CocoaError::FeatureUnsupported));
}

void Recording::convertSourceFileDescriptionsToFileWithExtension(const QString &) {}

KTNSProgress::Pointer Recording::convertToAAC(double) {
    return KTNSProgress::finishedProgressWithError(Error::cocoa(CocoaError::FeatureUnsupported));
}
