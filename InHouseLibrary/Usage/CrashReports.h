#pragma once

#include "Platform/Kernel/Exception.h"
#include "Platform/Kernel/Url.h"

#include <functional>

// Reports of crashes, and of exceptions that were caught where the program could go on: texts in a folder of
// the temporary area, of which the ten newest are kept.

/// Once, on the main thread, as early as possible. From now on each report is also posted to the address,
/// unless that is null. Crashes, and exceptions that end a job of a queue, are reported, too: a crash at the
/// next start.
void KT_sendCrashReportsToURL(const Url &address);
/// From any thread. The report is saved when this returns, and posted later.
void KT_sendReportForException(const Exception &exception);

Url KT_crashReportsFolder();
/// The oldest first.
QList<Url> KT_latestCrashReportsURLs();

/// Whether the user can write to the support: the library setting "SupportAddress" names it, and there is a
/// program for mail.
bool KT_canMailSupport();
/// Opens a mail to the support with the newest report. The completion comes in any case, as with
/// MailComposer.
void KT_mailSupportWithLatestCrashReport(std::function<void(const Error &)> completion);
