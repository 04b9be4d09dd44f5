#include "Sonvera/Coordinator/MemoLoading.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Sonvera/Coordinator/RecordingTake.h"
#include "Sonvera/Coordinator/SafetyCopies.h"
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Settings/TitleFormat.h"
#include "SonveraShared/Settings/UserDefaults.h"

void MemoLoading::finish(LoadedMemo loaded) {
    const std::lock_guard lock(m_mutex);
    if (m_isWanted)
        m_result = std::move(loaded);
}

std::optional<LoadedMemo> MemoLoading::take() {
    const std::lock_guard lock(m_mutex);
    m_isWanted = false;
    return std::exchange(m_result, {});
}

MemoSource sourceOf(const Recording &recording) {
    return {recording.currentURL(), recording.sourceFileDescriptions(), recording.duration()};
}

/// For its result, or its end without one.
static void waitForConversion(const Recording &recording) {
    const auto conversion = recording.convertionProgress();
    if (!conversion)
        return;
    const auto end = std::make_shared<Semaphore>();
    conversion->addProgressListeningBlock([end](const KTNSProgress::Pointer &) { end->signal(); });
    end->wait();
}

LoadedMemo loadForPlaying(const Recording::Pointer &recording, bool isNormalizing) {
    // A new copy has nothing yet.
    if (recording->fileName().isEmpty() && !recording->containsSourceFileDescriptions())
        waitForConversion(*recording);
    LoadedMemo loaded{.source = sourceOf(*recording)};
    // A conversion keeps it to itself for minutes, but leaves it as it is until the new file is there.
    const bool isBeingConverted = recording->convertionProgress() && KT_fileExistsAtURL(loaded.source.url);
    // Its file isn't missing: nobody can look.
    if (recording->isCurrentURLUbiquitous() && !KT_fileExistsAtURL(loaded.source.url) &&
        !MemoFolders::isCloudFolderInReach()) {
        loaded.error = Error::cocoa(CocoaError::UbiquityServerNotAvailable);
        return loaded;
    }
    if (loaded.source.editList.isEmpty() && !isBeingConverted) {
        // A memo that was never recorded into has nothing to play, which is no failure.
        if (recording->fileName().isEmpty() && !loaded.source.url)
            return loaded;
        // Waits until it's here.
        loaded.file = recording->coordinateReadingURLError(&loaded.error);
        if (!loaded.file)
            return loaded;
    }
    QList<SoundPart> parts = recording->soundParts();
    for (SoundPart &part : parts)
        part.boost = isNormalizing ? part.boost.value_or(recording->volume()) : 0;
    loaded.asset = AudioFileConverter::assetMergingFiles(parts, true, false, &loaded.error);
    // What is left of a memo is better than nothing; the error still tells.
    if (!loaded.asset && parts.size() > 1)
        loaded.asset = AudioFileConverter::assetMergingFiles(parts, true, true);
    return loaded;
}

LoadedMemo loadForRecording(const Recording::Pointer &recording) {
    // Its result takes the place of all that the memo has, and would take that of new sound, too.
    waitForConversion(*recording);
    // The sound lies in an empty mount point until then.
    if (!MemoFolders::isLocalFolderInReach())
        UserAlert{localizedText(u"NoMemoFolderTitle"_s), localizedText(u"NoMemoFolderRecording"_s), {}}
            .present();
    const bool isNew = recording->fileName().isEmpty() && !recording->containsSourceFileDescriptions();
    if (isNew)
        recording->setFileName(MemoFolders::uniqueFileNameWithExtension(
                                   UserDefaults::newRecordingFormat(), titleFromFormat(recording->title())),
            false);
    LoadedMemo loaded{.source = sourceOf(*recording)};
    // Takes get files of their own, where there is sound already.
    if (loaded.source.duration > 0 || !loaded.source.editList.isEmpty()) {
        loaded.names = findNames(*recording, false);
        return loaded;
    }
    const QVariantMap properties =
        isNew ? QVariantMap()
              : RecordingFile::recordingFileWithURL(loaded.source.url)->loadAudioPropertiesAndReturnError();
    if (properties.value(RecordingFileAudioPropertyKeyFileSize).toLongLong() > 0) {
        const QVariant duration = properties.value(RecordingFileAudioPropertyKeyDuration);
        if (!duration.isValid()) {
            loaded.error = Error::cocoa(CocoaError::FileReadCorruptFile, loaded.source.url.path());
            return loaded;
        }
        if (duration.toDouble() > 0) {
            recording->recalculateFileInfoData();
            loaded.source = sourceOf(*recording);
            loaded.names = findNames(*recording, false);
            return loaded;
        }
    }
    loaded.isFileNew = isNew || !KT_fileExistsAtURL(loaded.source.url);
    loaded.names = findNames(*recording, true);
    if (!isNew)
        loaded.expectation = TakeNotes::expectFirst(recording);
    loaded.file = recording->coordinateWritingURLError(&loaded.error);
    if (!loaded.file && !loaded.error)
        loaded.error = Error::cocoa(CocoaError::FileLocking, loaded.source.url.path());
    return loaded;
}

FreeNames findNames(const Recording &recording, bool isOwnFile) {
    FreeNames names;
    if (!isOwnFile)
        names.segment = recording.reserveSegmentName();
    names.backup = SafetyCopies::urlForFileNamed(names.segment ? *names.segment : recording.fileName());
    return names;
}
