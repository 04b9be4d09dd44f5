/*
 * Keeps the account types by identifier and has the behavior they share: building an address from
 * an account and the reverse, checking an account against its server, and linking it. A
 * process-wide registry, guarded by its own mutex, holds the types and the linking in progress,
 * while each type guards its client key, secret, scopes and redirect address by its monitor. The
 * address functions feed validateAccount(), which reads the server, finds or makes the folder and
 * writes the real path back into the account. What differs between types comes from functions such
 * as schemeForAccount() and accountLinkerForAccount(), whose versions here answer with nothing.
 */
#include "InHouseLibrary/Accounts/KTACAccountType.h"

#include "InHouseLibrary/Accounts/CloudAccountTypes.h"
#include "InHouseLibrary/Accounts/KTACAccountLinker.h"
#include "InHouseLibrary/Accounts/LocalAccountTypes.h"
#include "InHouseLibrary/Accounts/ServerAccountTypes.h"
#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Storage/CloudServices.h"
#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "Platform/Kernel/Format.h"

namespace {
// The mutex guards both members. The linker is held weakly, so a linking outlasts linkAccount()
// only while something else keeps its linker alive.
struct Registry {
    std::mutex mutex;
    QHash<QString, KTACAccountType::Pointer> types;
    std::weak_ptr<KTACAccountLinker> currentLinker;

    Registry() {
        for (const auto &type : localAccountTypes() + serverAccountTypes() + cloudAccountTypes())
            types.insert(type->identifier(), type);
    }
};

// The object is never deleted, so types can still be looked up while other static objects are
// destroyed at exit.
Registry &registry() {
    static Registry &registry = *new Registry;
    return registry;
}

/// The parts of a path between its slashes, with one for each slash at an end.
QStringList componentsOf(const QString &normalizedPath) {
    // "/a/b/" gives "/", "a", "b", "/", four entries, while "/" alone gives one. validateAccount()
    // compares such counts, so both paths have to be normalized first.
    QStringList components = normalizedPath.split(u'/', Qt::SkipEmptyParts);
    if (components.isEmpty())
        return {u"/"_s};
    components.prepend(u"/"_s);
    components.append(u"/"_s);
    return components;
}
} // namespace

// A type with an identifier that is already there takes the place of the former one.
void KTACAccountType::registerAccountType(const Pointer &type) {
    const std::lock_guard lock(registry().mutex);
    registry().types.insert(type->identifier(), type);
}

// Answers a copy, so callers can go through the types and call them without holding the mutex.
QHash<QString, KTACAccountType::Pointer> KTACAccountType::allAccountTypes() {
    const std::lock_guard lock(registry().mutex);
    return registry().types;
}

QStringList KTACAccountType::allAccountTypeIdentifiers() {
    return allAccountTypes().keys();
}

KTACAccountType::Pointer KTACAccountType::accountTypeForIdentifier(const QString &identifier) {
    // Accounts stored under these two former identifiers get the type that serves them now. Null
    // for an identifier that isn't registered.
    const QString present = identifier == KTACAccountTypeIdentifieriDisk ? KTACAccountTypeIdentifierWebDAV
                            : identifier == KTACAccountTypeIdentifierSkyDrive
                                ? KTACAccountTypeIdentifierOneDrive
                                : identifier;
    return allAccountTypes().value(present);
}

QStringList KTACAccountType::userCreatableAccountTypeIdentifiers() {
    QStringList services;
    QStringList servers{
        KTACAccountTypeIdentifierFTP, KTACAccountTypeIdentifierSFTP, KTACAccountTypeIdentifierWebDAV};
    for (const CloudService &service : cloudServices()) {
        // Each service needs at least one account type. Its first goes to the front part of the
        // result, any others after the three server types: with A and B, A comes before FTP and B
        // after WebDAV.
        services += service.accountTypes.first();
        servers += service.accountTypes.mid(1);
    }
    return services + servers + QStringList{KTACAccountTypeIdentifierSecurityScopedURL};
}

