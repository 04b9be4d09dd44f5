/*
 * Drops suggested titles that neither an undeleted memo nor the trash has, and clears other traces
 * of deleted memos: unused tags, extras whose trashed file has gone, and the database's log. The
 * unused titles are worked out twice, first on the calling thread to see whether the trash must be
 * read, then on the main loop, where the setting is changed.
 */
#include "SonveraShared/Model/Files/GoneTitles.h"

#include "InHouseLibrary/Foundation/Files/SQLite.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/ThreadRules.h"
#include "SonveraShared/Model/Files/MemoExtras.h"
#include "SonveraShared/Model/Files/TrashedFiles.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "SonveraShared/Settings/UserDefaults.h"

namespace {
constexpr std::chrono::milliseconds patience{1000};

/// Of those that are offered.
QStringList titlesWithoutMemo(const RecordingList &list) {
    QSet<QString> used;
    for (const auto &memo : list.arrayCopy())
        if (!memo->isDeleted())
            used << memo->title();
    QStringList titles = UserDefaults::suggestedTitles();
    titles.removeIf([&](const QString &title) { return used.contains(title); });
    return titles;
}
} // namespace

void forgetGoneTitles(const RecordingList::Pointer &list) {
    expectOtherThread();
    // With a list that doesn't know its recordings, titles in use would look unused and be
    // dropped.
    if (!list->knowsItsRecordings())
        return;
    list->setPersistentTagsToUsedTags();
    // Else the trash needn't be read.
    if (!titlesWithoutMemo(*list).isEmpty())
        // A memo may just be getting one.
        MainLoop::shared().post([list, trashed = TrashedFiles().titles()] {
            const QStringList unused = titlesWithoutMemo(*list);
            QStringList titles = UserDefaults::suggestedTitles();
            // When the trash gave no titles at all, `trashed` is empty and nothing is dropped. The
            // setting is written only if a title went.
            if (trashed && titles.removeIf([&](const QString &title) {
                    return unused.contains(title) && !trashed->contains(title);
                }) > 0)
                UserDefaults::setSuggestedTitles(titles);
        });
    MemoExtras::forgetExtrasOutOfTrash();
    // The database's log has what rows said before.
    if (const auto stored = std::dynamic_pointer_cast<RecordingListWithDBStorage>(list))
        SQLite::execute(
            SQLite::open(stored->databasePath(), patience).get(), "PRAGMA wal_checkpoint(TRUNCATE)");
}
