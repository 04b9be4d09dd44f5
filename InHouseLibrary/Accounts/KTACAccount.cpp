/*
 * Keeps an account's values behind a monitor, reads and writes them as a dictionary, and leaves to
 * the account's type what depends on the service, such as addresses, linking and validation. Some
 * methods call setters while they hold the monitor, so it has to allow the same thread in again.
 * Calls to the type for linking, validation and addresses are made without holding it, and an
 * account without a type gets a neutral answer or an error. Of the two paths, the displayed one is
 * for the user, while an empty real one can mean that the folder still has to be looked up.
 */
#include "InHouseLibrary/Accounts/KTACAccount.h"

#include "InHouseLibrary/Accounts/KTACAccountTypeOneDrive.h"
#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "Platform/Interface/ViewController.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/Values.h"

#include <QUuid>

// If no type is found, the identifier is lost here; only reading from a dictionary keeps an
// unknown one.
KTACAccount::Pointer KTACAccount::accountWithAccountTypeIdentifier(const QString &identifier) {
    const Pointer account = make<KTACAccount>();
    account->setAccountType(KTACAccountType::accountTypeForIdentifier(identifier));
    return account;
}

KTACAccount::Pointer KTACAccount::accountWithDictionary(const QVariantMap &dictionary) {
    return make<KTACAccount>(dictionary);
}

// OneDrive's own lookup goes first. After it the order of the identifiers decides, as the first
// type that accepts the address wins; identifiers without a type are passed over.
KTACAccount::Pointer KTACAccount::accountForServiceURL(const Url &url) {
    if (const auto type = KTACAccountTypeOneDrive::typeForServiceURL(url))
        return type->accountForServiceURL(url);
    const auto types = KTACAccountType::allAccountTypes();
    for (const QString &identifier : KTACAccountType::allAccountTypeIdentifiers())
        if (const auto type = types.value(identifier))
            if (const Pointer account = type->accountForServiceURL(url))
                return account;
    return nullptr;
}

KTACAccount::Pointer KTACAccount::copy() const {
    const Pointer copy = make<KTACAccount>();
    const std::lock_guard lock(monitor());
    // Includes the identifier, so the copy has the original's and not a new one.
    copy->m_values = m_values;
    return copy;
}

void KTACAccount::init() {
    m_values.identifier = QUuid::createUuid().toString(QUuid::WithoutBraces).toUpper();
}

void KTACAccount::init(const QVariantMap &dictionary) {
    // First makes a new identifier, which stays when the dictionary has none.
    init();
    setValuesUsingDictionary(dictionary);
}

void KTACAccount::setValuesUsingDictionary(const QVariantMap &dictionary) {
    // A value that isn't text counts as missing and gives null. Below, null means "not there",
    // while an empty text is a value.
    const auto text = [&](const QString &key) {
        const QVariant value = dictionary.value(key);
        return isText(value) ? value.toString() : QString();
    };
    const std::lock_guard lock(monitor());
    if (const QString identifier = text(KTACAccountKeyIdentifier); !identifier.isNull())
        m_values.identifier = identifier;
    setAccountType(KTACAccountType::accountTypeForIdentifier(text(KTACAccountKeyType)));
    // Has to follow setAccountType, which clears the unknown name. Keeping the name lets
    // dictionaryForValuesWithCredential write it back unchanged.
    if (!m_values.accountType)
        m_values.unknownType = text(KTACAccountKeyType);
    m_values.title = text(KTACAccountKeyTitle);
    m_values.serverAddress = text(KTACAccountKeyServerAddress);
    m_values.displayedPath = text(KTACAccountKeyDisplayedPath);
    m_values.realPath = text(KTACAccountKeyRealPath);
    if (m_values.realPath.isNull())
        m_values.realPath = text(KTACAccountKeyRealPathLegacyEvernote);
    // An empty one hasn't been looked up yet. Nor has a name where a service wants an identifier.
    const auto &type = m_values.accountType;
    // With nothing but a displayed path "Notes", a type that needs linking and looks up folders
    // gets an empty real path, and others get "Notes". A real path that is there but isn't text
    // also counts as not looked up.
    const bool isUnknown = dictionary.contains(KTACAccountKeyRealPath) ||
                           (type && type->requiresLinking() && type->looksUpFolders());
    if (m_values.realPath.isNull())
        m_values.realPath = isUnknown ? u""_s : m_values.displayedPath;
    // The counterpart to writing: the displayed path is left out of the dictionary when it equals
    // the real one.
    if (m_values.displayedPath.isNull())
        m_values.displayedPath = m_values.realPath;
    m_values.username = text(KTACAccountKeyUser);
    // Without a password in the dictionary the account keeps its credential, and a pending one
    // stays pending.
    if (const QString credential = text(KTACAccountKeyPassword); !credential.isNull())
        setCredential(KTACAccountCredential::credentialWithString(credential));
    m_values.validateCertificate =
        booleanOf(dictionary.value(KTACAccountKeyValidateCertificate)).value_or(false);
    if (const QVariant options = dictionary.value(KTACAccountKeyOptions); isMap(options))
        m_values.options = options.toMap();
    m_values.useSecureConnection =
        booleanOf(dictionary.value(KTACAccountKeyUseSecureConnection)).value_or(false);
    // An assumption about a connection that isn't secure would mean nothing, so it is dropped.
    m_values.isSecureConnectionAssumed =
        m_values.useSecureConnection &&
        booleanOf(dictionary.value(KTACAccountKeySecureConnectionAssumed)).value_or(false);
    // True when missing, unlike the other flags. Writing follows the same defaults and stores only
    // what departs from them.
    m_values.isEditable = booleanOf(dictionary.value(KTACAccountKeyEditable)).value_or(true);
}

