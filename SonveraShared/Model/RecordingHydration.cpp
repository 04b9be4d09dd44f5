/*
 * Brings what a memo's file says into the memo, then reads its bookmarks and transcript anew.
 * hydrate() loads once, on demand; the other ways in load again, because they are forced to or
 * because the file's date has changed. They meet in hydrateFromCurrentURLAndReturnError(), where
 * takeFromFile() merges the values so that unsaved changes win over the file. m_loadingLock is
 * held while the file is read, monitor() only for short looks at the fields.
 */
#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/KTApplicationUtils.h"
#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/KTNSUbiquitousItemProgress.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Values.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/RecordingList.h"
#include "SonveraShared/Model/SourceDescriptions.h"

#include <QFile>

#include <cmath>

namespace {
const QString editListKey = QStringLiteral("sourceFileDescriptions");
} // namespace

bool Recording::isHydrated() const {
    const std::lock_guard lock(monitor());
    return m_isHydrated;
}

// On the main thread this returns at once, before the values are there; elsewhere it returns when
// loading has been tried. Without a file it does nothing.
void Recording::hydrate() const {
    if (isHydrated() || !currentURL())
        return;
    if (MainLoop::shared().isMainThread()) {
        // However often the main thread asks, one load is queued at a time. The flag is reset
        // afterwards, so that a failed one can be tried again.
        if (!loading().m_isLoadingQueued.exchange(true))
            fileOperationQueue()->async([self = sharedFrom(this)] {
                self->hydrate();
                self->loading().m_isLoadingQueued = false;
            });
        return;
    }
    // Whoever comes second waits for the values, unless it's the loading itself that asks.
    const std::lock_guard lock(m_loadingLock);
    // Asked again, as another thread may have finished while this one waited for the lock. With
    // the lock held, m_isHydratingFromFile can only be set by this same thread, further up in its
    // calls.
    if (!isHydrated() && !m_isHydratingFromFile)
        loading().hydrateFromCurrentURLAndReturnError();
}

// Gives up everything that isn't saved. Counting the changes as saved makes takeFromFile() and
// loadBookmarksAndTranscriptionAnew() let the file win. They are given up before reading, so they
// are gone also when that fails.
bool Recording::forceHydrateFromFile(Error *error) {
    {
        const std::lock_guard lock(monitor());
        m_fileChanges.wereSaved(m_fileChanges.current());
        m_bookmarkChanges.wereSaved(m_bookmarkChanges.current());
        m_transcriptionChanges.wereSaved(m_transcriptionChanges.current());
        m_dirtyTranscription = {};
        m_row.transcriptionEdits.clear();
        m_row.bookmarkEdits.clear();
        m_row.movedBookmarks.clear();
        m_keysSetBeforeLoading.clear();
        m_row.isFileBehind = false;
    }
    return hydrateFromCurrentURLAndReturnError(error);
}

bool Recording::hydrateFromCurrentURLAndReturnError(Error *error) {
    const KTThrottledSpan throttled;
    {
        const std::lock_guard loadingLock(m_loadingLock);
        m_isHydratingFromFile = true;
        // Nobody saves what is about to change. A file that is being recorded into can be read all the same.
        const MemoFileLock::Hold hold = m_fileLock->takeIfFree();
        const auto download = createAndSetDownloadProgressIfNeeded();
        Error problem;
        const Url url = currentURL();
        // An empty result is what counts as failure here; the bookmarks and the transcript are
        // then left alone.
        const QVariantMap dictionary = allInfoDictionaryFromURLCoordinately(url, &problem);
        if (download)
            download->setProgressFinishedWithError(problem);
        if (dictionary.isEmpty())
            noteUnreadableFile(url);
        else
            takeFromFile(dictionary);
        // The file counts all segments that it names, also those that aren't the memo's. A memo that only
        // stands for another version of a file is as long as that one says.
        if (!dictionary.isEmpty() && recordingList() &&
            value(&RecordingRow::sourceFileDescriptions) != dictionary.value(editListKey).toList())
            recalculateFileInfoData();
        // Reset before either way out, or hydrate() would take each later call for one from within
        // the loading.
        m_isHydratingFromFile = false;
        if (dictionary.isEmpty())
            return fail(error, problem);
    }
    KTApplicationUtils::throttleCPUIfNeeded();
    loadBookmarksAndTranscriptionAnew();
    return true;
}