QStringList KTACAccountType::allAccessGrantedAccountTypeIdentifiers() {
    const auto types = allAccountTypes();
    QStringList identifiers = userCreatableAccountTypeIdentifiers();
    identifiers.removeIf([&](const QString &identifier) {
        // The creatable identifiers are listed apart from the registry, so one may have no type;
        // it's dropped here.
        const Pointer type = types.value(identifier);
        return !type || !type->accessGranted();
    });
    return identifiers;
}

bool KTACAccountType::resumeLinkingHandlingOpenURL(const Url &url) {
    std::shared_ptr<KTACAccountLinker> linker;
    {
        // The mutex is released before the linker is called: it isn't recursive, and a linker that
        // starts another linking would wait for it forever. The strong pointer keeps the linker
        // alive during the call.
        const std::lock_guard lock(registry().mutex);
        linker = registry().currentLinker.lock();
    }
    return linker && linker->resumeLinkingHandlingOpenURL(url);
}

QString KTACAccountType::clientKey() const {
    const std::lock_guard lock(monitor());
    return m_clientKey;
}

// The inner block ends before the notice goes out, so that what it sets off runs without this
// lock. The secret and the scopes do the same.
void KTACAccountType::setClientKey(const QString &key) {
    {
        const std::lock_guard lock(monitor());
        m_clientKey = key;
    }
    keySecretScopesDidChange();
}

QString KTACAccountType::clientSecret() const {
    const std::lock_guard lock(monitor());
    return m_clientSecret;
}

void KTACAccountType::setClientSecret(const QString &secret) {
    {
        const std::lock_guard lock(monitor());
        m_clientSecret = secret;
    }
    keySecretScopesDidChange();
}

QStringList KTACAccountType::scopes() const {
    const std::lock_guard lock(monitor());
    return m_scopes;
}

void KTACAccountType::setScopes(const QStringList &scopes) {
    {
        const std::lock_guard lock(monitor());
        m_scopes = scopes;
    }
    keySecretScopesDidChange();
}

Url KTACAccountType::linkingRedirectURL() const {
    const std::lock_guard lock(monitor());
    return m_linkingRedirectURL;
}

void KTACAccountType::setLinkingRedirectURL(const Url &url) {
    const std::lock_guard lock(monitor());
    m_linkingRedirectURL = url;
}

// Where the type has no settable address, one stored in the account is ignored.
QString KTACAccountType::serverAddressForStringURLForAccount(const Account &account) const {
    return isServerAddressSettable() ? account->serverAddress().trimmed() : QString();
}

Url KTACAccountType::serviceURLForAccount(const Account &account) const {
    return Url::fromString(serviceStringURLForAccount(account, true));
}

Url KTACAccountType::baseServiceURLForAccount(const Account &account) const {
    return Url::fromString(serviceStringURLForAccount(account, false));
}

// User "ann", secret "x", server "host/dav/" and real path "docs" give the scheme, then
// "://ann:x@host/dav/docs/". Without a user name, the secret is left out as well.
QString KTACAccountType::serviceStringURLForAccount(const Account &account, bool withPath) const {
    // The server may have a folder, whose name the user has written as it is, or as it stands in an address.
    QString server =
        percentEncoded(serverAddressForStringURLForAccount(account), UrlCharacters::path + u"%[]"_s);
    // The normalized path brings its own slash at the start; both would make "//".
    if (server.endsWith(u'/'))
        server.chop(1);
    QString path = withPath ? account->realPath().trimmed() : QString();
    // The qualified call keeps to the plain rule, even for a type with a normalizePath() of its
    // own. An empty path becomes "/".
    path = KTACAccountType::normalizePath(path);
    QString login = KT_stringBySanitizingURLUser(account->username());
    if (!login.isEmpty()) {
        const auto credential = account->credential();
        const QString secret = credential ? credential->stringForValues() : QString();
        // Null means no secret. One that is empty but not null still adds the colon.
        if (!secret.isNull())
            login += u':' + KT_stringBySanitizingURLPassword(secret);
        login += u'@';
    }
    return format(
        "%@://%@%@%@", schemeForAccount(account), login, server, KT_stringBySanitizingURLPath(path));
}

