#include "InHouseLibrary/Accounts/AccountErrorText.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Storage/Remote/CloudAccounts.h"
#include "InHouseLibrary/Storage/Remote/SshSession.h"
#include "Platform/Network/FtpTransfer.h"

#include <libssh2.h>
#include <libssh2_sftp.h>

namespace {
/// SSH servers say little. Null where there is nothing better.
QString textOfSftpError(qint64 code) {
    switch (code) {
    case LIBSSH2_FX_PERMISSION_DENIED:
    case LIBSSH2_FX_WRITE_PROTECT:
        return localizedText(u"Account-NoPermission"_s);
    case LIBSSH2_FX_FAILURE:
        return localizedText(u"Account-RefusedWithoutReason"_s);
    case LIBSSH2_FX_NO_SPACE_ON_FILESYSTEM:
    case LIBSSH2_FX_QUOTA_EXCEEDED:
        return localizedText(u"Account-ServerFull"_s);
    case LIBSSH2_FX_NOT_A_DIRECTORY:
        return localizedText(u"Account-FolderIsFile"_s);
    default:
        return {};
    }
}
} // namespace

bool isWrongAccountLogin(const Error &error) {
    return error.is(UrlErrorDomain, UrlError::UserAuthenticationRequired) ||
           error.is(UrlErrorDomain, UrlError::UserCancelledAuthentication) ||
           error.is(SshErrorDomain, LIBSSH2_ERROR_AUTHENTICATION_FAILED);
}

bool isWrongAccountFolder(const Error &error) {
    return error.domain() == CocoaErrorDomain || error.domain() == SftpErrorDomain ||
           error.domain() == FtpErrorDomain;
}

bool isUnreachedAccountServer(const Error &error) {
    static const QList<qint64> codes{UrlError::TimedOut, UrlError::CannotFindHost,
        UrlError::CannotConnectToHost, UrlError::NetworkConnectionLost, UrlError::DNSLookupFailed,
        UrlError::NotConnectedToInternet};
    return error.domain() == UrlErrorDomain && codes.contains(error.code());
}

QString accountErrorText(const Error &error) {
    if (isWrongAccountLogin(error) && !error.userInfo().contains(CloudAccountIsNotLinkedKey))
        return localizedText(u"Account-WrongLogin"_s);
    const QString text = error.domain() == SftpErrorDomain ? textOfSftpError(error.code()) : QString();
    return text.isNull() ? UserAlert::reasonOf(error) : text;
}
