#pragma once

#include "Platform/Kernel/Error.h"

/// Why an account's server can't be used, for the user. A wrong password reads alike on all servers.
QString accountErrorText(const Error &error);
