/*
 * Tells whether a memo that was made to be recorded into has got anything since, by comparing it
 * with the values it had when it was made. Those values are in a locked table for this run, and in
 * a note on disk for the next one. The table changes at once on the caller's thread, while the
 * disk follows on the notes' queue. After a crash, removeLeft() goes through the notes, deletes
 * memos that are still as made, and drops notes that have served their purpose.
 */
#include "Sonvera/Coordinator/NewMemos.h"

#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "Platform/Audio/Riff.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/AudioFiles/SoundWriter.h"
#include "SonveraShared/Model/Files/MemoExtras.h"
#include "SonveraShared/Model/Files/MemoFile.h"

#include <mutex>

namespace {
/// New memos of this run: by their uids, what they had when they were made.
class Known {
public:
    std::optional<QVariantMap> valuesOf(const QString &uid) const {
        const std::lock_guard lock(m_mutex);
        const auto found = m_memos.constFind(uid);
        // Hands out a copy, so that callers can compare it without holding the lock.
        return found == m_memos.cend() ? std::nullopt : std::optional(*found);
    }
    void insert(const QString &uid, const QVariantMap &values) {
        const std::lock_guard lock(m_mutex);
        m_memos.insert(uid, values);
    }
    bool remove(const QString &uid) {
        const std::lock_guard lock(m_mutex);
        // The answer lets forget() queue the removal from disk just once for a uid, however often
        // it's called.
        return m_memos.remove(uid);
    }

private:
    mutable std::mutex m_mutex;
    QHash<QString, QVariantMap> m_memos;
};

Known &known() {
    // Never destroyed: other threads may still ask at the very end.
    static auto &known = *new Known;
    return known;
}

WorkNotes folder() {
    return WorkNotes(u"New Memos"_s, u".plist"_s);
}

/// All that its user can give to a memo without sound, but for bookmarks.
QVariantMap valuesOf(const Recording &recording) {
    QVariantMap values{
        {u"title"_s, recording.title()}, {u"tags"_s, recording.tags()}, {u"star"_s, recording.star() != 0}};
    // Without a reminder the key is left out, so that a reminder set later makes the maps differ.
    if (const auto date = recording.reminderDate())
        values.insert(u"reminder"_s, QVariant::fromValue(*date));
    return values;
}

bool isAsMade(Recording &recording, const QVariantMap &values) {
    // Bookmarks aren't among the values, so they are asked for separately. A title that was
    // changed and changed back counts as untouched.
    return values == valuesOf(recording) && recording.duration() <= 0 &&
           !recording.containsSourceFileDescriptions() && recording.bookmarks()->isEmpty();
}

bool hasStoredBookmarks(const Recording &recording) {
    Error error;
    const auto bookmarks = MemoExtras::bookmarksForFileNamed(recording.fileName(), &error);
    // Bookmarks that can't be read count as there, as a memo is deleted on a false answer.
    return error || (bookmarks && !bookmarks->isEmpty());
}

bool hasFileWithSound(const Recording &recording) {
    const Url url = recording.currentURL();
    if (recording.fileName().isEmpty() || hasMemoFileGone(url) || isWithoutSound(url.path()))
        return false;
    // One that was cut off seems to have none until it's repaired.
    if (RiffFile file; file.open(url.path(), RiffFile::Access::Read) && file.isUnfinished())
        return true;
    const QVariant duration =
        RecordingFile::recordingFileWithURL(url)->loadAudioPropertiesAndReturnError().value(
            RecordingFileAudioPropertyKeyDuration);
    // A duration that can't be told counts as sound. Only one that is known to be 0 doesn't.
    return !duration.isValid() || duration.toDouble() > 0;
}

bool isWorthKeeping(Recording &recording, const QVariantMap &values) {
    return !isAsMade(recording, values) || hasStoredBookmarks(recording) || hasFileWithSound(recording);
}
} // namespace

void NewMemos::add(Recording &recording) {
    const QVariantMap values = valuesOf(recording);
    // The table comes first, so that isNew() holds as soon as this returns, even if the note is
    // written later.
    known().insert(recording.uid(), values);
    WorkNotes::queue()->async(
        [uid = recording.uid(), values] { folder().write(uid, values, WorkNotes::Outlives::PowerLoss); });
}

void NewMemos::forget(const Recording &recording) {
    if (known().remove(recording.uid()))
        WorkNotes::queue()->async([uid = recording.uid()] { folder().remove(uid); });
}

bool NewMemos::isNew(const Recording &recording) {
    return known().valuesOf(recording.uid()).has_value();
}

bool NewMemos::hasFirstTitle(const Recording &recording) {
    const auto values = known().valuesOf(recording.uid());
    return values && values->value(u"title"_s) == recording.title();
}

bool NewMemos::isUntouched(Recording &recording) {
    const auto values = known().valuesOf(recording.uid());
    return values && isAsMade(recording, *values);
}

bool NewMemos::isWorthKeeping(Recording &recording) {
    const auto values = known().valuesOf(recording.uid());
    return !values || ::isWorthKeeping(recording, *values);
}

void NewMemos::removeLeft(const RecordingList::Pointer &list, const QSet<QString> &unfinished) {
    for (const QString &uid : folder().keys()) {
        const auto recording = list->recordingForUid(uid);
        // One of this run, or with sound that couldn't be brought back yet.
        if (known().valuesOf(uid) || unfinished.contains(uid))
            continue;
        // Where the memo is gone, the note can't be read or the memo is worth keeping, only the
        // note goes.
        const auto values = folder().read(uid);
        if (recording && values && !::isWorthKeeping(*recording, *values)) {
            if (recording->isOpen()) {
                // It may be getting some. From now on it's one of this run.
                known().insert(uid, *values);
                // The note stays on disk too, so that a crash before the memo is closed still
                // leaves it to the next start.
                continue;
            }
            // Nor would anybody look for it in the trash.
            FileManager::defaultManager().removeItem(recording->currentURL().path());
            list->eraseAndRemoveRecording(recording);
        }
        folder().remove(uid);
    }
}
