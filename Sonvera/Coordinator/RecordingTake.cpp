#include "Sonvera/Coordinator/RecordingTake.h"

#include "Platform/Audio/WavWriter.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Audio/KTAVAudioRecorder.h"
#include "SonveraShared/AudioFiles/MemoFormats.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <QScopeGuard>

#include <limits>

namespace {
/// Less than a frame.
constexpr double Nothing = 1e-6;
/// In seconds. A memo whose file has become shorter yet was changed by others.
constexpr double MostLost = 2;

void moveBookmarksBack(Recording &recording, double from, double length) {
    QStringList uids;
    for (const auto &bookmark : recording.bookmarks()->bookmarksAfterPosition(from)->bookmarks())
        uids.append(bookmark->uid());
    recording.moveBookmarks(uids, {from, 0, -length});
}

} // namespace

double RecordingTake::recordingDurationFor(double fileDuration) const {
    const double length = fileDuration - offsetInFile;
    return isInserting ? recordingDuration + length - lengthInFile
                       : std::max(recordingDuration, positionOfFile + length);
}

QString formatOfJoinedTakes(const Recording &recording) {
    const SoundFormat *format = MemoFormats::formatForFileExtension(recording.format());
    return format && format->isOwn() ? format->extension : UserDefaults::newRecordingFormat();
}

double mostSecondsOfJoinedTakes(const Recording &recording) {
    const Url url = Url::fromFilePath(u"/memo."_s + formatOfJoinedTakes(recording), false);
    const AudioFileSettings settings = KTAVAudioRecorder::audioSettingsForSampleRate(
        recording.sampleRate(), url, std::max(1, int(recording.numberOfChannels())));
    const auto [sampleRate, channels] = settings.format;
    return settings.type == AudioFileSettings::Type::Wav
               ? double(WavWriter::LargestDataSize) / (sampleRate * channels * (settings.bitDepth / 8))
               : std::numeric_limits<double>::infinity();
}

RecordingEdit placeTake(const Recording::Pointer &recording, const RecordingTake &take, double fileDuration) {
    if (take.isOwnFile && !recording->containsSourceFileDescriptions()) {
        recording->setDuration(fileDuration);
        return {take.lengthInFile, 0, std::max(fileDuration - take.lengthInFile, 0.0)};
    }
    EditList editList = recording->sourceFileDescriptions();
    const auto isOfTake = [&](const SoundPart &part) {
        return take.isOwnFile
                   ? !part.file
                   : take.fileName == (part.file ? part.file.lastPathComponent() : recording->fileName());
    };
    qsizetype index = editList.size() - 1;
    while (index >= 0 && !isOfTake(editList[index]))
        --index;
    RecordingEdit edit;
    double lostLength = 0;
    const QScopeGuard guard([&] {
        if (lostLength > 0)
            moveBookmarksBack(*recording, edit.position + lostLength, lostLength);
        else if (take.isInserting)
            recording->moveBookmarks(
                take.bookmarksToMove, {take.positionOfBookmarksToMove(), 0, edit.insertedLength});
    });
    if (index < 0)
        return edit;
    SoundPart part = editList[index];
    const double former = part.length.value_or(0), rest = std::max(fileDuration - part.from, 0.0),
                 start = editList.startOf(index);
    // What others have cut off the memo's own file stays away.
    const double length = take.isOwnFile ? std::min(rest, former) : rest;
    // A crash may have cost the end of a take that had its place already.
    const double lost = std::max(former - length, 0.0);
    if (take.isOwnFile && (lost <= Nothing || lost > MostLost))
        return edit;
    lostLength = lost;
    edit = {start + std::min(former, length), lostLength, std::max(length - former, 0.0)};
    if (length <= Nothing) {
        editList.remove(index);
        recording->setSourceFileDescriptions(editList);
    } else {
        part.length = length;
        part.boost = recording->volume();
        editList.setPart(index, part);
        recording->setSourceFileDescriptions(editList);
        if (!take.isInserting && edit.insertedLength > 0) {
            recording->makeOverwriteFileDescriptionAtIndex(index, edit.insertedLength);
            edit.removedLength = editList.duration() - recording->sourceFileDescriptions().duration();
        }
    }
    const double duration = recording->sourceFileDescriptions().duration();
    recording->setDuration(duration);
    // What is appended leaves the words as they are.
    if (edit.removedLength > 0 || edit.position + edit.insertedLength < duration - Nothing)
        recording->editTranscription(edit);
    return edit;
}
