#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Paths.h"
#include "Platform/Kernel/ThreadRules.h"
#include "Platform/Kernel/Values.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/CoveredFiles.h"
#include "SonveraShared/Model/Files/MemoExtras.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/Files/TrashedFiles.h"
#include "SonveraShared/Model/RecordingList.h"

#include <QScopeGuard>

namespace {

/// A failed one leaves the file where it was.
bool moveFile(
    const Url &url, const Url &destination, const RecordingList::Pointer &list, Error *problem = nullptr) {
    FileCoordinator coordinator(list);
    bool hasMoved = false;
    Error error;
    const auto move = [&](const Url &from, const Url &to) {
        hasMoved = FileManager::defaultManager().moveItem(from.path(), to.path(), &error);
        if (!hasMoved)
            return;
        coordinator.itemMoved(from, to);
        CoveredFiles::keep(to.lastPathComponent());
    };
    coordinator.writeBoth(url, FileCoordinator::WritingForMoving, destination,
        FileCoordinator::WritingForReplacing, move, &error);
    if (!hasMoved)
        MemoWork::memosLogger()->error(
            "Could not take in %@ (%@)", url.toString(), error.localizedDescription());
    return hasMoved || fail(problem, error);
}

ReservedFileName reserveNameFor(const QString &name) {
    const QString extension = Paths::pathExtension(name);
    return MemoFolders::reserveUniqueFileName(
        extension.toLower() == u"aif"_s ? u"aiff"_s : extension, Paths::deletingPathExtension(name));
}

} // namespace

bool RecordingList::isBeingDeleted(const Url &url) const {
    QSet<Recording::Pointer> deleted;
    {
        const std::lock_guard lock(monitor());
        deleted = m_deletedRecordings;
    }
    return std::any_of(
        deleted.begin(), deleted.end(), [&](const auto &recording) { return recording->containsURL(url); });
}

/// Places that nobody else takes in meanwhile.
class RecordingList::ImportClaim {
public:
    explicit ImportClaim(RecordingList &list)
        : m_list(list) {}
    ~ImportClaim() {
        const std::lock_guard lock(m_list.monitor());
        for (const QString &path : std::as_const(m_paths))
            m_list.m_importedPaths.remove(path);
    }
    Q_DISABLE_COPY_MOVE(ImportClaim)

    /// False when somebody else has it.
    bool add(const Url &place) {
        const std::lock_guard lock(m_list.monitor());
        if (m_list.m_importedPaths.contains(place.path()))
            return false;
        m_list.m_importedPaths.insert(place.path());
        m_paths.append(place.path());
        return true;
    }

private:
    RecordingList &m_list;
    QStringList m_paths;
};

Recording::Pointer RecordingList::addRecordingFromURL(
    const Url &givenURL, const QString &otherName, Error *error) {
    const QString givenName = otherName.isNull() ? givenURL.lastPathComponent() : otherName;
    const bool isInCloud = KT_isUbiquitous(givenURL);
    const QVariantMap attributes = KT_attributesOfItemAtURL(givenURL);
    if (attributes.value(FileAttribute::type) != FileAttribute::typeRegular || isInTrash(givenURL) ||
        (isInCloud && !m_useiCloud))
        return nullptr;
    ImportClaim claim(*this);
    if (!claim.add(givenURL))
        return nullptr;
    // The file may have gone with its memo since it was found.
    if (recordingForURL(givenURL) || isBeingDeleted(givenURL) || !KT_fileExistsAtURL(givenURL))
        return nullptr;
    Url url = givenURL;
    const bool isInFolder =
        url.deletingLastPathComponent().path() ==
        (isInCloud ? MemoFolders::ubiquitousReferenceURL() : MemoFolders::localReferenceURL()).path();
    // Memos are known by the names of their files, wherever these lie.
    if (!isInFolder || recordingForFileName(url.lastPathComponent())) {
        const ReservedFileName name = isInCloud ? nullptr : reserveNameFor(givenName);
        if (!name)
            return nullptr;
        url = MemoFolders::localReferenceURL().appendingPathComponent(*name);
        if (!claim.add(url) || !moveFile(givenURL, url, sharedFrom(this), error))
            return nullptr;
    }
    return addArrivedFile(url, givenName, attributes.value(FileAttribute::modificationDate));
}

