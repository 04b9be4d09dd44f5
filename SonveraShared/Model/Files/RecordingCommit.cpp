#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Files/KTNSFileBSDLock.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Files/DiskFile.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Values.h"
#include "SonveraShared/AudioFiles/BookmarkArchive.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/CopiesForOthers.h"
#include "SonveraShared/Model/Files/CoveredFiles.h"
#include "SonveraShared/Model/Files/KeptPictures.h"
#include "SonveraShared/Model/Files/MemoExtras.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoReaders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/MemoValues.h"
#include "SonveraShared/Model/RecognizedWords.h"
#include "SonveraShared/Model/RecordingList.h"

#include <QScopeGuard>

#include <cerrno>
#include <thread>

namespace {
/// At a file that can't be saved now.
constexpr double secondsBetweenLooks = 5, secondsToMakeRoom = 60;
/// A program that keeps the folder in sync may send the whole file each time, and begin anew when it changes
/// meanwhile.
constexpr double secondsUntilShared = 60, bytesSentPerSecond = 1e6;

/// Most who open a file, such as to set its date, have done so a moment later.
bool isWrittenByOthers(const QString &path) {
    constexpr int attempts = 20;
    constexpr std::chrono::milliseconds delay{10};
    for (int attempt = 0; attempt < attempts; ++attempt) {
        if (!DiskFile::isOpenForWriting(path))
            return false;
        std::this_thread::sleep_for(delay);
    }
    return true;
}

/// Nobody needs it for long; who keeps it all the same must not stop everything here.
void takeSoon(KTNSFileBSDLock &lock) {
    constexpr int attempts = 200;
    constexpr std::chrono::milliseconds delay{10};
    for (int attempt = 0; attempt < attempts; ++attempt) {
        Error error;
        if (lock.tryLock(&error) || !error.is(BSDErrorDomain, EWOULDBLOCK))
            return;
        std::this_thread::sleep_for(delay);
    }
}
} // namespace

bool Recording::isFileDirty() const {
    const std::lock_guard lock(m_valuesLock);
    return m_fileChanges.areThere();
}

bool Recording::isDatabaseDirty() const {
    const std::lock_guard lock(m_valuesLock);
    return m_rowChanges.areThere();
}

RecordingDatabase::Pointer Recording::database() const {
    const std::lock_guard lock(m_valuesLock);
    return m_database;
}

void Recording::databaseDidClose() {
    const std::lock_guard lock(m_valuesLock);
    m_database = nullptr;
}

void Recording::commit() {
    const auto running = KTNSProgress::progress();
    running->setTag(totalProgressTag);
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
    if (!synchronously && !MemoWork::fileOperationQueue()->isCurrent()) {
        MemoWork::fileOperationQueue()->async(
            [self = sharedFrom(this)] { self->commitSynchronously(false); });
        return true;
    }
    Error problem;
    const bool isRowSaved = !database() || commitRow(&problem);
    // With all of it in the file, nobody may come to save the memo again.
    const QScopeGuard later([&] {
        if (!isRowSaved && !problem.isNoSuchFile() && isDatabaseDirty())
            saveFileLater(secondsToMakeRoom);
    });
    if (!synchronously) {
        saveFileWhenFree();
        return true;
    }
    if (!isFileUnsaved())
        return isRowSaved;
    if (const MemoFileLock::Hold hold = m_fileLock->take())
        return saveFile(hold) && isRowSaved;
    // The program is ending.
    noteUnsavedBookmarks();
    if (database())
        commitRow();
    return false;
}

bool Recording::isFileUnsaved() const {
    const bool areNotesUnsaved = m_transcript.isUnsaved() || areBookmarksDirty();
    const std::lock_guard lock(m_valuesLock);
    const bool hasFile = m_currentURL || !m_row.fileName.isEmpty();
    return hasFile && (areNotesUnsaved || m_fileChanges.areThere() || m_needsFileNameUpdateUsingTitle);
}

