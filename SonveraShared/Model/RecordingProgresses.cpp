#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Storage/Local/KTNSUbiquitousItemProgress.h"
#include "Platform/Kernel/Format.h"
#include "SonveraShared/Model/Recording.h"

KTNSProgress::Pointer Recording::progressIn(ProgressSlot slot) const {
    const std::lock_guard lock(m_valuesLock);
    return m_progresses[slot];
}

void Recording::setProgress(ProgressSlot slot, const KTNSProgress::Pointer &progress) {
    KTNSProgress::Pointer previous = progress;
    {
        std::optional<ChangeScope> scope;
        if (slot == Upload)
            scope.emplace(this, uploadProgressKey);
        const std::lock_guard lock(m_valuesLock);
        previous.swap(m_progresses[slot]);
    }
    if (previous == progress)
        return;
    const auto self = sharedFrom(this);
    if (previous)
        previous->removeProgressListeningDelegate(self);
    if (progress && slot != Upload)
        addProgress(progress);
    if (slot == Conversion)
        identityDidChange();
    // Last: it may have ended already, and then leaves at once.
    if (progress)
        progress->addProgressListeningDelegate(self);
}

void Recording::addProgress(const KTNSProgress::Pointer &progress) {
    const auto fresh = KTNSProgress::progress();
    fresh->setTag(totalProgressTag);
    KTNSProgress::Pointer total;
    const auto isRunning = [&] { return total && !total->isStopped(); };
    // The total may end just when it gets one more part.
    do {
        total = totalProgress();
        if (isRunning()) {
            total->addSubprogress(progress);
            continue;
        }
        fresh->addSubprogress(progress);
        const ChangeScope scope(this, totalProgressKey);
        const std::lock_guard lock(m_valuesLock);
        if (m_progresses[Total] == total)
            total = m_progresses[Total] = fresh;
    } while (!isRunning() && !progress->isStopped());
    total->addProgressListeningDelegate(sharedFrom(this));
}

void Recording::setTranscriptionProgress(const KTNSProgress::Pointer &progress) {
    if (progress)
        progress->setName(::format(localizedText(u"Transcribing"_s), title()));
    setProgress(Transcription, progress);
}

void Recording::setUploadProgress(const KTNSProgress::Pointer &progress) {
    setProgress(Upload, progress);
}

KTNSProgress::Pointer Recording::createAndSetDownloadProgressIfNeeded() {
    const Url url = currentURL();
    if (!url || KT_isDownloadedAndCurrent(url) || downloadProgress())
        return nullptr;
    const auto progress =
        KTNSUbiquitousItemProgress::progressWithURL(url, KTNSUbiquitousItemProgress::Download);
    progress->setName(::format(localizedText(u"SynchronizingFile"_s), url.lastPathComponent()));
    setProgress(Download, progress);
    return progress;
}

bool Recording::hasReadPreventingProgress() const {
    return downloadProgress() || repairProgress();
}

bool Recording::hasWritePreventingProgress() const {
    return hasReadPreventingProgress() || convertionProgress() || transcriptionProgress();
}

void Recording::progressDidFinish(const KTNSProgress::Pointer &progress) {
    if (progress == totalProgress()) {
        // It hears of their end before the memo does, and whoever hears of its own looks at them.
        for (const ProgressSlot slot : {Conversion, Transcription, Download, Repair})
            if (const auto part = progressIn(slot); part && part->isStopped())
                setProgress(slot, nullptr);
        const ChangeScope scope(this, totalProgressKey);
        const std::lock_guard lock(m_valuesLock);
        // Another batch may have begun.
        if (m_progresses[Total] == progress)
            m_progresses[Total] = nullptr;
        return;
    }
    for (const ProgressSlot slot : {Conversion, Transcription, Download, Upload, Repair})
        if (progress == progressIn(slot)) {
            setProgress(slot, nullptr);
            return;
        }
}
