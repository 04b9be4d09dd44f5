/*
 * Sorts the errors of account servers into kinds, whichever protocol they come from, and finds the
 * text that the user gets for them. The predicates go by the error's domain, code, details and
 * text. accountFolderError instead looks at the account's folder, and may replace an error by one
 * that tells more. The code and the mark that it puts into the new error are what the predicates
 * then go by, so it has to run before them.
 */
#include "InHouseLibrary/Accounts/AccountErrorText.h"

#include "InHouseLibrary/Accounts/AccountQuestion.h"
#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "InHouseLibrary/Storage/Local/PickedFolder.h"
#include "InHouseLibrary/Storage/Remote/CloudAccounts.h"
#include "InHouseLibrary/Storage/Remote/SshSession.h"
#include "InHouseLibrary/Storage/Transfers/KTNSURLDownload.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Network/FtpTransfer.h"
#include "Platform/Network/HttpTransfer.h"
#include "Platform/Network/PlainAnswer.h"

#include <QRegularExpression>

#include <libssh2.h>
#include <libssh2_sftp.h>

namespace {
const QString folderGoneKey = u"AccountFolderGone"_s;

/// SSH servers say little. Null where there is nothing better.
QString textOfSftpError(qint64 code) {
    // Null, not an empty text, makes accountErrorText fall back to the error's own reason.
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

/// Whether a folder on this device has no room, though the memos' disk may have some.
bool isOtherDiskFull(const KTACAccount::Pointer &account, const Error &error) {
    const auto type = account->accountType();
    if (!error.is(CocoaErrorDomain, CocoaError::FileWriteOutOfSpace) || !type ||
        type->identifier() != KTACAccountTypeIdentifierSecurityScopedURL)
        return false;
    // A bookmark that gives no folder leads to false, so that the error isn't replaced on this
    // ground.
    const Url folder = bookmarkedFolderOfServiceURL(account->serviceURL());
    return folder && !FileManager::defaultManager().areOnOneVolume(folder.path(), Containers::home());
}

/// Whether the server sends those who come to another one, which gets no password.
bool hasMoved(const Error &error) {
    return error.userInfo().contains(HttpNewAddressKey);
}
} // namespace

bool isWrongAccountLogin(const Error &error) {
    // A server that has moved may refuse the login merely because the password wasn't sent on; a
    // new password wouldn't help.
    if (hasMoved(error))
        return false;
    return error.is(UrlErrorDomain, UrlError::UserAuthenticationRequired) ||
           error.is(UrlErrorDomain, UrlError::UserCancelledAuthentication) ||
           error.is(SshErrorDomain, LIBSSH2_ERROR_AUTHENTICATION_FAILED);
}

bool isWrongAccountFolder(const Error &error) {
    return error.domain() == CocoaErrorDomain || error.domain() == SftpErrorDomain ||
           error.domain() == FtpErrorDomain;
}

bool isDemandForTls(const Error &error) {
    // They have no code for it that all of them use.
    static const QRegularExpression words(
        u"\\b(TLS|SSL|encryption|encrypted)\\b"_s, QRegularExpression::CaseInsensitiveOption);
    // Whole words only, in upper or lower case: `SSL/TLS required` matches, `TLSv1` doesn't.
    return error.domain() == FtpErrorDomain && error.localizedDescription().contains(words);
}

bool isUntrustedCertificate(const Error &error) {
    return error.is(UrlErrorDomain, UrlError::ServerCertificateUntrusted) ||
           error.is(UrlErrorDomain, UrlError::ServerCertificateHasUnknownRoot);
}

Error accountFolderError(const KTACAccount::Pointer &account, const Error &error) {
    if (isOtherDiskFull(account, error))
        return Error(
            CocoaErrorDomain, CocoaError::FileWriteOutOfSpace, localizedText(u"Account-FolderFull"_s))
            .withUnderlying(error);
    const bool isMissing = error.is(CocoaErrorDomain, CocoaError::FileNoSuchFile) ||
                           error.is(CocoaErrorDomain, CocoaError::FileReadNoSuchFile);
    // Other errors get no type and so no store, and cause no request.
    const auto type = isMissing ? account->accountType() : nullptr;
    const auto store = type ? type->fileManagerForAccount(account) : nullptr;
    Error problem;
    // Only a definite no counts. If the folder is there, just something in it is missing; if the
    // question itself fails, `problem` is set and nothing is known about the folder. Either way
    // the first error stays.
    if (!store || store->fileExistsAtURL(account->serviceURL(), &problem) || problem)
        return error;
    // It may be on a stick.
    if (type->identifier() == KTACAccountTypeIdentifierSecurityScopedURL)
        return Error(UrlErrorDomain, UrlError::CannotConnectToHost,
            format(localizedText(u"Account-FolderAway"_s), account->title()))
            .withUnderlying(error);
    const QString folder = account->displayedPath();
    const QString text = folder.isEmpty()
                             ? format(localizedText(u"Account-OwnFolderGone"_s), account->title())
                             : format(localizedText(u"Account-FolderGone"_s), folder, account->title());
    // The mark makes isAccountToBeChecked true; the code alone wouldn't do, as a missing file
    // below the folder has it too. A folder on this device, above, gets the code of an unreachable
    // host and no mark, and so counts for isUnreachedAccountServer.
    return Error(CocoaErrorDomain, CocoaError::FileNoSuchFile, text, {{folderGoneKey, true}})
        .withUnderlying(error);
}

bool isAccountToBeChecked(const Error &error) {
    return isWrongAccountLogin(error) || hasMoved(error) || AccountQuestion::ofError(error) ||
           isPlainAnswerToTls(error) || error.userInfo().contains(folderGoneKey);
}

bool isUnreachedAccountServer(const Error &error) {
    static const QList<qint64> codes{UrlError::TimedOut, UrlError::CannotFindHost,
        UrlError::CannotConnectToHost, UrlError::NetworkConnectionLost, UrlError::DNSLookupFailed,
        UrlError::NotConnectedToInternet};
    // The codes are compared only within their domain, as the same number may mean something else
    // in another.
    return error.domain() == UrlErrorDomain && codes.contains(error.code());
}

bool isAccountServerAway(const Error &error) {
    static const QList<qint64> codes{UrlError::SecureConnectionFailed, UrlError::ServerCertificateHasBadDate,
        UrlError::ServerCertificateUntrusted, UrlError::ServerCertificateHasUnknownRoot,
        UrlError::ServerCertificateNotYetValid, UrlError::CannotParseResponse};
    // With these codes something has answered, though not in the way that the account's server
    // should.
    const bool isForeign = error.domain() == UrlErrorDomain && codes.contains(error.code());
    return isUnreachedAccountServer(error) || isForeign || hasMoved(error) || AccountQuestion::ofError(error);
}

bool isBusyAccountServer(const Error &error) {
    // Too many requests; and what stands before a server that is off or being updated.
    static const QList<int> statuses{429, 502, 503, 504};
    // The status may be in the error or in the one that it wraps, one level down. Without a status
    // the value is 0, which isn't in the list.
    for (const Error &one : {error, error.underlying()})
        if (statuses.contains(one.userInfo().value(KTNSURLDownloadStatusKey).toInt()))
            return true;
    // Each kind of server has a code of its own for it.
    const QString text = accountErrorText(error);
    // Compares the translated texts, so that what accountErrorText puts into the same words counts
    // alike: LIBSSH2_FX_NO_SPACE_ON_FILESYSTEM and LIBSSH2_FX_QUOTA_EXCEEDED both read
    // `Account-ServerFull`. Another text for a full disk would have to be added here.
    return text == localizedText(u"Account-ServerFull"_s) || text == localizedText(u"Account-FolderFull"_s);
}

QString accountErrorText(const Error &error) {
    // From the special to the general: the first that fits decides, and the error's own reason
    // comes last.
    if (isUntrustedCertificate(error))
        return localizedText(u"Account-OwnCertificate"_s);
    if (isPlainAnswerToTls(error))
        return localizedText(u"Account-NoEncryption"_s);
    if (isDemandForTls(error))
        return localizedText(u"Account-NeedsEncryption"_s);
    if (hasMoved(error))
        return format(
            localizedText(u"Account-Moved"_s), error.userInfo().value(HttpNewAddressKey).toString());
    // With this key the error goes on to its own reason instead of the text about a wrong login.
    if (isWrongAccountLogin(error) && !error.userInfo().contains(CloudAccountIsNotLinkedKey))
        return localizedText(u"Account-WrongLogin"_s);
    const QString text = error.domain() == SftpErrorDomain ? textOfSftpError(error.code()) : QString();
    return text.isNull() ? UserAlert::reasonOf(error) : text;
}
