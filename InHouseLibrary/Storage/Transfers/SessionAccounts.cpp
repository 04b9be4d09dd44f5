#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Storage/CloudServices.h"
#include "InHouseLibrary/Storage/KTACAccountTypeIdentifiers.h"
#include "InHouseLibrary/Storage/Transfers/KTNSURLSessionRestorationManager.h"

#include <QJsonDocument>
#include <QJsonObject>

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
    QList<TransferService> services = {{KTNSURLSessionRestorationManagerRelatedClassWebDAV,
        {KTACAccountTypeIdentifierWebDAV}, logIn, {}, KTNSURLDownload::logger()}};

    Accounts() {
        for (const CloudService &service : cloudServices())
            if (!service.transferClass.isNull())
                services.append({service.transferClass, service.accountTypes, {}, service.keysOfCreatedItem});
    }

    /// One of nothing for an unknown class.
    TransferService service(const QString &className) {
        const std::lock_guard lock(mutex);
        for (const TransferService &service : std::as_const(services))
            if (service.className == className)
                return service;
        return {};
    }
};

Accounts &accounts() {
    static auto &accounts = *new Accounts;
    return accounts;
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

void Manager::registerService(const TransferService &service) {
    const std::lock_guard lock(accounts().mutex);
    accounts().services.removeIf(
        [&](const TransferService &other) { return other.className == service.className; });
    accounts().services.append(service);
}

QString Manager::accountTypeIdentifierForRelatedClassName(const QString &className) {
    return accounts().service(className).accountTypeIdentifiers.value(0);
}

std::shared_ptr<KTNSLogger> Manager::loggerForRelatedClassName(const QString &className) {
    return accounts().service(className).logger;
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
    const QStringList types = accounts().service(m_relatedClassName).accountTypeIdentifiers;
    if (!list || types.isEmpty())
        return {};
    for (const TransferAccount &account : list())
        if (account.username == m_userIdentifier && types.contains(account.typeIdentifier) &&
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

Error Manager::authorize(HttpRequest *request, const Url &account) const {
    const auto authorizer = accounts().service(m_relatedClassName).authorizer;
    return authorizer ? authorizer(request, account) : Error::url(UrlError::UserAuthenticationRequired);
}

void Manager::processDownloadedData(const QByteArray &data) {
    const QStringList keys = accounts().service(m_relatedClassName).keysOfCreatedItem;
    if (m_type != BackgroundTransfer::Upload || keys.isEmpty())
        return;
    QJsonValue value = QJsonDocument::fromJson(data).object();
    for (const QString &key : keys)
        value = value[key];
    const std::lock_guard lock(monitor());
    if (const QString identifier = value.toString(); !identifier.isEmpty())
        m_remoteURL = KT_URLByReplacingLastPathComponent(m_remoteURL, identifier);
}
