#include "InHouseLibrary/Accounts/AccountTransfers.h"

#include "InHouseLibrary/Accounts/KTACAccountStore.h"
#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Storage/Transfers/KTNSURLSessionRestorationManager.h"

namespace {
using Transfers = KTNSURLSessionRestorationManager;

QList<TransferAccount> transferAccounts() {
    QList<TransferAccount> accounts;
    for (const auto &account : KTACAccountStore::sharedStore()->accounts())
        if (const auto type = account->accountType())
            accounts << TransferAccount{
                type->identifier(), account->username(), account->serverAddress(), account->serviceURL()};
    return accounts;
}
} // namespace

void resumeAccountTransfers(const std::function<void()> &completion) {
    Transfers::setAccountList(transferAccounts);
    // Only then the user may be asked to unlock the passwords.
    if (Transfers::sessionIdentifiers().isEmpty())
        return Transfers::restoreSessionsWithCompletionHandler(completion);
    KTACAccountStore::sharedStore()->loadCredentials([completion](bool areLoaded, const Error &) {
        if (areLoaded)
            Transfers::restoreSessionsWithCompletionHandler(completion);
    });
}
