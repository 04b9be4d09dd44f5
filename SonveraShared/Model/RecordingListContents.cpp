#include "SonveraShared/Model/RecordingList.h"

#include <algorithm>

QStringList RecordingList::usedTags() const {
    return {};
}

void RecordingList::setPersistentTagsToUsedTags() {}

qint64 RecordingList::countDueMemos() const {
    const auto recordings = m_index.recordings();
    return std::count_if(recordings.begin(), recordings.end(),
        [](const auto &recording) { return recording->isReminderActive(); });
}

void RecordingList::ensureCorrectApplicationIconBadgeNumbers() {}

void RecordingList::deleteAllBookmarksForAllRecordings() {}
