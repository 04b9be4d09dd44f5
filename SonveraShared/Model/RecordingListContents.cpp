/*
 * Gathers what all memos together use or need, such as tags, reminders and bookmark pictures, and
 * brings the shared stores in line with it. Tags come from the sorted copy because their order
 * matters; the rest reads the index, which has no order. Pictures are removed only after the memos
 * and the trash have been asked for the names they use, and an incomplete answer leaves the files
 * alone.
 */
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/NotificationManager.h"
#include "SonveraShared/Model/RecordingList.h"
#include "SonveraShared/Model/TagList.h"

#include <algorithm>

// The set finds repetitions and the list keeps the order: memos with the tags x, y and then y, z
// give x, y, z. Tags that can't be parsed count as none.
QStringList RecordingList::usedTags() const {
    QStringList used;
    QSet<QString> known;
    for (const auto &recording : arrayCopy())
        for (const QString &tag : TagList::tagsFromString(recording->tags()).value_or(QStringList()))
            if (!known.contains(tag)) {
                known.insert(tag);
                used.append(tag);
            }
    return used;
}

void RecordingList::setPersistentTagsToUsedTags() {
    if (!knowsItsRecordings())
        return;
    // The tags are gathered on the calling thread, while the capture is made; just storing them
    // waits for the main thread.
    MainLoop::shared().post([tags = usedTags()] { TagList::sharedList()->setTags(tags); });
}

qint64 RecordingList::countDueMemos() const {
    const auto recordings = m_index.recordings();
    return std::count_if(recordings.begin(), recordings.end(),
        [](const auto &recording) { return recording->isReminderActive(); });
}

void RecordingList::ensureCorrectApplicationIconBadgeNumbers() {
    QSet<QString> due;
    QHash<QString, NotificationManager::Reminder> scheduled;
    for (const auto &recording : m_index.recordings()) {
        const auto date = recording->reminderDate();
        // An active reminder is due and never also scheduled. A memo whose date has passed without
        // being active is in neither collection.
        if (date && recording->isReminderActive())
            due.insert(recording->uid());
        else if (date && date->secondsSinceNow() > 0)
            scheduled.insert(recording->uid(), {*date, recording->title()});
    }
    NotificationManager::sharedManager()->setDueReminderIdentifiers(due, scheduled);
}

void RecordingList::deleteAllBookmarksForAllRecordings() {
    for (const auto &recording : m_index.recordings())
        recording->deleteAllBookmarks();
    // Memos that aren't known now keep theirs.
    if (knowsItsRecordings())
        FileManager::defaultManager().removeItem(Bookmark::absoluteImagesFilePath());
}

// An empty set means that no picture is in use, so all may go. No set means that it isn't known,
// and a single unreadable memo is enough for that.
std::optional<QSet<QString>> RecordingList::usedPictureFileNames() const {
    if (!knowsItsRecordings())
        return {};
    QSet<QString> used;
    for (const auto &recording : m_index.recordings()) {
        const auto names = recording->bookmarkPictureFileNames();
        if (!names)
            return {};
        used.unite(QSet(names->begin(), names->end()));
    }
    // Those of other formats go into the trash with their pictures.
    const Url trash = KTNSFileManagerTrash::defaultManager()->baseURL();
    // When the trash can't be listed, the loop has nothing to do and the last line answers
    // nothing, rather than a set that lacks the trash's pictures.
    const auto files = FileManager::defaultManager().filesInFolder(trash.path());
    for (const FolderFile &file : files.value_or(QList<FolderFile>())) {
        if (!file.name.endsWith(u".wav"_s, Qt::CaseInsensitive))
            continue;
        Error error;
        const auto bookmarks = RecordingFile::recordingFileWithURL(trash.appendingPathComponent(file.name))
                                   ->loadBookmarksAndReturnError(&error);
        // No bookmarks without an error means that the file has none, and a missing file has left
        // the trash since it was listed. Neither stops the search; other errors do.
        if (!bookmarks && error && !error.isNoSuchFile())
            return {};
        for (const QString &name : bookmarks ? picturesOf(bookmarks->array()) : QStringList())
            used.insert(name);
    }
    return files ? std::optional(used) : std::nullopt;
}

void RecordingList::removeUnusedPictures(const QStringList &fileNames) {
    if (fileNames.isEmpty())
        return;
    // The list is loaded there, too, so that it's complete.
    listOperationQueue()->async([self = sharedFrom(this), fileNames] {
        // Asked once for all names, and when the task runs, so a memo that has come to use a
        // picture since the call still protects it.
        const auto used = self->usedPictureFileNames();
        for (const QString &name : fileNames)
            if (used && !used->contains(name))
                FileManager::defaultManager().removeItem(Bookmark::absoluteImageFilePathFromFileName(name));
    });
}
