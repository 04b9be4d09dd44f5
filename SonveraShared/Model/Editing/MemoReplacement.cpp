#include "SonveraShared/Model/Editing/MemoReplacement.h"

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "SonveraShared/AudioFiles/ForeignTags.h"
#include "SonveraShared/AudioFiles/MemoFormats.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Editing/RecordingDescriptions.h"
#include "SonveraShared/Model/Files/CoveredFiles.h"
#include "SonveraShared/Model/Files/FileRemovals.h"
#include "SonveraShared/Model/Files/MemoExtras.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/RecordingList.h"

#include <QScopeGuard>

#include <algorithm>

namespace {

bool changesRate(const RecordingMergeOptions &options) {
    return options.playbackRate != 0 && options.playbackRate != 1;
}

bool hasBoost(const QList<MemoPart> &parts) {
    return std::any_of(parts.begin(), parts.end(), [](const MemoPart &part) { return part.sound.boost > 0; });
}

AudioFileSettings settingsFor(const RecordingMergeOptions &options) {
    return {.type = MemoFormats::writerForFileExtension(options.format),
        .format = {.sampleRate = int(options.sampleRate)}};
}

/// Damaged copies are repaired first.
std::optional<KTAVComposition> compositionOf(const QList<MemoPart> &copies, bool canBePartial, Error *error) {
    QList<SoundPart> parts;
    for (const MemoPart &copy : copies)
        parts.append(copy.sound);
    const auto read = [&] {
        *error = {};
        return AudioFileConverter::compositionFromSourceFileDescription(parts, canBePartial, error);
    };
    const auto composition = read();
    if (!*error)
        return composition;
    bool isRepaired = false;
    for (const Url &url : AudioFileConverter::problematicFilesMergingFiles(parts))
        isRepaired |= RecordingFile::recordingFileWithURL(url)->repairFileAndReturnError();
    return isRepaired ? read() : composition;
}

/// The sources of copies of which something is missing, as the error tells; all of them where it doesn't.
QSet<Url> incompleteSources(const QList<MemoPart> &copies, const Error &error) {
    const QVariantList named = error.userInfo().value(AudioFileConverterUnreadableURLsKey).toList();
    QSet<Url> sources;
    for (const MemoPart &copy : copies)
        if (error && (named.isEmpty() || named.contains(QVariant::fromValue(copy.sound.file))))
            sources.insert(copy.source);
    return sources;
}

/// What the files really have of the memos. Adds the sources that have less than they should.
QList<MemoRange> existingRanges(const QList<MemoPart> &copies, QSet<Url> *incomplete) {
    constexpr double tolerance = 0.1;
    QHash<Url, double> fileLengths;
    QList<MemoRange> existing;
    for (const auto &[sound, range, source, state] : copies) {
        auto fileLength = fileLengths.constFind(sound.file);
        if (fileLength == fileLengths.cend()) {
            const auto file = AudioFileReader::open(sound.file.path());
            fileLength =
                fileLengths.insert(sound.file, file ? double(file->length()) / file->format().sampleRate : 0);
        }
        const double there = std::max(*fileLength - sound.from, 0.0);
        if (sound.length > there + tolerance)
            incomplete->insert(source);
        if (there == 0)
            continue;
        existing.append(range);
        existing.last().length = std::min(sound.length.value_or(there), there);
    }
    return existing;
}

QList<Url> filesOf(const QList<MemoRange> &ranges) {
    QList<Url> files;
    for (const MemoRange &range : ranges)
        for (const SoundPart &part : range.memo->soundParts())
            files.append(part.file);
    return files;
}

/// Whether others have put other sound into one of the files since it was copied.
bool hasOtherSound(const QList<FileRemoval> &files, const QList<MemoPart> &copies) {
    QSet<Url> known;
    return std::any_of(copies.begin(), copies.end(), [&](const MemoPart &copy) {
        if (known.contains(copy.source))
            return false;
        known.insert(copy.source);
        const QByteArray state = stateOfFile(copy.source);
        return !state.isEmpty() && state != copy.sourceState &&
               std::any_of(files.begin(), files.end(),
                   [&](const FileRemoval &file) { return file.path == copy.source.path(); }) &&
               !AudioFileConverter::audioContentsEqualAtURL(copy.sound.file, copy.source);
    });
}

using Completion = AudioFileConverter::Completion;

/// Waits for an export, whose progress becomes a part of the other one.
bool waitFor(const std::function<KTNSProgress::Pointer(const Completion &)> &start, KTNSProgress &progress,
    Error *error) {
    struct Result {
        Semaphore ended;
        bool isWritten = false;
        Error error;
    };
    const auto result = std::make_shared<Result>();
    progress.addSubprogress(start([result](bool isWritten, const Error &reason) {
        result->isWritten = isWritten;
        result->error = reason;
        result->ended.signal();
    }));
    result->ended.wait();
    *error = result->error;
    return result->isWritten;
}

/// Makes the new file. With a part of the sound missing, it succeeds where that's allowed, and adds the
/// sources concerned.
bool render(const QList<MemoPart> &copies, bool isWholeFile, const RecordingMergeOptions &options,
    const Url &destination, KTNSProgress &progress, QSet<Url> *incomplete, Error *error) {
    Error problem;
    const auto note = [&](bool isDone) {
        if (isDone)
            incomplete->unite(incompleteSources(copies, problem));
        return isDone || fail(error, problem);
    };
    // This way changes nothing but the speed.
    if (isWholeFile && changesRate(options) && !options.pitchCorrectionEnabled && options.sampleRate == 0 &&
        !hasBoost(copies))
        return note(waitFor(
            [&](const Completion &completion) {
                return AudioFileConverter::convertURL(
                    copies[0].sound.file, destination, options.playbackRate, completion);
            },
            progress, &problem));
    const bool canBePartial = options.canConvertPartially;
    const auto composition = compositionOf(copies, canBePartial, &problem);
    if (!note(bool(composition)))
        return false;
    const AudioFileSettings settings = settingsFor(options);
    if (!changesRate(options))
        return note(waitFor(
            [&](const Completion &completion) {
                return AudioFileConverter::consolidateComposition(
                    *composition, destination, settings, canBePartial, completion);
            },
            progress, &problem));
    problem = {};
    const auto asset = composition->createCompositionForPlayback(false, canBePartial, &problem);
    if (!note(bool(asset)))
        return false;
    const AudioAsset changed =
        AudioFileConverter::assetChangingAsset(*asset, options.playbackRate, options.pitchCorrectionEnabled);
    return note(waitFor(
        [&](const Completion &completion) {
            return AudioFileConverter::convertAsset(changed, destination, settings, completion);
        },
        progress, &problem));
}

} // namespace

