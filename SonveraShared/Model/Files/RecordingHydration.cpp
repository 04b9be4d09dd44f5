/*
 * Fills a memo's values from its file. Reading and taking are apart: readNews leaves what it has
 * read in m_news, and takeNews moves it into the row, normally from announceNews, between the
 * notices to observers. load leads through this, then loads bookmarks and transcription and
 * adjusts them to added sound. m_loadingLock keeps two readings from running at once, while
 * m_valuesLock is held briefly around the values. The rest decides when a file in iCloud is worth
 * reading, remembers damaged files, and releases bookmarks after saving.
 */
#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/KTApplicationUtils.h"
#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/Local/KTNSUbiquitousItemProgress.h"
#include "Platform/Files/DiskFile.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Values.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/MemoValues.h"
#include "SonveraShared/Model/RecognizedWords.h"
#include "SonveraShared/Model/RecordingList.h"

#include <cmath>

bool Recording::isHydrated() const {
    const std::lock_guard lock(m_valuesLock);
    return m_isHydrated;
}

// On the main thread this returns before the values are there, since the file is read on the
// queue. On other threads they are loaded before it returns.
void Recording::hydrate() const {
    if (isHydrated() || !currentURL())
        return;
    if (!MainLoop::shared().isMainThread())
        loading().load(false);
    else if (!loading().m_isLoadingQueued.exchange(true))
        MemoWork::fileOperationQueue()->async([self = sharedFrom(this)] {
            self->hydrate();
            self->loading().m_isLoadingQueued = false;
        });
}

// With anew, the file is read even if the memo has its values. It answers true also when there was
// nothing to read; an empty dictionary stands for a failed reading.
bool Recording::load(bool anew, Error *error) {
    const KTThrottledSpan throttled;
    const auto download = createAndSetDownloadProgressIfNeeded();
    Error problem;
    std::optional<QVariantMap> dictionary;
    RecordingRow former;
    QVariantList formerBookmarks;
    bool isTranscriptionUnsaved = false;
    {
        // Whoever comes second waits for the values, but not for those who are told of them.
        const std::lock_guard loading(m_loadingLock);
        // News that another thread has read but not yet announced is taken here, so that the same
        // file needn't be read a second time.
        if (!anew)
            takeNews();
        if (anew || !isHydrated())
            dictionary = readNews(&problem);
        // Kept from before, because announcing and loading replace them, and the comparison and
        // the moving of notes below need the former state.
        formerBookmarks = m_bookmarks.state().elements;
        isTranscriptionUnsaved = m_transcript.isUnsaved();
        const std::lock_guard lock(m_valuesLock);
        former = m_row;
    }
    if (download)
        download->setProgressFinishedWithError(problem);
    if (!dictionary)
        return true;
    if (dictionary->isEmpty())
        return fail(error, problem);
    // From here on m_loadingLock is free, so observers may call back into the memo without
    // blocking those who wait for it.
    dropWordsOfOtherSound(*this, *dictionary);
    announceNews(*dictionary, former);
    KTApplicationUtils::throttleCPUIfNeeded();
    loadBookmarksAndTranscriptionAnew();
    moveNotesBehindAddedSound(*dictionary, formerBookmarks, isTranscriptionUnsaved);
    // Another program has written the file without them.
    if (!dictionary->contains(RecordingFileMetadataKeyUID) &&
        (areBookmarksDirty() || m_transcript.isUnsaved()))
        MemoWork::fileOperationQueue()->async(
            [self = sharedFrom(this)] { self->commitSynchronously(false); });
    return true;
}