void Recording::saveFileWhenFree() {
    if (!isFileUnsaved())
        return;
    // Some formats are changed in place.
    const bool isRead = hasMemoReaders(uid());
    if (const MemoFileLock::Hold hold = isRead ? nullptr : m_fileLock->takeIfFree()) {
        saveFile(hold);
        return;
    }
    noteUnsavedBookmarks();
    if (Error error; database() && !commitRow(&error))
        saveFailed(error);
    if (m_isSaveWaiting.exchange(true))
        return;
    const auto again = [self = sharedFrom(this)] {
        self->m_isSaveWaiting = false;
        self->saveFileWhenFree();
    };
    if (isRead)
        whenMemoIsUnread(uid(), again);
    else
        m_fileLock->whenFree(again);
}

void Recording::saveFileLater(double seconds) {
    callLater(seconds, m_isSaveLater, [](Recording &self) { self.commitSynchronously(false); });
}

void Recording::noteSoon() {
    constexpr double secondsUntilNoted = 3;
    callLater(secondsUntilNoted, m_isNoteWaiting, [](Recording &self) {
        MemoWork::fileOperationQueue()->async([self = self.sharedFrom(&self)] { self->noteChanges(); });
    });
}

void Recording::noteChanges() {
    m_isNoteWaiting = false;
    // A memo that was never saved may only be a trial.
    if (primaryKey() == 0 || isDeleted())
        return;
    // Bookmarks are noted whole.
    if (areBookmarksDirty())
        hydrateBookmarks();
    noteUnsavedBookmarks();
    // The file may have room for it; if not, the user hears of it.
    if (database() && !commitRow())
        saveFileLater(secondsBetweenLooks);
    // Other devices get only the file, and the memo may stay open here for days.
    else if (isCurrentURLUbiquitous() && isFileUnsaved())
        saveFileLater(
            std::max(secondsUntilShared, double(value(&RecordingRow::fileSize)) / bytesSentPerSecond));
}

void Recording::callLater(double seconds, std::atomic<bool> &isWaiting, void (*call)(Recording &)) {
    if (isWaiting.exchange(true))
        return;
    MainLoop::shared()
        .after(seconds,
            [weak = std::weak_ptr(sharedFrom(this)), &isWaiting, call] {
                const auto self = weak.lock();
                if (self && isWaiting.exchange(false))
                    call(*self);
            })
        .release();
}

bool Recording::commitRow(Error *error) {
    return commitRow({}, error);
}

bool Recording::commitRow(
    const QList<FileRemoval> &files, Error *error, const std::function<void(RecordingRow &)> &change) {
    const std::lock_guard commit(m_commitLock);
    RecordingDatabase::Pointer database;
    RecordingRow row;
    quint64 changes = 0;
    {
        const std::lock_guard lock(m_valuesLock);
        if (m_isUnnoted || (!m_rowChanges.areThere() && files.isEmpty() && !change))
            return true;
        database = m_database;
        row = m_row;
        row.valuesBehind = m_fileChanges.toStored();
        row.isNameBehind = m_needsFileNameUpdateUsingTitle;
        changes = m_rowChanges.current();
    }
    // A memo that was deleted before it got a row doesn't get it any more.
    if (!database || (row.primaryKey == 0 && isDeleted()))
        return fail(error, Error::cocoa(CocoaError::FileNoSuchFile));
    // While the store can't follow a rename, the next start finds the file, and what lies beside it, by the
    // former name.
    const QString name = row.fileName;
    row.fileName = MemoExtras::nameInStore(name);
    const bool isStoreBehind = row.fileName != name;
    if (!row.editList.isEmpty())
        row.editList =
            EditList(row.editList.parts(MemoFolders::placeOfFileNamed(row.fileName, row.ubiquitous == 1)));
    // What changes from here on is marked after these are taken, and goes into the next row.
    const QString transcriptionText = m_transcript.note(row), bookmarksText = m_bookmarks.note(row);
    if (change)
        change(row);
    const bool isSaved = row.primaryKey == 0
                             ? database->addRow(row, transcriptionText, bookmarksText, files, error)
                             : database->updateRow(row, transcriptionText, bookmarksText, files, error);
    if (isSaved) {
        m_transcript.wasNoted(row, transcriptionText);
        m_bookmarks.wereNoted(row);
        if (!row.keptBookmarks.isNull())
            KeptPictures::keep(row.uid, row.keptPictures);
    }
    if (isStoreBehind)
        saveFileLater(secondsToMakeRoom);
    const std::lock_guard lock(m_valuesLock);
    m_row.primaryKey = row.primaryKey;
    if (isSaved) {
        m_rowChanges.wereSaved(changes);
        m_unsavedSince = 0;
    }
    if (isStoreBehind)
        markChanged(Row);
    return isSaved;
}