MemoReplacement::MemoReplacement(const Recording::Pointer &memo, const QList<MemoRange> &ranges,
    const RecordingMergeOptions &options, const KTNSProgress::Pointer &progress)
    : m_memo(memo)
    , m_ranges(ranges)
    , m_options(options)
    , m_progress(progress) {}

MemoReplacement::~MemoReplacement() {
    for (const MemoPart &copy : std::as_const(m_copies))
        removeTemporaryCopy(copy.sound.file);
    if (!m_folder.isNull())
        FileManager::defaultManager().removeItem(m_folder);
    // When the program ends meanwhile, nobody deletes a new memo's row before the next start.
    if (m_isNewMemoNoted && m_memo->database())
        m_memo->database()->forgetRemoval(m_destination.path());
}

bool MemoReplacement::run(Error *error) {
    return holdFile(error) && copySources(error) && announceFile(error) && renderFile(error) &&
           compareLengths(error) && (isNewMemo() ? takeNotesOfSources(error) : findReplacedFiles(error)) &&
           replace(error);
}

bool MemoReplacement::holdFile(Error *error) {
    m_hold = m_memo->fileLock()->take(error);
    if (!m_hold)
        return false;
    // Others may have renamed the files since the last scan.
    m_memo->followRename();
    for (const MemoRange &range : m_ranges)
        range.memo->followRenameIfFree();
    if (isNewMemo())
        return true;
    const double duration = m_memo->duration();
    m_memo->readChangesOfOthers();
    // The ranges were chosen in the sound that was there.
    if (!isWholeMemo() && std::abs(m_memo->duration() - duration) > 0.1)
        return refuseChangedSound(error);
    if (!m_options.useTrashcan)
        return true;
    // The file of an import that nobody has changed doesn't name its memo, and would seem to be a deleted one
    // in the trash.
    if (m_memo->fingerprint()) {
        const std::lock_guard lock(m_memo->m_valuesLock);
        m_memo->markChanged(Recording::File, RecordingFileMetadataKeyUID);
    }
    // What the trash gives back should be what the user last saw.
    m_memo->saveFile(m_hold);
    return true;
}

