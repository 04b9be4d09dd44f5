#pragma once

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "Platform/Files/FileCoordinator.h"
#include "SonveraShared/Model/Editing/MemoRange.h"
#include "SonveraShared/Model/Files/MemoFileAccess.h"
#include "SonveraShared/Model/Files/ReservedFileName.h"
#include "SonveraShared/Model/MemoBookmarks.h"
#include "SonveraShared/Model/MemoNotes.h"
#include "SonveraShared/Model/MemoTranscript.h"
#include "SonveraShared/Model/RecordingDatabase.h"
#include "SonveraShared/Model/UnsavedValues.h"

#include <QSet>

#include <array>

class ConversionFailures;
struct MemoFile;
class RecordingList;

/// What decides a memo's place in a sorted list.
struct RecordingSortKeys {
    std::optional<Date> date;
    /// The title without its cases, then the title itself, so that no two titles but equal ones tie.
    QString title;
    std::optional<Date> reminderDate;
    qint32 star = 0;
    double duration = 0;

    bool operator==(const RecordingSortKeys &) const = default;
    // -1 when the first comes before the second, 1 when it comes after, else 0.
    static int compareDates(const RecordingSortKeys &one, const RecordingSortKeys &other);
    static int compareDatesOlderFirst(const RecordingSortKeys &one, const RecordingSortKeys &other);
    static int compareNames(const RecordingSortKeys &one, const RecordingSortKeys &other);
    static int compareNamesZA(const RecordingSortKeys &one, const RecordingSortKeys &other);
    static int compareReminderDates(const RecordingSortKeys &one, const RecordingSortKeys &other);
    static int compareStarsAndDates(const RecordingSortKeys &one, const RecordingSortKeys &other);
    static int compareDuration(const RecordingSortKeys &one, const RecordingSortKeys &other);
};

/// How descriptions of sound become one file.
struct RecordingMergeOptions {
    /// In Hz; 0 keeps the sources'.
    double sampleRate = 0;
    /// 0 and 1 leave the speed as it is.
    double playbackRate = 0;
    bool pitchCorrectionEnabled = false;
    /// The new file's extension.
    QString format;
    /// The sources belong to the memo and go once its row names the new file. Never one that another memo
    /// uses.
    bool recordingOwnsFiles = false;
    bool useTrashcan = false;
    /// Leaves out what can't be read. Such a source stays, and the others go to the trash.
    bool canConvertPartially = false;
    /// Takes the sources as they are now, also while other conversions still have to wait for their turn.
    bool beginsAtOnce = false;
    /// Tells of a failure together with others. Null: it is told alone.
    std::shared_ptr<ConversionFailures> failures = {};
};

/// A voice memo: an audio file in the local or the cloud's recordings folder, with all that belongs to it.
///
/// Any thread may use one; RecordingList makes and deletes them. The file is the truth, and the database row
/// its copy. Changes are in the row after the next commit at once, and in the file as soon as nobody else
/// writes it. Observers are told on the thread that makes the change, also when a value is set to what it
/// was.
///
/// The main thread never waits for a file: what isn't loaded is answered empty there and comes later, with a
/// notice to observers. Nor does any work on a memo ever wait for the main thread, so that it may save them
/// all when the program ends.
///
/// Its locks are taken in the order of MemoLock. Observers are called under the first two at most.
class Recording : public Object, public KTNSProgressListeningDelegate, public FilePresenter {
public:
    using Pointer = std::shared_ptr<Recording>;

    // Observable keys. "downloaded" is the sent flag.
    static const QString titleKey, dateKey, starKey, durationKey, tagsKey, volumeKey, downloadedKey,
        reminderDateKey, reminderActiveKey, deletedKey, totalProgressKey, uploadProgressKey, fileNameKey,
        lastPositionKey, transcriptionTypeKey, fileSizeKey, volumeBoostPositionKey, sourceFileDescriptionsKey;

    /// Without a row, uid or file.
    void init(const std::shared_ptr<RecordingList> &list = nullptr);
    /// The memo of a row, with nothing to be saved, or a new one, whose row is made by the first save.
    void init(const RecordingRow &row, const RecordingDatabase::Pointer &database,
        const std::shared_ptr<RecordingList> &list);
    ~Recording() override;

    // The record. A memo without a row reads its file at the first of these calls, the title, uid, date and
    // file name apart.

