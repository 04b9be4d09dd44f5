#include "InHouseLibrary/Accounts/KTACAccountTypeOneDrive.h"

#include "InHouseLibrary/Accounts/StoredCloudAccounts.h"
#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerOneDrive.h"

#include <QJsonDocument>
#include <QUuid>

namespace {
const QString authorityKey = KTACAccountTypeOneDriveAccountOptionAuthorityURLStringKey;
const QString endPointKey = KTACAccountTypeOneDriveAccountOptionAPIEndPointURLStringKey;
const QString allDrivesKey = KTACAccountTypeOneDriveAccountOptionMultipleDrivesKey;
const QString scheme = u"onedrive"_s;

const QStringList allDrivesScopes = {
    u"Files.ReadWrite.All"_s, u"Sites.ReadWrite.All"_s, u"Group.ReadWrite.All"_s, u"User.ReadWrite.All"_s};

/// Of the user's own drive, as the first components of a service URL's path.
QStringList ownDrive(bool isGraph) {
    return isGraph ? QStringList{u"users"_s, u"me"_s, u"drive"_s} : QStringList{u"drive"_s};
}

QString withoutUser(const QString &address) {
    return KT_URLSettingUser(Url::fromString(address), {}, {}).toString();
}

/// As users enter it.
QString withScheme(const QString &address) {
    const QString text = address.trimmed();
    return text.isEmpty() || text.contains(u"://") ? text : u"https://"_s + text;
}

/// What the service's answer to a sign-in says of the user.
QString userIn(const QVariantMap &answer) {
    const QByteArray claims = answer.value(u"id_token"_s).toByteArray().split('.').value(1);
    return QJsonDocument::fromJson(QByteArray::fromBase64(claims, QByteArray::Base64UrlEncoding))
        .toVariant()
        .toMap()
        .value(u"sub"_s)
        .toString();
}
} // namespace

KTACAccountTypeOneDrive::KTACAccountTypeOneDrive(const QString &identifier)
    : CloudAccountType({.identifier = identifier, .scheme = scheme, .version = 3}) {}

QStringList KTACAccountTypeOneDrive::scopes() const {
    const QStringList set = CloudAccountType::scopes();
    return set.isEmpty() ? allDrivesScopes.first(1) : set;
}

std::shared_ptr<KTNSFileManager> KTACAccountTypeOneDrive::fileManagerForAccount(
    const Account &account) const {
    return KTNSFileManagerOneDrive::defaultManagerForUserId(account->username());
}

QString KTACAccountTypeOneDrive::serverAddressForStringURLForAccount(const Account &account) const {
    const QVariantMap options = account->options();
    // A ":" would part a port from the host.
    const QString server =
        percentEncoded(options.value(endPointKey).toString().trimmed(), UrlCharacters::unreserved);
    if (options.value(allDrivesKey).toBool())
        return server;
    const bool isGraph = KTNSFileManagerOneDrive::isEndPointInFileManagerURLGraphRoot(
        Url::fromString(scheme + "://" + server));
    return server + u'/' + ownDrive(isGraph).join(u'/');
}

KTACAccountType::Account KTACAccountTypeOneDrive::accountForServiceURL(const Url &url) const {
    const Account account = CloudAccountType::accountForServiceURL(url);
    if (!account)
        return nullptr;
    QVariantMap options;
    if (const QString endPoint = url.host(); !endPoint.isEmpty())
        options.insert(endPointKey, endPoint);
    const auto credential = account->credential();
    const QString authority = withoutUser(credential ? credential->stringURL : QString());
    if (!Url::fromString(authority).host().isEmpty())
        options.insert(authorityKey, authority);
    const QStringList own = ownDrive(KTNSFileManagerOneDrive::isEndPointInFileManagerURLGraphRoot(url));
    if (url.pathComponents().mid(1, own.size()) != own)
        options.insert(allDrivesKey, true);
    account->setOptions(options);
    return account;
}

KTACAccountType::Pointer KTACAccountTypeOneDrive::typeForServiceURL(const Url &url) {
    if (url.scheme() != scheme)
        return nullptr;
    const Account stored = StoredCloudAccounts::storedAccount(*KTACAccountStore::sharedStore(), url);
    return stored ? stored->accountType() : accountTypeForIdentifier(KTACAccountTypeIdentifierOneDrive);
}

bool KTACAccountTypeOneDrive::validateAccount(const Account &account, const Progress &progress) const {
    QVariantMap options = account->options();
    for (const QString &key : {authorityKey, endPointKey})
        if (options.contains(key))
            options[key] = withScheme(options[key].toString());
    account->setOptions(options);
    const Url authority = Url::fromString(options.value(authorityKey).toString());
    if (auto credential = account->credential(); credential && !authority.host().isEmpty()) {
        const QString user = userOfCredential(*credential);
        credential->stringURL =
            (user.isEmpty() ? authority : KT_URLSettingUser(authority, user, {})).toString();
        account->setCredential(credential);
    }
    return CloudAccountType::validateAccount(account, progress);
}

