#pragma once

#include "Platform/Kernel/Error.h"

/// Whether a transfer has failed because the server, asked for TLS, has answered without: it speaks none at
/// that port. Any other failure of TLS says nothing about that.
bool isPlainAnswerToTls(const Error &error);
/// Whether a transfer has timed out before there was any connection, as at a port that a firewall hides.
bool hasFoundNobody(const Error &error);
