#include "SonveraShared/Model/RecordingList.h"

void RecordingList::setSearchableIndexName(const QString &name) {
    const std::lock_guard lock(monitor());
    if (m_searchableIndexName.isEmpty())
        m_searchableIndexName = name;
}

QString RecordingList::searchableIndexName() const {
    const std::lock_guard lock(monitor());
    return m_searchableIndexName;
}

void RecordingList::indexRecording(const Recording::Pointer &) {}

void RecordingList::removeRecordingFromSearchableIndex(const Recording::Pointer &) {}

KTNSProgress::Pointer RecordingList::indexAllRecordings() {
    return KTNSProgress::finishedProgressWithError({});
}
