#pragma once

#include "InHouseLibrary/Accounts/KTACAccount.h"
#include "InHouseLibrary/Accounts/SendItem.h"

class KTNSFileManager;

/// What is sent to an account of a note service.
struct SentNote {
    /// Of an earlier run. Null for a new one.
    QString identifier;
    /// HTML, ahead of what shows the files.
    QString text;
    QList<SendItem::Contents> contents;
};

/// What an earlier run has got into the note that it has made.
struct EarlierNote {
    /// Null when there is none, or the service can't tell what is in it.
    Url url;
    /// Every file that is to be sent, byte for byte.
    bool hasAllFiles = false;
    bool hasOtherFiles = false;
};
EarlierNote lookAtEarlierNote(
    KTNSFileManager &store, const KTACAccount::Pointer &account, const SentNote &note);

/// The folder into which the files are then to be sent: a new note, which shows them, or the earlier one if
/// it is still there. An account that names a note itself gets no further one. Null on failure. The progress
/// is always ended.
Url folderOfNote(KTNSFileManager &store, const KTACAccount::Pointer &account, const SentNote &note,
    const std::shared_ptr<KTNSProgress> &progress, Error *error);
/// Whether that makes notes in the account, and doesn't put everything into one.
bool hasNotesOfItsOwn(const KTACAccount::Pointer &account);