// Finds parts that still name the memo's own file by a former name, and lets them stand for the
// own file. This is done just if all the missing parts share one name and the own file is long
// enough for them; otherwise the list comes back unchanged.
EditList Recording::withOwnName(const EditList &editList) const {
    const Url own = currentURL();
    const auto list = recordingList();
    QString formerName;
    double end = 0;
    for (const SoundPart &part : editList) {
        // A part without a file already means the own sound, so there is no former name to look
        // for.
        const QString name = part.file.lastPathComponent();
        if (!part.file)
            return editList;
        const Url here = MemoFolders::localReferenceURL().appendingPathComponent(name);
        // Another memo may have got the name since.
        if ((KT_fileExistsAtURL(part.file) || KT_fileExistsAtURL(here)) &&
            !(list && list->isFileUsed(here, this)))
            continue;
        // Which one it is can't be told.
        if (!formerName.isEmpty() && name != formerName)
            return editList;
        formerName = name;
        // The furthest second that the parts use. Parts of 30 seconds from 0 and 20 from 30 give
        // 50, so a file of 49.95 passes and one of 45 doesn't. A part without a length adds just
        // its start.
        end = std::max(end, part.from + part.length.value_or(0));
    }
    constexpr double tolerance = 0.1;
    const bool isOwn = !formerName.isEmpty() && RecordingFile::recordingFileWithURL(own)
                                                        ->loadAudioPropertiesAndReturnError()
                                                        .value(RecordingFileAudioPropertyKeyDuration)
                                                        .toDouble() >= end - tolerance;
    return isOwn ? editList.forFileNamed(formerName) : editList;
}

// Reads without announcing, and leaves the values in m_news for takeNews. The error must not be
// null, as it is looked at when the dictionary is empty.
QVariantMap Recording::readNews(Error *error) {
    // Nobody saves meanwhile. A file that is being recorded into can be read all the same.
    const MemoFileLock::Hold hold = m_fileLock->takeIfFree();
    // This count and the file's number are taken before the reading. Something saved, or a file
    // replaced, while it goes on is then not mistaken for what was read.
    quint64 savedChanges = 0;
    {
        const std::lock_guard lock(m_valuesLock);
        savedChanges = m_fileChanges.saved();
    }
    const Url url = currentURL();
    const quint64 number = numberOfFile(url);
    QVariantMap dictionary = allInfoDictionaryFromURLCoordinately(url, error);
    if (dictionary.isEmpty()) {
        // Any other may be readable soon, and nothing would tell.
        if (isDamage(*error))
            noteUnreadableFile(url);
        return dictionary;
    }
    // A file with its uid lists all values, so one that it lacks was removed, and a null says so.
    // Without a uid, absence says nothing and the memo's value stays.
    if (dictionary.contains(RecordingFileMetadataKeyUID))
        forEachMemoValue([&](const auto &value) {
            if (value.whenAbsent == WhenAbsent::Removed && !dictionary.contains(value.key))
                dictionary.insert(value.key, nullValue());
        });
    News news = checkedNews(dictionary);
    news.savedChanges = savedChanges;
    news.fileNumber = number;
    const std::lock_guard lock(m_valuesLock);
    m_news = news;
    return dictionary;
}

// Empties m_news while taking it. load and announceNews can therefore both call it, and the second
// call does nothing.
void Recording::takeNews() {
    const std::lock_guard lock(m_valuesLock);
    if (const auto news = std::exchange(m_news, {}))
        take(*news);
}

// The news has to be taken between the two notices, so that observers can see the values before
// and after. The locks of takeNews are free again when they are told.
void Recording::announceNews(const QVariantMap &dictionary, const RecordingRow &former) {
    const QStringList keys = dictionary.keys();
    willChangeValueForKeys(keys);
    takeNews();
    didChangeValueForKeys(keys);
    rowDidChange(former, keys);
    // The file counts all segments that it names, also those that aren't the memo's.
    if (value(&RecordingRow::editList) != EditList::fromStored(dictionary.value(sourceFileDescriptionsKey))
                                              .value_or(EditList())
                                              .forFileNamed(fileName()))
        recalculateFileInfoData();
    // Files of old versions don't say that a reminder that lies ahead is active.
    const QVariant reminder = dictionary.value(reminderDateKey);
    // Just a date in the future counts; a reminder that has passed stays inactive. The mark is
    // saved from the queue, after this reading.
    if (isDate(reminder) && reminder.value<Date>().secondsSinceNow() > 0 &&
        !dictionary.value(reminderActiveKey).toBool()) {
        {
            const std::lock_guard lock(m_valuesLock);
            markChanged(Row | File, reminderActiveKey);
        }
        MemoWork::fileOperationQueue()->async(
            [self = sharedFrom(this)] { self->commitSynchronously(false); });
    }
}