bool Recording::forceCommitToFile() {
    hydrate();
    hydrateBookmarks();
    m_transcript.saveAgain(transcription());
    m_bookmarks.markUnsaved();
    {
        const std::lock_guard lock(m_valuesLock);
        markChanged(File);
    }
    const MemoFileLock::Hold hold = m_fileLock->take();
    return hold && saveFile(hold);
}

void Recording::noteOriginIn(const Url &copy) const {
    noteMemoOfCopy(copy, uid());
    const auto file = RecordingFile::recordingFileWithURL(copy);
    Error error;
    const QVariantMap notes = file->loadMetadataAndReturnError(&error);
    // Other formats can't hold any.
    if (error || !notes.value(RecordingFileMetadataKeyUID).toString().isEmpty())
        return;
    QVariantMap origin = infoDictionary();
    origin.removeIf([](const auto &entry) { return entry.key() != titleKey && entry.key() != dateKey; });
    file->saveMetadata(origin);
}

bool Recording::saveFile(const MemoFileLock::Hold &hold, Error *error) {
    if (!isFileUnsaved())
        return true;
    followRename();
    const Url url = currentURL();
    if (!url || isWrittenByOthers(url.path())) {
        // Until then, a restart must cost nothing.
        noteUnsavedBookmarks();
        if (Error problem; database() && !commitRow(&problem))
            saveFailed(problem);
        if (!url)
            return fail(error, Error::cocoa(CocoaError::UbiquityServerNotAvailable));
        // Another program is still copying it here, or recording into it: what it writes would be lost.
        saveFileLater(secondsBetweenLooks);
        return fail(error, Error::cocoa(CocoaError::FileLocking, url.path()));
    }
    // Once the file says whose it is, it seems to have no bookmarks and words on purpose. Another program may
    // just have left them out.
    const auto known = fileModificationDateWhenHydrated();
    if (known && dateOf(KT_attributesOfItemAtURL(url).value(FileAttribute::modificationDate)) != known &&
        !RecordingFile::recordingFileWithURL(url)->loadMetadataAndReturnError().contains(
            RecordingFileMetadataKeyUID)) {
        dropWordsOfOtherSound(*this, allInfoDictionaryFromURLCoordinately(url));
        loadBookmarksAndTranscriptionAnew();
    }
    Error problem;
    Unsaved unsaved = whatFileLacks(&problem);
    // After a crash, edits that the row still notes would be made a second time, and own bookmarks be taken
    // for somebody else's.
    if ((m_transcript.isRowBehind() || m_bookmarks.isRowBehind()) && database() && !commitRow(&problem)) {
        saveFailed(problem);
        return fail(error, problem);
    }

    FileCoordinator coordinator(filePresenter());
    coordinator.write(
        url, 0,
        [&](const Url &place) {
            if (unsaved.bookmarks) {
                const bool areTheirsKnown = takeBookmarksOfOthers(place, &problem);
                const auto now = m_bookmarks.state();
                unsaved.bookmarks = areTheirsKnown ? std::optional(now.elements) : std::nullopt;
                unsaved.bookmarkChanges = now.changes;
            }
            std::optional<KTNSFileBSDLock> folder;
            if (unsaved.transcription) {
                // Others may share the folder, and be about to do the same.
                folder.emplace(place.deletingLastPathComponent());
                takeSoon(*folder);
                keepWordsOfOthers(place, unsaved);
            }
            writeToFile(place, unsaved, &problem);
            if (const QVariant size = KT_attributesOfItemAtURL(place).value(FileAttribute::size);
                size.isValid() && !containsSourceFileDescriptions())
                change(&RecordingRow::fileSize, size.toULongLong(), fileSizeKey, Row);
        },
        &problem);
    // A new memo's file may not be there yet.
    if (problem && !problem.isNoSuchFile())
        MemoWork::memosLogger()->error(
            "Could not save \"%@\" into its file (%@)", title(), problem.localizedDescription());
    bool isNameBehind = false;
    {
        const std::lock_guard lock(m_valuesLock);
        isNameBehind = m_needsFileNameUpdateUsingTitle;
    }
    noteUnsavedBookmarks();
    noteFileNumber();
    if (isNameBehind)
        renameFileUsingTitle(hold, &problem);
    // The database is vaguer about its failures.
    const Error problemOfFile = problem;
    const bool hasRow = bool(database()), isRowSaved = !hasRow || commitRow(&problem);
    if (problem && !problem.isNoSuchFile() && !(hasRow && isRowSaved) && isFileUnsaved())
        saveFailed(problemOfFile ? problemOfFile : problem);
    else
        m_unsavedSince = 0;
    // Another program has written the file meanwhile.
    if (problem.is(CocoaErrorDomain, CocoaError::FileLocking))
        saveFileLater(secondsBetweenLooks);
    return problem ? fail(error, problem) : isRowSaved;
}

