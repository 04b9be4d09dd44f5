/*
 * Holds the program's one account provider behind a mutex and reads the client keys of account
 * types from the library's settings.
 */
#include "InHouseLibrary/Storage/Remote/CloudAccounts.h"

#include "InHouseLibrary/Foundation/Application/KTLibrarySettings.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"

#include <mutex>

namespace {
struct Shared {
    std::mutex mutex;
    std::shared_ptr<CloudAccounts> accounts;
};

Shared &theShared() {
    // Never destroyed, so a thread that still runs while the program exits finds the mutex alive.
    static auto &shared = *new Shared;
    return shared;
}
} // namespace

Error accountNotLinkedError() {
    return Error::url(UrlError::UserAuthenticationRequired, localizedText(u"Account-NotLinked"_s))
        .withUserInfo(CloudAccountIsNotLinkedKey, true);
}

std::shared_ptr<CloudAccounts> CloudAccounts::shared() {
    // The caller gets its own reference, so the provider lives on even if another is set
    // meanwhile.
    const std::lock_guard lock(theShared().mutex);
    return theShared().accounts;
}

void CloudAccounts::setShared(const std::shared_ptr<CloudAccounts> &accounts) {
    const std::lock_guard lock(theShared().mutex);
    theShared().accounts = accounts;
}

CloudKeys CloudAccounts::keysForAccountType(const QString &identifier) const {
    // Spaces are dropped from the type's name: "Google Drive" is looked up as
    // "GoogleDriveClientKey" and "GoogleDriveClientSecret".
    const auto setting = [name = QString(identifier).remove(u' ')](const char *suffix) {
        return KTLibrarySettings::sharedSettings().objectForKey(name + QLatin1String(suffix)).toString();
    };
    return {setting("ClientKey"), setting("ClientSecret"), {}};
}
