#include "Sonvera/Coordinator/RecordingTake.h"

#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Model/SourceDescriptions.h"

#include <QScopeGuard>

#include <limits>

namespace {
using namespace SourceDescription;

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

/// The stretch that was split for a take goes on as one.
void join(QVariantList &descriptions, qint64 index) {
    if (index <= 0 || index >= descriptions.size())
        return;
    QVariant &former = descriptions[index - 1];
    const QVariant &next = descriptions[index];
    if (url(former) != url(next) || std::abs(from(former) + length(former) - from(next)) > Nothing)
        return;
    setLength(former, length(former) + length(next));
    descriptions.removeAt(index);
}

} // namespace

double RecordingTake::recordingDurationFor(double fileDuration) const {
    const double length = fileDuration - offsetInFile;
    return isInserting ? recordingDuration + length - lengthInFile
                       : std::max(recordingDuration, positionOfFile + length);
}

RecordingEdit placeTake(const Recording::Pointer &recording, const RecordingTake &take, double fileDuration) {
    if (take.isOwnFile && !recording->containsSourceFileDescriptions()) {
        recording->setDuration(fileDuration);
        return {take.lengthInFile, 0, std::max(fileDuration - take.lengthInFile, 0.0)};
    }
    const QString ownName = recording->fileName();
    const auto setList = [&](const QVariantList &list) { recording->setSourceFileDescriptions(list); };
    QVariantList descriptions = recording->sourceFileDescriptions();
    qint64 index = descriptions.size() - 1;
    const QString name = take.isOwnFile ? ownName : take.fileName;
    while (index >= 0 && url(descriptions[index]).lastPathComponent() != name)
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
    QVariant &description = descriptions[index];
    const double former = length(description), rest = std::max(fileDuration - from(description), 0.0),
                 start = recording->playTimeTillFileDescriptionIndex(index);
    // What others have cut off the memo's own file stays away.
    const double length = take.isOwnFile ? std::min(rest, former) : rest;
    // A crash may have cost the end of a take that had its place already.
    const double lost = std::max(former - length, 0.0);
    if (take.isOwnFile && (lost <= Nothing || lost > MostLost))
        return edit;
    lostLength = lost;
    edit = {start + std::min(former, length), lostLength, std::max(length - former, 0.0)};
    if (length <= Nothing) {
        descriptions.removeAt(index);
        join(descriptions, index);
        store(*recording, ownName, descriptions, setList);
    } else {
        setLength(description, length);
        set(description, AudioFileConverterSourceDescriptionVolume, recording->volume());
        store(*recording, ownName, descriptions, setList);
        if (!take.isInserting && edit.insertedLength > 0) {
            constexpr qint64 all = std::numeric_limits<qint64>::max();
            const double before = recording->playTimeTillFileDescriptionIndex(all);
            recording->makeOverwriteFileDescriptionAtIndex(index, edit.insertedLength);
            edit.removedLength = before - recording->playTimeTillFileDescriptionIndex(all);
        }
    }
    const double duration = recording->playTimeTillFileDescriptionIndex(std::numeric_limits<qint64>::max());
    recording->setDuration(duration);
    // What is appended leaves the words as they are.
    if (edit.removedLength > 0 || edit.position + edit.insertedLength < duration - Nothing)
        recording->editTranscription(edit);
    return edit;
}
