#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "InHouseLibrary/Usage/KTAKAnalyticsHelper.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/MemoValues.h"
#include "SonveraShared/Model/Recording.h"

namespace {

/// Whether a file of this format and size should have more sound than was found in it.
bool seemsDamaged(const QString &extension, const std::optional<double> &duration, quint64 size) {
    if (extension == u"wav")
        return duration ? *duration == 0 && size > 4096 : size > 8192;
    return extension == u"m4a" && (!duration || (*duration == 0 && size > 2000));
}

} // namespace

QVariantMap Recording::fileInfoDictionaryFromURL(const Url &url, const EditList &editList) {
    Error error;
    QVariantMap information =
        RecordingFile::recordingFileWithURL(url)->loadAudioPropertiesAndReturnError(&error);
    m_needsFileRepair = false;
    if (const QVariant own = information.value(durationKey); own.isValid())
        information.insert(ownFileDurationKey, own);
    if (!editList.isEmpty()) {
        QSet<Url> files;
        for (const SoundPart &part : editList.parts(url))
            files.insert(part.file);
        quint64 size = 0;
        for (const Url &file : std::as_const(files))
            size += KT_attributesOfItemAtURL(file).value(FileAttribute::size).toULongLong();
        information.insert(durationKey, editList.duration());
        information.insert(fileSizeKey, size);
        return information;
    }
    const QVariant duration = information.value(durationKey);
    if (!duration.isValid() && error)
        MemoWork::memosLogger()->error("Could not recognize audio container for file %@ (%@)",
            currentURL().toString(), error.localizedDescription());
    const QVariant size = information.value(fileSizeKey);
    const bool wasRead = !error || isDamage(error);
    if (size.isValid() && wasRead && !fileName().isEmpty() && m_askedWriteCoordinations == 0)
        m_needsFileRepair = seemsDamaged(url.pathExtension().toLower(),
            duration.isValid() ? std::optional(duration.toDouble()) : std::nullopt, size.toULongLong());
    return information;
}

void Recording::recalculateFileInfoDataSynchronously(bool synchronously) {
    if (!synchronously) {
        MemoWork::fileOperationQueue()->async([self = sharedFrom(this)] { self->recalculateFileInfoData(); });
        return;
    }
    if (!containsAudio())
        return;
    QVariantMap information;
    const EditList editList = sourceFileDescriptions();
    const double duration = this->duration();
    const bool isRecordedInto = m_askedWriteCoordinations > 0;
    FileCoordinator coordinator(filePresenter());
    coordinator.read(
        currentURL(), 0, [&](const Url &url) { information = fileInfoDictionaryFromURL(url, editList); });
    // The recorder is ahead of the file, and has it read again when it's closed.
    if (isRecordedInto)
        return;
    // Sound came or went meanwhile, and the memo is as long as whoever did that says.
    if (sourceFileDescriptions() != editList || this->duration() != duration)
        return queueFileInfoDataRecalculation();
    if (!information.contains(durationKey) || !information.contains(fileSizeKey))
        return;
    const bool isOther = information.value(durationKey).toDouble() != duration ||
                         information.value(RecordingFileAudioPropertyKeySampleRate).toDouble() !=
                             value(&RecordingRow::sampleRate) ||
                         information.value(fileSizeKey).toULongLong() != fileSize();
    // Others have written it, and what it says follows the sound, unless that lies in several files.
    if (const auto known = fileModificationDateWhenHydrated();
        isOther && known && editList.isEmpty() &&
        known != dateOf(information.value(RecordingFileAudioPropertyKeyFileModificationDate))) {
        hydrateFromCurrentURLIfNeededForFileModificationDate({});
        return;
    }
    setRecordingInfoFromDictionary(information, true, isOther);
}

void Recording::queueFileInfoDataRecalculation() {
    callLater(0.1, m_isFileInfoDataUpdatePending,
        [](Recording &self) { self.recalculateFileInfoDataSynchronously(false); });
}

void Recording::queueFileInfoDataRecalculationAndRepairIfNeeded() {
    MemoWork::fileOperationQueue()->async([self = sharedFrom(this)] {
        self->recalculateFileInfoData();
        self->repairFileIfNeeded();
    });
}