    QString title() const { return value(&RecordingRow::title); }
    /// The file gets a name after it at the next commit.
    void setTitle(const QString &title);
    QString uid() const { return value(&RecordingRow::uid); }
    /// The reminder goes on under the new one.
    void setUid(const QString &uid);
    void setUidWithRandomValue();
    std::optional<Date> date() const { return value(&RecordingRow::date); }
    void setDate(const std::optional<Date> &date);
    /// Seconds.
    double duration() const { return hydratedValue(&RecordingRow::duration); }
    void setDuration(double duration);
    /// While it's recorded into. The end of the take saves it: a row may be large, with pictures that the
    /// file doesn't have yet.
    void takeDidGrow(double duration, double volume);
    quint64 fileSize() const { return hydratedValue(&RecordingRow::fileSize); }
    void setFileSize(quint64 size);
    /// Whether it has the sent mark, which the user can set, too.
    bool downloaded() const { return hydratedValue(&RecordingRow::downloaded); }
    void setDownloaded(bool downloaded);
    /// 0 for no boost; the smaller, the louder.
    double volume() const { return hydratedValue(&RecordingRow::volume); }
    void setVolume(double volume);
    /// Frames that play without the boost.
    quint64 volumeBoostPosition() const { return hydratedValue(&RecordingRow::volumeBoostPosition); }
    void setVolumeBoostPosition(quint64 position);
    qint32 star() const { return hydratedValue(&RecordingRow::star); }
    void setStar(qint32 star);
    QString tags() const { return hydratedValue(&RecordingRow::tags); }
    void setTags(const QString &tags);
    /// What the transcript comes from: both where one was recognised and then edited, neither without one.
    enum TranscriptionType : qint64 { AutomaticTranscription = 1, EditedTranscription = 2 };
    qint64 transcriptionType() const { return hydratedValue(&RecordingRow::transcriptionType); }
    void setTranscriptionType(qint64 type);
    /// Kept in the row only.
    double lastPosition() const { return value(&RecordingRow::lastPosition); }
    void setLastPosition(double seconds);
    /// The same while it plays, for the case that it's cut off. Nobody hears of it, and would go there.
    void playingDidReach(double seconds);
    /// 0 while it isn't known; then it's being found out.
    double sampleRate() const;
    /// Only for a memo that has no sound yet.
    void setSampleRate(double rate);
    quint32 numberOfChannels() const;
    void setNumberOfChannels(quint32 channels);
    void setNumberOfChannelsForce(quint32 channels);
    /// The take's number where long recordings are split.
    qint64 recordingNumber() const { return m_recordingNumber; }
    void setRecordingNumber(qint64 number) { m_recordingNumber = number; }

    qint64 primaryKey() const { return value(&RecordingRow::primaryKey); }
    std::shared_ptr<RecordingList> recordingList() const { return m_list.lock(); }
    /// Whether it was removed from the database, or is about to be.
    bool isDeleted() const { return m_isDeleted; }
    QVariant valueForKey(const QString &key) const override;
    QString description() const override;

    /// The volume as the slider shows it, from 0 to 2.
    double dBIVolume() const;
    void setDBIVolume(double value);
    bool containsAudio() const;
    /// The file's extension in lower case.
    QString format() const;

    RecordingSortKeys sortKeys() const;
    // -1 when this one comes first, 1 when it comes after the other, else 0.
    int compareDates(const Recording &other) const;
    int compareDatesOlderFirst(const Recording &other) const;
    int compareNames(const Recording &other) const;
    int compareNamesZA(const Recording &other) const;
    int compareReminderDates(const Recording &other) const;
    int compareStarsAndDates(const Recording &other) const;
    int compareDuration(const Recording &other) const;

    // Loading and saving

    /// Whether all values are known. Those of a row always are.
    bool isHydrated() const;
    /// Reads the file if they aren't. A failure leaves them unknown.
    void hydrate() const;
    void hydrateBookmarks() { loadBookmarks(false); }
    bool isFileDirty() const;
    bool isDatabaseDirty() const;
    void markAllDirty();
    /// Saves when the running download, conversion and repair have ended.
    void commit();
    /// Writes the row, then what the file lacks. With `synchronously`, waits until nobody else writes the
    /// file, and answers whether everything is saved; on the main thread only when the program ends.
    /// Otherwise both happen on a queue, the file's part when it's free, and the answer is true.
    bool commitSynchronously(bool synchronously);
    /// The row alone. What must not be lost is safe once this has answered true.
    bool commitRow(Error *error = nullptr);
    /// Has the row say at once what the user has just changed, which otherwise takes some seconds. Not for
    /// the main thread.
    void noteChanges();
    /// Notes the title and date in a copy of the memo's file. An imported one that nobody has changed yet has
    /// them only as its own name and date.
    void noteOriginIn(const Url &copy) const;
    /// Writes the metadata, bookmarks and transcript anew.
    bool forceCommitToFile();
    /// Lets go of what can be loaded again.
    void dehydrate();
    /// Notes the files, removes the row, then moves the files to the trash, on a queue, and calls the
    /// completion. Files that other memos use stay. When the database refuses, so does the memo, and
    /// isDeleted() is false again; the completion hears why.
    void deleteFromDatabase(const std::function<void(const Error &)> &completion = {}) {
        deleteFromDatabase({sharedFrom(this)}, completion);
    }
    /// The same for many. All their rows go before the first file does; what is left of the files when the
    /// program ends, the next start removes.
    static void deleteFromDatabase(
        const QList<Pointer> &recordings, const std::function<void(const Error &)> &completion = {});
    /// From now on only the file is saved.
    void databaseDidClose();
    RecordingDatabase::Pointer database() const;

