#include "Sonvera/Recording/FinishedRecording.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Linux/SleepInhibitor.h"
#include "Sonvera/Coordinator/NewMemos.h"
#include "Sonvera/Coordinator/RecordingTake.h"
#include "Sonvera/Navigation/RootScreens.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"

namespace {
void moveIntoCloud(const Recording::Pointer &recording) {
    MemoWork::fileOperationQueue()->async([recording] {
        Error error;
        // While somebody reads it, or the folder is away, it stays; a later look at the folders moves it.
        if (recording->makeRecordingUbiquitous(&error) || !error || error.isCancelled())
            return;
        const auto list = recording->recordingList();
        if (list && error.is(CocoaErrorDomain, CocoaError::UbiquityServerNotAvailable))
            list->updateAndAddRecordingsForReferenceLocations();
        else
            UserAlert::ofFailure(localizedText(u"iCloud"_s), error).present();
    });
}
void remove(RecordingAudioManager &coordinator, const Recording::Pointer &recording) {
    // The list shows another memo in place of one that was closed, which may be just this one.
    auto *screens = coordinator.recording() == recording ? RootScreens::shared() : nullptr;
    if (screens)
        screens->dismissPresentedRecording();
    if (coordinator.recording() == recording)
        coordinator.setRecording(nullptr);
    coordinator.recordingList()->eraseAndRemoveRecording(recording);
}
} // namespace

bool canJoinTakes(const Recording &recording) {
    const EditList editList = recording.sourceFileDescriptions();
    return !editList.isEmpty() && editList.duration() <= mostSecondsOfJoinedTakes(recording);
}

void completeRecording(
    const RecordingAudioManager::Pointer &coordinator, const Recording::Pointer &recording) {
    DispatchQueue::global()->async([weak = std::weak_ptr(coordinator), recording,
                                       wakefulness = inhibitSleep()] {
        // Its last take has its place then.
        TakeNotes::finishEarlier(recording);
        const bool isWorthKeeping = NewMemos::isWorthKeeping(*recording);
        MainLoop::shared().post([weak, recording, isWorthKeeping, wakefulness] {
            const auto coordinator = weak.lock();
            if (!coordinator || recording->isDeleted())
                return;
            // The memo may have been opened again meanwhile. What is recorded now would get lost.
            if (coordinator->isOpenForRecording(*recording))
                return;
            NewMemos::forget(*recording);
            if (!isWorthKeeping && coordinator->recordingList())
                remove(*coordinator, recording);
            else if (canJoinTakes(*recording))
                recording->convertSourceFileDescriptionsToFileWithExtension(formatOfJoinedTakes(*recording));
            else if (!recording->containsSourceFileDescriptions() && MemoFolders::useiCloud())
                moveIntoCloud(recording);
            if (const auto joining = recording->convertionProgress())
                joining->addProgressListeningBlock([wakefulness](const KTNSProgress::Pointer &) {});
        });
    });
}
