#pragma once

#include "Platform/Files/FileManager.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/RecordingIndex.h"

class TrashedFiles;
namespace MemoExtras {
struct ReturningMemo;
}

/// All memos of the application, in the order that the user has chosen. Every memo is made here and leaves
/// here.
///
/// Any thread may add, remove and look up memos: who belongs to the list changes at once. The sorted array,
/// what screens show, belongs to the main thread and follows there: at once for calls from the main thread,
/// else soon. Its key "array" is observable.
///
/// It presents both recordings folders while the application is active: what other programs put there comes
/// into the list, and memos hear what happens to their files.
class RecordingList : public KTNSSortedArray, public FilePresenter {
public:
    using Pointer = std::shared_ptr<RecordingList>;

    /// Made at the first call.
    static Pointer sharedRecordingList();
    static void setSharedRecordingList(const Pointer &list);
    /// Scans and the cloud's work run here, one at a time.
    static const std::shared_ptr<DispatchQueue> &listOperationQueue();
    /// False while it can't have the memos that are known: their files would all be taken for new ones, and
    /// what belongs to them for lost.
    virtual bool knowsItsRecordings() const { return true; }
    /// For log lines.
    static QString descriptionForRecordings(const QList<Recording::Pointer> &recordings);

    void init() override;
    ~RecordingList() override;

    /// Main thread.
    Recording::Pointer recordingAtIndex(qint64 index) const { return objectAtIndex<Recording>(index); }
    /// Main thread. NotFound for one that isn't in the list, whichever others equal it.
    qint64 indexOfObject(const Recording::Pointer &recording) const;
    /// All memos of this moment, in the list's order.
    QList<Recording::Pointer> arrayCopy() const;
    // Null when there is none.
    /// Also by the name of a segment.
    Recording::Pointer recordingForFileName(const QString &fileName) const;
    Recording::Pointer recordingForUid(const QString &uid) const { return m_index.recordingForUid(uid); }
    Recording::Pointer recordingForURL(const Url &url) const;
    /// Those whose files had this content, or the one that the file names.
    QList<Recording::Pointer> recordingsForFile(const MemoFile &file) const;
    /// Whether a memo plays the file, apart from the one that lets go of it, if there is one.
    bool isFileUsed(const Url &url, const Recording *besides = nullptr) const;

    /// 0 newest first, 1 title, 2 reminder, 3 star, 4 oldest first, 5 title from Z, 6 length.
    qint64 recordingsSortingType() const { return m_recordingsSortingType; }
    /// Main thread. An unknown order is noted, and the old one stays.
    void setRecordingsSortingType(qint64 type);
    /// Puts a memo that has changed into its place.
    void contentChangedForObject(const Recording::Pointer &recording);

    /// Not in the list yet. Null when it can't be made.
    virtual Recording::Pointer recordingCreatingRecordingWithTitle(const QString &title, Date date);
    Recording::Pointer recordingCreatingRecording();
    /// A new memo, for a new recording. Null when it can't be made.
    Recording::Pointer addRecording();
    /// One whose uid another memo has gets a new one.
    void addRecording(const Recording::Pointer &recording) { addRecordings({recording}); }
    void addRecordings(const QList<Recording::Pointer> &recordings);

    /// Take memos out of the list; files and rows stay. Those that aren't in it are ignored.
    void removeRecording(const Recording::Pointer &recording) { removeRecordings({recording}); }
    void removeRecordings(const QList<Recording::Pointer> &recordings);
    // Delete memos with their rows and files. One leaves the list at once, several do together when all are
    // deleted; until then isDeleted() tells them. Those that couldn't be deleted are in the list, and the
    // completion, which comes on the main thread, hears of them.
    struct Remaining {
        QList<Recording::Pointer> recordings;
        /// Why they stay.
        Error error;
    };
    using ErasureCompletion = std::function<void(const Remaining &remaining)>;
    void eraseAndRemoveRecording(
        const Recording::Pointer &recording, const ErasureCompletion &completion = {});
    void eraseAndRemoveRecordings(
        const QList<Recording::Pointer> &recordings, const ErasureCompletion &completion = {});

