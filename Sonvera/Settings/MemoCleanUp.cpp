#include "Sonvera/Settings/MemoCleanUp.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/Files/MemoWork.h"

#include <map>

namespace {

bool isAtRest(const Recording &recording) {
    return recording.containsAudio() && !recording.containsSourceFileDescriptions() &&
           !recording.hasReadPreventingProgress() && !recording.hasWritePreventingProgress();
}

bool haveSameSound(Recording &one, Recording &other) {
    const MemoFileAccess first = one.coordinateReadingURLError(), second = other.coordinateReadingURLError();
    return first && second && AudioFileConverter::audioContentsEqualAtURL(first.url(), second.url());
}

/// Without the date, which files keep less exactly.
QVariantMap informationOf(const Recording &recording) {
    QVariantMap information = recording.infoDictionary();
    information.remove(RecordingFileMetadataKeyUID);
    information.remove(Recording::dateKey);
    return information;
}

/// What a memo had when it was compared. Nothing when some of it can't be read.
struct Compared {
    QByteArray file, notes;
    QVariantMap information;
    bool operator==(const Compared &) const = default;
};

std::optional<Compared> lookAt(Recording &recording) {
    const Compared now{
        stateOfFile(recording.currentURL()), recording.stateOfNotes(), informationOf(recording)};
    return now.file.isEmpty() || now.notes.isEmpty() ? std::nullopt : std::optional(now);
}

/// Whether nothing is lost with the other one. Its bookmarks are taken over first.
bool takesOver(const Recording::Pointer &kept, const Recording::Pointer &duplicate) {
    Error error;
    return informationOf(*kept) == informationOf(*duplicate) &&
           kept->transcription(&error) == duplicate->transcription(&error) && !error &&
           kept->updateInfoUsingRecording(duplicate).isEmpty() && kept->commitSynchronously(true);
}

} // namespace

KTNSProgress::Pointer MemoCleanUp::start() {
    const auto progress = KTNSProgress::progress();
    progress->setName(localizedText("Settings-CleanUp"));
    progress->setCancelable(true);
    auto recordings = m_list->arrayCopy();
    // The memo in use stays. As the first one, it is what the others are duplicates of.
    const auto inUse = RecordingAudioManager::sharedRecordingAudioManager()->recording();
    if (const auto place = recordings.indexOf(inUse); place > 0)
        recordings.move(place, 0);
    MemoWork::fileOperationQueue()->async(
        [self = sharedFrom(this), recordings, progress] {
            const auto pairs = findDuplicates(recordings, progress);
            MainLoop::shared().post([self, pairs, progress] {
                if (progress->isCanceled())
                    progress->setProgressFinishedWithError();
                else
                    self->remove(pairs, progress);
            });
        });
    return progress;
}

QList<MemoCleanUp::Pair> MemoCleanUp::findDuplicates(
    const QList<Recording::Pointer> &recordings, const KTNSProgress::Pointer &progress) {
    // Only sounds of equal length are compared, each with one of those that are known to differ.
    std::map<double, QList<Recording::Pointer>> byDuration;
    // Comparing all of them can take minutes, in which the user goes on working.
    QHash<Recording::Pointer, Compared> compared;
    const auto note = [&](const Recording::Pointer &recording) {
        compared.insert(recording, lookAt(*recording).value_or(Compared()));
    };
    const auto hasChanged = [&](const Recording::Pointer &recording) {
        return lookAt(*recording) != compared.value(recording);
    };
    const auto isDuplicateOf = [&](const Recording::Pointer &other, const Recording::Pointer &recording) {
        for (const auto &one : {other, recording})
            if (!compared.contains(one))
                note(one);
        // Among thousands of equal length, it would take hours to read each for each.
        return compared[other].information == compared[recording].information &&
               haveSameSound(*other, *recording) && !hasChanged(other) && !hasChanged(recording) &&
               takesOver(other, recording);
    };
    QList<Pair> pairs;
    progress->setMaxProgress(float(recordings.size()));
    for (const auto &recording : recordings) {
        if (progress->isCanceled())
            return {};
        if (isAtRest(*recording)) {
            auto &others = byDuration[recording->duration()];
            const auto kept = std::find_if(others.begin(), others.end(),
                [&](const auto &other) { return isDuplicateOf(other, recording); });
            if (kept == others.end()) {
                others.append(recording);
            } else {
                pairs.append({*kept, recording});
                note(*kept);
            }
        }
        progress->setCurrentProgress(progress->currentProgress() + 1);
    }
    pairs.removeIf([&](const Pair &pair) { return hasChanged(pair.kept) || hasChanged(pair.duplicate); });
    return pairs;
}

void MemoCleanUp::remove(const QList<Pair> &pairs, const KTNSProgress::Pointer &progress) {
    const auto inUse = RecordingAudioManager::sharedRecordingAudioManager()->recording();
    QList<Recording::Pointer> duplicates;
    for (const auto &[kept, duplicate] : pairs) {
        // Meanwhile the user may have deleted one, or begun to work with the other.
        if (!kept->isDeleted() && !duplicate->isDeleted() && duplicate != inUse && isAtRest(*duplicate))
            duplicates.append(duplicate);
    }
    m_list->eraseAndRemoveRecordings(duplicates, [self = sharedFrom(this), count = duplicates.size(),
                                                     progress](const RecordingList::Remaining &remaining) {
        self->m_removedCount = count - remaining.recordings.size();
        progress->setProgressFinishedWithError(remaining.error);
    });
}