    // What the file says of its memo

    /// In the form that is stored in the file.
    QVariantMap infoDictionary() const;
    /// Takes the values that have the right kind. Of an edit list that came with a file, only what may belong
    /// to this memo.
    void setRecordingInfoFromDictionary(
        const QVariantMap &dictionary, bool withKVO, bool defaultDirtyAfterSetting);
    /// The file's metadata with its audio properties, and a fingerprint unless it names its memo. Empty, with
    /// an error, when no sound can be read.
    QVariantMap allInfoDictionaryFromURLCoordinately(const Url &url, Error *error = nullptr);
    /// Unsaved changes stay and are saved next, also those that are made meanwhile.
    bool hydrateFromCurrentURLAndReturnError(Error *error = nullptr) { return load(true, error); }
    /// The completion hears whether the file was read. It isn't when it hasn't changed since, nor while it's
    /// written; then there is no error either.
    using HydrationCompletion = std::function<void(bool isRead, const Error &error)>;
    void hydrateFromCurrentURLIfNeededForFileModificationDate(
        const std::optional<Date> &date, const HydrationCompletion &completion = {});
    /// What others have written into the file since it was read last. For whoever is about to record, or to
    /// replace it; not for the main thread.
    void readChangesOfOthers();
    std::optional<Date> fileModificationDateWhenHydrated() const;
    // As RecordingRow keeps them.
    quint64 fileNumber() const { return value(&RecordingRow::fileNumber); }
    quint64 fingerprint() const { return value(&RecordingRow::fingerprint); }

    /// Duration, size, rate and channels anew from the sound itself.
    void recalculateFileInfoData() { recalculateFileInfoDataSynchronously(true); }
    void recalculateFileInfoDataSynchronously(bool synchronously);
    /// Soon; several requests become one.
    void queueFileInfoDataRecalculation();
    void queueFileInfoDataRecalculationAndRepairIfNeeded();
    void repairFileIfNeeded();
    /// Once for each memo object.
    void repairFileAtURL(const Url &url);
    void requestFileFormatUpdateIfNeeded();

    // Titles and places

    void updateFileNameUsingTitleIfNeeded();
    /// Finds the file whose rename was cut off, or that others have renamed, before a scan does: another one
    /// may have its name now. For the holder of the file lock.
    void followRename();
    /// The same for everybody else; while somebody holds the file, that one does it. Not for the main thread.
    void followRenameIfFree();

    Url localURL() const;
    Url ubiquitousURL() const;
    QString fileName() const { return value(&RecordingRow::fileName); }
    /// Null for a memo without a file. Segments in a file of the old name follow.
    void setFileName(const QString &name, bool isUbiquitous);
    /// Where the memo's file is, or would be.
    Url currentURL() const;
    /// For a file outside the recordings folders; null for the one inside.
    void setCurrentURL(const Url &url);
    bool isCurrentURLUbiquitous() const;
    void setCurrentURLUbiquitous(bool isUbiquitous);
    // Move the file into the cloud's folder or out of it; under another name where its own is taken.
    bool makeRecordingUbiquitous(Error *error = nullptr);
    bool makeRecordingUnubiquitous(Error *error = nullptr);
    // The file itself

    /// Does the work with the file that it's given. Answers whether it succeeded.
    using Accessor = std::function<bool(const Url &url, FileCoordinator &coordinator)>;
    /// The list, so that it isn't told of what its own memos do.
    std::shared_ptr<FilePresenter> filePresenter() const;
    /// Holds the file lock while the block runs. A null URL stands for the current one when its turn comes.
    /// The progress is complete exactly when the block answered true.
    KTNSProgress::Pointer queueWriteBlock(
        const Accessor &block, const Url &forURL, unsigned options, bool synchronously);
    KTNSProgress::Pointer queueWriteBlock(const Accessor &block, bool synchronously = false) {
        return queueWriteBlock(block, {}, 0, synchronously);
    }
    KTNSProgress::Pointer queueReadBlock(const Accessor &block, const Url &forURL, bool synchronously);
    KTNSProgress::Pointer queueReadBlock(const Accessor &block, bool synchronously = false) {
        return queueReadBlock(block, {}, synchronously);
    }
    /// To read the file beside others. Waits for a running save, and for the cloud to bring the file; not for
    /// the main thread. None for a memo without a file, without an error, and on failure.
    MemoFileAccess coordinateReadingURLError(Error *error = nullptr);
    /// To write it, alone: the file lock is held as long. Waits like the one above, and for whoever writes.
    /// None, without an error, while another program has the file.
    MemoFileAccess coordinateWritingURLError(Error *error = nullptr);
    /// What replaces the file, or moves it, takes this first.
    const std::shared_ptr<MemoFileLock> &fileLock() const { return m_fileLock; }

