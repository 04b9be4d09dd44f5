#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Storage/KTACAccountTypeIdentifiers.h"
#include "InHouseLibrary/Storage/KTNSURLSessionRestorationManager.h"

#include <mutex>

// Whose transfers these are, and how their services let them begin anew.

using Manager = KTNSURLSessionRestorationManager;

namespace {
/// The account's login goes into the address, as it stands there, and to the account's own server only.
Error logIn(HttpRequest *request, const Url &account) {
    const QString address = KT_absoluteStringWithoutCredentials(request->url);
    if (!isSameServer(request->url, account))
        return Error::url(UrlError::UserAuthenticationRequired);
    QString login = account.encodedUser();
    if (!account.encodedPassword().isNull())
        login += u':' + account.encodedPassword();
    if (!login.isEmpty())
        request->url = Url::fromString(QString(address).insert(address.indexOf(u"://") + 3, login + u'@'));
    return {};
}

struct Accounts {
    std::mutex mutex;
    Manager::AccountList list;
    QHash<QString, Manager::Authorizer> authorizers = {
        {KTNSURLSessionRestorationManagerRelatedClassWebDAV, logIn}};
};

Accounts &accounts() {
    static Accounts accounts;
    return accounts;
}

bool serves(const TransferAccount &account, const QString &typeIdentifier) {
    return account.typeIdentifier == typeIdentifier ||
           (account.typeIdentifier == KTACAccountTypeIdentifierSharePoint &&
               typeIdentifier == KTACAccountTypeIdentifierOneDrive);
}

/// Whether the address lies on the server, and below its folder if it names one.
bool isBelowServer(const Url &address, const QString &server) {
    const QStringList folders = server.split(u'/', Qt::SkipEmptyParts);
    if (folders.isEmpty())
        return true;
    const QString port = address.port() < 0 ? QString() : u':' + QString::number(address.port());
    if (folders.first().compare(address.encodedHost() + port, Qt::CaseInsensitive) != 0)
        return false;
    const QStringList path = address.path().split(u'/', Qt::SkipEmptyParts);
    for (qsizetype index = 1; index < folders.size(); ++index) {
        // As the user has written it, or as it came from an address.
        const QString &name = path.value(index - 1);
        if (folders[index] != name && percentDecoded(folders[index]) != name)
            return false;
    }
    return true;
}
} // namespace

QString Manager::accountTypeIdentifierForRelatedClassName(const QString &className) {
    static const QHash<QString, QString> identifiers = {
        {KTNSURLSessionRestorationManagerRelatedClassWebDAV, KTACAccountTypeIdentifierWebDAV},
        {KTNSURLSessionRestorationManagerRelatedClassDropbox, KTACAccountTypeIdentifierDropbox},
        {KTNSURLSessionRestorationManagerRelatedClassGoogleDriveSession,
            KTACAccountTypeIdentifierGoogleDrive},
        {KTNSURLSessionRestorationManagerRelatedClassOneDrive, KTACAccountTypeIdentifierOneDrive},
        {KTNSURLSessionRestorationManagerRelatedClassBox, KTACAccountTypeIdentifierBox},
    };
    return identifiers.value(className);
}

std::shared_ptr<KTNSLogger> Manager::loggerForRelatedClassName(const QString &className) {
    return className == KTNSURLSessionRestorationManagerRelatedClassWebDAV ? KTNSURLDownload::logger()
                                                                           : nullptr;
}

void Manager::setAccountList(AccountList list) {
    const std::lock_guard lock(accounts().mutex);
    accounts().list = std::move(list);
}

std::optional<TransferAccount> Manager::account() const {
    AccountList list;
    {
        const std::lock_guard lock(accounts().mutex);
        list = accounts().list;
    }
    const QString type = accountTypeIdentifierForRelatedClassName(m_relatedClassName);
    if (!list || type.isNull())
        return {};
    for (const TransferAccount &account : list())
        if (account.username == m_userIdentifier && serves(account, type) &&
            isBelowServer(m_remoteURL, account.serverAddress))
            return account;
    return {};
}

std::optional<TransferAccount> Manager::accountForSessionIdentifier(const QString &identifier) {
    Manager transfer;
    transfer.setValuesForSessionIdentifier(identifier);
    return transfer.account();
}

Url Manager::serviceURLForSessionIdentifier(const QString &identifier) {
    Manager transfer;
    transfer.setValuesForSessionIdentifier(identifier);
    const auto account = transfer.account();
    return account ? KT_URLReplacingPath(account->serviceURL, transfer.m_remoteURL.path().mid(1)) : Url();
}

void Manager::setAuthorizer(const QString &relatedClassName, Authorizer authorizer) {
    const std::lock_guard lock(accounts().mutex);
    accounts().authorizers[relatedClassName] = std::move(authorizer);
}

Error Manager::authorize(HttpRequest *request, const Url &account) const {
    Authorizer authorizer;
    {
        const std::lock_guard lock(accounts().mutex);
        authorizer = accounts().authorizers.value(m_relatedClassName);
    }
    return authorizer ? authorizer(request, account) : Error::url(UrlError::UserAuthenticationRequired);
}