Recording::Pointer RecordingList::addArrivedFile(
    const Url &url, const QString &givenName, const QVariant &date, const QVariantMap *fromTrash) {
    const auto recording = recordingCreatingRecordingWithTitle(
        titleForFileName(givenName), isDate(date) ? date.value<Date>() : Date::now());
    if (!recording)
        return nullptr;
    recording->setFileName(url.lastPathComponent(), KT_isUbiquitous(url));
    // From here on, the user may change it.
    recording->letFileWin();
    if (!fromTrash) {
        recording->takeExtrasOfLostFile(givenName);
    } else {
        recording->takeExtrasFromTrash(*fromTrash);
        // The user is waiting for it in the list, where it shouldn't seem to be empty.
        if (!MainLoop::shared().isMainThread())
            recording->recalculateFileInfoData();
    }
    if (!addOrDeleteRecordingByCheckingContainsFileName(recording))
        return nullptr;
    const auto read = [self = sharedFrom(this), recording] { self->readImportedFile(recording); };
    if (MainLoop::shared().isMainThread() || !KT_isDownloadedAndCurrent(url))
        MemoWork::fileOperationQueue()->async(read);
    else
        read();
    return recording;
}

/// A deleted memo that gets its files back.
class RecordingList::Return {
public:
    /// Finds places for them, which the claim keeps free.
    bool plan(const Url &trashed, const TrashedFiles &trash, ImportClaim &claim, Error *error);
    Recording::Pointer run(const RecordingList::Pointer &list, Error *error) const;
    const MemoExtras::ReturningMemo &memo() const { return m_memo; }

private:
    MemoExtras::ReturningMemo m_memo;
    QList<ReservedFileName> m_names;
    QVariant m_date;
};

bool RecordingList::Return::plan(
    const Url &trashed, const TrashedFiles &trash, ImportClaim &claim, Error *error) {
    auto extras = MemoExtras::extrasInTrash(trashed);
    // A memo may have been deleted with several files. One may have several parts.
    auto editList = MemoExtras::editListOfTrashed(trashed);
    // Without these, it had better stay there.
    if (!extras || !editList)
        return fail(error, Error::cocoa(CocoaError::FileReadUnknown, trashed.path()));
    QList<std::pair<Url, Url>> moves;
    const auto findPlace = [&](const Url &file, const QString &name) {
        m_names.append(reserveNameFor(name));
        const Url place =
            m_names.last() ? MemoFolders::localReferenceURL().appendingPathComponent(*m_names.last()) : Url();
        if (place && claim.add(file) && claim.add(place))
            moves.append({file, place});
        return place;
    };
    const Url place = findPlace(trashed, trashed.lastPathComponent());
    QHash<QString, Url> places{{trash.formerPathOf(trashed), place}};
    const auto parts = editList->isEmpty() ? QHash<QString, Url>() : trash.partsOf(trashed, *editList);
    for (const auto &[former, file] : parts.asKeyValueRange())
        places.insert(former, findPlace(file, Url::fromFilePath(former, false).lastPathComponent()));
    if (moves.size() != parts.size() + 1)
        return fail(error, Error::cocoa(CocoaError::FileWriteUnknown, trashed.path()));
    for (qsizetype index = 0; index < editList->size(); ++index) {
        SoundPart part = (*editList)[index];
        part.file = places.value(part.file.path(), part.file);
        editList->setPart(index, part);
    }
    if (!editList->isEmpty()) {
        QVariantMap information = extras->value(MemoExtras::informationKey).toMap();
        information.insert(Recording::sourceFileDescriptionsKey, editList->toStored(place));
        extras->insert(MemoExtras::informationKey, information);
    }
    // The memo's own file leaves the trash last, when the others have arrived.
    std::rotate(moves.begin(), moves.begin() + 1, moves.end());
    m_date = KT_attributesOfItemAtURL(trashed).value(FileAttribute::modificationDate);
    m_memo = MemoExtras::returningMemo(moves, *extras);
    return true;
}

Recording::Pointer RecordingList::Return::run(const RecordingList::Pointer &list, Error *error) const {
    for (auto move = m_memo.moves.begin(); move != m_memo.moves.end(); ++move) {
        if (moveFile(move->first, move->second, list, error))
            continue;
        while (move != m_memo.moves.begin()) {
            --move;
            moveFile(move->second, move->first, list);
            CoveredFiles::forget(move->second.lastPathComponent());
        }
        return nullptr;
    }
    const Url &place = m_memo.moves.last().second;
    const auto recording = list->addArrivedFile(place, place.lastPathComponent(), m_date, &m_memo.extras);
    if (!recording)
        fail(error, Error::cocoa(CocoaError::FileWriteUnknown, place.path()));
    return recording;
}