QString KTACAccountTypeOneDrive::userOfCredential(const KTACAccountCredential &credential) const {
    return Url::fromString(credential.stringURL).user();
}

QString KTACAccountTypeOneDrive::endPointWithVersion(const QString &endPoint) {
    const QString path = Url::fromString(endPoint).path();
    if (path.contains(u"v1.0") || path.contains(u"_api/v2.0"))
        return endPoint;
    const QString host = Url::fromString(endPoint).host().toLower();
    const bool isGraph = !host.endsWith(u"sharepoint.com") &&
                         (host.contains(u"graph.microsoft.") || host.contains(u"microsoftgraph."));
    return endPoint + (endPoint.endsWith(u'/') ? "" : "/") + (isGraph ? "v1.0" : "_api/v2.0");
}

bool KTACAccountTypeOneDrive::findAddresses(
    const Account &account, QVariantMap *addresses, Error *error) const {
    const QVariantMap options = account->options();
    const auto credential = account->credential();
    QString authority = withoutUser(credential ? credential->stringURL : QString());
    if (Url::fromString(authority).host().isEmpty())
        authority = options.value(authorityKey).toString();
    const auto add = [&](const char *name, const QString &address) {
        const Url url = Url::fromString(withScheme(address));
        if (url.host().isEmpty())
            return true;
        // The login goes there.
        if (!isSafeServer(url))
            return fail(error, Error(UrlErrorDomain, UrlError::SecureConnectionFailed,
                                   localizedText(u"Account-AddressNotSecure"_s)));
        QString text = url.toString();
        while (text.endsWith(u'/'))
            text.chop(1);
        addresses->insert(QString::fromLatin1(name), text);
        return true;
    };
    const QString endPoint = withScheme(options.value(endPointKey).toString());
    return add("authority", authority) &&
           add("api", endPoint.isEmpty() ? QString() : endPointWithVersion(endPoint));
}

std::optional<BrowserSignIn::Service> KTACAccountTypeOneDrive::signInForAccount(
    const Account &account, Error *error) const {
    auto service = CloudAccountType::signInForAccount(account, error);
    if (!service)
        return std::nullopt;
    if (account->options().value(allDrivesKey).toBool())
        service->keys.scopes = allDrivesScopes;
    // To learn who it is, and to stay signed in.
    service->keys.scopes += {u"openid"_s, u"offline_access"_s};
    // The service knows programs on this machine by this name only.
    if (!linkingRedirectURL())
        service->comingBack.place.host = u"localhost"_s;
    return service;
}

std::optional<KTACAccountCredential> KTACAccountTypeOneDrive::credentialForSignIn(
    const Account &account, const CloudLogin &login, const QVariantMap &answer, Error *error) const {
    auto credential = CloudAccountType::credentialForSignIn(account, login, answer, error);
    QString authority = withScheme(account->options().value(authorityKey).toString());
    if (authority.isEmpty())
        authority = u"https://"_s;
    QString user = userIn(answer);
    if (user.isEmpty())
        user = QUuid::createUuid().toString(QUuid::WithoutBraces);
    credential->stringURL = KT_URLSettingUser(Url::fromString(authority), user, {}).toString();
    return credential;
}

QString KTACAccountTypeSharePoint::clientKey() const {
    const QString own = KTACAccountTypeOneDrive::clientKey();
    return own.isNull() ? m_oneDrive->clientKey() : own;
}

Url KTACAccountTypeSharePoint::linkingRedirectURL() const {
    const Url own = KTACAccountTypeOneDrive::linkingRedirectURL();
    return own ? own : m_oneDrive->linkingRedirectURL();
}

QStringList KTACAccountTypeSharePoint::scopes() const {
    const QStringList set = CloudAccountType::scopes();
    return set.isEmpty() ? allDrivesScopes : set;
}

QVariantList KTACAccountTypeSharePoint::settableOptions() const {
    const auto address = [](const char *title, const QString &key, const char *example) {
        return QVariantMap{{"Title", QString::fromLatin1(title)}, {"Key", key},
            {"Type", "PSTextFieldSpecifier"}, {"DefaultValue", ""}, {"Autocorrection", false},
            {"Autocapitalize", false}, {"UIKeyboardType", "UIKeyboardTypeURL"}, {"Placeholder", example}};
    };
    return {address("AuthorityURL", authorityKey, "https://login.microsoftonline.com/common"),
        address("APIEndPointURL", endPointKey, "https://graph.microsoft.com"),
        QVariantMap{{"Title", "ShowAllDrives"}, {"Key", allDrivesKey}, {"Type", "PSToggleSwitchSpecifier"},
            {"DefaultValue", true}}};
}
