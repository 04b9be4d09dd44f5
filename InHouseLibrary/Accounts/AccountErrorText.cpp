#include "InHouseLibrary/Accounts/AccountErrorText.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Storage/Remote/CloudAccounts.h"
#include "InHouseLibrary/Storage/Remote/SshSession.h"
#include "Platform/Network/FtpTransfer.h"

#include <libssh2.h>

bool isWrongAccountLogin(const Error &error) {
    return error.is(UrlErrorDomain, UrlError::UserAuthenticationRequired) ||
           error.is(UrlErrorDomain, UrlError::UserCancelledAuthentication) ||
           error.is(SshErrorDomain, LIBSSH2_ERROR_AUTHENTICATION_FAILED);
}

bool isWrongAccountFolder(const Error &error) {
    return error.domain() == CocoaErrorDomain || error.domain() == SftpErrorDomain ||
           error.domain() == FtpErrorDomain;
}

QString accountErrorText(const Error &error) {
    return isWrongAccountLogin(error) && !error.userInfo().contains(CloudAccountIsNotLinkedKey)
               ? localizedText(QStringLiteral("Account-WrongLogin"))
               : error.localizedDescription();
}
