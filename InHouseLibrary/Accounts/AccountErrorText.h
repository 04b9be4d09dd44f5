#pragma once

#include "Platform/Kernel/Error.h"

/// Whether the server refuses the user or the password, whatever it speaks.
bool isWrongAccountLogin(const Error &error);
/// Whether the server has answered, but can't have or make the folder.
bool isWrongAccountFolder(const Error &error);
/// The server couldn't be asked, so that the account may be right.
bool isUnreachedAccountServer(const Error &error);
/// Why an account's server can't be used, for the user. A wrong password reads alike on all servers.
QString accountErrorText(const Error &error);
