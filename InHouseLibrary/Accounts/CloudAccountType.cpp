/*
 * Does what the cloud services have in common: judges a stored credential by its version, turns it
 * into a login and back, and prepares the sign-in in the browser. Linking, updating and validating
 * all rest on formOf, so a credential has to be of the present form and hold a login before it is
 * used. A sign-in starts with signInForAccount and ends in credentialForSignIn, which stores the
 * login through the virtual credentialWithLogin, so a subclass can choose where the tokens go.
 */
#include "InHouseLibrary/Accounts/CloudAccountType.h"

#include "InHouseLibrary/Accounts/KTACAccountLinkerInBrowser.h"
#include "InHouseLibrary/Accounts/StoredCloudAccounts.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Storage/CloudServices.h"
#include "InHouseLibrary/Storage/Remote/CloudAccounts.h"

bool CloudAccountType::accessGranted() const {
    return ClassRegistry::shared().contains(cloudServiceOf(identifier()).clientClass) &&
           !clientKey().isEmpty() && (!m_service.needsSecret || !clientSecret().isEmpty());
}

KTACAccountType::Account CloudAccountType::accountForServiceURL(const Url &url) const {
    const Account account = KTACAccountType::accountForServiceURL(url);
    if (account)
        account->setServerAddress(u""_s);
    return account;
}

// With version 3 and oldestVersion 2, "2" and "3" are Present, "1" is Old and "4" is Newer. A
// version that isn't a number counts as Newer too, so updateAccount keeps the credential instead
// of removing it.
CloudAccountType::Form CloudAccountType::formOf(const KTACAccountCredential &credential) const {
    if (credential.version.isEmpty())
        return m_service.version == 0 ? Form::Present : Form::Old;
    bool isNumber = false;
    const int version = credential.version.toInt(&isNumber);
    return !isNumber || version > m_service.version ? Form::Newer
           : version < m_service.oldestVersion      ? Form::Old
                                                    : Form::Present;
}

// The access token alone decides; the refresh token and the date may be empty.
std::optional<CloudLogin> CloudAccountType::loginOfCredential(const KTACAccountCredential &credential) const {
    return credential.token.isEmpty() ? std::nullopt
                                      : std::optional(CloudLogin{credential.token, credential.refreshToken,
                                            credential.expirationDate});
}

// Works on a copy and sets just the login's three fields, so the version and the address survive a
// renewal.
KTACAccountCredential CloudAccountType::credentialWithLogin(
    KTACAccountCredential credential, const CloudLogin &login) const {
    credential.token = login.accessToken;
    credential.refreshToken = login.refreshToken;
    credential.expirationDate = login.expirationDate;
    return credential;
}

// The expiration date isn't looked at here: an expired token alone doesn't unlink the account.
bool CloudAccountType::isAccountLinked(const Account &account) const {
    const auto credential = account->credential();
    return credential && formOf(*credential) == Form::Present && loginOfCredential(*credential);
}

bool CloudAccountType::updateAccount(const Account &account) const {
    const auto credential = account->credential();
    if (!credential || formOf(*credential) == Form::Newer)
        return false;
    if (formOf(*credential) == Form::Present)
        return KTACAccountType::updateAccount(account);
    // An old credential isn't converted. Without it the account is no longer linked, and the user
    // has to sign in again.
    account->setCredential({});
    return true;
}

bool CloudAccountType::validateAccount(const Account &account, const Progress &progress) const {
    if (isAccountLinked(account)) {
        // Has a name so that it lasts until the base class's validation has returned; a temporary
        // would be gone before that starts.
        const StoredCloudAccounts::Check check(account);
        return KTACAccountType::validateAccount(account, progress);
    }
    progress->setProgressFailedWithError(accountNotLinkedError());
    return false;
}

std::shared_ptr<KTACAccountLinker> CloudAccountType::accountLinkerForAccount(const Account &account) const {
    return make<KTACAccountLinkerInBrowser>(account);
}

std::optional<BrowserSignIn::Service> CloudAccountType::signInForAccount(
    const Account &account, Error *error) const {
    QVariantMap addresses;
    if (!findAddresses(account, &addresses, error))
        return std::nullopt;
    const auto client = ClassRegistry::shared().make<CloudClient>(cloudServiceOf(identifier()).clientClass);
    if (!client || !accessGranted()) {
        fail(error, Error::url(UrlError::ResourceUnavailable));
        return std::nullopt;
    }
    const CloudSignIn page = client->signIn(addresses);
    BrowserSignIn::Service service = {.address = page.address,
        .tokenAddress = page.tokenAddress,
        .keys = {clientKey(), clientSecret(), scopes()},
        .fields = page.fields,
        .takesProof = page.takesProof,
        .comingBack = {.farewell = localizedText(u"Account-SignedInInBrowser"_s),
            .notExpected = localizedText(u"Account-SignInNotExpected"_s)}};
    // An http address is split into host, port and path for the place to come back to; one with
    // another scheme is passed on whole. A port of -1 becomes 0 here, where the cast alone would
    // make it 65535.
    const Url comingBack = linkingRedirectURL();
    if (comingBack && comingBack.scheme() == u"http")
        service.comingBack.place = {comingBack.host(), static_cast<quint16>(std::max(comingBack.port(), 0)),
            comingBack.encodedPath()};
    else if (comingBack)
        service.returnAddress = comingBack.toString();
    return service;
}

std::optional<KTACAccountCredential> CloudAccountType::credentialForSignIn(
    const Account &, const CloudLogin &login, const QVariantMap &, Error *) const {
    KTACAccountCredential credential;
    // Services with version 0 leave it empty, which formOf takes as Present for them.
    if (m_service.version > 0)
        credential.version = QString::number(m_service.version);
    return credentialWithLogin(credential, login);
}