    // FilePresenter
    Url presentedItemUrl() const override { return currentURL(); }
    std::shared_ptr<DispatchQueue> presentedItemQueue() const override;
    void relinquishToReader(const std::function<void(const Reacquirer &)> &ready) override;
    void relinquishToWriter(const std::function<void(const Reacquirer &)> &ready) override;
    void savePresentedItemChanges(const std::function<void(const Error &)> &done) override;
    void presentedItemDidMove(const Url &url) override;
    void presentedItemDidChange() override;
    void presentedItemDidGainVersion(const Url &version) override;
    /// Looks for other versions of the file, on a queue, and makes one memo, or several, of them.
    void checkForConflicts();
    void checkForConflictsNow();

    // Bookmarks

    /// On the main thread the memo's own list, always the same one: it may be changed there, and fills when
    /// the bookmarks are loaded. On other threads a copy, loaded first.
    BookmarkList::Pointer bookmarks();
    /// From any thread; the memo's own list takes over the content on the main thread.
    void setBookmarks(const BookmarkList::Pointer &bookmarks);
    void deleteAllBookmarks() { setBookmarks(nullptr); }
    /// For sound that is about to be put in: bookmarks that can't be read now won't be read until the call
    /// below. Answers whether there may be any.
    bool holdBackUnreadBookmarks() { return m_bookmarks.holdBackUnread(); }
    /// Sound was put in, and those with these uids move with what follows. So do all behind the place that
    /// can't be read yet, when they can.
    void moveBookmarks(const QStringList &uids, const RecordingEdit &insertion);
    bool areBookmarksDirty() const { return m_bookmarks.state().areUnsaved; }
    /// The pictures that its bookmarks have in files. Nothing when the bookmarks can't be read now. Not for
    /// the main thread.
    std::optional<QStringList> bookmarkPictureFileNames();
    /// Those that were kept beside the file while it couldn't take them, once it has them. Waits for whoever
    /// writes the file, but in the background.
    void removeBookmarksBesideFile();
    void upgradeDBAddingBookmarksText();
    /// Has the row keep the bookmarks and words of its file, if that can be read now. For memos that versions
    /// without this have saved; not for the main thread.
    void keepNotesOfFile();

    /// Whether the name is that of its file, or of a segment's, in one of the recordings folders.
    bool containsFileName(const QString &fileName) const;
    /// The same for a place, and for the files of a running conversion.
    bool containsURL(const Url &url) const;
    /// The names of all files that it uses. Answers at once.
    QStringList usedFileNames() const;
    /// False only when its files have gone, not when they can't be reached.
    bool audioFileStillExists() const;

    // The edit list. Places in it count seconds of the memo.

    EditList sourceFileDescriptions() const;
    /// What it plays: its whole file, or the parts of its edit list, all with their files. Empty without
    /// sound.
    QList<SoundPart> soundParts() const;
    bool containsSourceFileDescriptions() const { return !sourceFileDescriptions().isEmpty(); }
    void setSourceFileDescriptions(const EditList &editList);
    double playTimeTillFileDescriptionIndex(qint64 index) const;
    /// NotFound without a list.
    qint64 indexOfFileDescriptionForPosition(double position) const;
    /// For the file of its next segment.
    ReservedFileName reserveSegmentName() const;
    /// Makes room for a take. Answers the new segment's index, NotFound for a memo without sound.
    qint64 insertFileDescriptionAtPosition(double position, ReservedFileName name = {});
    void updateFileDescriptionAtIndex(qint64 index, double withLength);
    /// Takes as much from what follows as the segment grew. Files that nobody uses any more go, but never the
    /// memo's own, which holds its title, bookmarks and transcript.
    void makeOverwriteFileDescriptionAtIndex(qint64 index, double deltaLength);

    // Recording descriptions are ranges of memos: what a merge takes.

    /// A length of 0 stands for "up to the memo's end".
    QList<MemoRange> recordingDescriptionsChangingPosition(
        double position, double length, bool normalize) const;
    /// What is left without that range.
    QList<MemoRange> recordingDescriptionsRemovingPosition(
        double position, double length, bool normalize) const;
    // What a running conversion's progress tells: the place of the new file, and the files that will go when
    // it has succeeded.
    static const QString conversionDestinationURLKey, conversionReplacedURLsKey;
    /// Renders the ranges into the memo's new file; bookmarks and transcript come along, to where the
    /// sound is heard that they belong to. Null while another one of this memo runs. Until it has succeeded,
    /// and the row is saved, everything stays.
    KTNSProgress::Pointer mergeRecordingDescriptions(
        const QList<MemoRange> &ranges, const RecordingMergeOptions &options);
    void convertSourceFileDescriptionsToFileWithExtension(const QString &extension);
    KTNSProgress::Pointer convertToAAC(double sampleRate);

    // Running operations. Each slot empties itself when its progress ends. All but the upload count in the
    // total.

