/*
 * Works out which stretches of a memo a conversion uses, estimates how long and large the result
 * will be, and begins the merge into the memo itself or a new one. partOf tidies the chosen part
 * first, and ranges, length and size all start from that, so the estimates fit what is merged. An
 * empty list from ranges means that nothing would be left, and then neither replace nor copy
 * begins.
 */
#include "Sonvera/Editing/Conversion.h"

#include "SonveraShared/Audio/RecordingQuality.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <cmath>

namespace {
/// Whoever chooses so near to an end means the end.
constexpr double AtEnd = 0.1;
/// Bookmarks, and the end that stands for the last one, are told in milliseconds.
constexpr double Nothing = 0.001;
constexpr double CompressionFactor = 10;

// A length of 0 stands for "up to the end", so a single range from 0 with length 0 is the whole
// memo.
bool isWhole(const QList<MemoRange> &used) {
    return used.size() == 1 && used[0].from <= 0 && !used[0].length;
}
} // namespace

Conversion::Part Conversion::partOf(const Recording &memo) const {
    const double duration = memo.duration();
    Part chosen = part.value_or(Part{0, duration});
    // In a memo of 60 s, an end at 59.95 s becomes 60 s.
    if (chosen.end > duration - AtEnd)
        chosen.end = duration;
    // No splinter stays before what is left out.
    if (chosen.isExcluded && chosen.start < AtEnd)
        chosen.start = 0;
    // This also catches an end before the start, so callers can count on end >= start, and on
    // exact equality for an empty part.
    if (chosen.end - chosen.start < Nothing)
        chosen.end = chosen.start;
    return chosen;
}

QList<MemoRange> Conversion::ranges(const Recording::Pointer &memo) const {
    const bool normalizes = UserDefaults::isNormalizeVolumeFilterEnabled();
    const auto [start, end, isExcluded] = partOf(*memo);
    // Leaving out an empty part leaves everything, just as choosing no part does. An empty part
    // that is to be kept gives no range at all, further down.
    if (!part || (isExcluded && start == end))
        return memo->recordingDescriptionsChangingPosition(0, 0, normalizes);
    if (isExcluded)
        return memo->recordingDescriptionsRemovingPosition(start, end - start, normalizes);
    if (start == end)
        return {};
    // How long a memo is may be known a little less exactly than its file has it.
    const double length = end == memo->duration() ? 0 : end - start;
    return memo->recordingDescriptionsChangingPosition(start, length, normalizes);
}

double Conversion::length(const Recording &memo) const {
    const auto [start, end, isExcluded] = partOf(memo);
    // Leaving out 10 to 20 s of a 60 s memo uses 50 s, which at a playback rate of 2 last 25 s. A
    // rate of 0 means unchanged.
    const double used = isExcluded ? memo.duration() - (end - start) : end - start;
    return options.playbackRate > 0 ? used / options.playbackRate : used;
}

quint64 Conversion::size(const Recording &memo) const {
    // Guards the division by the duration below.
    if (memo.duration() <= 0)
        return 0;
    double size = length(memo) * double(memo.fileSize()) / memo.duration();
    // Each step of quality counts as a doubling: two steps up make it four times as large, one
    // step down halves it.
    if (options.sampleRate > 0)
        size *= std::exp2(double(qualityFromSampleRate(options.sampleRate)) -
                          double(qualityFromSampleRate(memo.sampleRate())));
    const bool wasWav = memo.format() == u"wav", isWav = options.format == u"wav";
    if (wasWav != isWav)
        size *= isWav ? CompressionFactor : 1 / CompressionFactor;
    return quint64(size);
}

bool Conversion::leavesAsItIs(const Recording::Pointer &memo) const {
    const QList<MemoRange> used = ranges(memo);
    // isWhole has to come first: only when it holds is there surely a used[0] to read at the end.
    // Rates of 0 ask for no change.
    return isWhole(used) && !memo->containsSourceFileDescriptions() && options.format == memo->format() &&
           (options.sampleRate == 0 || options.sampleRate == memo->sampleRate()) &&
           (options.playbackRate == 0 || options.playbackRate == 1) &&
           !(used[0].isNormalized && memo->volume() > 0);
}

bool Conversion::replace(const Recording::Pointer &memo) const {
    const QList<MemoRange> used = ranges(memo);
    if (used.isEmpty() || memo->hasWritePreventingProgress())
        return false;
    RecordingMergeOptions own = options;
    // Set on a copy of the options, whatever the caller has put there, because here the memo's own
    // files are replaced.
    own.recordingOwnsFiles = own.useTrashcan = true;
    return memo->mergeRecordingDescriptions(used, own) != nullptr;
}

Recording::Pointer Conversion::copy(const Recording::Pointer &memo, RecordingList &list) const {
    const QList<MemoRange> used = ranges(memo);
    if (used.isEmpty() || memo->isBeingCut())
        return nullptr;
    const auto copy = list.addRecordingMergingRecordingDescriptions(used, options, memo->title() + u'*');
    if (!copy)
        return nullptr;
    copy->setTags(memo->tags());
    // It may take the place of the memo, which a part of it doesn't.
    if (isWhole(used)) {
        copy->setDate(memo->date());
        copy->setStar(memo->star());
    }
    return copy;
}
