#include "Platform/Kernel/DispatchQueue.h"
#include "SonveraShared/Model/Recording.h"

Recording::Pointer Recording::copy() const {
    auto copy = make<Recording>(recordingList());
    const std::lock_guard lock(monitor());
    copy->m_row = m_row;
    copy->m_database = m_database;
    copy->m_isHydrated = m_isHydrated;
    copy->m_currentURL = m_currentURL;
    copy->m_rowChanges = m_rowChanges;
    copy->m_fileChanges = m_fileChanges;
    copy->m_bookmarkChanges = m_bookmarkChanges;
    copy->m_transcriptionChanges = m_transcriptionChanges;
    copy->m_needsFileNameUpdateUsingTitle = m_needsFileNameUpdateUsingTitle;
    copy->m_bookmarkElements = m_bookmarkElements;
    copy->m_areBookmarksHydrated = m_areBookmarksHydrated;
    copy->m_areBookmarksInFile = m_areBookmarksInFile;
    copy->m_dirtyTranscription = m_dirtyTranscription;
    copy->m_isTranscriptionKnownEmpty = m_isTranscriptionKnownEmpty;
    return copy;
}

bool Recording::isFileDirty() const {
    const std::lock_guard lock(monitor());
    return m_fileChanges.areUnsaved();
}

bool Recording::isDatabaseDirty() const {
    const std::lock_guard lock(monitor());
    return m_rowChanges.areUnsaved();
}

RecordingDatabase::Pointer Recording::database() const {
    const std::lock_guard lock(monitor());
    return m_database;
}

void Recording::databaseDidClose() {
    const std::lock_guard lock(monitor());
    m_database = nullptr;
}

void Recording::commit() {
    commitSynchronously(false);
}

bool Recording::commitSynchronously(bool) {
    return false;
}

bool Recording::commitRow(Error *error) {
    return fail(error, Error::cocoa(CocoaError::FeatureUnsupported));
}

bool Recording::forceCommitToFile() {
    return false;
}

bool Recording::saveFile(const MemoFileLock::Hold &, Error *error) {
    return fail(error, Error::cocoa(CocoaError::FeatureUnsupported));
}

void Recording::deleteFromDatabase(const std::function<void()> &completion) {
    // A memo without a row has nothing to be deleted.
    if (!database() && completion)
        completion();
}
