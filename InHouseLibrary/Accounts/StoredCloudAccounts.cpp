/*
 * Finds the account behind a cloud service's URL and hands its addresses and login to the code
 * that talks to the service. A lookup first tries the accounts held by a living Check, then the
 * store, and at last asks KTACAccount for one that fits the URL. A login that was renewed or
 * withdrawn comes back through replaceLogin(), which finds its account by the former tokens. The
 * list of checks is shared by the whole process and has its own mutex.
 */
#include "InHouseLibrary/Accounts/StoredCloudAccounts.h"

#include "InHouseLibrary/Accounts/CloudAccountType.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"

namespace {
using Account = KTACAccount::Pointer;

// Null for a null account and for one of another kind of service, so callers need to test just the
// result.
std::shared_ptr<CloudAccountType> cloudTypeOf(const Account &account) {
    return account ? std::dynamic_pointer_cast<CloudAccountType>(account->accountType()) : nullptr;
}

// Empty without a credential; storedAccount() then goes by the account's name instead.
QString userAtService(const CloudAccountType &type, const std::optional<KTACAccountCredential> &credential) {
    return credential ? type.userOfCredential(*credential) : QString();
}

// An account checked twice at once is listed twice, and each Check takes out one entry.
struct Checks {
    std::mutex mutex;
    QList<Account> accounts;
};

// Not deleted, so that a Check that ends while the process exits still finds its mutex.
Checks &checks() {
    static Checks &checks = *new Checks;
    return checks;
}

/// The account that is being checked with just this login.
Account checkedAccount(const Url &url) {
    const std::lock_guard lock(checks().mutex);
    for (const Account &account : std::as_const(checks().accounts)) {
        const auto credential = account->credential();
        // The URL carries the whole credential as its password, so both texts have to be equal.
        if (credential && credential->stringForValues() == url.password() &&
            account->username() == url.user())
            return account;
    }
    return nullptr;
}
} // namespace

StoredCloudAccounts::Check::Check(const KTACAccount::Pointer &account)
    : m_account(account) {
    const std::lock_guard lock(checks().mutex);
    checks().accounts << account;
}

StoredCloudAccounts::Check::~Check() {
    const std::lock_guard lock(checks().mutex);
    checks().accounts.removeOne(m_account);
}

// The service's own user decides where both sides have one, otherwise the name does. With a URL
// for "Work" whose credential is of user 7, an account "Home" of user 7 is remembered, but a later
// "Work" of user 7 still wins.
Account StoredCloudAccounts::storedAccount(KTACAccountStore &store, const Url &url) {
    std::optional<KTACAccountCredential> given;
    if (const QString text = url.password(); !text.isNull())
        given = KTACAccountCredential::credentialWithString(text);
    Account other;
    for (const Account &account : store.accounts()) {
        const auto type = cloudTypeOf(account);
        if (!type || type->schemeForAccount(account) != url.scheme() ||
            type->baseServiceURLForAccount(account).host() != url.host())
            continue;
        const QString wanted = userAtService(*type, given);
        const QString found = userAtService(*type, account->credential());
        const bool isSameName = account->username() == url.user();
        // The name is the user's own, and may have been given to another one since.
        const bool isKnown = !wanted.isEmpty() && !found.isEmpty();
        if (isKnown ? wanted != found : !isSameName)
            continue;
        if (isSameName)
            return account;
        if (!other)
            other = account;
    }
    return other;
}

CloudAccount StoredCloudAccounts::accountWithServiceURL(const Url &url) const {
    Account account = checkedAccount(url);
    // Stays null for an account being checked, whose result therefore has no identifier.
    const Account stored = account ? nullptr : storedAccount(*m_store, url);
    if (!account)
        account = stored ? stored : KTACAccount::accountForServiceURL(url);
    const auto type = cloudTypeOf(account);
    if (!type)
        return {};
    CloudAccount result = {.accountType = type->identifier()};
    if (stored)
        result.identifier = stored->username() + u'@' + type->baseServiceURLForAccount(stored).host();
    // A credential that is still out of reach is reported as an error, so that the account doesn't
    // pass for one without a login. The login below counts on isLinked() to mean that there is a
    // credential.
    if (account->isCredentialPending())
        result.error = Error(CocoaErrorDomain, CocoaError::FileReadNoPermission,
            localizedText(u"Account-KeyringUnreachable"_s));
    else if (type->findAddresses(account, &result.addresses, &result.error) && account->isLinked())
        result.login = type->loginOfCredential(*account->credential());
    return result;
}

void StoredCloudAccounts::replaceLogin(const CloudLogin &former, const std::optional<CloudLogin> &login) {
    m_store->renewCredentials([former, login](KTACAccount &account) {
        const auto type = std::dynamic_pointer_cast<CloudAccountType>(account.accountType());
        const auto credential = account.credential();
        const auto present = type && credential ? type->loginOfCredential(*credential) : std::nullopt;
        // Both tokens have to match: an account that was linked anew in the meantime keeps its
        // newer login.
        if (!present || present->accessToken != former.accessToken ||
            present->refreshToken != former.refreshToken)
            return false;
        // Without a new login the account loses its credential.
        account.setCredential(
            login ? std::optional(type->credentialWithLogin(*credential, *login)) : std::nullopt);
        return true;
    });
}

CloudKeys StoredCloudAccounts::keysForAccountType(const QString &identifier) const {
    const auto type = KTACAccountType::accountTypeForIdentifier(identifier);
    return type ? CloudKeys{type->clientKey(), type->clientSecret(), type->scopes()} : CloudKeys();
}