bool MemoReplacement::refuseChangedSound(Error *error) {
    m_memo->fileLock()->whenFree(
        [memo = m_memo] { memo->hydrateFromCurrentURLIfNeededForFileModificationDate({}); });
    return fail(
        error, Error(CocoaErrorDomain, CocoaError::FileWriteUnknown, localizedText(u"Convert-Changed"_s)));
}

bool MemoReplacement::copySources(Error *error) {
    // Another device may have deleted what somebody went on recording into: the memo is what is left.
    const QList<SoundPart> parts = isNewMemo() ? QList<SoundPart>() : m_memo->soundParts();
    const auto hasGone = [](const SoundPart &part) { return hasMemoFileGone(part.file); };
    if (std::ranges::any_of(parts, hasGone) && !std::ranges::all_of(parts, hasGone))
        m_options.canConvertPartially = true;
    if (!findUnreadableNotes(error) && !m_options.canConvertPartially)
        return false;
    Error copying;
    std::optional<QList<MemoPart>> copies;
    QList<Url> files;
    // Takes of a source may become one file meanwhile.
    do {
        copying = {};
        files = filesOf(m_ranges);
        for (const MemoPart &copy : copies.value_or(QList<MemoPart>()))
            removeTemporaryCopy(copy.sound.file);
        copies = effectiveRecordingDescriptionsForDescriptions(m_ranges,
            m_options.canConvertPartially ? FileOperation::CopyWhatCanBeRead : FileOperation::Copy, &copying);
    } while (copying.isNoSuchFile() && filesOf(m_ranges) != files);
    if (!copies)
        return fail(error, copying);
    m_copies = *copies;
    for (const QVariant &source : copying.userInfo().value(AudioFileConverterUnreadableURLsKey).toList())
        m_incomplete.insert(source.value<Url>());
    if (isNewMemo())
        readNotesOfSources(m_ranges);
    return true;
}

bool MemoReplacement::findUnreadableNotes(Error *error) {
    QSet<Recording::Pointer> memos;
    if (!isNewMemo())
        memos.insert(m_memo);
    for (const MemoRange &range : m_ranges)
        memos.insert(range.memo);
    QVariantList urls;
    Error problem;
    for (const auto &memo : std::as_const(memos)) {
        Recording::Unsaved notes;
        if (memo->readExtras(notes, &problem))
            continue;
        const Url url = memo->currentURL();
        m_incomplete.insert(url);
        urls.append(QVariant::fromValue(url));
    }
    return urls.isEmpty() || fail(error, problem.withUserInfo(AudioFileConverterUnreadableURLsKey, urls));
}

bool MemoReplacement::announceFile(Error *error) {
    m_name = MemoFolders::reserveUniqueFileName(m_options.format, m_memo->title());
    m_destination = MemoFolders::localReferenceURL().appendingPathComponent(*m_name);
    QVariantList replaced;
    // Else a scan would take them for new memos just before they go.
    if (!isNewMemo())
        for (const FileRemoval &own : m_memo->ownFiles())
            replaced.append(QVariant::fromValue(Url::fromFilePath(own.path, false)));
    m_progress->setUserInfo({{Recording::conversionDestinationURLKey, QVariant::fromValue(m_destination)},
        {Recording::conversionReplacedURLsKey, replaced}});
    m_memo->identityDidChange();
    // Should the program be killed, a new memo without its sound goes, whatever the user has given it.
    m_memo->m_isUnnoted = false;
    if (isNewMemo() && m_memo->database())
        m_isNewMemoNoted = m_memo->commitRow({{m_destination.path(), m_memo->uid()}}, error);
    return m_isNewMemoNoted || !isNewMemo() || !m_memo->database();
}

bool MemoReplacement::renderFile(Error *error) {
    m_folder = FileManager::defaultManager().createTemporaryFolder(m_destination.path(), error);
    if (m_folder.isNull())
        return false;
    m_rendered = Url::fromFilePath(m_folder, true).appendingPathComponent(*m_name);
    const bool isWholeFile = isWholeMemo() && m_copies.size() == 1 && m_copies.first().sound.from <= 0 &&
                             !m_copies.first().sound.length;
    return render(m_copies, isWholeFile, m_options, m_rendered, *m_progress, &m_incomplete, error);
}

