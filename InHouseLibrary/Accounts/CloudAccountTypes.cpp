/*
 * Describes how single cloud services depart from CloudAccountType: where the login sits in the
 * credential, which file manager serves an account and what a sign-in's answer must contain. The
 * types are made by cloudAccountTypes; startCloudAccounts then goes through the registered ones,
 * gives them their keys from the settings and finally shares the stored accounts. Reading and
 * writing a login are overridden as a pair where the layout differs, and have to stay each other's
 * inverse.
 */
#include "InHouseLibrary/Accounts/CloudAccountTypes.h"

#include "InHouseLibrary/Accounts/KTACAccountTypeEvernote.h"
#include "InHouseLibrary/Accounts/KTACAccountTypeOneDrive.h"
#include "InHouseLibrary/Accounts/StoredCloudAccounts.h"
#include "InHouseLibrary/Foundation/Application/KTLibrarySettings.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerBox.h"
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerDropbox.h"
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerGoogleDrive.h"

namespace {
/// The credential's address is the service's number for the user.
class KTACAccountTypeDropbox : public CloudAccountType {
public:
    // Version 2 is still accepted beside the present 3, so the methods below have to tell the two
    // layouts apart.
    KTACAccountTypeDropbox()
        : CloudAccountType({.identifier = KTACAccountTypeIdentifierDropbox,
              .scheme = u"dropbox"_s,
              .version = 3,
              .oldestVersion = 2,
              .needsSecret = true,
              .searchType = 1}) {}
    std::shared_ptr<KTNSFileManager> fileManagerForAccount(const Account &account) const override {
        return KTNSFileManagerDropbox::defaultManagerForUserId(account->username());
    }
    // In version 2 the refresh token's field holds the user's number, as userOfCredential reads
    // it, so it must not be passed on as a token.
    std::optional<CloudLogin> loginOfCredential(const KTACAccountCredential &credential) const override {
        auto login = CloudAccountType::loginOfCredential(credential);
        // Tokens of that time are never renewed.
        if (login && isSecondVersion(credential))
            login->refreshToken = QString();
        return login;
    }
    QString userOfCredential(const KTACAccountCredential &credential) const override {
        return isSecondVersion(credential) ? credential.refreshToken : credential.stringURL;
    }
    // Giving up becomes an empty error. Others get the linker's domain with code 0 and keep the
    // reason as the underlying error.
    Error errorOfSignIn(const Error &reason) const override {
        return reason.isCancelled()
                   ? Error()
                   : Error(KTACAccountLinkerDropboxErrorDomain, 0, reason.localizedDescription())
                         .withUnderlying(reason);
    }
    std::optional<KTACAccountCredential> credentialForSignIn(const Account &account, const CloudLogin &login,
        const QVariantMap &answer, Error *error) const override {
        auto credential = CloudAccountType::credentialForSignIn(account, login, answer, error);
        // The base class's method returns a credential in every case, which the dereference relies
        // on. An answer without "uid" leaves the user empty.
        credential->stringURL = answer.value(u"uid"_s).toString();
        return credential;
    }

private:
    static bool isSecondVersion(const KTACAccountCredential &credential) {
        return credential.version == u"2";
    }
};

/// The credential's password holds the whole login.
class KTACAccountTypeGoogleDrive : public CloudAccountType {
public:
    // Without an oldestVersion of its own, that is 1 as well, so "1" is the only number that
    // counts as Present.
    KTACAccountTypeGoogleDrive()
        : CloudAccountType({.identifier = KTACAccountTypeIdentifierGoogleDrive,
              .scheme = u"googledrive"_s,
              .version = 1}) {}
    std::shared_ptr<KTNSFileManager> fileManagerForAccount(const Account &) const override {
        return KTNSFileManagerGoogleDrive::defaultManager();
    }
    // The full scope is asked for only while none have been set; startCloudAccounts sets narrower
    // ones.
    QStringList scopes() const override {
        const QStringList set = CloudAccountType::scopes();
        return set.isEmpty() ? QStringList{u"openid"_s, u"profile"_s, fullScope} : set;
    }
    // The password is itself a credential written as text, and its token is the one that counts.
    // The version is still read from the outer credential.
    std::optional<CloudLogin> loginOfCredential(const KTACAccountCredential &credential) const override {
        const auto login = KTACAccountCredential::credentialWithString(credential.password);
        return CloudAccountType::loginOfCredential(login);
    }
    // Packs the login into a fresh inner credential, so the outer one keeps its version and other
    // fields.
    KTACAccountCredential credentialWithLogin(
        KTACAccountCredential credential, const CloudLogin &login) const override {
        credential.password = CloudAccountType::credentialWithLogin({}, login).stringForValues();
        return credential;
    }
    std::optional<KTACAccountCredential> credentialForSignIn(const Account &account, const CloudLogin &login,
        const QVariantMap &answer, Error *error) const override {
        // The user may have taken the right to files out of those that were asked for.
        const QVariant granted = answer.value(u"scope"_s);
        // Split at the blanks to compare whole names: the full scope's text is also the beginning
        // of the file scope's, so a search in the joined text would confuse them. An answer
        // without "scope" is accepted, but an empty one is refused, as it contains neither.
        const QStringList scopes = granted.toString().split(u' ');
        if (!granted.isValid() || scopes.contains(fullScope) || scopes.contains(GoogleDriveFileScope))
            return CloudAccountType::credentialForSignIn(account, login, answer, error);
        fail(error, Error(KTACAccountTypeGoogleDriveErrorDomain, 1,
                        localizedText(u"Error-RequiredScopeNotAuthorized"_s)));
        return std::nullopt;
    }

private:
    static inline const QString fullScope = u"https://www.googleapis.com/auth/drive"_s;
};

// Has no version number: credentials without one are Present, and any number above 0 counts as
// Newer.
class KTACAccountTypeBox : public CloudAccountType {
public:
    KTACAccountTypeBox()
        : CloudAccountType(
              {.identifier = KTACAccountTypeIdentifierBox, .scheme = u"box"_s, .needsSecret = true}) {}
    std::shared_ptr<KTNSFileManager> fileManagerForAccount(const Account &account) const override {
        return KTNSFileManagerBox::defaultManagerForUserId(account->username());
    }
};
} // namespace

