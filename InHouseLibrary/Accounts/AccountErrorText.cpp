#include "InHouseLibrary/Accounts/AccountErrorText.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Storage/Remote/SshSession.h"

#include <libssh2.h>

QString accountErrorText(const Error &error) {
    const bool isWrongLogin = error.is(UrlErrorDomain, UrlError::UserAuthenticationRequired) ||
                              error.is(UrlErrorDomain, UrlError::UserCancelledAuthentication) ||
                              error.is(SshErrorDomain, LIBSSH2_ERROR_AUTHENTICATION_FAILED);
    return isWrongLogin ? localizedText(QStringLiteral("Account-WrongLogin")) : error.localizedDescription();
}
