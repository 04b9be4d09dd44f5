#include "SonveraShared/Model/Recording.h"

KTNSProgress::Pointer Recording::progressIn(ProgressSlot slot) const {
    const std::lock_guard lock(monitor());
    return m_progresses[slot];
}

void Recording::setProgress(ProgressSlot slot, const KTNSProgress::Pointer &progress) {
    {
        const std::lock_guard lock(monitor());
        m_progresses[slot] = progress;
    }
    if (slot == Conversion)
        identityDidChange();
}

void Recording::setTranscriptionProgress(const KTNSProgress::Pointer &progress) {
    setProgress(Transcription, progress);
}

void Recording::setUploadProgress(const KTNSProgress::Pointer &progress) {
    setProgress(Upload, progress);
}

KTNSProgress::Pointer Recording::createAndSetDownloadProgressIfNeeded() {
    return nullptr;
}

bool Recording::hasReadPreventingProgress() const {
    return downloadProgress() || repairProgress();
}

bool Recording::hasWritePreventingProgress() const {
    return hasReadPreventingProgress() || convertionProgress() || transcriptionProgress();
}

void Recording::progressDidFinish(const KTNSProgress::Pointer &) {}
