#pragma once

#include "SonveraShared/Bookmarks/BookmarkList.h"
#include "SonveraShared/Model/Editing/EditList.h"
#include "SonveraShared/Transcription/SVTranscription.h"

struct MemoFile;

/// What memos have beside their files: all that a format has no room for, and what the trash, or another
/// program that took a file away, should give back.
///
/// Entries go by the files' names. Any thread may use them; whoever changes a memo's name holds its lock for
/// them. What answers a flag answers false when the store refused.
namespace MemoExtras {

/// Null, without an error, when there are none.
BookmarkList::Pointer bookmarksForFileNamed(const QString &fileName, Error *error = nullptr);
/// Without any, those that were there go with their pictures.
bool setBookmarks(const BookmarkList::Pointer &bookmarks, const QString &forFileNamed);
/// Storing a null one removes it.
bool storeTranscription(const SVTranscription &transcription, const QString &fileName);
SVTranscription storedTranscription(const QString &fileName, Error *error = nullptr);
bool storeInformation(const QVariantMap &information, const QString &fileName);
/// By the files' names.
void storeInformation(const QHash<QString, QVariantMap> &information);
QVariantMap storedInformation(const QString &fileName);
/// With everything else that was stored for the file.
bool deleteAllBookmarksForFileNamed(const QString &fileName, bool deletePictures);
/// After the file got another name. A memo that lets go of its file, for no name, leaves them with it.
void move(const QString &fromFileNamed, const QString &toFileNamed);

// Whole entries are maps. Under this key is what storeInformation() has stored.
extern const QString informationKey;
bool storeAll(const QVariantMap &extras, const QString &fileName);

struct RemovedFile {
    QString name;
    /// Where it is in the trash; null when it isn't there.
    Url trashed;
    /// Whether its bookmarks' pictures go, too.
    bool wasAllOfMemo = false;
};
/// What was stored for the files goes, or else it would belong to the next ones of these names. Copies stay
/// for those in the trash.
void filesWereRemoved(const QList<RemovedFile> &files);
QVariantMap extrasInTrash(const Url &trashed);
/// The edit list of the deleted memo that has that file; empty where its sound is one whole file.
EditList editListOfTrashed(const Url &trashed);
/// What was kept for files that have left the trash.
void forgetExtrasOutOfTrash();

/// Copies them for a file that has gone: programs that sync or copy may bring it back, as this one.
void keepExtrasOfLostFile(const QString &fileName, const QString &uid, quint64 fingerprint);
/// False when no file of that name was lost, which is much quicker to tell than which one.
bool mayBeLostFile(const QString &formerName);
bool isLostFile(const MemoFile &file);
/// Empty when it isn't one that was lost under that name.
QVariantMap extrasOfLostFile(const MemoFile &file, const QString &formerName, Error *error = nullptr);
void forgetLostFile(const MemoFile &file, const QString &formerName);
/// What was kept for files that have been away for too long.
void forgetExpiredLostFiles();

} // namespace MemoExtras