Recording::Unsaved Recording::whatFileLacks(Error *error) {
    // Bookmarks that were made before the file's were loaded belong beside them.
    if (areBookmarksDirty())
        hydrateBookmarks();
    Unsaved unsaved;
    {
        const std::lock_guard lock(m_valuesLock);
        unsaved.fileChanges = m_fileChanges.current();
        if (!hasChangedSince(m_fileChanges.saved(), {})) {
            unsaved.changedKeys.emplace();
            for (const QString &key : infoKeys())
                if (hasChangedSince(m_fileChanges.saved(), key))
                    unsaved.changedKeys->insert(key);
        }
    }
    const auto bookmarks = m_bookmarks.state();
    if (bookmarks.areUnsaved && !bookmarks.areLoaded)
        fail(error, Error::cocoa(CocoaError::FileReadUnknown, currentURL().path()));
    else if (bookmarks.areUnsaved)
        unsaved.bookmarks = bookmarks.elements;
    unsaved.bookmarkChanges = bookmarks.changes;
    const auto transcript = m_transcript.state();
    unsaved.transcription = transcript.unsaved;
    unsaved.transcriptionChanges = transcript.changes;
    unsaved.information = infoDictionary();
    // What was taken away must not come back from the file.
    for (const QString &key : infoKeys())
        if (!audioKeys().contains(key) && !unsaved.information.contains(key))
            unsaved.information.insert(key, nullValue());
    return unsaved;
}

void Recording::saveFailed(const Error &error) {
    constexpr double secondsBetweenAlerts = 600;
    const double now = MainLoop::shared().uptime();
    double since = 0;
    // What fails only for a moment is nothing to tell of.
    if (m_unsavedSince.compare_exchange_strong(since, now) || now - since < secondsBetweenLooks) {
        saveFileLater(secondsBetweenLooks);
        return;
    }
    saveFileLater(secondsToMakeRoom);
    // All memos on a full disk fail together.
    static std::atomic<double> lastAlert = -secondsBetweenAlerts;
    double last = lastAlert;
    if (now - last < secondsBetweenAlerts || !lastAlert.compare_exchange_strong(last, now))
        return;
    UserAlert{localizedText(u"SavingFailedTitle"_s),
        ::format(localizedText(u"SavingFailedMessage"_s), title()) + u'\n' + UserAlert::reasonOf(error), {}}
        .present();
}

