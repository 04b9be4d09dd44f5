#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "SonveraShared/Model/Editing/ConversionFailure.h"
#include "SonveraShared/Model/Editing/MemoReplacement.h"
#include "SonveraShared/Model/Editing/RunningMerge.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/RecordingList.h"

namespace {
Error cancelled() {
    return Error(CocoaErrorDomain, CocoaError::FileWriteUnknown, localizedText(u"Convert-Cancelled"_s));
}

bool leavesNothingOut(const QList<MemoRange> &ranges) {
    return ranges.size() == 1 && ranges[0].from <= 0 && !ranges[0].length;
}

bool soundsTheSame(const QList<MemoRange> &ranges, const RecordingMergeOptions &options) {
    return leavesNothingOut(ranges) && (options.playbackRate == 0 || options.playbackRate == 1);
}

/// Whether takes become one file, and nothing else changes.
bool joinsTakes(const QList<MemoRange> &ranges, const RecordingMergeOptions &options) {
    return options.recordingOwnsFiles && !options.useTrashcan && leavesNothingOut(ranges);
}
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
    m_isBeingEdited = !joinsTakes(ranges, options);
    m_isBeingCut = m_isBeingEdited && !soundsTheSame(ranges, options);
    const auto progress = KTNSProgress::progress();
    progress->setName(::format(localizedText(u"ConvertingMemo"_s), title()));
    progress->setCancelable(true);
    // Keeps the progress from ending with the conversion: the memo doesn't have the file then.
    const auto work = progress->addSyncSubprogress();
    setConvertionProgress(progress);
    const auto merge = options.recordingOwnsFiles ? nullptr : RunningMerge::begin(ranges);
    const bool hadDatabase = bool(database());
    // What is cut here may be what they take. Whoever goes on recording waits until takes are joined.
    const auto earlier =
        merge || !m_isBeingEdited ? QList<RunningMerge::Pointer>() : RunningMerge::runningWith(*this);
    MemoWork::fileOperationQueue()->async([=, self = sharedFrom(this)] {
        MemoWork::memosLogger()->info("Merging %ld descriptions (%@)", qint64(ranges.size()), self->uid());
        Error error = RunningMerge::wait(earlier, progress);
        std::optional<ConversionTurn> turn;
        if (!error && self->m_isBeingEdited && !options.beginsAtOnce && !turn.emplace(progress).hasCome())
            error = Error::cocoa(CocoaError::UserCancelled);
        const bool isMerged = !error && MemoReplacement(self, ranges, options, progress).run(&error);
        self->m_isMerging = self->m_isUnnoted = self->m_isBeingEdited = self->m_isBeingCut = false;
        const bool isUnwanted = progress->isCanceled() || error.isCancelled();
        // At the end of the program, it may have come too late for the database. Whoever deletes the new
        // memo, too, wants neither.
        const bool isKept = isMerged && hadDatabase == bool(self->database());
        if (merge)
            merge->end(isKept || self->isDeleted() ? Error() : error && !isUnwanted ? error : cancelled());
        // Whoever got it still has what was cut out.
        if (isMerged && self->downloaded() && !leavesNothingOut(ranges)) {
            self->setDownloaded(false);
            self->commit();
        }
        if (isMerged) {
            MemoWork::memosLogger()->info("Success merging descriptions (%@)", self->uid());
            work->setProgressFinishedWithError();
        } else {
            MemoWork::memosLogger()->error(
                "Error while merging descriptions (%@): %@", self->uid(), error.localizedDescription());
            progress->setError(error);
            work->setProgressFailedWithError(error);
            if (!isUnwanted)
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
    const auto failures =
        options.failures ? std::exchange(options.failures, nullptr) : std::make_shared<ConversionFailures>();
    ConversionFailures::Retry retry;
    // Only where leaving something out helps.
    const bool isUnreadable = error.is(CocoaErrorDomain, CocoaError::FileReadCorruptFile) ||
                              error.userInfo().contains(AudioFileConverterUnreadableURLsKey);
    const bool hasGone = error.isNoSuchFile() && !audioFileStillExists();
    if (!options.canConvertPartially && isUnreadable && !hasGone &&
        !error.is(CocoaErrorDomain, CocoaError::FileWriteOutOfSpace)) {
        options.canConvertPartially = true;
        retry = [self = sharedFrom(this), ranges, options](const auto &together) {
            // What is just being cut out must not come back.
            if (std::ranges::any_of(ranges, [](const auto &range) { return range.memo->isBeingCut(); })) {
                together->add(self->title(), localizedText(u"Convert-Busy"_s));
                return;
            }
            RecordingMergeOptions again = options;
            again.failures = together;
            if (options.recordingOwnsFiles) {
                self->mergeRecordingDescriptions(ranges, again);
                return;
            }
            // The memo has gone from the list.
            const auto list = self->recordingList();
            const auto next =
                list ? list->addRecordingMergingRecordingDescriptions(ranges, again, self->title()) : nullptr;
            if (!next)
                return;
            next->setTags(self->tags());
            next->setDate(self->date());
            next->setStar(self->star());
        };
    }
    failures->add(title(), UserAlert::reasonOf(error), retry);
}

void Recording::convertSourceFileDescriptionsToFileWithExtension(const QString &extension) {
    if (!containsSourceFileDescriptions())
        return;
    // Playing evens out the volume. In the sound it would be for good, and once more with each take.
    mergeRecordingDescriptions(recordingDescriptionsChangingPosition(0, 0, false),
        {.format = extension, .recordingOwnsFiles = true});
}

KTNSProgress::Pointer Recording::convertToAAC(double sampleRate) {
    return mergeRecordingDescriptions(recordingDescriptionsChangingPosition(0, 0, true),
        {.sampleRate = sampleRate, .format = u"m4a"_s, .recordingOwnsFiles = true, .useTrashcan = true});
}