QVariantMap KTACAccount::dictionaryForValuesWithCredential(bool withCredential) const {
    const std::lock_guard lock(monitor());
    QVariantMap dictionary;
    // Leaves out null but writes empty texts, so that an empty real path is still known as not
    // looked up when it is read again.
    const auto add = [&](const QString &key, const QString &value) {
        if (!value.isNull())
            dictionary.insert(key, value);
    };
    add(KTACAccountKeyIdentifier, m_values.identifier);
    // An unknown type's name goes out as it came in, so storing the account doesn't lose it.
    add(KTACAccountKeyType, m_values.accountType ? m_values.accountType->identifier() : m_values.unknownType);
    add(KTACAccountKeyTitle, m_values.title);
    add(KTACAccountKeyServerAddress, m_values.serverAddress);
    if (m_values.displayedPath != m_values.realPath)
        add(KTACAccountKeyDisplayedPath, m_values.displayedPath);
    add(KTACAccountKeyRealPath, m_values.realPath);
    add(KTACAccountKeyUser, m_values.username);
    if (withCredential && m_values.credential)
        add(KTACAccountKeyPassword, m_values.credential->stringForValues());
    if (m_values.validateCertificate)
        dictionary.insert(KTACAccountKeyValidateCertificate, true);
    if (!m_values.options.isEmpty())
        dictionary.insert(KTACAccountKeyOptions, m_values.options);
    if (m_values.useSecureConnection)
        dictionary.insert(KTACAccountKeyUseSecureConnection, true);
    if (m_values.isSecureConnectionAssumed)
        dictionary.insert(KTACAccountKeySecureConnectionAssumed, true);
    if (!m_values.isEditable)
        dictionary.insert(KTACAccountKeyEditable, false);
    return dictionary;
}

// Clears the unknown name even when the type is null, so a caller who wants to keep one has to set
// it afterwards.
void KTACAccount::setAccountType(const std::shared_ptr<KTACAccountType> &type) {
    const std::lock_guard lock(monitor());
    m_values.accountType = type;
    m_values.unknownType = QString();
}

// Ends the waiting even when there is no credential to set: from then on the account simply has
// none.
void KTACAccount::setCredential(const std::optional<KTACAccountCredential> &credential) {
    const std::lock_guard lock(monitor());
    m_values.credential = credential;
    m_values.isCredentialPending = false;
}

// Tells an account whose credential can't be read yet from one that has none.
void KTACAccount::setCredentialPending() {
    const std::lock_guard lock(monitor());
    m_values.credential.reset();
    m_values.isCredentialPending = true;
}

// The test and the change happen under one lock, so a credential that was set while the stored one
// was being read isn't overwritten by it.
void KTACAccount::setPendingCredential(const std::optional<KTACAccountCredential> &credential) {
    const std::lock_guard lock(monitor());
    if (m_values.isCredentialPending)
        setCredential(credential);
}

// Whoever sets this has decided it, so it no longer counts as assumed, whichever value it gets.
void KTACAccount::setUseSecureConnection(bool isSecure) {
    const std::lock_guard lock(monitor());
    m_values.useSecureConnection = isSecure;
    m_values.isSecureConnectionAssumed = false;
}

void KTACAccount::assumeSecureConnection() {
    const std::lock_guard lock(monitor());
    m_values.useSecureConnection = m_values.isSecureConnectionAssumed = true;
}

// Passing on the plain flag alone would turn the other account's assumption into a decision.
void KTACAccount::takeConnectionOf(const KTACAccount &other) {
    if (other.isSecureConnectionAssumed())
        assumeSecureConnection();
    else
        setUseSecureConnection(other.useSecureConnection());
}

