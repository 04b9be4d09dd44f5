#pragma once

#include "Sonvera/Import/MemoImport.h"
#include "Sonvera/Import/RemoteFile.h"

class ViewController;

/// Makes memos of files in storage accounts. For the main thread, which doesn't wait: the work is among the
/// running operations, where it can be cancelled, and the program's next start goes on with it.
namespace StorageImport {
/// Lets the user choose an account, then files in it.
void present(const std::shared_ptr<ViewController> &presenter, const RecordingList::Pointer &list);

void importFiles(const RecordingList::Pointer &list, const KTACAccount::Pointer &account,
    const QList<RemoteFile> &files, MemoImport::Completion completion = {});

/// At the program's start, once the accounts are there and interrupted transfers have ended. What needs a
/// password waits for a start at which the passwords can be read. What can't be fetched for want of a way to
/// the server stays on record, too; the user is told after the last attempt of this start.
void resume(const RecordingList::Pointer &list, bool isLastAttempt = true);
} // namespace StorageImport