void Recording::writeToFile(const Url &url, const Unsaved &unsaved, Error *error) {
    const auto modificationDate = [&] {
        return dateOf(KT_attributesOfItemAtURL(url).value(FileAttribute::modificationDate));
    };
    const std::optional<Date> dateBefore = modificationDate();
    const QByteArray stateBefore = stateOfFile(url);
    const auto file = RecordingFile::recordingFileWithURL(url);
    QVariantMap information = unsaved.information;
    // What others have written since the memo read its file stays, and is read next.
    if (unsaved.changedKeys && fileModificationDateWhenHydrated() != dateBefore) {
        Error unreadable;
        const QVariantMap theirs = file->loadMetadataAndReturnError(&unreadable);
        if (unreadable && unreadable.domain() != RecordingFileErrorDomain && !isDamage(unreadable)) {
            fail(error, unreadable);
            return;
        }
        const QString owner = theirs.value(RecordingFileMetadataKeyUID).toString();
        // Some keep but what they know, such as the title. A file that was never read yet says who it is.
        const bool isTheirs = owner == uid() || (!owner.isEmpty() && !fileModificationDateWhenHydrated());
        for (const QString &key : unsaved.information.keys())
            if (!unsaved.changedKeys->contains(key) &&
                (isTheirs || (owner.isEmpty() && theirs.contains(key))))
                information.remove(key);
    }
    Error refusal;
    bool isInformationSaved = file->saveMetadata(information, &refusal);
    const bool isInformationInFile = isInformationSaved;
    if (refusal.domain() == RecordingFileErrorDomain) {
        const QVariantMap whole = infoDictionary();
        isInformationSaved = withExtrasOf(
            unsaved.fileName, [&](const QString &name) { return MemoExtras::storeInformation(whole, name); });
    }
    if (!isInformationSaved)
        fail(error, refusal);
    // Without its file, a memo has nothing to keep the rest in.
    if (!isInformationSaved && !KT_fileExistsAtURL(url))
        return;
    bool areBookmarksSaved = false, areBookmarksInFile = false;
    if (unsaved.bookmarks) {
        const auto bookmarks = bookmarkListOf(*unsaved.bookmarks);
        Error problem;
        areBookmarksSaved = areBookmarksInFile = file->saveBookmarks(*bookmarks, &problem);
        if (problem.domain() == RecordingFileErrorDomain)
            areBookmarksSaved = withExtrasOf(unsaved.fileName,
                [&](const QString &name) { return MemoExtras::setBookmarks(bookmarks, name); });
        if (!areBookmarksSaved)
            fail(error, problem);
    }
    bool isTranscriptionSaved = false;
    if (unsaved.transcription) {
        Error problem;
        isTranscriptionSaved = file->saveTranscription(unsaved.transcription->mp4Subtitle(), &problem);
        if (problem.domain() == RecordingFileErrorDomain)
            isTranscriptionSaved = withExtrasOf(unsaved.fileName, [&](const QString &name) {
                return MemoExtras::storeTranscription(*unsaved.transcription, name);
            });
        if (!isTranscriptionSaved) {
            fail(error, problem);
            // They may be in the file all the same. The next save mustn't take them for others' words.
            Error unreadable;
            const MP4Subtitle present = file->loadTranscriptionAndReturnError(&unreadable);
            if (!unreadable && unsaved.fileName.isNull())
                m_transcript.wasSaved(SVTranscription::transcriptionWithMP4Subtitle(present), 0);
        }
    }
    const std::optional<Date> dateAfter = modificationDate();
    const QByteArray stateAfter = stateOfFile(url);
    // Another file than the memo's doesn't count yet.
    const bool isOwnFile = unsaved.fileName.isNull();
    m_bookmarks.fileWasWritten(stateBefore, stateAfter);
    if (areBookmarksSaved)
        removeLeftovers(m_bookmarks.wereSaved({*unsaved.bookmarks, unsaved.bookmarkChanges,
                            areBookmarksInFile, isOwnFile, stateAfter}),
            unsaved.fileName);
    if (isTranscriptionSaved)
        m_transcript.wasSaved(*unsaved.transcription, unsaved.transcriptionChanges);

    const std::lock_guard lock(m_valuesLock);
    if (isInformationSaved)
        m_fileChanges.wereSaved(unsaved.fileChanges);
    if (isInformationInFile && isOwnFile)
        m_row.fingerprint = 0;
    // What others have changed before is still to be read.
    if (dateBefore && m_row.fileModified == dateBefore)
        m_row.fileModified = dateAfter;
    markChanged(Row);
}

void Recording::noteUnsavedBookmarks() {
    if (m_bookmarks.keepInRow())
        markRowChanged();
}

void Recording::noteFileNumber() {
    const quint64 number = numberOfFile(currentURL());
    {
        const std::lock_guard lock(m_valuesLock);
        if (number == 0 || std::exchange(m_row.fileNumber, number) == number)
            return;
        markChanged(Row);
    }
    if (!isCurrentURLUbiquitous())
        CoveredFiles::keep(fileName());
}

void Recording::removeLeftovers(const MemoBookmarks::Leftovers &leftovers, const QString &fileName) {
    // The loaded bookmarks go on reading the pictures that the store had.
    if (leftovers.areBesideFile)
        withExtrasOf(fileName,
            [](const QString &name) { return MemoExtras::deleteAllBookmarksForFileNamed(name, false); });
    if (const auto list = recordingList())
        list->removeUnusedPictures(leftovers.pictures);
}
