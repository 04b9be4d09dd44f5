/*
 * Hands the transfer manager a function that lists the accounts, then has it restore its sessions
 * once the credentials can be read. With no sessions to restore and no need for passwords, the
 * credentials aren't loaded at all. Otherwise loading them comes first, and after a failed load a
 * timer looks again until no account's credential is pending.
 */
#include "InHouseLibrary/Accounts/AccountTransfers.h"

#include "InHouseLibrary/Accounts/KTACAccountStore.h"
#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Storage/Transfers/KTNSURLSessionRestorationManager.h"
#include "Platform/Kernel/MainLoop.h"

namespace {
using Transfers = KTNSURLSessionRestorationManager;

// Leaves out accounts without a type, as there would be no identifier to give for them.
QList<TransferAccount> transferAccounts() {
    QList<TransferAccount> accounts;
    for (const auto &account : KTACAccountStore::sharedStore()->accounts())
        if (const auto type = account->accountType())
            accounts << TransferAccount{
                type->identifier(), account->username(), account->serverAddress(), account->serviceURL()};
    return accounts;
}

/// Doesn't ask the user again.
void resumeOnceUnlocked(const std::function<void()> &completion) {
    constexpr double interval = 10;
    MainLoop::shared()
        .after(interval,
            [completion] {
                // Asked anew each time, so accounts that came or went meanwhile count. One pending
                // credential means another interval; with no accounts the restoration starts.
                const auto accounts = KTACAccountStore::sharedStore()->accounts();
                if (std::ranges::any_of(accounts, &KTACAccount::isCredentialPending))
                    resumeOnceUnlocked(completion);
                else
                    Transfers::restoreSessionsWithCompletionHandler(completion);
            })
        .release();
}
} // namespace

void resumeAccountTransfers(bool needsPasswords, const std::function<void()> &completion) {
    // Set before either way to the restoration, which can then find the accounts.
    Transfers::setAccountList(transferAccounts);
    // Only then the user may be asked to unlock the passwords.
    if (!needsPasswords && Transfers::sessionIdentifiers().isEmpty())
        return Transfers::restoreSessionsWithCompletionHandler(completion);
    KTACAccountStore::sharedStore()->loadCredentials([completion](bool areLoaded, const Error &) {
        if (areLoaded)
            Transfers::restoreSessionsWithCompletionHandler(completion);
        else
            resumeOnceUnlocked(completion);
    });
}
