#pragma once

#include "SonveraShared/Bookmarks/BookmarkList.h"
#include "SonveraShared/Model/Editing/EditList.h"
#include "SonveraShared/Transcription/SVTranscription.h"

struct MemoFile;

/// What memos have beside their files: all that a format has no room for, and what the trash, or another
/// program that took a file away, should give back.
///
/// Entries go by the files' names. Any thread may use them; whoever changes a memo's name holds its lock for
/// them. What answers a flag answers false when the store refused; then everything is as it was, and what
/// answers a value has filled the error.
namespace MemoExtras {

/// Null, without an error, when there are none.
BookmarkList::Pointer bookmarksForFileNamed(const QString &fileName, Error *error);
/// Without any, those that were there go with their pictures.
[[nodiscard]] bool setBookmarks(const BookmarkList::Pointer &bookmarks, const QString &forFileNamed);
/// Storing a null one removes it.
[[nodiscard]] bool storeTranscription(const SVTranscription &transcription, const QString &fileName);
SVTranscription storedTranscription(const QString &fileName, Error *error);
/// Storing an empty one removes it.
[[nodiscard]] bool storeInformation(const QVariantMap &information, const QString &fileName);
/// By the files' names; all or none.
bool storeInformation(const QHash<QString, QVariantMap> &information);
QVariantMap storedInformation(const QString &fileName, Error *error);
/// With everything else that was stored for the file. What the store can't remove yet is nobody's.
bool deleteAllBookmarksForFileNamed(const QString &fileName, bool deletePictures);
/// After the file got another name. A memo that lets go of its file, for no name, leaves them with it. While
/// the store refuses, the file's are found all the same, and no other file gets them.
bool move(const QString &fromFileNamed, const QString &toFileNamed);
/// By which name the store has them: a former one while they are still to follow. A restart looks there.
QString nameInStore(const QString &fileName);

// Whole entries are maps. Under this key is what storeInformation() has stored.
extern const QString informationKey;
/// Null without any.
BookmarkList::Pointer bookmarksIn(const QVariantMap &extras);
SVTranscription transcriptionIn(const QVariantMap &extras);
[[nodiscard]] bool storeAll(const QVariantMap &extras, const QString &fileName);

struct RemovedFile {
    QString name;
    /// Where it is in the trash; null when it isn't there.
    Url trashed;
    /// Whether its bookmarks' pictures go, too.
    bool wasAllOfMemo = false;
    /// A crash, or a store that refused, came between: the trash may have its share already.
    bool wasInTrash = false;
};
/// What was stored for the files goes, or else it would belong to the next ones of these names. Copies stay
/// for those in the trash. Until the store takes those, the former ones stay, and no other file gets them;
/// after a restart, this is to be called again.
[[nodiscard]] bool filesWereRemoved(const QList<RemovedFile> &files);
/// Nothing when they can't be read now.
std::optional<QVariantMap> extrasInTrash(const Url &trashed);
/// A deleted memo whose files are about to leave the trash.
struct ReturningMemo {
    /// From where to where; its own file comes last.
    QList<std::pair<Url, Url>> moves;
    QVariantMap extras;
    /// Of its entry.
    QString key;
};
/// Reads its own file, which is still in the trash.
ReturningMemo returningMemo(const QList<std::pair<Url, Url>> &moves, const QVariantMap &extras);
/// Until they are forgotten, whoever finds the memos' own files in their places takes the extras, as if they
/// had been lost there.
[[nodiscard]] bool keepReturning(const QList<ReturningMemo> &memos, Error *error = nullptr);
bool forgetReturning(const QList<ReturningMemo> &memos);
/// After a crash: memos that may lack some of their files. Without their extras.
QList<ReturningMemo> unfinishedReturns();
/// Their files are where they belong. The extras stay for who finds them.
bool returnsAreFinished(const QList<ReturningMemo> &memos);
/// The edit list of the deleted memo that has that file; empty where its sound is one whole file. Nothing
/// when it can't be read now.
std::optional<EditList> editListOfTrashed(const Url &trashed);
/// What was kept for files that have left the trash.
void forgetExtrasOutOfTrash();

/// Copies them for a file that has gone: programs that sync or copy may bring it back, as this one.
[[nodiscard]] bool keepExtrasOfLostFile(const QString &fileName, const QString &uid, quint64 fingerprint);
/// False when no file of that name was lost, which is much quicker to tell than which one.
bool mayBeLostFile(const QString &formerName);
bool isLostFile(const MemoFile &file);
/// Empty when it isn't one that was lost under that name.
QVariantMap extrasOfLostFile(const MemoFile &file, const QString &formerName, Error *error = nullptr);
void forgetLostFile(const MemoFile &file, const QString &formerName);
/// What was kept for files that have been away for too long.
void forgetExpiredLostFiles();

} // namespace MemoExtras
