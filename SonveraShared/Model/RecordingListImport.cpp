#include "SonveraShared/Model/RecordingList.h"

Recording::Pointer RecordingList::addRecordingFromURL(const Url &) {
    return nullptr;
}

Recording::Pointer RecordingList::addRecordingFromLocalFileName(const QString &fileName) {
    return fileName.isEmpty()
               ? nullptr
               : addRecordingFromURL(Recording::localReferenceURL().appendingPathComponent(fileName));
}

bool RecordingList::addOrDeleteRecordingByCheckingContainsFileName(const Recording::Pointer &) {
    return false;
}

Recording::Pointer RecordingList::addRecordingMergingRecordingDescriptions(
    const QVariantList &, const RecordingMergeOptions &, const QString &) {
    return nullptr;
}
