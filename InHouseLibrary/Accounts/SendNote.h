#pragma once

#include "InHouseLibrary/Accounts/KTACAccount.h"
#include "InHouseLibrary/Accounts/SendItem.h"

class KTNSFileManager;

/// What is sent to an account of a note service.
struct SentNote {
    /// HTML, ahead of what shows the files.
    QString text;
    QList<SendItem::Contents> contents;
};

/// The folder into which the files are then to be sent: a new note, which shows them. An account that names
/// a note itself gets no further one. Null on failure. The progress is always ended.
Url folderOfNote(KTNSFileManager &store, const KTACAccount::Pointer &account, const SentNote &note,
    const std::shared_ptr<KTNSProgress> &progress, Error *error);
/// Whether that makes notes in the account, and doesn't put everything into one.
bool hasNotesOfItsOwn(const KTACAccount::Pointer &account);
