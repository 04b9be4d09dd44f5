#pragma once

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"
#include "Sonvera/Sending/SentMemo.h"

class ViewController;

/// Memos on their way to accounts and mails. Main thread.
namespace MemoSending {
using Memos = QList<Recording::Pointer>;

/// What KTUISendSelectorViewController sends.
QList<SendItem::Pointer> itemsForMemos(const RecordingAudioManager::Pointer &coordinator, const Memos &memos);
/// Each memo's row shows how far it is; the progresses are those of its items, in order.
void followMemos(const Memos &memos, const QList<KTNSProgress::Pointer> &progresses);

/// Answers one progress over all, and null when nothing is sent: the error then says why, unless there is no
/// default destination.
KTNSProgress::Pointer sendToDefaultDestination(const RecordingAudioManager::Pointer &coordinator,
    const Memos &memos, const std::shared_ptr<ViewController> &controller, Error *error);

/// Whether the memo is on record to be sent to the default destination, or sent since something was recorded
/// into it. Who asks for many reads the record once.
bool isSentByItself(
    const Recording::Pointer &memo, const QList<PendingSends::Entry> &pending = PendingSends::all());

/// Sends what is on record and not on its way: first at the program's start, once interrupted transfers have
/// ended. Without a way to the server, that waits for the next attempt. From the last one of the start on,
/// the user is told, once for each memo.
void resume(const RecordingAudioManager::Pointer &coordinator,
    const std::shared_ptr<ViewController> &controller, bool isLastAttempt = true);
/// Forgets what was to be sent of memos that aren't there any more, unless others wait in one archive with
/// them. Any thread.
void dropUnknown(const RecordingList::Pointer &list);
} // namespace MemoSending