    /// Writes every memo's file anew, on a queue.
    KTNSProgress::Pointer forceCommitRecordings();
    /// What memos would save in a few seconds, they save at once, on a queue: the program may be about to
    /// end.
    void noteChangesNow();
    /// Lets go of what memos can load again.
    void memoryWarning();

    // Work, but say in the log that memos have ways of their own.
    qint64 addObject(const QVariant &object) override;
    void removeObjectAtIndex(qint64 index) override;
    qint64 removeObject(const QVariant &object) override;

    // Import. All answer null when nothing was added; the file then is where it was. The memo's values are
    // still being read when it's returned.
    /// A file from outside the memos' folders may be given another `name` than its own.
    Recording::Pointer addRecordingFromURL(const Url &url, const QString &name = {}, Error *error = nullptr);
    /// Deleted memos, with all their files and what was kept with them. What is stored for them is stored at
    /// once, so that many together take less time. Answers for each as soon as it's there, or why it isn't,
    /// on any thread, and returns after the last one. Not for the main thread.
    using TakenBack =
        std::function<void(qsizetype index, const Recording::Pointer &memo, const Error &error)>;
    void takeBackFromTrash(const QList<Url> &trashed, const TrashedFiles &trash, const TakenBack &answer);
    Recording::Pointer addRecordingFromLocalFileName(const QString &fileName);
    /// False, and the memo is deleted without its file, when another one has its file.
    bool addOrDeleteRecordingByCheckingContainsFileName(const Recording::Pointer &recording);
    /// Still being rendered when it's returned. The sources stay.
    Recording::Pointer addRecordingMergingRecordingDescriptions(
        const QList<MemoRange> &ranges, const RecordingMergeOptions &options, const QString &title);

    // Folders. The progresses are those of a run under way, where there is one.
    bool useiCloud() const { return m_useiCloud; }
    void setUseiCloud(bool useiCloud) { m_useiCloud = useiCloud; }
    /// Takes in new files, and deletes memos whose files are gone or that were sent long ago. A folder that
    /// can't be listed, or a cloud that is out of reach, changes nothing.
    KTNSProgress::Pointer updateAndAddRecordingsForReferenceLocations();
    KTNSProgress::Pointer updateAndAddUbiquitousRecordings();
    /// Asks on a queue and answers on the main thread whether the cloud holds memos.
    static void requestHasUbiquitousRecordingsWithHandler(const std::function<void(bool)> &handler);
    /// Moves all memos into the cloud or out of it. When one can't be moved, those that were moved come back.
    KTNSProgress::Pointer setRecordingsAreUbiquitous(bool ubiquitous);
    KTNSProgress::Pointer removeUbiquitousRecordingsWithoutDeletingFiles();

    // FilePresenter, for the recordings folders
    Url presentedItemUrl() const override { return MemoFolders::ubiquitousReferenceURL(); }
    QList<Url> otherPresentedItemUrls() const override { return {MemoFolders::localReferenceURL()}; }
    std::shared_ptr<DispatchQueue> presentedItemQueue() const override { return m_presentedItemQueue; }
    void accommodatePresentedSubitemDeletion(
        const Url &url, const std::function<void(const Error &)> &done) override;
    void presentedSubitemDidAppear(const Url &url) override;
    void presentedSubitemDidChange(const Url &url) override;
    void presentedSubitemDidMove(const Url &from, const Url &to) override;
    void presentedSubitemDidGainVersion(const Url &url, const Url &version) override;
    /// Some changes inside may have been missed.
    void presentedItemDidChange() override;

    /// Each once, in the order in which the list has them.
    QStringList usedTags() const;
    void setPersistentTagsToUsedTags();
    qint64 countDueMemos() const;
    void ensureCorrectApplicationIconBadgeNumbers();
    void deleteAllBookmarksForAllRecordings();
    /// The files with pictures of any memo's bookmarks, deleted ones that may come back among them. Nothing
    /// while some can't be read. Not for the main thread.
    std::optional<QSet<QString>> usedPictureFileNames() const;
    /// Soon. Copies of a memo may name the same ones; while that isn't known, they stay.
    void removeUnusedPictures(const QStringList &fileNames);

protected:
    /// All that belong to the list, in no order.
    const RecordingIndex &index() const { return m_index; }
    /// What a crash has kept in the trash of memos that were leaving it. Before folders are scanned.
    void finishReturns(QList<MemoExtras::ReturningMemo> unfinished);
    std::shared_ptr<KTNSSortedArray> newInstance() const override { return make<KTNSSortedArray>(); }

private:
    friend class Recording;

