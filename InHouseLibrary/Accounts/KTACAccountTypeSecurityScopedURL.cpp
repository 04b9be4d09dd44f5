#include "InHouseLibrary/Accounts/KTACAccountTypeSecurityScopedURL.h"

#include "InHouseLibrary/Accounts/KTACAccountLinkerSecurityScopedURL.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Values/KTNSBase64.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerSecurityScopedURL.h"
#include "InHouseLibrary/Storage/Local/PickedFolder.h"

QString KTACAccountTypeSecurityScopedURL::name() const {
    return localizedText(u"App-Files"_s);
}

QString KTACAccountTypeSecurityScopedURL::serverAddressForStringURLForAccount(const Account &account) const {
    return account->serverAddress();
}

bool KTACAccountTypeSecurityScopedURL::isAccountLinked(const Account &account) const {
    return !account->serverAddress().isEmpty();
}

QString KTACAccountTypeSecurityScopedURL::serverAddressForFolder(const Url &folder, Error *error) {
    const QByteArray bookmark = bookmarkForFolder(folder, error);
    return bookmark.isEmpty() ? QString() : KT_stringBySanitizingURLHost(KTNSBase64::encode(bookmark));
}

bool KTACAccountTypeSecurityScopedURL::updateAccount(const Account &account) const {
    const QString address = account->serverAddress();
    if (address.isEmpty())
        return false;
    bool isStale = false;
    const Url folder = folderOfBookmark(KTNSBase64::decode(percentDecoded(address)), &isStale);
    const QString renewed = folder && isStale ? serverAddressForFolder(folder) : QString();
    if (!renewed.isNull())
        account->setServerAddress(renewed);
    return KTACAccountType::updateAccount(account) || !renewed.isNull();
}

std::shared_ptr<KTNSFileManager> KTACAccountTypeSecurityScopedURL::fileManagerForAccount(
    const Account &) const {
    return KTNSFileManagerSecurityScopedURL::defaultManager();
}

std::shared_ptr<KTACAccountLinker> KTACAccountTypeSecurityScopedURL::accountLinkerForAccount(
    const Account &account) const {
    return make<KTACAccountLinkerSecurityScopedURL>(account);
}
