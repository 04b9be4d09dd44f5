#include "SonveraShared/Model/Recording.h"

QVariantList Recording::recordingDescriptionsChangingPosition(double, double, bool) const {
    return {};
}

QVariantList Recording::recordingDescriptionsRemovingPosition(double, double, bool) const {
    return {};
}

std::optional<QVariantList> Recording::recordingDescriptionsForDescriptions(
    const QVariantList &, double, double, Error *error) {
    fail(error, Error::cocoa(CocoaError::FeatureUnsupported));
    return {};
}

std::optional<QVariantList> Recording::effectiveRecordingDescriptionsForDescriptions(
    const QVariantList &, FileOperation, Error *error) {
    fail(error, Error::cocoa(CocoaError::FeatureUnsupported));
    return {};
}

BookmarkList::Pointer Recording::bookmarksForRecordingDescriptions(const QVariantList &, double) {
    return nullptr;
}

SVTranscription Recording::transcriptionForRecordingDescriptions(const QVariantList &, double, qint64 *) {
    return {};
}