    /// Of totals, so that lists of what runs can show their parts instead.
    static constexpr quint64 totalProgressTag = 1;
    KTNSProgress::Pointer totalProgress() const { return progressIn(Total); }
    KTNSProgress::Pointer transcriptionProgress() const { return progressIn(Transcription); }
    void setTranscriptionProgress(const KTNSProgress::Pointer &progress);
    KTNSProgress::Pointer downloadProgress() const { return progressIn(Download); }
    KTNSProgress::Pointer uploadProgress() const { return progressIn(Upload); }
    void setUploadProgress(const KTNSProgress::Pointer &progress);
    KTNSProgress::Pointer convertionProgress() const { return progressIn(Conversion); }
    /// Whether its user has a merge, a cut or a conversion run, of which the program's end leaves nothing.
    /// Joining takes goes on at the next start.
    bool isBeingEdited() const { return m_isBeingEdited; }
    /// Whether that gives it other sound, or another speed. Until then it has what its user takes for gone,
    /// which nobody may get from it.
    bool isBeingCut() const { return m_isBeingCut; }
    KTNSProgress::Pointer repairProgress() const { return progressIn(Repair); }
    bool hasReadPreventingProgress() const;
    bool hasWritePreventingProgress() const;
    void progressDidFinish(const KTNSProgress::Pointer &progress) override;

    // Sending

    /// Tells whether its words, bookmarks and length are still the same. Null, with an error, while they
    /// can't be read. Not for the main thread.
    QByteArray stateOfNotes(Error *error = nullptr);
    /// The same for the sound in a file.
    static QByteArray stateOfSound(const Url &file, Error *error = nullptr);
    /// Gives it the sent mark, and notes what was sent, in parts that SentState.h tells.
    void setSent(const QByteArray &state);
    /// Whether nothing has come to it since it was sent. Not for the main thread.
    bool isAsSent();
    /// Whether the user has it open, to play it, to edit it or to record into it. Changes on the main thread.
    bool isOpen() const { return m_isOpen; }
    void setOpen(bool isOpen) { m_isOpen = isOpen; }

    // Reminder

    std::optional<Date> reminderDate() const { return hydratedValue(&RecordingRow::reminderDate); }
    void setReminderDate(const std::optional<Date> &date);
    /// Whether it's due and not dismissed.
    bool isReminderActive() const;
    /// A reminder that lies in the future can't be dismissed.
    void setReminderActive(bool isActive);
    void scheduleNotificationOrDueIfNeeded();

    // Transcript

    /// Null when there is none; on the main thread also until it's loaded. Elsewhere the error tells what
    /// can't be read now.
    SVTranscription transcription(Error *error = nullptr);
    void setTranscription(const SVTranscription &transcription);
    /// To be asked for before the transcription that is to be changed.
    quint64 transcriptionChanges() const { return m_transcript.state().changes; }
    /// The same unless somebody has set another one since, of which the answer tells.
    [[nodiscard]] bool replaceTranscription(const SVTranscription &transcription, quint64 changes);
    /// The sound has changed, and the words follow it: at once, or when they can be read. Saved with the row
    /// until the file has them. Answers at once.
    void editTranscription(const RecordingEdit &edit);
    SVTranscription transcriptionFromURLCoordinately(const Url &url, Error *error = nullptr);

    // Other forms

    /// The memo's file if asked for, and temporary files with its bookmarks, pictures and transcript.
    QList<Url> URLsForResourcesIncludingRecording(bool includingRecording);
    /// Whether its file can be given to others as it is.
    bool isCopyable() const;
    bool hasDictionaryForPasteboard();
    /// From a type to the file's bytes; empty when it can't be copied.
    QVariantMap dictionaryForPasteboard();
    /// Takes over the other one's bookmarks. Answers the names, for the user, of what differs and stays. Not
    /// for the main thread.
    QStringList updateInfoUsingRecording(const Pointer &other);

private:
    friend class RecordingList;
    friend class MemoReplacement;

    /// What is to be saved; with Later, along with whatever is saved next.
    enum Changed : unsigned { Row = 1, File = 2, Later = 4 };
    enum ProgressSlot { Conversion, Total, Transcription, Download, Upload, Repair, ProgressSlotCount };

    template <typename T>
    T value(T RecordingRow::*field) const {
        const std::lock_guard lock(m_valuesLock);
        return m_row.*field;
    }
    template <typename T>
    T hydratedValue(T RecordingRow::*field) const {
        hydrate();
        return value(field);
    }
    /// To find out what isn't known yet, which is no change to those who ask.
    Recording &loading() const { return const_cast<Recording &>(*this); }
    /// Every setter's way: notices, the change itself under m_valuesLock, what is to be saved, the place in
    /// the list. Answers whether the value is another one.
    template <typename T>
    bool change(T RecordingRow::*field, const T &value, const QString &key, unsigned changed = Row | File) {
        return changeWith(
            field, [&] { return value; }, key, changed);
    }
    /// The same with a value that is made under m_valuesLock.
    template <typename T, typename Make>
    bool changeWith(T RecordingRow::*field, const Make &make, const QString &key, unsigned changed);
    /// With m_valuesLock held. Without a key, all values that the file holds count as changed.
    void markChanged(unsigned changed, const QString &key = {});
    /// Without m_valuesLock, for what the row notes beside its values.
    void markRowChanged();
    /// For a memo that was made for a file: what it was given so far is less than what the file says.
    void letFileWin();
    /// Whether it was changed after so many changes, as m_fileChanges counts. With m_valuesLock held.
    bool hasChangedSince(quint64 changes, const QString &key) const;
    /// After a change of what the list finds it by: its uid, file, edit list or running conversion. Without
    /// m_valuesLock.
    void identityDidChange();
    void orderDidChange(const QString &key);