// Each call makes new objects. SharePoint gets the same OneDrive object that is in the list, not a
// second one.
QList<KTACAccountType::Pointer> cloudAccountTypes() {
    const auto oneDrive = make<KTACAccountTypeOneDrive>();
    return {make<KTACAccountTypeDropbox>(), make<KTACAccountTypeGoogleDrive>(), make<KTACAccountTypeBox>(),
        make<KTACAccountTypeEvernote>(), oneDrive, make<KTACAccountTypeSharePoint>(oneDrive)};
}

void startCloudAccounts() {
    for (const KTACAccountType::Pointer &type : KTACAccountType::allAccountTypes()) {
        // The key is the identifier without its blanks, followed by the setting's name: "A B"
        // would be looked up as "ABClientKey". An empty setting comes back as null, like a missing
        // one, so the type keeps what it has.
        const auto setting = [name = type->identifier().remove(u' ')](const char *what) {
            const QString value =
                KTLibrarySettings::sharedSettings().objectForKey(name + QLatin1String(what)).toString();
            return value.isEmpty() ? QString() : value;
        };
        if (const QString key = setting("ClientKey"); !key.isNull())
            type->setClientKey(key);
        if (const QString secret = setting("ClientSecret"); !secret.isNull())
            type->setClientSecret(secret);
        // Its scheme later decides in signInForAccount how the browser comes back.
        if (const QString address = setting("RedirectURL"); !address.isNull())
            type->setLinkingRedirectURL(Url::fromString(address));
    }
    // Replaces the fallback in scopes(), so that users are asked for the program's own files and
    // not for the whole drive.
    if (const auto drive = KTACAccountType::accountTypeForIdentifier(KTACAccountTypeIdentifierGoogleDrive))
        drive->setScopes({u"openid"_s, u"profile"_s, GoogleDriveFileScope});
    // Comes last, when the types already have their keys and scopes.
    CloudAccounts::setShared(std::make_shared<StoredCloudAccounts>(KTACAccountStore::sharedStore()));
}