bool MemoReplacement::compareLengths(Error *error) {
    QSet<Url> shortened;
    const QList<MemoRange> existing = existingRanges(m_copies, &shortened);
    if (!shortened.isEmpty() && !m_options.canConvertPartially) {
        QVariantList urls;
        for (const Url &source : std::as_const(shortened))
            urls.append(QVariant::fromValue(source));
        return fail(error, Error::cocoa(CocoaError::FileReadCorruptFile, urls[0].value<Url>().path())
                               .withUserInfo(AudioFileConverterUnreadableURLsKey, urls));
    }
    m_incomplete.unite(shortened);
    // Where something was left out, what follows plays earlier.
    m_played = m_incomplete.isEmpty() ? m_ranges : existing;
    return true;
}

void MemoReplacement::readNotesOfSources(const QList<MemoRange> &ranges) {
    m_notesOfSources.bookmarks = bookmarksForRecordingDescriptions(ranges, m_options.playbackRate);
    m_notesOfSources.words =
        transcriptionForRecordingDescriptions(ranges, m_options.playbackRate, &m_notesOfSources.origin);
}

bool MemoReplacement::takeNotesOfSources(Error *error) {
    const auto source = m_ranges[0].memo;
    const auto own = std::ranges::find(m_copies, source->currentURL(), &MemoPart::source);
    const bool isOfOne =
        std::ranges::all_of(m_ranges, [&](const MemoRange &range) { return range.memo == source; });
    if (isOfOne && own != m_copies.end() && !takeForeignTags(own->sound.file, m_rendered, error))
        return false;
    // They follow what is played.
    if (!m_incomplete.isEmpty())
        readNotesOfSources(m_played);
    m_memo->setBookmarks(m_notesOfSources.bookmarks);
    m_memo->setTranscription(m_notesOfSources.words);
    m_memo->setTranscriptionType(m_notesOfSources.origin);
    return true;
}

bool MemoReplacement::findReplacedFiles(Error *error) {
    m_movesNotes = !isWholeMemo() || changesRate(m_options);
    // Others may have renamed the old file meanwhile.
    m_memo->followRename();
    if (!takeForeignTags(m_memo->currentURL(), m_rendered, error))
        return false;
    m_replaced = m_memo->ownFiles();
    m_replaced.removeIf([&](const FileRemoval &own) {
        const Url url = Url::fromFilePath(own.path, false);
        return url == m_destination || m_incomplete.contains(url);
    });
    if (hasOtherSound(m_replaced, m_copies))
        return refuseChangedSound(error);
    // Others may have changed the title, and no more.
    m_memo->readChangesOfOthers();
    for (FileRemoval &own : m_replaced)
        own.trash = !m_incomplete.isEmpty() ? FileRemoval::Always
                    : m_options.useTrashcan ? FileRemoval::AsUsual
                                            : FileRemoval::Never;
    return true;
}

bool MemoReplacement::replace(Error *error) {
    if (m_progress->isCanceled() || m_memo->isDeleted())
        return fail(error, Error::cocoa(CocoaError::UserCancelled));
    m_database = m_memo->database();
    m_memo->m_transcript.beginTakingFile();
    const QScopeGuard guard([this] { m_memo->m_transcript.endTakingFile(); });
    // What can't be read stays in its file.
    if (!readNotes(error) && m_incomplete.isEmpty())
        return false;
    Error problem;
    const bool isMoved = writeNotes(&problem) && moveIntoPlace(&problem);
    if (!isMoved || !nameInRow(&problem))
        return keepFormerFile(isMoved, problem, error);
    takeFile();
    moveToCloud();
    return true;
}

bool MemoReplacement::readNotes(Error *error) {
    m_written.fileName = *m_name;
    {
        const std::lock_guard lock(m_memo->m_valuesLock);
        m_written.fileChanges = m_memo->m_fileChanges.current();
    }
    m_written.bookmarkChanges = m_memo->m_bookmarks.state().changes;
    m_written.transcriptionChanges = m_memo->m_transcript.state().changes;
    const bool areRead = m_memo->readExtras(m_written, error);
    m_former = {m_written.bookmarks.value_or(QVariantList()),
        m_written.transcription.value_or(SVTranscription()), m_memo->transcriptionType()};
    return areRead;
}