    /// Of segments, a running conversion and a place outside the recordings folders. Answers at once.
    QList<Url> usedURLs() const;
    KTNSProgress::Pointer progressIn(ProgressSlot slot) const;
    void setProgress(ProgressSlot slot, const KTNSProgress::Pointer &progress);
    void setConvertionProgress(const KTNSProgress::Pointer &progress) { setProgress(Conversion, progress); }
    /// Makes it a part of the total.
    void addProgress(const KTNSProgress::Pointer &progress);
    KTNSProgress::Pointer createAndSetDownloadProgressIfNeeded();

    void willChangeValueForKeys(const QStringList &keys);
    void didChangeValueForKeys(const QStringList &keys);
    /// Of one that came with a file, what may belong to this memo.
    EditList ownPartOf(const EditList &editList) const;
    /// What a file says, or a part of it, ready to be laid over the memo.
    struct News {
        QVariantMap values;
        std::optional<EditList> editList = {};
        /// Two files with one uid are two memos.
        bool isUidTaken = false;
        /// The memo keeps its title, which the file should have.
        bool isTitleTaken = false;
        /// The memo keeps its edit list, which the file should have.
        bool lacksParts = false;
        /// Changes that were saved when the file was read. Later ones stay. Nothing: none does.
        std::optional<quint64> savedChanges = {};
        quint64 fileNumber = 0, fingerprint = 0;
    };
    News checkedNews(const QVariantMap &dictionary) const;
    /// Editors leave a memo's title in what they save beside it as "Talk for Anna".
    bool isTitleOfOther(const QVariant &given) const;
    /// With m_valuesLock held.
    void take(const News &news);
    /// Tells the list and the reminders what `former` has become.
    void rowDidChange(const RecordingRow &former, const QStringList &keys);
    /// Whether the file was written by somebody who doesn't know the sound that the memo has beside it.
    bool lacksPartsOf(const QVariantMap &dictionary) const;
    /// Sound that others have added to the memo's own file, which has that length now, is played, too. With
    /// m_valuesLock held.
    void growOwnFile(double duration);
    /// Bookmarks and words for what was recorded beside the file follow it. They stay, too, when somebody has
    /// written the file who doesn't know of them.
    void moveNotesBehindAddedSound(
        const QVariantMap &dictionary, const QVariantList &formerBookmarks, bool wasTranscriptionUnsaved);
    /// Reads the file, unless somebody else has done so meanwhile and `anew` doesn't ask for it.
    bool load(bool anew, Error *error = nullptr);
    /// Answers what the file says; empty on failure. With the loading lock held.
    QVariantMap readNews(Error *error);
    /// Takes what was read, if nobody has done so yet.
    void takeNews();
    /// Tells observers while it does.
    void announceNews(const QVariantMap &dictionary, const RecordingRow &former);
    /// Whether a file that the memo's own file names as a part of it may be that: another memo's never is.
    bool mayBeSegment(const Url &url) const;
    /// An edit list that the memo's file has. Where it was written before the file got its name, its own
    /// sound is found under the new one.
    EditList withOwnName(const EditList &editList) const;
    /// Unsaved bookmarks and words stay.
    void loadBookmarksAndTranscriptionAnew();
    void noteUnreadableFile(const Url &url);
    /// Saves the row and notes the files that it no longer uses, in one step. removeNotedFiles() then removes
    /// them. The block may make the row what the memo is about to become.
    bool commitRow(const QList<FileRemoval> &files, Error *error = nullptr,
        const std::function<void(RecordingRow &)> &change = {});
    /// Whether the file lacks anything.
    bool isFileUnsaved() const;
    /// Saves now, or as soon as nobody else writes the file.
    void saveFileWhenFree();
    void saveFileLater(double seconds);
    /// Has the row say in a few seconds what the user has just changed, whoever saves it when: what ends the
    /// program may not leave it the time. Any number of changes until then are written once.
    void noteSoon();
    /// On the main thread, unless the memo is gone by then. The flag tells that a call is coming, which
    /// serves for all until then.
    void callLater(double seconds, std::atomic<bool> &isWaiting, void (*call)(Recording &));
    /// Tries again, and tells the user what would be lost when the program ends.
    void saveFailed(const Error &error);
    /// The memo's file and the segments of its edit list.
    QList<FileRemoval> ownFiles() const;
    /// Whether a file that isn't known by its name was this memo's under the name that the memo still has.
    bool wasOwnFile(const MemoFile &file) const;
    /// Of a file that others have renamed. A title that was the file's name is so again. False while the
    /// memo's file is being written anew: some editors remove the renamed one after that.
    bool takeNewFileName(const QString &name, bool isUbiquitous);
    /// After the file was written or moved.
    void noteFileNumber();
    void noteSentState(const QByteArray &state);
    void setDeleted(bool isDeleted);
    struct Deletion;
    static QList<Deletion> deleteRows(const QList<Pointer> &recordings, Error *error);
    bool deleteRow(const Deletion &deletion, Error *error = nullptr);
    /// Of a memo that goes without its file. False while the database refuses.
    [[nodiscard]] bool removeRow();
    // Answer why memos have come back, if any have.
    static Error deleteFileWhenFree(Deletion deletion);
    static Error deleteFiles(QList<Deletion> deletions);
    /// Its file couldn't be removed.
    void comeBack(const Deletion &deletion);
    /// Reads those of the file where they're wanted, or once more.
    void loadBookmarks(bool anew);
    /// Nothing when they can't be read now.
    std::optional<MemoBookmarks::Stored> storedBookmarks();
    /// Nothing when they can't be read now. Another thread may just let go of them, or load them anew.
    std::optional<QVariantList> loadedBookmarks();
    /// Lays unsaved changes over what others have made of the bookmarks in the file since they were read.
    /// False when they can't be read now; then none may be saved over them.
    bool takeBookmarksOfOthers(const Url &place, Error *error);
    /// There are some to be saved.
    void bookmarksDidChange();
    /// Brings the main thread's list in line with what others loaded or set: at once there, else soon.
    void showBookmarks();
    void shownBookmarksDidChange();
    /// As updateInfoUsingRecording(), from what another memo or file says.
    QStringList updateInfo(const RecordingRow &theirs, const BookmarkList &bookmarks);
    /// False when texts or pictures differ; this memo's own stay then.
    bool mergeBookmarks(const BookmarkList &others);
    /// What a file lacks at one moment, and which changes that is.
    struct Unsaved {
        /// Null for the one that the memo has.
        QString fileName = {};
        QVariantMap information;
        /// The values among them that were changed. Nothing: all.
        std::optional<QSet<QString>> changedKeys = {};
        quint64 fileChanges = 0;
        std::optional<QVariantList> bookmarks;
        quint64 bookmarkChanges = 0;
        std::optional<SVTranscription> transcription;
        quint64 transcriptionChanges = 0;
    };
    /// An error tells of bookmarks that can't be read now.
    Unsaved whatFileLacks(Error *error);
    void writeToFile(const Url &url, const Unsaved &unsaved, Error *error);
    /// Others may be giving the memo's file another name, and what is stored for it with it.
    template <typename Use>
    auto withExtrasOf(const QString &givenName, const Use &use) const {
        const std::lock_guard lock(m_extrasLock);
        return use(givenName.isNull() ? fileName() : givenName);
    }
    /// Bookmarks and transcript, wherever they are. False when they can't be read.
    bool readExtras(Unsaved &extras, Error *error);
    void showMergeFailure(const QList<MemoRange> &ranges, RecordingMergeOptions options, const Error &error);
    /// After the bookmarks were saved.
    void removeLeftovers(const MemoBookmarks::Leftovers &leftovers, const QString &fileName);
    /// Bookmarks that the file still lacks go into the row with its next commit.
    void noteUnsavedBookmarks();
    /// Metadata, bookmarks, transcript and rename: whatever the file lacks. For the holder of the file lock.
    bool saveFile(const MemoFileLock::Hold &hold, Error *error = nullptr);
    bool renameFileUsingTitle(const MemoFileLock::Hold &hold, Error *error = nullptr);
    /// Inside its folder.
    bool renameFile(const MemoFileLock::Hold &hold, const QString &name, Error *error);
    bool moveToFolder(const MemoFileLock::Hold &hold, bool isUbiquitous, Error *error);
    bool joinCloudFile();
    /// Of the current URL. Null with an error, or without one when there is none.
    std::shared_ptr<const FileAccess> coordinate(bool isWriting, Error *error);
    /// What the sound itself tells. Also notes whether the file needs a repair.
    QVariantMap fileInfoDictionaryFromURL(const Url &url, const EditList &editList);
    void reloadAfterRepair();
    /// From the file, whatever was known.
    SVTranscription hydrateTranscription();
    /// With the loading lock held.
    SVTranscription readTranscription(Error *error = nullptr);
    /// As it was last saved, wherever that is. Also tells whether that's the row alone.
    SVTranscription savedTranscription(Error *error, bool *isInRowOnly = nullptr);
    /// What the row keeps. Nothing when it can't be read now.
    std::optional<RecordingDatabase::KeptNotes> keptNotes() const;
    /// The same for a file that names no memo, else none: another program has written it, and has taken
    /// nothing away.
    std::optional<RecordingDatabase::KeptNotes> notesLeftOutByOthers() const;
    /// Those that the row keeps, with their pictures. Null where there are none; an error tells what can't be
    /// read now.
    BookmarkList::Pointer keptBookmarks(const QByteArray &archive, Error *error) const;
    /// Adds what the file has got from others since the memo read it.
    void keepWordsOfOthers(const Url &place, Unsaved &unsaved);
    void transcriptionDidChange(const SVTranscription &transcription, quint64 changes);
    /// For all objects of the memo, unless there were more changes since.
    void cacheTranscription(const SVTranscription &transcription, quint64 changes) const;
    QString transcriptionCacheKey() const;
    /// Before the memo gets another file, and once it has it: an earlier one may have had the same name.
    void forgetCachedTranscription() const;
    /// Nothing when nobody has read it, or its words have still to follow the sound.
    std::optional<SVTranscription> knownTranscription() const;
    /// What the file lacks of the memo, so that the trash can give it back.
    QVariantMap whatOnlyRowKnows() const;
    /// For a new memo that was a deleted one.
    void takeExtrasFromTrash(const QVariantMap &extras);
    /// False when some couldn't be stored.
    bool takeExtras(QVariantMap extras);
    /// The memo has them until they can be stored. Those that the file has count more.
    void takeNotesUnsaved(const QVariantMap &extras);
    /// For a memo whose file has gone: programs that sync or copy may bring it back. False when some couldn't
    /// be stored; the memo must stay then.
    [[nodiscard]] bool keepExtrasOfLostFile();
    /// For a new memo, if its file is the one that was lost under that name.
    void takeExtrasOfLostFile(const QString &formerName);

