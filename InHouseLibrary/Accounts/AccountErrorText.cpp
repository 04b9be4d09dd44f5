#include "InHouseLibrary/Accounts/AccountErrorText.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Storage/Remote/SshSession.h"

#include <libssh2.h>

bool isWrongAccountLogin(const Error &error) {
    return error.is(UrlErrorDomain, UrlError::UserAuthenticationRequired) ||
           error.is(UrlErrorDomain, UrlError::UserCancelledAuthentication) ||
           error.is(SshErrorDomain, LIBSSH2_ERROR_AUTHENTICATION_FAILED);
}

QString accountErrorText(const Error &error) {
    return isWrongAccountLogin(error) ? localizedText(QStringLiteral("Account-WrongLogin"))
                                      : error.localizedDescription();
}
