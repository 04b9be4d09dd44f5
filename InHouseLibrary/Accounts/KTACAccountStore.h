#pragma once

#include "InHouseLibrary/Accounts/KTACAccount.h"
#include "Platform/Settings/Secrets.h"

class Defaults;

inline const QString KTACAccountStoreUserDefaultsKey = u"KTACAccountStore"_s;
inline const QString KTACAccountStoreLegacyUserDefaultsKey = u"FTPServersArray"_s;

/// The list of all storage accounts, in the user's order. Each has a title of its own. May be used from any
/// thread.
///
/// The list is among the settings, what signs in among the user's secrets, which may have to be unlocked
/// first. The main thread never waits for that: the list is there at once, with accounts whose credential is
/// pending, and the credentials follow in the same objects. On other threads, the functions that answer
/// accounts wait for them, and try again when they couldn't be reached before.
///
/// Changes happen one after the other, in the background. The list shows a change once it is stored, with its
/// password; a change that can't be stored leaves the list as it was, and its completion has the error.
/// Completions come on the main thread.
class KTACAccountStore : public Object {
public:
    using Pointer = std::shared_ptr<KTACAccountStore>;
    using Completion = KTACAccount::Completion;

    static const Pointer &sharedStore();
    /// Null stands for those of the application. Others have to outlive this object, which ends all its work
    /// first.
    void init(Defaults *defaults = nullptr, Secrets *secrets = nullptr);
    ~KTACAccountStore() override;

    QList<KTACAccount::Pointer> accounts();
    /// Null when there is none.
    KTACAccount::Pointer accountWithIdentifier(const QString &identifier);
    /// The account whose folder is nearest around the address, with the same user.
    KTACAccount::Pointer accountWithServiceURL(const Url &url);

    /// Reads the credentials, unless that is done. Wait for it before an account is edited or used, or its
    /// link is shown. Fails while the user's secrets can't be reached; asking again tries again.
    void loadCredentials(const Completion &completion = {});

    // The list takes the very object.

    /// Where it is, or at the end for a new one.
    void saveAccount(const KTACAccount::Pointer &account, const Completion &completion = {});
    void saveAccount(
        const KTACAccount::Pointer &account, qsizetype atIndex, const Completion &completion = {});
    /// An account that isn't there any more isn't made again; that fails without an error.
    void updateAccount(const KTACAccount::Pointer &account, const Completion &completion = {});
    /// As KTACAccount::findFolder(), and keeps what the server has told.
    bool findFolder(const KTACAccount::Pointer &account, Error *error);
    /// Succeeds when all of them are stored; has the last error.
    void saveAccounts(const QList<KTACAccount::Pointer> &accounts, const Completion &completion = {});
    /// Removes the account with the same identifier; where there is none, it fails without an error.
    void removeAccount(const KTACAccount::Pointer &account, const Completion &completion = {});
    /// One after the other, until one can't be removed.
    void removeAllAccounts(const Completion &completion = {});
    /// These come first, in their order; of all others, only those stay that `isKept` answers true for. None
    /// goes unless all of these are stored.
    void replaceAccounts(const QList<KTACAccount::Pointer> &accounts,
        const std::function<bool(const KTACAccount &)> &isKept, const Completion &completion = {});

    /// Changes the account's credential if it is the one that was in use, and answers whether it was.
    using Renewal = std::function<bool(KTACAccount &account)>;
    /// For credentials that services replace while they are used. All accounts are given to it in one step,
    /// and later those that are saved, which may be copies of a former state. Returns when the change is
    /// stored, except on the main thread, or when that takes long. While the user's secrets can't be reached,
    /// the change holds here, and storing it is tried again and again.
    void renewCredentials(const Renewal &renewal);

    // To take accounts to another device: those that are linked there by the same credentials. Not for the
    // main thread.

    /// A Box account is linked on one device at a time. It's left out unless it is to move there; to do so,
    /// it's unlinked here. Has an error when the credentials can't be read.
    QVariantList dictionariesForAccountsIncludingLinkTransferring(
        bool includesLinkTransferring, bool unlinkLinkTransferring, bool withCredentials, Error *error);
    /// Replaces all accounts by those of the dictionaries that are linked, unless there are none. Answers how
    /// many there are.
    qsizetype setAccountsFromDictionaries(
        const QVariantList &dictionaries, const Completion &completion = {});

private:
    struct Private;
    std::shared_ptr<Private> d;
};