bool MemoReplacement::writeNotes(Error *error) {
    const MemoNotes notes = moved(m_former);
    if (m_written.bookmarks)
        m_written.bookmarks = notes.bookmarks;
    m_written.transcription = notes.words.isNull() ? std::nullopt : std::optional(notes.words);
    m_written.information = m_memo->infoDictionary();
    m_written.information.remove(Recording::sourceFileDescriptionsKey);
    if (m_movesNotes)
        m_written.information.insert(Recording::transcriptionTypeKey, notes.origin);
    m_boost = boostBesideSound();
    m_written.information.insert(m_boost);
    Error problem;
    m_memo->writeToFile(m_rendered, m_written, &problem);
    m_properties =
        RecordingFile::recordingFileWithURL(m_rendered)->loadAudioPropertiesAndReturnError(&problem);
    if (!problem && m_properties.value(Recording::durationKey).toDouble() <= 0)
        problem = Error::cocoa(CocoaError::FileReadCorruptFile, m_destination.path());
    return !problem || fail(error, problem);
}

bool MemoReplacement::moveIntoPlace(Error *error) {
    // All are noted beforehand, the new one, too. After a crash, those go that the row doesn't name.
    return (!m_database || m_memo->commitRow(m_replaced + QList{itself()}, error)) &&
           FileManager::defaultManager().moveItem(m_rendered.path(), m_destination.path(), error);
}

void MemoReplacement::nameFile(RecordingRow &row) const {
    row.fileName = *m_name;
    row.fileNumber = numberOfFile(m_destination);
    row.fingerprint = 0;
    row.ubiquitous = -1;
    row.editList = {};
}

bool MemoReplacement::nameInRow(Error *error) {
    // The user sees the new sound only once it can't be lost any more.
    return !m_database || m_memo->commitRow({}, error, [&](RecordingRow &row) {
        nameFile(row);
        row.duration = m_properties.value(Recording::durationKey).toDouble();
        row.fileModified = {};
        row.unsavedTranscription = {};
        row.transcriptionEdits = row.bookmarkEdits = {};
        row.movedBookmarks = {};
        row.unsavedBookmarks = {};
        row.valuesBehind = 0;
        row.isNameBehind = true;
    });
}

bool MemoReplacement::keepFormerFile(bool isMoved, const Error &reason, Error *error) {
    // The former file may lack what was saved in the new one.
    m_memo->m_bookmarks.markUnsaved();
    if (m_written.transcription)
        m_memo->m_transcript.set(m_former.words, {}, m_written.transcriptionChanges);
    m_memo->markAllDirty();
    // A database that fails may have the new name all the same. Then both files stay, and the next start
    // finds out which one it has.
    if (isMoved && !m_memo->isDeleted() && !m_memo->commitRow())
        return fail(error, reason);
    if (isMoved)
        FileManager::defaultManager().removeItem(m_destination.path());
    for (const FileRemoval &one : m_replaced + QList{itself()})
        if (m_database)
            m_database->forgetRemoval(one.path);
    // Bookmarks left there would belong to the next file of this name.
    MemoExtras::deleteAllBookmarksForFileNamed(*m_name, false);
    return fail(error, m_memo->isDeleted() ? Error::cocoa(CocoaError::UserCancelled) : reason);
}

void MemoReplacement::takeFile() {
    const QString formerName = m_memo->fileName();
    m_memo->forgetCachedTranscription();
    {
        const ChangeScope nameScope(m_memo.get(), Recording::fileNameKey),
            listScope(m_memo.get(), Recording::sourceFileDescriptionsKey);
        // No row gets half of this.
        const std::lock_guard commit(m_memo->m_commitLock);
        m_memo->m_transcript.tookFile();
        m_memo->m_bookmarks.tookFile(
            m_written.bookmarks.value_or(QVariantList()), stateOfFile(m_destination));
        const std::lock_guard lock(m_memo->m_valuesLock);
        nameFile(m_memo->m_row);
        m_memo->m_currentURL = {};
        m_memo->m_reservedNames.clear();
        m_memo->m_needsFileNameUpdateUsingTitle = true;
        m_memo->markChanged(Recording::Row);
    }
    m_memo->forgetCachedTranscription();
    if (m_movesNotes)
        moveNotes();
    QVariantMap news = m_properties;
    news.insert(m_boost);
    m_memo->setRecordingInfoFromDictionary(news, true, true);
    Error problem;
    if (m_database && !m_memo->commitRow(&problem)) {
        // Another save may have come between. Both stay, and the next start finds out which one the row has.
        MemoWork::memosLogger()->error(
            "Could not save the row of \"%@\" (%@)", m_memo->title(), problem.localizedDescription());
        return;
    }
    if (m_database)
        m_database->forgetRemoval(m_destination.path());
    CoveredFiles::keep(*m_name);
    removeNotedFiles(m_replaced, m_database, m_memo->recordingList(), m_memo.get());
    // Their names are free again, and one of them is the memo's.
    m_progress->setUserInfo({});
    m_memo->identityDidChange();
    if (m_movesNotes)
        removeCutPictures(formerName);
    m_memo->saveFile(m_hold);
}