// A transcription that is unsaved is newer than the file's and stays. The state is asked before
// anything is loaded.
void Recording::loadBookmarksAndTranscriptionAnew() {
    const bool isTranscriptionUnsaved = m_transcript.isUnsaved();
    // Bookmarks that were made before are kept beside the file's.
    loadBookmarks(true);
    KTApplicationUtils::throttleCPUIfNeeded();
    if (isTranscriptionUnsaved)
        return;
    const SVTranscription transcription = hydrateTranscription();
    // The row keeps the text of one that can't be read now.
    if (!transcription.isNull())
        m_transcript.setRead(transcription);
    markRowChanged();
}

// Remembers the date of a damaged file for a memo that has never been read. Later checks by date
// then find nothing new until the file changes. Files that are missing or not fully downloaded are
// left alone.
void Recording::noteUnreadableFile(const Url &url) {
    if (fileModificationDateWhenHydrated() || !url || !KT_isDownloadedAndCurrent(url))
        return;
    MemoWork::memosLogger()->warn("Could not hydrate from file %@", url.toString());
    const QVariantMap attributes = KT_attributesOfItemAtURL(url);
    // Some programs leave an empty file, with the final date, until they download the memo.
    constexpr quint64 smallestSound = 40;
    if (attributes.value(FileAttribute::size).toULongLong() < smallestSound)
        return;
    const QVariant date = attributes.value(FileAttribute::modificationDate);
    // Somebody may still be writing it, and its date then hardly changes any more.
    constexpr double secondsUntilComplete = 5;
    // secondsSinceNow is negative for the past: a file written 3 seconds ago gives 3 here and is
    // left for later.
    if (!isDate(date) || -date.value<Date>().secondsSinceNow() < secondsUntilComplete)
        return;
    // So that it isn't tried again until it changes.
    const std::lock_guard lock(m_valuesLock);
    m_row.fileModified = date.value<Date>();
    markChanged(Row);
}

// Reads a file again after a notice that it has changed. If it is skipped, the completion gets
// false without an error. The completion may run before this returns, or on a queue once a
// download has ended, and it may be empty.
void Recording::hydrateFromCurrentURLIfNeededForFileModificationDate(
    const std::optional<Date> &date, const HydrationCompletion &completion) {
    const auto answer = [completion](bool isRead, const Error &error) {
        if (completion)
            completion(isRead, error);
    };
    const std::optional<Date> known = fileModificationDateWhenHydrated();
    // What another program hasn't written to its end seems to be a shorter sound.
    if ((date && known && std::abs(date->secondsSince(*known)) < 1) || m_askedWriteCoordinations > 0 ||
        !m_fileLock->takeIfFree() || (known && DiskFile::isOpenForWriting(currentURL().path()))) {
        answer(false, {});
        return;
    }
    MemoWork::iCloudLogger()->debug("Updating cache for ubiquitous item %@", currentURL().toString());
    const auto load = [self = sharedFrom(this), answer](const Error &downloadError) {
        Error error = downloadError;
        const bool isRead = !error && self->hydrateFromCurrentURLAndReturnError(&error);
        answer(isRead, error);
    };
    const auto download =
        std::dynamic_pointer_cast<KTNSUbiquitousItemProgress>(createAndSetDownloadProgressIfNeeded());
    // Nothing to download, so it is read at once on the calling thread.
    if (!download) {
        load({});
        return;
    }
    const auto list = recordingList();
    const auto queue = list ? list->presentedItemQueue() : MemoWork::fileOperationQueue();
    // Added before the download starts, or a quick end could be missed. The error is taken from
    // the progress right away, and the reading waits for its turn on the queue.
    download->addProgressListeningBlock([queue, load](const KTNSProgress::Pointer &progress) {
        queue->async([load, error = progress->error()] { load(error); });
    });
    download->startCoordinatingURL();
}

std::optional<Date> Recording::fileModificationDateWhenHydrated() const {
    return value(&RecordingRow::fileModified);
}

// Lets go of the loaded bookmarks. It does nothing while a progress is running or somebody has a
// write access, as they may still need them.
void Recording::dehydrate() {
    if (totalProgress() || m_askedWriteCoordinations > 0)
        return;
    if (!m_bookmarks.state().areLoaded)
        return;
    MemoWork::fileOperationQueue()->async([self = sharedFrom(this)] {
        // Saving comes first and the release is posted after it, so that unsaved bookmarks have
        // been offered to the file before they leave memory.
        self->commitSynchronously(false);
        MainLoop::shared().post([self] { self->m_bookmarks.release(); });
    });
}
