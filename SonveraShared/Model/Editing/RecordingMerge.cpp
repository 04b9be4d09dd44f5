#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Values.h"
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "SonveraShared/AudioFiles/ForeignTags.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Editing/RecordingDescriptions.h"
#include "SonveraShared/Model/Files/FileRemovals.h"
#include "SonveraShared/Model/Files/MemoExtras.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/ModelAlert.h"
#include "SonveraShared/Model/RecordingList.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <QScopeGuard>

namespace {

bool changesRate(const RecordingMergeOptions &options) {
    return options.playbackRate != 0 && options.playbackRate != 1;
}

bool hasBoost(const QList<MemoPart> &parts) {
    return std::any_of(parts.begin(), parts.end(), [](const MemoPart &part) { return part.sound.boost > 0; });
}

AudioFileSettings settingsFor(const RecordingMergeOptions &options) {
    const QString format = options.format.toLower();
    AudioFileSettings settings;
    settings.type = format == u"wav"   ? AudioFileSettings::Type::Wav
                    : format == u"mp3" ? AudioFileSettings::Type::Mp3
                                       : AudioFileSettings::Type::M4a;
    settings.format.sampleRate = int(options.sampleRate);
    return settings;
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

/// Removes what the merge made for itself.
class WorkFiles {
public:
    ~WorkFiles() {
        for (const MemoPart &copy : copies)
            removeTemporaryCopy(copy.sound.file);
        if (!folder.isNull())
            FileManager::defaultManager().removeItem(folder);
    }
    QList<MemoPart> copies;
    QString folder;
};

} // namespace

KTNSProgress::Pointer Recording::mergeRecordingDescriptions(
    const QList<MemoRange> &ranges, const RecordingMergeOptions &options) {
    if (m_isMerging.exchange(true))
        return nullptr;
    if (convertionProgress()) {
        m_isMerging = false;
        return nullptr;
    }
    m_isUnnoted = !options.recordingOwnsFiles;
    const auto progress = KTNSProgress::progress();
    progress->setName(::format(localizedText(QStringLiteral("ConvertingMemo")), title()));
    progress->setCancelable(true);
    // Keeps the progress from ending with the conversion: the memo doesn't have the file then.
    const auto work = progress->addSyncSubprogress();
    setConvertionProgress(progress);
    MemoWork::fileOperationQueue()->async([self = sharedFrom(this), ranges, options, progress, work] {
        MemoWork::memosLogger()->info("Merging %ld descriptions (%@)", qint64(ranges.size()), self->uid());
        Error error;
        const bool isMerged = self->merge(ranges, options, progress, &error);
        self->m_isMerging = self->m_isUnnoted = false;
        if (isMerged) {
            MemoWork::memosLogger()->info("Success merging descriptions (%@)", self->uid());
            work->setProgressFinishedWithError();
        } else {
            MemoWork::memosLogger()->error(
                "Error while merging descriptions (%@): %@", self->uid(), error.localizedDescription());
            progress->setError(error);
            work->setProgressFailedWithError(error);
            if (!progress->isCanceled() && !error.isCancelled())
                self->showMergeFailure(ranges, options, error);
            const auto list = self->recordingList();
            // Whose file has gone, goes, too.
            if (list && error.isNoSuchFile() && !self->audioFileStillExists())
                list->updateAndAddRecordingsForReferenceLocations();
            // A new memo that was to get the sound has nothing else. Where the disk is too full to delete
            // its row, the next start does that.
            if (!options.recordingOwnsFiles && list && !self->isDeleted() && self->fileName().isEmpty()) {
                list->removeRecording(self);
                self->deleteFromDatabase();
            }
        }
        progress->progressFinished();
    });
    return progress;
}

void Recording::showMergeFailure(
    const QList<MemoRange> &ranges, RecordingMergeOptions options, const Error &error) {
    ModelAlert alert = ModelAlert::notConverted(title(), error.localizedDescription());
    // Only where leaving something out helps.
    const bool isUnreadable = error.is(CocoaErrorDomain, CocoaError::FileReadCorruptFile) ||
                              error.userInfo().contains(AudioFileConverterUnreadableURLsKey);
    const bool hasGone = error.isNoSuchFile() && !audioFileStillExists();
    if (!options.canConvertPartially && isUnreadable && !hasGone &&
        !error.is(CocoaErrorDomain, CocoaError::FileWriteOutOfSpace)) {
        options.canConvertPartially = true;
        alert.actions.append({localizedText(QStringLiteral("Button-KeepConverting")),
            [self = sharedFrom(this), ranges, options] {
                if (options.recordingOwnsFiles) {
                    self->mergeRecordingDescriptions(ranges, options);
                    return;
                }
                // It has gone from the list.
                const auto list = self->recordingList();
                const auto next =
                    list ? list->addRecordingMergingRecordingDescriptions(ranges, options, self->title())
                         : nullptr;
                if (next)
                    next->setTags(self->tags());
            }});
    }
    alert.present();
}

bool Recording::merge(const QList<MemoRange> &ranges, const RecordingMergeOptions &options,
    const KTNSProgress::Pointer &progress, Error *error) {
    const MemoFileLock::Hold hold = m_fileLock->take(error);
    if (!hold)
        return false;
    // Others may have renamed the files since the last scan.
    followRename();
    for (const MemoRange &range : ranges)
        range.memo->followRenameIfFree();
    const bool isWholeMemo = ranges.size() == 1 && ranges[0].from <= 0 && !ranges[0].length;
    const auto hasChanged = [&] {
        m_fileLock->whenFree(
            [self = sharedFrom(this)] { self->hydrateFromCurrentURLIfNeededForFileModificationDate({}); });
        return fail(error, Error(CocoaErrorDomain, CocoaError::FileWriteUnknown,
                               localizedText(QStringLiteral("Convert-Changed"))));
    };
    if (options.recordingOwnsFiles) {
        const double duration = this->duration();
        readChangesOfOthers();
        // The ranges were chosen in the sound that was there.
        if (!isWholeMemo && std::abs(this->duration() - duration) > 0.1)
            return hasChanged();
    }
    WorkFiles files;
    QSet<Url> incomplete;
    if (!findUnreadableExtras(ranges, options.recordingOwnsFiles, &incomplete, error) &&
        !options.canConvertPartially)
        return false;
    Error copying;
    const auto copies = effectiveRecordingDescriptionsForDescriptions(ranges,
        options.canConvertPartially ? FileOperation::CopyWhatCanBeRead : FileOperation::Copy, &copying);
    if (!copies)
        return fail(error, copying);
    files.copies = *copies;
    const ReservedFileName name = MemoFolders::reserveUniqueFileName(options.format, title());
    const Url destination = MemoFolders::localReferenceURL().appendingPathComponent(*name);
    QVariantList replaced;
    // Else a scan would take them for new memos just before they go.
    if (options.recordingOwnsFiles)
        for (const FileRemoval &own : ownFiles())
            replaced.append(QVariant::fromValue(Url::fromFilePath(own.path, false)));
    progress->setUserInfo({{conversionDestinationURLKey, QVariant::fromValue(destination)},
        {conversionReplacedURLsKey, replaced}});
    identityDidChange();
    // Should the program be killed, a new memo without its sound goes, whatever the user has given it.
    const auto database = options.recordingOwnsFiles ? nullptr : this->database();
    m_isUnnoted = false;
    if (database && !commitRow({{destination.path(), uid()}}, error))
        return false;
    const auto forget = qScopeGuard([&] {
        // When the program ends meanwhile, nobody deletes the new memo's row before the next start.
        if (database && this->database())
            database->forgetRemoval(destination.path());
    });

    files.folder = FileManager::defaultManager().createTemporaryFolder(destination.path(), error);
    if (files.folder.isNull())
        return false;
    const Url rendered = Url::fromFilePath(files.folder, true).appendingPathComponent(*name);
    const bool isWholeFile = isWholeMemo && copies->size() == 1 && copies->first().sound.from <= 0 &&
                             !copies->first().sound.length;
    for (const QVariant &source : copying.userInfo().value(AudioFileConverterUnreadableURLsKey).toList())
        incomplete.insert(source.value<Url>());
    if (!render(*copies, isWholeFile, options, rendered, *progress, &incomplete, error))
        return false;

    QSet<Url> shortened;
    const QList<MemoRange> existing = existingRanges(*copies, &shortened);
    if (!shortened.isEmpty() && !options.canConvertPartially) {
        QVariantList urls;
        for (const Url &source : std::as_const(shortened))
            urls.append(QVariant::fromValue(source));
        return fail(error, Error::cocoa(CocoaError::FileReadCorruptFile, urls[0].value<Url>().path())
                               .withUserInfo(AudioFileConverterUnreadableURLsKey, urls));
    }
    incomplete.unite(shortened);
    // Where something was left out, what follows plays earlier.
    const QList<MemoRange> &played = incomplete.isEmpty() ? ranges : existing;
    NewFile file{rendered, destination};
    if (options.recordingOwnsFiles) {
        if (!isWholeMemo || changesRate(options)) {
            file.played = played;
            file.playbackRate = options.playbackRate;
        }
        // Others may have renamed the old file meanwhile.
        followRename();
        if (!takeForeignTags(currentURL(), rendered, error))
            return false;
        file.replaced = ownFiles();
        file.replaced.removeIf([&](const FileRemoval &own) {
            const Url url = Url::fromFilePath(own.path, false);
            return url == destination || incomplete.contains(url);
        });
        if (hasOtherSound(file.replaced, *copies))
            return hasChanged();
        // They may have changed the title, and no more.
        readChangesOfOthers();
        for (FileRemoval &own : file.replaced)
            own.trash = !incomplete.isEmpty() ? FileRemoval::Always
                        : options.useTrashcan ? FileRemoval::AsUsual
                                              : FileRemoval::Never;
    } else {
        setBookmarks(bookmarksForRecordingDescriptions(played, options.playbackRate));
        qint64 origin = 0;
        setTranscription(transcriptionForRecordingDescriptions(played, options.playbackRate, &origin));
        setTranscriptionType(origin);
    }
    file.hasBoostInside = hasBoost(*copies);
    // What can't be read stays in its file.
    file.canLackExtras = !incomplete.isEmpty();
    if (progress->isCanceled() || isDeleted())
        return fail(error, Error::cocoa(CocoaError::UserCancelled));
    if (!takeFile(hold, file, error))
        return false;
    Error moving;
    if (MemoFolders::useiCloud() && !moveToFolder(hold, true, &moving)) {
        const QString reason = moving.underlying().localizedDescription();
        ModelAlert{localizedText(QStringLiteral("iCloud")),
            moving.localizedDescription() + (reason.isEmpty() ? reason : u'\n' + reason), {}}
            .present();
    }
    return true;
}

bool Recording::findUnreadableExtras(
    const QList<MemoRange> &ranges, bool withOwn, QSet<Url> *unreadable, Error *error) {
    QSet<Pointer> memos;
    if (withOwn)
        memos.insert(sharedFrom(this));
    for (const MemoRange &range : ranges)
        memos.insert(range.memo);
    QVariantList urls;
    Error problem;
    for (const auto &memo : std::as_const(memos)) {
        Unsaved extras;
        if (memo->readExtras(extras, &problem))
            continue;
        const Url url = memo->currentURL();
        unreadable->insert(url);
        urls.append(QVariant::fromValue(url));
    }
    return urls.isEmpty() || fail(error, problem.withUserInfo(AudioFileConverterUnreadableURLsKey, urls));
}

bool Recording::readExtras(Unsaved &extras, Error *error) {
    hydrateBookmarks();
    Error problem;
    takeBookmarksOfOthers(currentURL(), &problem);
    extras.bookmarks = loadedBookmarks();
    if (!extras.bookmarks)
        problem = Error::cocoa(CocoaError::FileReadUnknown);
    extras.transcription = m_transcript.state().unsaved;
    if (!extras.transcription)
        extras.transcription = m_transcript.following(savedTranscription(&problem));
    return !problem || fail(error, problem);
}

bool Recording::takeFile(const MemoFileLock::Hold &hold, const NewFile &file, Error *error) {
    Unsaved extras;
    extras.fileName = file.destination.lastPathComponent();
    {
        const std::lock_guard lock(monitor());
        extras.fileChanges = m_fileChanges.current();
    }
    extras.bookmarkChanges = m_bookmarks.state().changes;
    extras.transcriptionChanges = m_transcript.state().changes;
    m_transcript.beginTakingFile();
    const QScopeGuard guard([this] { m_transcript.endTakingFile(); });
    if (!readExtras(extras, error) && !file.canLackExtras)
        return false;
    const bool movesNotes = !file.played.isEmpty();
    const MemoNotes former{extras.bookmarks.value_or(QVariantList()),
        extras.transcription.value_or(SVTranscription()), transcriptionType()};
    const MemoNotes notes = movedNotes(former, file);
    if (extras.bookmarks)
        extras.bookmarks = notes.bookmarks;
    extras.transcription.reset();
    if (!notes.words.isNull())
        extras.transcription = notes.words;
    extras.information = infoDictionary();
    extras.information.remove(sourceFileDescriptionsKey);
    if (movesNotes)
        extras.information.insert(transcriptionTypeKey, notes.origin);
    if (file.hasBoostInside) {
        extras.information.insert(volumeKey, 0.0);
        extras.information.insert(volumeBoostPositionKey, 0.0);
    }
    const auto database = this->database();
    const FileRemoval itself{file.destination.path(), uid()};
    Error problem;
    writeToFile(file.rendered, extras, &problem);
    const QVariantMap properties =
        RecordingFile::recordingFileWithURL(file.rendered)->loadAudioPropertiesAndReturnError(&problem);
    if (!problem && properties.value(durationKey).toDouble() <= 0)
        problem = Error::cocoa(CocoaError::FileReadCorruptFile, file.destination.path());
    // All are noted beforehand, the new one, too. After a crash, those go that the row doesn't name.
    const bool isMoved =
        !problem && (!database || commitRow(file.replaced + QList{itself}, &problem)) &&
        FileManager::defaultManager().moveItem(file.rendered.path(), file.destination.path(), &problem);
    const auto nameNewFile = [&, number = numberOfFile(file.destination)](RecordingRow &row) {
        row.fileName = extras.fileName;
        row.fileNumber = number;
        row.fingerprint = 0;
        row.ubiquitous = -1;
        row.editList = {};
    };
    // The user sees the new sound only once it can't be lost any more.
    const bool isTaken = isMoved && (!database || commitRow({}, &problem, [&](RecordingRow &row) {
        nameNewFile(row);
        row.duration = properties.value(durationKey).toDouble();
        row.fileModified = {};
        row.unsavedTranscription = {};
        row.transcriptionEdits = row.bookmarkEdits = {};
        row.movedBookmarks = {};
        row.unsavedBookmarks = {};
        row.valuesBehind = 0;
        row.isNameBehind = true;
    }));
    if (!isTaken) {
        // The old file doesn't have them.
        m_bookmarks.markUnsaved();
        if (extras.transcription)
            m_transcript.set(former.words);
        {
            const std::lock_guard lock(monitor());
            markChanged(Row | File);
        }
        // A database that fails may have the new name all the same. Then both files stay, and the next start
        // finds out which one it has.
        if (isMoved && !isDeleted() && !commitRow())
            return fail(error, problem);
        if (isMoved)
            FileManager::defaultManager().removeItem(file.destination.path());
        for (const FileRemoval &one : file.replaced + QList{itself})
            if (database)
                database->forgetRemoval(one.path);
        // They would belong to the next file of this name.
        MemoExtras::deleteAllBookmarksForFileNamed(extras.fileName, false);
        return fail(error, isDeleted() ? Error::cocoa(CocoaError::UserCancelled) : problem);
    }

    const QString formerName = fileName();
    forgetCachedTranscription();
    {
        const ChangeScope nameScope(this, fileNameKey), listScope(this, sourceFileDescriptionsKey);
        // No row gets half of this.
        const std::lock_guard commit(m_commitLock);
        m_transcript.tookFile();
        m_bookmarks.tookFile(extras.bookmarks.value_or(QVariantList()), stateOfFile(file.destination));
        const std::lock_guard lock(monitor());
        nameNewFile(m_row);
        m_currentURL = {};
        m_reservedNames.clear();
        m_needsFileNameUpdateUsingTitle = true;
        markChanged(Row);
    }
    forgetCachedTranscription();
    if (movesNotes)
        takeMovedNotes(former, extras, file);
    QVariantMap news = properties;
    if (file.hasBoostInside)
        news.insert({{volumeKey, 0.0}, {volumeBoostPositionKey, 0.0}});
    setRecordingInfoFromDictionary(news, true, true);
    if (database && !commitRow(&problem)) {
        // Another save may have come between. Both stay, and the next start finds out which one the row has.
        MemoWork::memosLogger()->error(
            "Could not save the row of \"%@\" (%@)", title(), problem.localizedDescription());
        return true;
    }
    if (database)
        database->forgetRemoval(itself.path);
    removeNotedFiles(file.replaced, database, recordingList(), this);
    if (movesNotes)
        removeCutPictures(former.bookmarks, formerName);
    saveFile(hold);
    return true;
}

void Recording::convertSourceFileDescriptionsToFileWithExtension(const QString &extension) {
    if (!containsSourceFileDescriptions())
        return;
    const bool isBoosted = extension.toLower() != u"wav" && UserDefaults::isNormalizeVolumeFilterEnabled();
    mergeRecordingDescriptions(recordingDescriptionsChangingPosition(0, 0, isBoosted),
        {.format = extension, .recordingOwnsFiles = true});
}

KTNSProgress::Pointer Recording::convertToAAC(double sampleRate) {
    return mergeRecordingDescriptions(
        recordingDescriptionsChangingPosition(0, 0, true), {.sampleRate = sampleRate,
                                                               .format = QStringLiteral("m4a"),
                                                               .recordingOwnsFiles = true,
                                                               .useTrashcan = true});
}