QString KTACAccountType::schemeForAccount(const Account &) const {
    return u""_s;
}

KTACAccountType::Account KTACAccountType::accountForServiceURL(const Url &url) const {
    // There is no account yet, so every schemeForAccount() has to cope with null.
    return url && url.scheme() == schemeForAccount(nullptr) ? accountWithPartsOfServiceURL(url) : nullptr;
}

KTACAccountType::Account KTACAccountType::accountWithPartsOfServiceURL(const Url &url) const {
    const Account account = KTACAccount::accountWithAccountTypeIdentifier(identifier());
    const QString address = KT_absoluteStringWithoutCredentials(url);
    account->setServerAddress(address.mid(address.indexOf(u"://") + 3));
    account->setUsername(url.user());
    if (const QString password = url.password(); !password.isNull())
        account->setCredential(KTACAccountCredential::credentialWithString(password));
    return account;
}

std::shared_ptr<KTNSFileManager> KTACAccountType::fileManagerForAccount(const Account &) const {
    return nullptr;
}

// "docs" becomes "/docs/", and an empty path "/", not "//". Slashes within the path stay as they
// are.
QString KTACAccountType::normalizePath(const QString &path) const {
    QString normalized = path.startsWith(u'/') ? path : u'/' + path;
    if (!normalized.endsWith(u'/'))
        normalized += u'/';
    return normalized;
}

// True while the user has named a folder other than the root, but no real path has been found for
// it.
bool KTACAccountType::isFolderUnknown(const Account &account) const {
    return looksUpFolders() && account->realPath().isEmpty() &&
           normalizePath(account->displayedPath().trimmed()) != u"/"_s;
}

void KTACAccountType::removeSchemeOfServerAddress(const Account &account) {
    const QString address = account->serverAddress();
    if (const qsizetype scheme = address.indexOf(u"://"); scheme >= 0)
        account->setServerAddress(address.mid(scheme + 3));
}

