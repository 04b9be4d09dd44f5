#include "InHouseLibrary/Interface/Alerts/MailFailure.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"

#include <cerrno>

QString mailFailureText(const Error &error) {
    return localizedText(error.is(PosixErrorDomain, EINVAL) ? QStringLiteral("Mail-RefusedAddress")
                                                            : QStringLiteral("Mail-NoProgram"));
}

void tellMailFailure(const Error &error) {
    if (error && !error.isCancelled())
        KTUIAlertControllerManager::infoAlertControllerWithTitle(
            localizedText(QStringLiteral("SendingErrorAlertViewTitle")), mailFailureText(error))
            ->tryPresentInKeyWindow();
}
