#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/SystemLog.h"
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/FileRemovals.h"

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
    const auto running = KTNSProgress::progress();
    for (const auto &progress : {downloadProgress(), convertionProgress(), repairProgress()})
        running->addSubprogress(progress);
    if (running->subprogresses().isEmpty())
        running->setProgressFinishedWithError();
    // The block keeps the progress, which ends with its children, until it's called.
    running->addProgressListeningBlock([self = sharedFrom(this), running](const KTNSProgress::Pointer &) {
        self->commitSynchronously(false);
    });
}

bool Recording::commitSynchronously(bool synchronously) {
    if (!synchronously && !fileOperationQueue()->isCurrent()) {
        fileOperationQueue()->async([self = sharedFrom(this)] { self->commitSynchronously(false); });
        return true;
    }
    const bool isRowSaved = !database() || commitRow();
    if (!synchronously) {
        saveFileWhenFree();
        return true;
    }
    if (!isFileUnsaved())
        return isRowSaved;
    const MemoFileLock::Hold hold = m_fileLock->take();
    return hold && saveFile(hold) && isRowSaved;
}

bool Recording::isFileUnsaved() const {
    const std::lock_guard lock(monitor());
    const bool hasFile = m_currentURL || !m_row.fileName.isEmpty();
    return hasFile &&
           (m_fileChanges.areUnsaved() || m_transcriptionChanges.areUnsaved() ||
               (m_areBookmarksHydrated && m_bookmarkChanges.areUnsaved()) || m_needsFileNameUpdateUsingTitle);
}

void Recording::saveFileWhenFree() {
    if (!isFileUnsaved())
        return;
    if (const MemoFileLock::Hold hold = m_fileLock->takeIfFree()) {
        saveFile(hold);
    } else if (!m_isSaveWaiting.exchange(true)) {
        m_fileLock->whenFree([self = sharedFrom(this)] {
            self->m_isSaveWaiting = false;
            self->saveFileWhenFree();
        });
    }
}

bool Recording::commitRow(Error *error) {
    return commitRow({}, error);
}

bool Recording::commitRow(const QList<FileRemoval> &files, Error *error) {
    const std::lock_guard commit(m_commitLock);
    RecordingDatabase::Pointer database;
    RecordingRow row;
    SVTranscription transcription;
    QString transcriptionText, bookmarksText;
    std::optional<QVariantList> bookmarks;
    quint64 changes = 0;
    {
        const std::lock_guard lock(monitor());
        if (!m_rowChanges.areUnsaved() && files.isEmpty())
            return true;
        database = m_database;
        row = m_row;
        row.isNameBehind = m_needsFileNameUpdateUsingTitle;
        changes = m_rowChanges.current();
        transcription = m_dirtyTranscription;
        if (m_isTranscriptionKnownEmpty)
            transcriptionText = QStringLiteral("");
        if (m_areBookmarksHydrated)
            bookmarks = m_bookmarkElements;
    }
    if (!database)
        return fail(error, Error::cocoa(CocoaError::FileNoSuchFile));
    if (!transcription.isNull())
        transcriptionText = transcription.formattedString();
    if (bookmarks)
        bookmarksText = QStringLiteral("").append(bookmarkListOf(*bookmarks)->joinedText());
    if (!database->updateRow(row, transcriptionText, bookmarksText, files, error))
        return false;
    const std::lock_guard lock(monitor());
    m_rowChanges.wereSaved(changes);
    return true;
}

BookmarkList::Pointer Recording::bookmarkListOf(const QVariantList &elements) {
    auto list = make<BookmarkList>();
    list->setArray(elements);
    return list;
}

bool Recording::forceCommitToFile() {
    return false;
}

bool Recording::saveFile(const MemoFileLock::Hold &, Error *error) {
    return fail(error, Error::cocoa(CocoaError::FeatureUnsupported));
}

QList<FileRemoval> Recording::ownFiles() const {
    QList<FileRemoval> files;
    const auto add = [&](const Url &url) {
        if (url)
            files.append({url.path(), uid()});
    };
    add(currentURL());
    const QList<Url> folders{localReferenceURL(), ubiquitousReferenceURL()};
    for (const QVariant &description : sourceFileDescriptions()) {
        const Url url = description.toMap().value(AudioFileConverterSourceDescriptionURL).value<Url>();
        // Segments never lie elsewhere, whatever an edit list says that came with a file.
        if (url && std::any_of(folders.begin(), folders.end(), [&](const Url &folder) {
                return folder && folder.path() == url.deletingLastPathComponent().path();
            }))
            add(url);
    }
    return files;
}

void Recording::deleteFromDatabase(const std::function<void()> &completion) {
    memosLogger()->info("Deleting memo \"%@\" (%@): %@", title(), uid(), currentURL().toString());
    cancelNotificationAndDue();
    // A memo without a row has nothing to be deleted.
    if (!database()) {
        if (completion)
            completion();
        return;
    }
    m_isDeleted = true;
    if (const auto progress = totalProgress())
        progress->cancel();
    fileOperationQueue()->async([self = sharedFrom(this), completion] {
        self->deleteRowAndFiles();
        if (completion)
            completion();
    });
}

void Recording::deleteRowAndFiles() {
    const auto database = this->database();
    const QList<FileRemoval> files = ownFiles();
    {
        const std::lock_guard commit(m_commitLock);
        // Without a note of its files, nothing is removed: the memo is back at the next start.
        if (!database || !database->removeRow(primaryKey(), files))
            return;
        databaseDidClose();
    }
    // What the trash gives back should be what the user last saw.
    const MemoFileLock::Hold hold = m_fileLock->take();
    if (!hold)
        return;
    if (isFileUnsaved())
        saveFile(hold);
    removeNotedFiles(files, database, recordingList(), this);
    deleteAllBookmarksForFileNamed(fileName(), true);
    setFileName({}, false);
}
