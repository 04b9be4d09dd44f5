/*
 * Turns linked accounts into dictionaries for another device, and dictionaries back into a new
 * list, with one test for both directions and with the changes left to updateAccount() and
 * replaceAccounts().
 */
#include "InHouseLibrary/Accounts/KTACAccountStore.h"
#include "InHouseLibrary/Accounts/KTACAccountType.h"

namespace {
/// Whether another device can be linked by the same credentials.
bool isTransferable(const KTACAccount::Pointer &account) {
    const auto type = account->accountType();
    return type && type->identifier() != KTACAccountTypeIdentifierSecurityScopedURL &&
           KTACAccountType::userCreatableAccountTypeIdentifiers().contains(type->identifier()) &&
           account->isLinked();
}
} // namespace

QVariantList KTACAccountStore::dictionariesForAccountsIncludingLinkTransferring(
    bool includesLinkTransferring, bool unlinkLinkTransferring, bool withCredentials, Error *error) {
    QVariantList dictionaries;
    for (const auto &account : accounts()) {
        // This doesn't end the loop: the caller may get an error together with the dictionaries of
        // other accounts.
        if (account->isCredentialPending())
            fail(error, Error::cocoa(CocoaError::FileReadNoPermission));
        if (!isTransferable(account))
            continue;
        const bool moves = account->accountType()->identifier() == KTACAccountTypeIdentifierBox;
        if (moves && !includesLinkTransferring)
            continue;
        dictionaries << account->dictionaryForValuesWithCredential(withCredentials);
        if (moves && unlinkLinkTransferring && withCredentials) {
            // The dictionary already has the credential. A copy is emptied, so that the listed
            // account keeps its own until the change is stored.
            const auto unlinked = account->copy();
            unlinked->setCredential({});
            updateAccount(unlinked);
        }
    }
    return dictionaries;
}

qsizetype KTACAccountStore::setAccountsFromDictionaries(
    const QVariantList &dictionaries, const Completion &completion) {
    QList<KTACAccount::Pointer> linked;
    for (const QVariant &dictionary : dictionaries) {
        const auto account = KTACAccount::accountWithDictionary(dictionary.toMap());
        // May take away a credential made with another client key; the test below then leaves the
        // account out.
        if (const auto type = account->accountType())
            type->updateAccount(account);
        if (isTransferable(account))
            linked << account;
    }
    // With an empty list, this would remove all accounts. Then 0 is the sole answer, as the
    // completion isn't called.
    if (!linked.isEmpty())
        replaceAccounts(
            linked, [](const KTACAccount &) { return false; }, completion);
    return linked.size();
}