Url KTACAccount::serviceURL() const {
    const auto type = accountType();
    return type ? type->serviceURLForAccount(self()) : Url();
}

bool KTACAccount::isLinked() const {
    const auto type = accountType();
    return type && type->isAccountLinked(self());
}

quint64 KTACAccount::searchType() const {
    const auto type = accountType();
    return type ? type->searchTypeForAccount(self()) : 0;
}

// Does nothing once there is a type. The address and the connection are replaced by what the found
// type has made of them; the user and the credential are replaced only if the address contained
// them, so those entered separately remain.
void KTACAccount::takeTypeFromServerAddress() {
    if (accountType() || serverAddress().isEmpty())
        return;
    const Pointer found = accountForServiceURL(Url::fromString(serverAddress()));
    if (!found)
        return;
    setAccountType(found->accountType());
    setServerAddress(found->serverAddress());
    setUseSecureConnection(found->useSecureConnection());
    if (!found->username().isNull())
        setUsername(found->username());
    if (found->credential())
        setCredential(found->credential());
}

// The type may come from the address first, and what that changes stays even if the validation
// then fails.
bool KTACAccount::validateAccount(const std::shared_ptr<KTNSProgress> &progress) {
    takeTypeFromServerAddress();
    const auto type = accountType();
    // A caller without a progress gets one made here, so errors have somewhere to go.
    const auto shown = progress ? progress : KTNSProgress::progress();
    if (type)
        return type->validateAccount(sharedFrom(this), shown);
    shown->setProgressFailedWithError(Error::url(UrlError::UnsupportedURL));
    return false;
}

bool KTACAccount::isFolderUnknown() const {
    const auto type = accountType();
    return type && type->isFolderUnknown(self());
}

bool KTACAccount::findFolder(Error *error) {
    if (!isFolderUnknown())
        return true;
    // Validates a copy, so a failure leaves this account as it was. Of what the validation
    // changes, only the real path and the options are taken over.
    const Pointer checked = copy();
    const auto check = std::make_shared<KTNSProgress>();
    if (!checked->validateAccount(check))
        return fail(error, check->error());
    setRealPath(checked->realPath());
    // Such as the server's key.
    setOptions(checked->options());
    return true;
}

bool KTACAccount::isFolderUnchecked() const {
    const auto type = accountType();
    // The check puts it between slashes. Whoever looks it up has found it.
    const QString path = realPath();
    // "Notes" is unchecked and "/Notes/" is checked. An empty path has nothing to check and gives
    // false.
    return type && !type->looksUpFolders() && !path.isEmpty() && !path.endsWith(u'/');
}

// Without a type the path stays as it is, since the type does the normalizing.
void KTACAccount::setFolderChecked() {
    // As the service URL has it: without the blanks at its ends, and the same when several say so at once.
    if (const auto type = accountType())
        setRealPath(type->normalizePath(realPath().trimmed()));
}

// The displayed path stays as the user gave it. The real one loses its slashes at the end,
// "Notes//" becoming "Notes", so that isFolderUnchecked sees it as unchecked. For types that look
// up folders it becomes empty, as what was found for the former name no longer applies.
void KTACAccount::nameFolder(const QString &path) {
    const auto type = accountType();
    setDisplayedPath(path);
    QString named = KT_stringBySanitizingFilePathConvertingBackslashPath(path, true);
    while (named.endsWith(u'/'))
        named.chop(1);
    setRealPath(type && type->looksUpFolders() ? u""_s : named);
}

// Without a type the completion is called before this returns, with false and no error. The type
// gets a shared pointer, with which it can keep the account alive while the user signs in.
void KTACAccount::linkAccountPresentingController(
    const std::shared_ptr<ViewController> &controller, const Completion &completion) {
    if (const auto type = accountType())
        type->linkAccount(sharedFrom(this), controller, completion);
    else if (completion)
        completion(false, {});
}

void KTACAccount::unlinkAccountCompletion(const Completion &completion) {
    if (const auto type = accountType())
        type->unlinkAccount(sharedFrom(this), completion);
    else if (completion)
        completion(false, {});
}

QString KTACAccount::description() const {
    const auto type = accountType();
    const QString address = serverAddress();
    // The server appears only where the type lets it be set, and then without the passwords that
    // an address can contain. The credential is left out altogether.
    const bool showsServer = type && type->isServerAddressSettable() && !address.isEmpty();
    return format("<%@ %p; user=%@; type=%@;%@>", u"KTACAccount"_s, this, username(),
        type ? type->identifier() : QString(),
        showsServer ? format(" server=%@;", KT_stringRemovingHTTPPasswords(address)) : QString());
}