    std::weak_ptr<RecordingList> m_list;
    const std::shared_ptr<MemoFileLock> m_fileLock = std::make_shared<MemoFileLock>();
    MemoMutex<MemoLock::Conflicts> m_conflictLock;
    MemoMutex<MemoLock::Loading> m_loadingLock;
    MemoMutex<MemoLock::Row> m_commitLock;
    mutable MemoMutex<MemoLock::Extras> m_extrasLock;
    mutable MemoMutex<MemoLock::Values> m_valuesLock;
    MemoBookmarks m_bookmarks;
    MemoTranscript m_transcript;

    // Guarded by m_valuesLock.
    RecordingRow m_row;
    RecordingDatabase::Pointer m_database;
    bool m_isHydrated = false;
    /// Read from the file and not taken yet.
    std::optional<News> m_news;
    Url m_currentURL;
    /// What others have added to the memo's own file, and which bookmarks still have to follow it.
    struct AddedSound {
        RecordingEdit edit;
        QStringList bookmarksBehind;
    } m_addedSound;
    UnsavedChanges m_rowChanges;
    UnsavedValues m_fileChanges;
    bool m_needsFileNameUpdateUsingTitle = false;
    /// The memo's names whose files may not be there yet.
    QList<ReservedFileName> m_reservedNames;
    std::array<KTNSProgress::Pointer, ProgressSlotCount> m_progresses;

