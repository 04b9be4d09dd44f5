#include "Sonvera/Recording/FinishedRecording.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Coordinator/RecordingTake.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/ModelAlert.h"
#include "SonveraShared/Settings/UserDefaults.h"

namespace {
/// Of the file that all takes go into.
QString formatFor(const Recording &recording) {
    const QString format = recording.format();
    return format == u"wav" || format == u"m4a" || format == u"mp3" ? format
                                                                    : UserDefaults::newRecordingFormat();
}

void moveIntoCloud(const Recording::Pointer &recording) {
    Recording::fileOperationQueue()->async([recording] {
        Error error;
        if (!recording->makeRecordingUbiquitous(&error) && error)
            ModelAlert{localizedText(u"iCloud"_qs), error.localizedDescription(), {}}.present();
    });
}
} // namespace

bool hasNoSound(const Recording &recording) {
    if (recording.duration() > 0 || recording.containsSourceFileDescriptions())
        return false;
    const Url url = recording.currentURL();
    if (recording.fileName().isEmpty() || !KT_fileExistsAtURL(url))
        return true;
    const QVariant duration =
        RecordingFile::recordingFileWithURL(url)->loadAudioPropertiesAndReturnError().value(
            RecordingFileAudioPropertyKeyDuration);
    return duration.isValid() && duration.toDouble() <= 0;
}

void completeRecording(const RecordingAudioManager::Pointer &coordinator, const Recording::Pointer &recording,
    bool removesEmpty) {
    DispatchQueue::global()->async([weak = std::weak_ptr(coordinator), recording, removesEmpty] {
        // Its last take has its place then.
        TakeNotes::finishEarlier(recording);
        const bool isEmpty = removesEmpty && hasNoSound(*recording);
        MainLoop::shared().post([weak, recording, isEmpty] {
            const auto coordinator = weak.lock();
            if (!coordinator || recording->isDeleted())
                return;
            // It may have been opened again meanwhile. What is recorded now would get lost.
            if (coordinator->isOpenForRecording(*recording))
                return;
            if (isEmpty && coordinator->recording() != recording && coordinator->recordingList())
                coordinator->recordingList()->eraseAndRemoveRecording(recording);
            else if (recording->containsSourceFileDescriptions())
                recording->convertSourceFileDescriptionsToFileWithExtension(formatFor(*recording));
            else if (Recording::useiCloud())
                moveIntoCloud(recording);
        });
    });
}
