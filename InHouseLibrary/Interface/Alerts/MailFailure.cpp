/*
 * Words a mail error for the user: EINVAL in the POSIX domain counts as a refused address, every
 * other error as a missing mail program.
 */
#include "InHouseLibrary/Interface/Alerts/MailFailure.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"

#include <cerrno>

bool hasRefusedAddress(const Error &error) {
    return error.is(PosixErrorDomain, EINVAL);
}

QString mailFailureText(const Error &error) {
    return localizedText(hasRefusedAddress(error) ? u"Mail-RefusedAddress"_s : u"Mail-NoProgram"_s);
}

// The manager isn't stored, because it keeps itself alive until the alert has gone.
void tellMailFailure(const Error &error) {
    if (error && !error.isCancelled())
        KTUIAlertControllerManager::infoAlertControllerWithTitle(
            localizedText(u"SendingErrorAlertViewTitle"_s), mailFailureText(error))
            ->tryPresentInKeyWindow();
}
