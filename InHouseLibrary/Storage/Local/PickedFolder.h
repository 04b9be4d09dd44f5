#pragma once

#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Url.h"

// Folders that the user picked. Their accounts' service URLs name them twice: by an address, and by a
// bookmark that also knows which folder it was.

/// Null, with the error, when there is no folder.
QByteArray bookmarkForFolder(const Url &folder, Error *error = nullptr);
/// Null, with the error, when nothing lies there any more. Stale when it's another folder, which is answered
/// all the same.
Url folderOfBookmark(const QByteArray &bookmark, bool *isStale = nullptr, Error *error = nullptr);

/// By the bookmark, which is the URL's host. Without one, null and no error.
Url bookmarkedFolderOfServiceURL(const Url &url, Error *error = nullptr);
/// By the address, which is part of the account's credential. Null when it names none.
Url folderOfServiceURL(const Url &url);