void RecordingList::takeBackFromTrash(
    const QList<Url> &trashed, const TrashedFiles &trash, const TakenBack &answer) {
    expectOtherThread();
    // Most of the time, they wait for the disk.
    const auto queue = DispatchQueue::concurrent(u"Memos from the trash"_s, 16);
    ImportClaim claim(*this);
    std::vector<std::optional<Return>> returns(size_t(trashed.size()));
    const auto memos = [&] {
        QList<MemoExtras::ReturningMemo> memos;
        for (const auto &one : returns)
            if (one)
                memos.append(one->memo());
        return memos;
    };
    for (qsizetype index = 0; index < trashed.size(); ++index)
        queue->async([&, index] {
            auto &one = returns[size_t(index)];
            if (Error error; !one.emplace().plan(trashed[index], trash, claim, &error)) {
                one.reset();
                answer(index, nullptr, error);
            }
        });
    queue->drain();
    // If the program ends after the moves, a scan finds the files, and these for them. Without room for
    // these, the memos had better stay there.
    if (Error error; !MemoExtras::keepReturning(memos(), &error)) {
        for (qsizetype index = 0; index < trashed.size(); ++index)
            if (returns[size_t(index)])
                answer(index, nullptr, error);
        return;
    }
    for (qsizetype index = 0; index < trashed.size(); ++index)
        if (auto &one = returns[size_t(index)])
            queue->async([&, index] {
                Error error;
                const auto recording = one->run(sharedFrom(this), &error);
                // Until its row is saved, the next start needs them.
                if (recording && recording->database() && recording->primaryKey() == 0)
                    one.reset();
                answer(index, recording, error);
            });
    queue->drain();
    MemoExtras::forgetReturning(memos());
}

void RecordingList::finishReturns(QList<MemoExtras::ReturningMemo> unfinished) {
    QList<MemoExtras::ReturningMemo> finished;
    unfinished.removeIf([&](const MemoExtras::ReturningMemo &memo) {
        const auto &[from, to] = memo.moves.last();
        const bool isFinished =
            recordingForFileName(to.lastPathComponent()) || (hasMemoFileGone(from) && hasMemoFileGone(to));
        if (isFinished)
            finished.append(memo);
        return isFinished;
    });
    const auto isThere = [&](const std::pair<Url, Url> &move) {
        const auto &[from, to] = move;
        return KT_fileExistsAtURL(to) ||
               (hasMemoFileGone(to) && (hasMemoFileGone(from) || moveFile(from, to, sharedFrom(this))));
    };
    // The next start tries again, such as when the memos' disk is back.
    unfinished.removeIf(
        [&](const MemoExtras::ReturningMemo &memo) { return !std::ranges::all_of(memo.moves, isThere); });
    MemoExtras::forgetReturning(finished);
    MemoExtras::returnsAreFinished(unfinished);
}

void RecordingList::readImportedFile(const Recording::Pointer &recording) {
    if (!recording->hydrateFromCurrentURLAndReturnError()) {
        MemoWork::memosLogger()->error("Could not hydrate from url %@", recording->currentURL().toString());
        recording->recalculateFileInfoData();
        {
            // The file was there: when it goes, it must not pass for one that is about to be made.
            const std::lock_guard lock(recording->m_valuesLock);
            recording->m_reservedNames.removeIf(
                [&](const ReservedFileName &name) { return *name == recording->m_row.fileName; });
        }
        if (!recording->audioFileStillExists())
            eraseUnlessFileReturns(recording);
    }
    recording->commitSynchronously(true);
    if (m_useiCloud && !recording->isCurrentURLUbiquitous() && !recording->containsSourceFileDescriptions() &&
        MemoFolders::isCloudFolderInReach())
        recording->makeRecordingUbiquitous();
    MemoWork::memosLogger()->info("Added memo to list \"%@\" (%@)", recording->title(), recording->uid());
}

Recording::Pointer RecordingList::addRecordingFromLocalFileName(const QString &fileName) {
    return fileName.isEmpty()
               ? nullptr
               : addRecordingFromURL(MemoFolders::localReferenceURL().appendingPathComponent(fileName));
}

bool RecordingList::addOrDeleteRecordingByCheckingContainsFileName(const Recording::Pointer &recording) {
    const QString name = recording->fileName();
    const auto owner = recordingForFileName(name);
    if (!owner || owner == recording || owner->fileName() != name) {
        addRecording(recording);
        return true;
    }
    recording->setFileName({}, false);
    recording->deleteFromDatabase();
    return false;
}

Recording::Pointer RecordingList::addRecordingMergingRecordingDescriptions(
    const QList<MemoRange> &ranges, const RecordingMergeOptions &givenOptions, const QString &title) {
    const auto recording = recordingCreatingRecording();
    if (!recording)
        return nullptr;
    recording->setTitle(title);
    RecordingMergeOptions options = givenOptions;
    options.recordingOwnsFiles = options.useTrashcan = false;
    // First: a failure takes it out again.
    addRecording(recording);
    recording->mergeRecordingDescriptions(ranges, options);
    return recording;
}
