#include "InHouseLibrary/Interface/Alerts/MailFailure.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"

#include <cerrno>

QString mailFailureText(const Error &error) {
    return localizedText(error.is(PosixErrorDomain, EINVAL) ? u"Mail-RefusedAddress"_s : u"Mail-NoProgram"_s);
}

void tellMailFailure(const Error &error) {
    if (error && !error.isCancelled())
        KTUIAlertControllerManager::infoAlertControllerWithTitle(
            localizedText(u"SendingErrorAlertViewTitle"_s), mailFailureText(error))
            ->tryPresentInKeyWindow();
}
