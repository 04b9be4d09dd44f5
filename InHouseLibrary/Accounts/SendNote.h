#pragma once

#include "InHouseLibrary/Accounts/KTACAccount.h"
#include "InHouseLibrary/Accounts/SendItem.h"

class KTNSFileManager;

/// For an account of a note service: makes a note of the text, which shows the items' files once they are
/// sent into the folder that this answers. An account that names a note itself gets no further one. Null on
/// failure. The progress is always ended.
Url folderOfNewNote(KTNSFileManager &store, const Url &accountFolder, bool hasNames, QString html,
    const QList<SendItem::Contents> &contents, const std::shared_ptr<KTNSProgress> &progress, Error *error);
