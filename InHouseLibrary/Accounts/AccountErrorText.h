#pragma once

#include "InHouseLibrary/Accounts/KTACAccount.h"

/// Whether the server refuses the user or the password, whatever it speaks.
bool isWrongAccountLogin(const Error &error);
/// Whether an FTP server refuses all that comes without TLS.
bool isDemandForTls(const Error &error);
/// Whether the server's certificate is one that this device has no reason to trust.
bool isUntrustedCertificate(const Error &error);
/// Whether the server has answered, but can't have or make the folder.
bool isWrongAccountFolder(const Error &error);
/// What a request below the account's folder has failed with; where that folder has gone, or its disk is full
/// and isn't the memos' own, an error that says so in its place. One on this device may come back, and is
/// like a server that can't be reached. Asks the server: not for the main thread.
Error accountFolderError(const KTACAccount::Pointer &account, const Error &error);
/// Whether the user can help by checking the account.
bool isAccountToBeChecked(const Error &error);
/// The server couldn't be asked, so that the account may be right.
bool isUnreachedAccountServer(const Error &error);
/// Or what has answered in its place isn't the server, as in a hotel whose guests have to sign in first.
bool isAccountServerAway(const Error &error);
/// The server, or the disk in its place, has no room or no time just now.
bool isBusyAccountServer(const Error &error);
/// Why an account's server can't be used, for the user. A wrong password reads alike on all servers.
QString accountErrorText(const Error &error);