// Checks the server first, then the folder, which is made when it's missing. The account is
// changed on the way: even after a failure, its server address has lost its scheme and its real
// path is the cleaned one.
bool KTACAccountType::validateAccount(const Account &account, const Progress &progress) const {
    removeSchemeOfServerAddress(account);
    const QString cleanedPath =
        KT_stringBySanitizingFilePathConvertingBackslashPath(account->displayedPath(), true);
    // Preliminary, as the user has written it. serviceURL() below needs it to build the address
    // that is looked up; the path that is found replaces it at the end.
    account->setRealPath(cleanedPath);
    if (progress->isCanceled()) {
        progress->progressFinished();
        return false;
    }
    const Url baseUrl = baseServiceURLForAccount(account);
    const auto files = fileManagerForChecking(account);
    // Stands for all that follows the first reading. From here on, each return has to go through
    // `end`, or this part would stay unfinished.
    const Progress waiting = progress->addSyncSubprogress();
    const Progress reading = KTNSProgress::downloadingURLProgress(baseUrl);
    progress->addSubprogress(reading);
    progress->setCancelable(true);
    const auto end = [&](bool isValid, const Error &error = {}) {
        if (isValid)
            waiting->setProgressFinishedWithError();
        else
            waiting->setProgressFailedWithError(error);
        return isValid;
    };
    if (!files || !baseUrl) {
        // No file manager gets to use this progress here, so it has to be ended by hand.
        reading->setProgressFailedWithError(Error::url(UrlError::BadURL));
        return end(false);
    }
    if (files->attributesOfItemAtURL(baseUrl, nullptr, reading).isEmpty())
        return end(false);
    // No folder is wanted, so the server's own address is enough and the real path stays empty.
    if (cleanedPath.isEmpty())
        return end(true);

    // Where file names aren't globally unique, an error here is let pass, and the check for
    // existence decides.
    Error listingError;
    Url folder = files->URLForURLWithDisplayNames(account->serviceURL(), true, &listingError);
    // By a name in the place of its identifier, the folder would never be found again.
    if (listingError && files->areFileNamesGloballyUnique())
        return end(false, listingError);
    if (folder.lastPathComponent() != u"/")
        folder = folder.deletingLastPathComponent().appendingPathComponent(folder.lastPathComponent());
    Error error;
    if (files->fileExistsAtURL(folder, &error)) {
        // The root has no name that could belong to a file, so its type isn't asked for.
        if (folder.pathComponents().size() < 2)
            return end(true);
        if (files->attributesOfItemAtURL(folder).value(FileAttribute::type) == FileAttribute::typeRegular)
            return end(false, Error(CocoaErrorDomain, CocoaError::FileWriteFileExists,
                                  localizedText(u"Account-FolderIsFile"_s)));
    } else {
        // "Not there" and "couldn't be told" both come as false. Only without an error is the
        // folder missing and may be made.
        if (error)
            return end(false, error);
        folder = files->urlForCreatingDirectoryAtURL(folder, true, {}, &error);
        if (!folder)
            return end(false, error);
    }
    // Without the folders that are part of the server's address.
    const QString folderPath = normalizePath(folder.path());
    const QStringList found = componentsOf(folderPath);
    const qsizetype wantedCount = componentsOf(normalizePath(cleanedPath)).size();
    // With "docs/a" wanted and "/dav/docs/a/" found, the counts are 4 and 5. mid(2, 2) takes
    // "docs" and "a", which gives "/docs/a/". The two entries for the outer slashes are the reason
    // for + 1 and - 2.
    account->setRealPath(
        found.size() > wantedCount
            ? normalizePath(found.mid(found.size() - wantedCount + 1, wantedCount - 2).join(u'/'))
            : folderPath);
    return end(true);
}

// Ties a credential to the client key it was made with, by the key's hash. The same hash changes
// nothing, a credential without one takes the present one, and another hash removes the
// credential, so the account has to be linked again. Answers whether the account was changed;
// storing it is up to the caller.
bool KTACAccountType::updateAccount(const Account &account) const {
    const QString key = clientKey();
    auto credential = account->credential();
    if (key.isNull() || !credential)
        return false;
    const QString hash = KT_md5HexString(key);
    if (credential->clientId == hash)
        return false;
    if (credential->clientId.isNull()) {
        credential->clientId = hash;
        account->setCredential(credential);
    } else {
        account->setCredential({});
    }
    return true;
}

bool KTACAccountType::isAccountLinked(const Account &account) const {
    const auto credential = account->credential();
    return credential && credential->isValid();
}

void KTACAccountType::linkAccount(const Account &account,
    const std::shared_ptr<ViewController> &presentingController, const Completion &completion) const {
    const auto linker = accountLinkerForAccount(account);
    std::shared_ptr<KTACAccountLinker> former;
    {
        // Reading and replacing in one step makes sure that of two linkings started at once, the
        // later finds the earlier. A type without a linker clears the entry, which ends a former
        // linking too.
        const std::lock_guard lock(registry().mutex);
        former = registry().currentLinker.lock();
        registry().currentLinker = linker;
    }
    // The user's answer goes to one of them only.
    if (former)
        former->cancelLinking();
    if (linker)
        linker->presentLinkingControllerFromViewController(presentingController, completion);
    else if (completion)
        completion(false, {});
}

// Isn't entered as the current linking, so one that waits for the user's answer goes on.
void KTACAccountType::unlinkAccount(const Account &account, const Completion &completion) const {
    if (const auto linker = accountLinkerForAccount(account))
        linker->unlinkAccountCompletion(completion);
    else if (completion)
        completion(false, {});
}

// For a type that keeps this, linking and unlinking end at once with false and no error.
std::shared_ptr<KTACAccountLinker> KTACAccountType::accountLinkerForAccount(const Account &) const {
    return nullptr;
}