void Recording::repairFileIfNeeded() {
    if (!m_needsFileRepair)
        return;
    // Whoever brings it may do so piece by piece, or from where nobody can tell.
    constexpr double secondsUntilComplete = 10;
    const auto lastChange = [](const Recording &memo) {
        return KT_attributesOfItemAtURL(memo.currentURL()).value(FileAttribute::modificationDate);
    };
    const QVariant date = lastChange(*this);
    const double age = isDate(date) ? -date.value<Date>().secondsSinceNow() : secondsUntilComplete;
    if (age >= secondsUntilComplete)
        return repairFileAtURL(currentURL());
    if (age >= 0)
        return callLater(secondsUntilComplete - age, m_isRepairLater,
            [](Recording &self) { self.queueFileInfoDataRecalculationAndRepairIfNeeded(); });
    // A network drive's clock may be ahead. Only that the date stays tells that nobody writes any more.
    if (m_isRepairLater.exchange(true))
        return;
    const auto look = [date, lastChange](Recording &memo) {
        MemoWork::fileOperationQueue()->async([self = memo.sharedFrom(&memo), date, lastChange] {
            self->m_isRepairLater = false;
            if (lastChange(*self) == date)
                self->repairFileAtURL(self->currentURL());
            else
                self->queueFileInfoDataRecalculationAndRepairIfNeeded();
        });
    };
    MainLoop::shared().after(secondsUntilComplete, whileAlive(this, look)).release();
}

void Recording::repairFileAtURL(const Url &url) {
    if (!url || m_hasAttemptedRepair.exchange(true))
        return;
    static const auto queue = DispatchQueue::serial(u"Repair"_s);
    MemoWork::memosLogger()->info("Attempting to repair file %@", url.toString());
    const auto progress = KTNSProgress::progress();
    progress->setName(::format(localizedText(u"RepairingFile"_s), url.lastPathComponent()));
    setProgress(Repair, progress);
    queue->async([self = sharedFrom(this), progress, isOwn = url == currentURL(), url] {
        Error error;
        const MemoFileLock::Hold hold = self->m_fileLock->take(&error);
        bool isRepaired = false;
        const auto repair = [&](const Url &place) {
            constexpr qint64 units = 10000;
            const auto platformProgress = make<PlatformProgress>(units);
            progress->addSubprogress(KTNSProgress::progressWithNSProgress(platformProgress));
            platformProgress->becomeCurrent(units);
            const auto file = RecordingFile::recordingFileWithURL(place);
            file->setExpectedSampleRate(self->value(&RecordingRow::sampleRate));
            // A download that was cut off goes on with what it has.
            const auto trash = KTNSFileManagerTrash::defaultManager();
            Url damaged;
            const auto keep = [&](const Url &original, Error *problem) {
                damaged = trash->urlForMovingItemIntoTrash(original, place, problem);
                return bool(damaged);
            };
            if (!file->repairFile(keep, &error)) {
                MemoWork::memosLogger()->info("Failed repairing file %@", place.toString());
                if (damaged)
                    trash->removeItemAtURL(
                        KTNSFileManagerTrash::localURLForFileName(damaged.lastPathComponent()));
                // By the next time, whoever writes it may have ended.
                if (error.is(CocoaErrorDomain, CocoaError::FileLocking))
                    self->m_hasAttemptedRepair = false;
            } else if (file->loadAudioPropertiesAndReturnError(&error).value(durationKey).toDouble() != 0)
                isRepaired = true;
            platformProgress->resignCurrent();
            if (isRepaired)
                MemoWork::memosLogger()->info("Successfully repaired file %@", place.toString());
        };
        if (hold)
            FileCoordinator(self->filePresenter()).write(isOwn ? self->currentURL() : url, 0, repair, &error);
        if (isRepaired) {
            self->m_needsFileRepair = false;
            KTAKAnalyticsHelper::logEvent(u"Data/File repaired"_s, u"Type"_s, url.pathExtension().toLower());
            MemoWork::fileOperationQueue()->async([self] { self->reloadAfterRepair(); });
        }
        progress->setProgressFinishedWithError(isRepaired ? Error() : error);
    });
}

void Recording::reloadAfterRepair() {
    {
        // Nobody else has changed it.
        const std::lock_guard lock(m_valuesLock);
        m_row.fileModified.reset();
    }
    hydrateFromCurrentURLAndReturnError();
}

void Recording::requestFileFormatUpdateIfNeeded() {
    if (m_hasRequestedFileFormatUpdate.exchange(true))
        return;
    MemoWork::fileOperationQueue()->async([self = sharedFrom(this)] {
        bool isNeeded = false;
        const FileCoordinator::Accessor look = [&](const Url &url) {
            isNeeded = RecordingFile::recordingFileWithURL(url)->needsUpdateFormat();
        };
        FileCoordinator coordinator(self->filePresenter());
        coordinator.read(self->currentURL(), 0, look);
        if (!isNeeded)
            return;
        if (const MemoFileLock::Hold hold = self->m_fileLock->take())
            coordinator.write(self->currentURL(), 0, [](const Url &url) {
                RecordingFile::recordingFileWithURL(url)->updateFormatAndReturnError();
            });
    });
}