// After a memo's file was renamed, its edit list may still have the old name. That one is replaced
// only if it's the single name without a file, and if the memo's file is long enough for all that
// is taken from it. In doubt, the list is returned unchanged.
QVariantList Recording::withOwnName(const QVariantList &descriptions) const {
    const Url own = currentURL();
    QString formerName;
    double end = 0;
    for (const QVariant &description : descriptions) {
        const Url place = SourceDescription::url(description);
        const QString name = place.lastPathComponent();
        if (name == own.lastPathComponent())
            return descriptions;
        // A file of that name still exists, at its place or in the local folder, so it's another
        // one and not this memo under its old name.
        if (KT_fileExistsAtURL(place) || KT_fileExistsAtURL(localReferenceURL().appendingPathComponent(name)))
            continue;
        // Which one it is can't be told.
        if (!formerName.isEmpty() && name != formerName)
            return descriptions;
        formerName = name;
        end = std::max(end, SourceDescription::from(description) + SourceDescription::length(description));
    }
    constexpr double tolerance = 0.1;
    // For pieces that end at 60, a file of 59.95 seconds will do and one of 59 won't. The file's
    // properties are read last, when a single missing name is known.
    if (formerName.isEmpty() || RecordingFile::recordingFileWithURL(own)
                                        ->loadAudioPropertiesAndReturnError()
                                        .value(RecordingFileAudioPropertyKeyDuration)
                                        .toDouble() < end - tolerance)
        return descriptions;
    QVariantList renamed = descriptions;
    for (QVariant &description : renamed)
        if (SourceDescription::url(description).lastPathComponent() == formerName)
            SourceDescription::set(
                description, AudioFileConverterSourceDescriptionURL, QVariant::fromValue(own));
    return renamed;
}

void Recording::takeFromFile(const QVariantMap &dictionary) {
    QVariantMap news = dictionary;
    if (isList(news.value(editListKey)))
        news.insert(editListKey, withOwnName(news.value(editListKey).toList()));
    // A memo's file says all of it: what it lacks was taken away on another device.
    if (dictionary.contains(RecordingFileMetadataKeyUID))
        for (const QString &key : {tagsKey, reminderDateKey, editListKey})
            if (!news.contains(key))
                news.insert(key, nullValue());
    {
        const std::lock_guard lock(monitor());
        // What the user has changed and the file doesn't have yet stays, and is saved next.
        if (m_isHydrated && m_fileChanges.areUnsaved())
            for (const QString &key : infoKeys())
                if (!audioKeys().contains(key))
                    news.remove(key);
        // Values set before the first loading win in the same way. What describes the audio is
        // taken from the file even then, as only the file can tell.
        for (const QString &key : std::as_const(m_keysSetBeforeLoading))
            if (!audioKeys().contains(key))
                news.remove(key);
        // They protect a value from one loading only; later it's the unsaved changes that count.
        m_keysSetBeforeLoading.clear();
        // hydrateFromCurrentURLIfNeededForFileModificationDate() compares with this date to see
        // whether the file has changed since.
        const QVariant date = dictionary.value(RecordingFileAudioPropertyKeyFileModificationDate);
        if (isDate(date))
            m_row.fileModified = date.value<Date>();
    }
    setRecordingInfoFromDictionary(news, true, true);
    // Files of old versions don't say that a reminder that lies ahead is active.
    const QVariant reminder = news.value(reminderDateKey);
    if (isDate(reminder) && reminder.value<Date>().secondsSinceNow() > 0 &&
        !news.value(reminderActiveKey).toBool()) {
        markAllDirty();
        // Queued, because the loading that calls this may still hold the file's lock.
        fileOperationQueue()->async([self = sharedFrom(this)] { self->commitSynchronously(false); });
    }
}