MemoNotes MemoReplacement::moved(const MemoNotes &notes) const {
    return m_movesNotes ? notesForRecordingDescriptions(m_played, m_options.playbackRate, m_memo, notes)
                        : notes;
}

void MemoReplacement::moveNotes() {
    MemoNotes latest = m_former, now;
    quint64 bookmarkChanges = m_written.bookmarkChanges, wordChanges = m_written.transcriptionChanges;
    bool areBookmarksMoved = !m_written.bookmarks, areWordsMoved = false;
    // What the user has changed since they were written is moved, too.
    while (!areBookmarksMoved || !areWordsMoved) {
        now = moved(latest);
        areBookmarksMoved =
            areBookmarksMoved || m_memo->m_bookmarks.moveToFile(now.bookmarks, bookmarkChanges);
        areWordsMoved = areWordsMoved || m_memo->m_transcript.moveToFile(now.words, wordChanges);
        if (!areBookmarksMoved) {
            const auto state = m_memo->m_bookmarks.state();
            latest.bookmarks = state.elements;
            bookmarkChanges = state.changes;
        }
        if (!areWordsMoved) {
            const auto state = m_memo->m_transcript.state();
            latest.words = state.unsaved.value_or(SVTranscription());
            latest.origin = m_memo->transcriptionType();
            wordChanges = state.changes;
        }
    }
    const double position =
        positionInRecordingDescriptions(m_played, m_options.playbackRate, m_memo, m_memo->lastPosition());
    {
        const ChangeScope typeScope(m_memo.get(), Recording::transcriptionTypeKey),
            positionScope(m_memo.get(), Recording::lastPositionKey);
        const std::lock_guard lock(m_memo->m_valuesLock);
        m_memo->m_row.transcriptionType = now.origin;
        m_memo->m_row.lastPosition = position;
        m_memo->markChanged(Recording::Row);
    }
    m_memo->showBookmarks();
}

void MemoReplacement::removeCutPictures(const QString &formerName) {
    // A WAV file names its pictures itself, and may come back from the trash.
    if (formerName.endsWith(u".wav"_s, Qt::CaseInsensitive) &&
        KTNSFileManagerTrash::defaultManager()->trashEnabled())
        return;
    if (const auto list = m_memo->recordingList())
        list->removeUnusedPictures(picturesOf(m_former.bookmarks));
}

void MemoReplacement::moveToCloud() {
    Error problem;
    if (!MemoFolders::useiCloud() || m_memo->moveToFolder(m_hold, true, &problem))
        return;
    UserAlert::ofFailure(localizedText(u"iCloud"_s), UserAlert::withItsCause(problem)).present();
}

bool MemoReplacement::isWholeMemo() const {
    return m_ranges.size() == 1 && m_ranges[0].from <= 0 && !m_ranges[0].length;
}

FileRemoval MemoReplacement::itself() const {
    return {m_destination.path(), m_memo->uid()};
}

QVariantMap MemoReplacement::boostBesideSound() const {
    if (isNewMemo())
        return {};
    double duration = 0, unboosted = 0;
    for (const MemoPart &copy : m_copies) {
        const double length = copy.range.length.value_or(m_memo->duration() - copy.range.from);
        const double start =
            copy.range.isNormalized ? double(copy.sound.framesWithoutBoost) / m_memo->sampleRate() : length;
        if (start > 0)
            unboosted = duration + std::min(start, length);
        duration += length;
    }
    if (hasBoost(m_copies) || unboosted >= duration)
        return {{Recording::volumeKey, 0.0}, {Recording::volumeBoostPositionKey, 0.0}};
    const double sampleRate = RecordingFile::recordingFileWithURL(m_rendered)
                                  ->loadAudioPropertiesAndReturnError()
                                  .value(RecordingFileAudioPropertyKeySampleRate)
                                  .toDouble();
    const double rate = changesRate(m_options) ? m_options.playbackRate : 1;
    return {{Recording::volumeBoostPositionKey, std::round(unboosted / rate * sampleRate)}};
}