    /// The list's, on the main thread: by which values it stands where it does. Nothing while it isn't in the
    /// sorted array.
    std::optional<RecordingSortKeys> m_listedKeys;

    std::atomic<qint64> m_recordingNumber = 0;
    std::atomic<bool> m_isDeleted = false, m_isOpen = false;
    /// How many accesses to write the file are out.
    std::atomic<int> m_askedWriteCoordinations = 0;
    std::atomic<bool> m_isLoadingQueued = false;
    std::atomic<bool> m_isSaveWaiting = false, m_isSaveLater = false, m_isNoteWaiting = false,
                      m_isRepairLater = false;
    /// Uptime; 0 when nothing would be lost.
    std::atomic<double> m_unsavedSince = 0;
    std::atomic<bool> m_isMerging = false, m_isBeingEdited = false, m_isBeingCut = false;
    /// A new one that a merge has yet to note: until then it isn't stored, so that the program's end leaves
    /// nothing of it.
    std::atomic<bool> m_isUnnoted = false;
    std::atomic<bool> m_isEditionDisabled = false;
    std::atomic<bool> m_needsFileRepair = false;
    std::atomic<bool> m_hasAttemptedRepair = false;
    std::atomic<bool> m_isFileInfoDataUpdatePending = false;
    std::atomic<bool> m_hasRequestedFileFormatUpdate = false;
};

template <typename T, typename Make>
bool Recording::changeWith(T RecordingRow::*field, const Make &make, const QString &key, unsigned changed) {
    hydrate();
    bool isOther = false;
    {
        const ChangeScope scope(this, key);
        const std::lock_guard lock(m_valuesLock);
        const T value = make();
        isOther = m_row.*field != value;
        if (isOther) {
            m_row.*field = value;
            markChanged(changed, key);
        }
    }
    if (isOther) {
        if (!(changed & Later))
            noteSoon();
        orderDidChange(key);
    }
    return isOther;
}
