#include "Sonvera/Recording/FailureText.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"

#include <cerrno>

namespace {
/// What helps against the cause of an error; empty where that isn't known.
QString remedyFor(const Error &error, bool isRecording) {
    for (Error cause = error; cause; cause = cause.underlying()) {
        if (cause.domain() == CocoaErrorDomain) {
            switch (cause.code()) {
            case CocoaError::FileWriteOutOfSpace:
                return localizedText("Failure-DiskFull");
            case CocoaError::FileWriteNoPermission:
            case CocoaError::FileWriteVolumeReadOnly:
                return localizedText("Failure-FolderLocked");
            default:
                break;
            }
        } else if (cause.domain() == PosixErrorDomain) {
            switch (cause.code()) {
            case ENOSPC:
            case EDQUOT:
                return localizedText("Failure-DiskFull");
            case EACCES:
                return localizedText("Error-RecordPermissionRefused");
            case ENODEV:
                return localizedText(isRecording ? "Failure-NoMicrophone" : "Failure-NoSpeaker");
            case ECONNREFUSED:
            case ECONNRESET:
            case ETIMEDOUT:
                return localizedText("Failure-SoundService");
            default:
                break;
            }
        }
    }
    return {};
}
} // namespace

FailureText FailureText::of(const Error &error, bool isRecording) {
    const QString description = error.localizedDescription();
    const QString suggestion = error.userInfo().value(RecoverySuggestionKey).toString();
    if (error.is(KTAVAudioRecorderErrorDomain, int(KTAVAudioRecorderError::EmptyAudioInput)))
        return {localizedText("Failure-Silence"), description};
    const QString remedy = remedyFor(error, isRecording);
    if (remedy.isEmpty())
        return {description, suggestion};
    // With a suggestion, the description is the title already.
    if (!suggestion.isEmpty())
        return {description, remedy};
    return {localizedText(isRecording ? "Failure-RecordingStopped" : "Failure-CantPlay"), remedy};
}
