#pragma once

#include "Platform/Kernel/Error.h"

/// Whether that is for a recipient. Else there is no mail program.
bool hasRefusedAddress(const Error &error);
/// Why no mail stands before the user.
QString mailFailureText(const Error &error);
/// Tells it; for MailComposer's completion. Nothing where the user has closed the mail, or all went well.
void tellMailFailure(const Error &error);