void Recording::loadBookmarksAndTranscriptionAnew() {
    bool areBookmarksUnsaved = false, isTranscriptionUnsaved = false;
    {
        // Both answers are taken at one moment, and the reading below goes on without the lock,
        // since it may take long.
        const std::lock_guard lock(monitor());
        areBookmarksUnsaved = m_bookmarkChanges.areUnsaved();
        isTranscriptionUnsaved = m_transcriptionChanges.areUnsaved();
        // Bookmarks without unsaved changes no longer count as loaded, so that hydrateBookmarks()
        // reads them again.
        m_areBookmarksHydrated = m_areBookmarksHydrated && areBookmarksUnsaved;
    }
    if (!areBookmarksUnsaved)
        hydrateBookmarks();
    KTApplicationUtils::throttleCPUIfNeeded();
    if (isTranscriptionUnsaved)
        return;
    const SVTranscription transcription = hydrateTranscription();
    const std::lock_guard lock(monitor());
    // The row keeps the text of one that can't be read now.
    if (!transcription.isNull())
        m_transcriptionText = QStringLiteral("").append(transcription.formattedString());
    markChanged(Row);
}

// Notes the date only of a file that is here, can be opened and still gives nothing, and only if
// no date is known yet.
void Recording::noteUnreadableFile(const Url &url) {
    // One that can't even be opened may be readable soon, and nothing would tell.
    if (fileModificationDateWhenHydrated() || !url || !KT_isDownloadedAndCurrent(url) ||
        !QFile(url.path()).open(QFile::ReadOnly))
        return;
    memosLogger()->warn("Could not hydrate from file %@", url.toString());
    const QVariant date = KT_attributesOfItemAtURL(url).value(FileAttribute::modificationDate);
    if (!isDate(date))
        return;
    // So that it isn't tried again until it changes.
    const std::lock_guard lock(monitor());
    m_row.fileModified = date.value<Date>();
    markChanged(Row);
}

// Loads only if the file seems to have changed: dates less than a second apart count as the same,
// and a missing one as a change. A false answer without an error means that there was no need, or
// that the file is being written.
void Recording::hydrateFromCurrentURLIfNeededForFileModificationDate(
    const std::optional<Date> &date, const HydrationCompletion &completion) {
    const auto answer = [completion](bool isRead, const Error &error) {
        if (completion)
            completion(isRead, error);
    };
    // The lock is taken just to see whether it's free, and released at once; the loading takes it
    // again for itself.
    const std::optional<Date> known = fileModificationDateWhenHydrated();
    if ((date && known && std::abs(date->secondsSince(*known)) < 1) || m_askedWriteCoordinations > 0 ||
        !m_fileLock->takeIfFree()) {
        answer(false, {});
        return;
    }
    iCloudLogger()->debug("Updating cache for ubiquitous item %@", currentURL().toString());
    // After a failed download the file isn't read, and the download's error is passed on.
    const auto load = [self = sharedFrom(this), answer](const Error &downloadError) {
        Error error = downloadError;
        const bool isRead = !error && self->hydrateFromCurrentURLAndReturnError(&error);
        answer(isRead, error);
    };
    const auto download =
        std::dynamic_pointer_cast<KTNSUbiquitousItemProgress>(createAndSetDownloadProgressIfNeeded());
    // Nothing to wait for, so the file is read right here, on the caller's thread.
    if (!download) {
        load({});
        return;
    }
    const auto list = recordingList();
    const auto queue = list ? list->presentedItemQueue() : fileOperationQueue();
    // Added before the download starts, or a quick end could be missed. The file is then read on
    // the queue, not in the listener.
    download->addProgressListeningBlock([queue, load](const KTNSProgress::Pointer &progress) {
        queue->async([load, error = progress->error()] { load(error); });
    });
    download->startCoordinatingURL();
}

std::optional<Date> Recording::fileModificationDateWhenHydrated() const {
    return value(&RecordingRow::fileModified);
}

// Does nothing while there's progress or a write is waiting. Otherwise it saves first and then
// lets go of the bookmarks on the main thread; the other way round, unsaved ones could be lost.
// The captured pointer keeps the memo alive until both are done.
void Recording::dehydrate() {
    if (totalProgress() || m_askedWriteCoordinations > 0)
        return;
    fileOperationQueue()->async([self = sharedFrom(this)] {
        self->commitSynchronously(false);
        MainLoop::shared().post([self] { self->releaseBookmarks(); });
    });
}