    /// A memo's uid or files changed.
    void recordingDidChangeIdentity(const Recording &recording) { m_index.update(recording); }
    /// A key that may decide its place changed.
    void recordingDidChangeOrder(const Recording::Pointer &recording, const QString &key);
    /// Brings the sorted array in line with the index and the memos' values, on the main thread.
    void settle(const QList<Recording::Pointer> &recordings);
    IndexSet placesOf(const QSet<Recording::Pointer> &recordings) const;
    void moveToItsPlace(const Recording::Pointer &recording);
    // Scans. All on the list's queue.
    /// Takes in what is new in the folder, and has memos read what has changed. Answers whose files are
    /// there; has an error when that can't be told.
    QSet<const Recording *> updateAndAddRecordings(bool inCloud, Error *error = nullptr);
    void updateRecording(const Recording::Pointer &recording, const FolderFile &file, bool isInCloud);
    void takeInFiles(const QList<Url> &urls);
    /// Gives renamed files back to their memos, and answers the others.
    QList<MemoFile> followRenames(QList<Url> urls);
    void importFiles(QList<MemoFile> files);
    void removeMissingRecordings(const QSet<const Recording *> &present);
    /// Those that were sent long ago, with all that they have, and that nobody is busy with.
    void removeSentRecordings();
    /// From now on, the memos of another folder in its place aren't taken for deleted ones.
    void claimLocalFolderIfWhole();
    /// Whether the cloud's folder is there. Makes it for the first memo.
    bool prepareCloudFolder();
    bool followsCloudItem(const Url &url) const;
    /// Some programs rename a file, or write it anew, by deleting it first. What only the row knows, such as
    /// where playing stopped, shouldn't go with it.
    void eraseUnlessFileReturns(const Recording::Pointer &recording);
    // Whatever happened to the item.
    void followItem(const Url &url);
    void followCloudItem(const Url &url);
    void followLocalItem(const Url &url);
    /// Deletes memos and leaves files, if any, where they are.
    void eraseWithoutFiles(const QList<Recording::Pointer> &recordings, bool keepsBookmarks = false);
    /// While `running` is set, which the monitor guards, there is no second one.
    KTNSProgress::Pointer startSynchronizing(const std::shared_ptr<DispatchQueue> &queue,
        const std::function<void(const KTNSProgress::Pointer &)> &work,
        KTNSProgress::Pointer *running = nullptr);
    class ImportClaim;
    class Return;
    /// Makes a memo of a file that lies where it's going to stay.
    Recording::Pointer addArrivedFile(const Url &url, const QString &givenName, const QVariant &date,
        const QVariantMap *fromTrash = nullptr);
    /// Whether its memo has left the list, and the file is about to go.
    bool isBeingDeleted(const Url &url) const;
    /// Reads the new memo's file, and saves what it says.
    void readImportedFile(const Recording::Pointer &recording);
    void applicationDidBecomeActive();
    void applicationDidBecomeActiveAgain();
    void applicationWillResignActive();

    RecordingIndex m_index;
    std::atomic<qint64> m_recordingsSortingType = -1;
    std::atomic<bool> m_useiCloud = false, m_hasToldOfMissingFolder = false, m_isActive = false;
    std::shared_ptr<DispatchQueue> m_presentedItemQueue;
    Observation m_settingsObservation, m_activeObservation, m_inactiveObservation;

    // Guarded by the monitor.
    KTNSProgress::Pointer m_updateAndAddRecordingsProgress, m_cloudProgress;
    /// By their paths: files that are being imported.
    QSet<QString> m_importedPaths;
    /// Out of the list already.
    QSet<Recording::Pointer> m_deletedRecordings;
};
