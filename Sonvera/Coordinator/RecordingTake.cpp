#include "Sonvera/Coordinator/RecordingTake.h"

#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Model/SourceDescriptions.h"

#include <limits>

namespace {
using namespace SourceDescription;

/// Less than a frame.
constexpr double Nothing = 1e-6;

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

void moveBookmarks(Recording &recording, const QStringList &uids, double seconds) {
    if (uids.isEmpty() || seconds == 0)
        return;
    QList<Bookmark::Pointer> moved = recording.bookmarks()->bookmarks();
    for (Bookmark::Pointer &bookmark : moved)
        if (uids.contains(bookmark->uid()))
            bookmark = bookmark->bookmarkByChangingPosition(bookmark->position() + seconds);
    recording.setBookmarks(BookmarkList::listWithBookmarks(moved));
}
} // namespace

double RecordingTake::recordingDurationFor(double fileDuration) const {
    const double length = fileDuration - offsetInFile;
    return isInserting ? recordingDuration + length - lengthInFile
                       : std::max(recordingDuration, positionOfFile + length);
}

RecordingEdit placeTake(const Recording::Pointer &recording, const RecordingTake &take, double fileDuration) {
    if (take.isOwnFile) {
        recording->setDuration(fileDuration);
        return {take.lengthInFile, 0, std::max(fileDuration - take.lengthInFile, 0.0)};
    }
    const QString ownName = recording->fileName();
    const auto setList = [&](const QVariantList &list) { recording->setSourceFileDescriptions(list); };
    QVariantList descriptions = recording->sourceFileDescriptions();
    qint64 index = descriptions.size() - 1;
    while (index >= 0 && url(descriptions[index]).lastPathComponent() != take.fileName)
        --index;
    if (index < 0)
        return {};
    QVariant &description = descriptions[index];
    const double former = length(description), length = fileDuration - from(description);
    RecordingEdit edit{recording->playTimeTillFileDescriptionIndex(index) + former, 0, length - former};
    if (length <= Nothing) {
        descriptions.removeAt(index);
        join(descriptions, index);
        store(*recording, ownName, descriptions, setList);
        edit = {};
    } else {
        setLength(description, length);
        set(description, AudioFileConverterSourceDescriptionVolume, recording->volume());
        store(*recording, ownName, descriptions, setList);
        if (take.isInserting) {
            moveBookmarks(*recording, take.bookmarksToMove, edit.insertedLength);
        } else {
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
