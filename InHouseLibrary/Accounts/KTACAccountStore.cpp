/*
 * Keeps the accounts in the settings and their credentials among the user's secrets. Changes run
 * one after another as jobs on a serial queue and report on the main loop, while readers copy the
 * list under a mutex. Accounts are known as soon as the settings are read; their credentials
 * follow in a job of their own and are pending until then. A change puts the secret in place
 * first, then writes the list, and only then removes secrets that the list no longer needs, so
 * that the stored list doesn't point to a secret that is gone.
 */
#include "InHouseLibrary/Accounts/KTACAccountStore.h"

#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Accounts/ServerAccountTypes.h"
#include "InHouseLibrary/Foundation/Addresses/KTNSKeychainUtilities.h"
#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Storage/KTACAccountTypeIdentifiers.h"
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerSFTP.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Settings/Defaults.h"

#include <condition_variable>
#include <limits>

namespace {
using Account = KTACAccount::Pointer;
using Slot = Secrets::Attributes;

// Larger than any index: save() appends a new account for it, and leaves a known one where it is.
constexpr qsizetype end = std::numeric_limits<qsizetype>::max();

/// The user may be asked to unlock the secrets, and may not be there.
constexpr double longestWaitSeconds = 10;

/// In the list, whether the account's credential lies among the secrets.
const QString hasSecretKey = u"HasSecret"_s;
/// Beside the list, where secrets lie that no account of it needs any more.
const QString unneededSlotsKey = u"KTACAccountStoreUnneededSecrets"_s;

// The delay doubles from one try to the next: 60, 120, 240, 480, then 600 seconds each time.
constexpr double firstRetrySeconds = 60, longestRetrySeconds = 600;

/// Its credential is only where it lies, for which nobody should have to unlock a keyring: the list has it.
bool isFolder(const KTACAccount &account) {
    const auto type = account.accountType();
    return type && type->identifier() == KTACAccountTypeIdentifierSecurityScopedURL;
}

/// Under what the account's credential is kept; empty for an account that has none, and for folders, unless
/// a former version has kept theirs.
Slot slotOf(const KTACAccount &account) {
    const auto type = account.accountType();
    if (!type || account.username().isEmpty() || (isFolder(account) && account.credential()))
        return {};
    Url url = account.serviceURL();
    if (!url) // What was entered as the server isn't one.
        url = Url::fromString(format("%@://%@", type->schemeForAccount(account.copy()),
            KT_stringBySanitizingURLHost(account.serverAddress())));
    // Made from the user name and the address, so changing either may move the credential to
    // another slot. storeCredential() watches for that.
    return KTNSKeychainUtilities::attributesOfUser(account.username(), url);
}

// Null without a credential. QString compares null and empty as equal, so both count as no secret.
QString secretOf(const KTACAccount &account) {
    const auto credential = account.credential();
    return credential ? credential->stringForValues() : QString();
}

/// The address of a folder, with its user.
Url normalized(const Url &url) {
    // Drops the password and makes the path end with a slash, so that "/memos" and "/memos/" give
    // the same key in accountWithServiceURL().
    const Url plain = KT_URLSettingUser(url, url.user(), {});
    return plain.hasFolderPath() ? plain : KT_URLReplacingPath(plain, plain.path() + u'/');
}

Error unreachable() {
    return Error(
        CocoaErrorDomain, CocoaError::FileReadNoPermission, localizedText(u"Account-KeyringUnreachable"_s));
}
} // namespace

/// All but the list's readers runs on the queue.
struct KTACAccountStore::Private {
    struct Stored {
        // Where the secret was last known to lie. When slotOf() gives something else, the secret
        // has to move.
        Slot slot;
        /// Nothing until it was read or written.
        std::optional<QString> secret;
        /// Whether it came with the list, where it stays until it lies among the secrets.
        bool isInList = false;
        /// Whether there was one when the list was written.
        bool isExpected = false;
    };

    Defaults *defaults = nullptr;
    Secrets *secrets = nullptr;
    const std::shared_ptr<DispatchQueue> queue = DispatchQueue::serial(u"KTACAccountStore"_s);
    std::mutex mutex;
    std::condition_variable readingEnded;
    // Guarded by the mutex.
    std::optional<QList<Account>> list;
    /// Jobs that read the credentials.
    int readingCount = 0;
    // Stays false while the settings can't be read, so that the next call of accounts() tries
    // again.
    bool hasBegunReading = false;
    // On the queue.
    /// What lies among the secrets, by the account's identifier.
    QHash<QString, Stored> stored;
    // Repairing linked accounts happens once in the life of the store, after their credentials are
    // there.
    bool isRepaired = false;
    /// Whether the list differs from the stored one.
    bool isChanged = false;
    // Kept for good, as an account saved later may be a copy from before the renewal; save() runs
    // them on it.
    QList<Renewal> renewals;
    /// Accounts whose credential has changed, but isn't stored.
    QSet<QString> unsaved;
    /// Where secrets lie that no account needs any more. They go once the list without them is written.
    QList<Slot> unneeded;
    // While this is false, the list on disk may be an older one that still needs the secrets in
    // unneeded, so clearUnneeded() leaves them alone.
    bool isListWritten = true;

    Secrets &keyring() const { return secrets ? *secrets : Secrets::shared(); }

    // Copies the list, but not the accounts: these are the shared objects, and a change to one is
    // seen by everyone who holds it.
    QList<Account> accounts() {
        const std::lock_guard lock(mutex);
        return list.value_or(QList<Account>());
    }

    void setAccounts(const QList<Account> &accounts) {
        const std::lock_guard lock(mutex);
        list = accounts;
    }

    QVariantList storedList() const {
        if (const QVariant stored = defaults->value(KTACAccountStoreUserDefaultsKey); stored.isValid())
            return stored.toList();
        const QVariant legacy = defaults->value(KTACAccountStoreLegacyUserDefaultsKey);
        if (legacy.isValid()) {
            // The old value has to go: writeList() stores no value for an empty list, and the old
            // accounts would then come back.
            defaults->set(KTACAccountStoreUserDefaultsKey, legacy);
            defaults->remove(KTACAccountStoreLegacyUserDefaultsKey);
        }
        return legacy.toList();
    }

    /// Answers whether it had to be changed.
    static bool makeTitleUnique(KTACAccount &account, const QList<Account> &others) {
        // The account's own entry doesn't count. With "Work" taken, the title becomes "Work 2",
        // then "Work 3"; an empty one becomes "2", "3" and so on.
        const auto isTaken = [&](const QString &title) {
            return title.isEmpty() || std::any_of(others.begin(), others.end(), [&](const Account &other) {
                return other->identifier() != account.identifier() && other->title() == title;
            });
        };
        const QString given = account.title();
        QString title = given;
        for (int number = 2; isTaken(title); ++number)
            title = given.isEmpty() ? QString::number(number) : format("%@ %ld", given, number);
        account.setTitle(title);
        return title != given;
    }

    /// With the mutex locked. While the settings can't be read there is no list: one that was begun anew
    /// would take its place.
    void readListIfNeeded() {
        if (list || !defaults->isFileRead())
            return;
        QList<Account> accounts;
        for (const QVariant &dictionary : storedList()) {
            const Account account = KTACAccount::accountWithDictionary(dictionary.toMap());
            const auto type = account->accountType();
            // Found out before updateAccount() may change the account, so that it tells where the
            // secret lies now.
            const Slot slot = slotOf(*account);
            stored.insert(account->identifier(), {slot, {}, account->credential().has_value(),
                                                     dictionary.toMap().value(hasSecretKey).toBool()});
            if (!account->credential() && !slot.isEmpty())
                account->setCredentialPending();
            // Accounts that need linking are repaired once they have their credentials.
            if (type && !type->requiresLinking())
                isChanged |= type->updateAccount(account);
            // Compares with the accounts before it only, so of two with the same title the first
            // keeps it.
            isChanged |= makeTitleUnique(*account, accounts);
            accounts << account;
        }
        list = accounts;
        // Left over from an earlier run that couldn't remove them; readCredentials() tries again.
        for (const QVariant &slot : defaults->array(unneededSlotsKey)) {
            unneeded.append(Slot());
            const QVariantMap attributes = slot.toMap();
            for (auto pair = attributes.begin(); pair != attributes.end(); ++pair)
                unneeded.last().insert(pair.key(), pair->toString());
        }
    }

    // Jobs that change accounts go through this first. Without the stored list they fail, instead
    // of writing one that lacks the accounts there.
    bool knowsList(Error *error) {
        if (!defaults->isFileRead())
            defaults->synchronize();
        const std::lock_guard lock(mutex);
        readListIfNeeded();
        return list || fail(error, Error(CocoaErrorDomain, CocoaError::FileReadUnknown,
                                       localizedText(u"Account-SettingsUnreadable"_s)));
    }

    /// Also removes the secrets that aren't needed any more.
    bool writeList() {
        QVariantList dictionaries;
        for (const Account &account : accounts()) {
            const Stored own = stored.value(account->identifier());
            // A credential that came with the list is written back to it until storeCredential()
            // has dealt with it. Otherwise a keyring that can't be reached would cost the user the
            // password.
            QVariantMap dictionary = account->dictionaryForValuesWithCredential(
                isFolder(*account) || (own.isInList && !own.secret));
            // A secret that was read or written speaks for itself. For one not read yet, what the
            // former list said is passed on.
            if (own.secret ? !own.secret->isEmpty() && !own.slot.isEmpty() : own.isExpected)
                dictionary.insert(hasSecretKey, true);
            dictionaries << dictionary;
        }
        defaults->set(
            KTACAccountStoreUserDefaultsKey, dictionaries.isEmpty() ? QVariant() : QVariant(dictionaries));
        // Goes to disk together with the list, so that a program ending before clearUnneeded()
        // still knows at its next start what to remove.
        storeUnneeded();
        isChanged = false;
        isListWritten = defaults->synchronize();
        clearUnneeded();
        return isListWritten;
    }

    void storeUnneeded() {
        QVariantList slots;
        for (const Slot &slot : std::as_const(unneeded)) {
            QVariantMap attributes;
            for (auto pair = slot.begin(); pair != slot.end(); ++pair)
                attributes.insert(pair.key(), pair.value());
            slots << attributes;
        }
        defaults->set(unneededSlotsKey, slots.isEmpty() ? QVariant() : QVariant(slots));
    }

    // Accounts with the same user on the same server have the same slot. With an empty identifier,
    // as from clearUnneeded(), no account is left out of the search.
    bool isUsedByOther(const Slot &slot, const QString &identifier) const {
        for (auto entry = stored.begin(); entry != stored.end(); ++entry)
            if (entry.key() != identifier && entry->slot == slot)
                return true;
        return false;
    }

    /// What can't be reached now goes later, at the next start at the latest.
    void clearUnneeded() {
        if (unneeded.isEmpty() || !isListWritten)
            return;
        // A slot that an account uses again is dropped from the list, too, without touching its
        // secret. No synchronize() follows here; should an old entry be read back, it is just
        // cleared once more.
        unneeded.removeIf([this](const Slot &slot) { return clear(slot, {}); });
        storeUnneeded();
    }

    /// Removes what is kept there unless another account needs it.
    bool clear(const Slot &slot, const QString &identifier) {
        // A secret that wasn't there in the first place also counts as removed. Only an
        // unreachable keyring makes this fail.
        return slot.isEmpty() || isUsedByOther(slot, identifier) ||
               keyring().remove(slot) != Secrets::Result::Unreachable;
    }

    /// Null when there is none. False when that can't be told.
    bool readSecret(const Slot &slot, bool isExpected, QString *secret) {
        QList<Secrets::Item> items;
        const Secrets::Result result = keyring().find(slot, &items);
        // A secret that is merely not in sight counts as missing if the list never spoke of one.
        // If it did, the answer stays open and the caller has to try later, as taking it for
        // missing would lose the credential.
        switch (result == Secrets::Result::NotInSight && !isExpected ? Secrets::Result::NotFound : result) {
        case Secrets::Result::Done:
            *secret = items.isEmpty() ? QString() : QString::fromUtf8(items.first().secret);
            return true;
        case Secrets::Result::NotFound:
            *secret = QString();
            return true;
        default:
            return false;
        }
    }

    bool readCredential(KTACAccount &account, const Slot &slot) {
        QString secret;
        const bool isExpected = stored.value(account.identifier()).isExpected;
        // On failure the account stays pending, so a later try can still read it. An empty slot
        // has nothing to read and ends the waiting without a credential.
        if (!slot.isEmpty() && !readSecret(slot, isExpected, &secret))
            return false;
        // For lists of former versions, which don't say so.
        isChanged |= !secret.isEmpty() && !isExpected;
        std::optional<KTACAccountCredential> credential;
        if (!secret.isNull())
            credential = KTACAccountCredential::credentialWithString(secret);
        // Changes nothing if someone has set a credential in the meantime. The next save then
        // finds that it differs from the secret noted below and stores it.
        account.setPendingCredential(credential);
        // Resets isInList and isExpected as well; from now on the secret alone tells writeList()
        // what to write.
        stored.insert(account.identifier(), {slot, secret});
        return true;
    }

    bool readCredentials(Error *error) {
        clearUnneeded();
        for (const Account &account : accounts()) {
            // Stops at the first secret that can't be reached. Accounts after it stay pending, and
            // accounts() starts another reading when a thread that may wait asks for them.
            if (account->isCredentialPending()) {
                if (!readCredential(*account, stored.value(account->identifier()).slot))
                    return fail(error, unreachable());
            } else if (account->credential() && !stored.value(account->identifier()).secret) {
                // The credential stands in the list itself.
                if (!storeCredential(*account))
                    return fail(error, unreachable());
                // Has the list written again, now that the credential needn't stand in it.
                isChanged = true;
            }
        }
        if (!std::exchange(isRepaired, true))
            for (const Account &account : accounts()) {
                const auto type = account->accountType();
                // Only accounts that the type has really changed are stored again.
                if (!type || !type->requiresLinking() || !type->updateAccount(account))
                    continue;
                if (!storeCredential(*account))
                    return fail(error, unreachable());
                isChanged = true;
            }
        if (isChanged)
            writeList();
        return true;
    }

    /// Puts the credential where it belongs.
    bool storeCredential(KTACAccount &account) {
        const Stored former = stored.value(account.identifier());
        const Slot slot = slotOf(account);
        // With the slot unchanged, the keyring isn't touched at all, so renaming such an account
        // needs no unlocking.
        if (account.isCredentialPending()) {
            // Whoever saves it has never seen the credential, which stays.
            if (slot == former.slot || former.slot.isEmpty())
                return true;
            // User or server has changed before the credential was seen. It is fetched from the
            // old slot here and put into the new one below.
            if (!readCredential(account, former.slot))
                return false;
        }
        const QString secret = secretOf(account);
        // A former secret of nothing, not read or written yet, differs from every text, so the
        // first time always gets through.
        if (slot != former.slot || secret != former.secret) {
            if (secret.isEmpty()) {
                if (!clear(slot, account.identifier()))
                    return false;
            } else if (!slot.isEmpty()) {
                if (keyring().put(slot, secret.toUtf8(), account.username()) != Secrets::Result::Done)
                    return false;
                shareCredential(slot, account);
            }
        }
        // Noted only after the keyring has taken it; after a failure the old entry stays, and the
        // next try sees the difference again.
        stored.insert(account.identifier(), {slot, secret});
        // As long as the old list may come back, so may the need for its credential.
        if (slot != former.slot && !former.slot.isEmpty())
            unneeded.append(former.slot);
        return true;
    }

    /// Other accounts with the same user on the same server have the same credential.
    void shareCredential(const Slot &slot, const KTACAccount &source) {
        for (const Account &account : accounts()) {
            Stored &own = stored[account->identifier()];
            if (account->identifier() == source.identifier() || own.slot != slot)
                continue;
            // The keyring already has it under the common slot, so only the objects and the notes
            // about them are brought up to date. This also ends their waiting for a credential.
            account->setCredential(source.credential());
            own.secret = secretOf(source);
        }
    }

    /// A server has one key for all its users, and the user accepts it once.
    void shareServerKey(const KTACAccount &source) {
        // Only changes the objects. save(), which calls this, writes the list afterwards.
        const QVariant key = source.options().value(KTACAccountTypeSFTPFingerprintKey);
        const QString host = KTNSFileManagerSFTP::keyHostOfURL(source.serviceURL());
        for (const Account &account : key.isValid() ? accounts() : QList<Account>()) {
            QVariantMap options = account->options();
            if (account->accountType() != source.accountType() ||
                KTNSFileManagerSFTP::keyHostOfURL(account->serviceURL()) != host)
                continue;
            options.insert(KTACAccountTypeSFTPFingerprintKey, key);
            account->setOptions(options);
        }
    }

    // Gives false without an error for a null account, and for an unknown one that may not be
    // created.
    bool save(const Account &account, qsizetype index, bool allowsCreation, Error *error) {
        if (!account)
            return false;
        QList<Account> changed = accounts();
        const auto found = std::find_if(changed.begin(), changed.end(),
            [&](const Account &other) { return other->identifier() == account->identifier(); });
        const bool isNew = found == changed.end();
        if (isNew && !allowsCreation)
            return false;
        // The account may be a copy with older tokens than the list's, which would otherwise
        // overwrite the renewed ones.
        for (const Renewal &renewal : std::as_const(renewals))
            renewal(*account);
        if (const auto type = account->accountType(); type && !isNew)
            type->updateAccount(account);
        // Before the list is touched: if the keyring can't be reached, the list stays as it was.
        if (!storeCredential(*account))
            return fail(error, unreachable());
        shareServerKey(*account);
        if (isNew) {
            // The index may lie beyond the end, which appends.
            changed.insert(std::min(index, changed.size()), account);
        } else {
            *found = account;
            // Saving C at index 0 turns A, B, C into C, A, B.
            if (index < changed.size())
                changed.move(found - changed.begin(), index);
        }
        makeTitleUnique(*account, changed);
        setAccounts(changed);
        writeList();
        return true;
    }

    void renew(const Renewal &renewal) {
        // Remembered even if no account takes it now, for those that are saved later.
        renewals << renewal;
        for (const Account &account : accounts())
            if (renewal(*account))
                unsaved << account->identifier();
    }

    /// What can't be stored now is tried again later.
    static void storeRenewed(const std::shared_ptr<Private> &d, double retrySeconds = firstRetrySeconds) {
        for (const Account &account : d->accounts())
            if (d->unsaved.contains(account->identifier()) && d->storeCredential(*account))
                d->unsaved.remove(account->identifier());
        if (d->unsaved.isEmpty())
            return;
        // Holds the store's state weakly, so a waiting retry doesn't keep it alive after the store
        // is gone.
        d->queue->after(retrySeconds, [weak = std::weak_ptr(d), retrySeconds] {
            if (const auto living = weak.lock())
                storeRenewed(living, std::min(2 * retrySeconds, longestRetrySeconds));
        });
    }

    bool remove(const QString &identifier, Error *error) {
        QList<Account> changed = accounts();
        const auto found = std::find_if(changed.begin(), changed.end(),
            [&](const Account &other) { return other->identifier() == identifier; });
        if (found == changed.end())
            return false;
        const QList<Account> former = changed;
        changed.erase(found);
        // Has to be out of stored before the list is written: clearUnneeded() would take the slot
        // for one still in use and forget about it without removing the secret.
        const Stored own = stored.take(identifier);
        setAccounts(changed);
        if (!own.slot.isEmpty())
            unneeded.append(own.slot);
        // The list first: should the program end between, no account is left without its password.
        if (writeList() && unneeded.contains(own.slot)) {
            // The list was written, but the secret is still waiting, so the keyring couldn't be
            // reached. Account, notes and list are put back, and the caller learns that the
            // account is still there.
            unneeded.removeAll(own.slot);
            stored.insert(identifier, own);
            setAccounts(former);
            writeList();
            return fail(error, unreachable());
        }
        // Otherwise storeRenewed() would go on trying for an account that isn't there any more.
        unsaved.remove(identifier);
        return true;
    }

    bool replace(
        const QList<Account> &wanted, const std::function<bool(const KTACAccount &)> &isKept, Error *error) {
        // The titles as they were wished for. While a former account still has the title "Work",
        // save() makes the new one "Work 2"; the loop at the end sets it back to "Work" once the
        // former one is gone.
        QStringList titles;
        for (const Account &account : wanted) {
            titles << account->title();
            // The number of titles so far gives the index, so the wanted accounts stand first and
            // in their order, before those that are kept.
            if (!save(account, titles.size() - 1, true, error))
                return false;
        }
        for (const Account &account : accounts())
            if (!wanted.contains(account) && !isKept(*account) && !remove(account->identifier(), error))
                return false;
        // Titles of former accounts are free now.
        for (qsizetype index = 0; index < wanted.size(); ++index) {
            wanted[index]->setTitle(titles[index]);
            makeTitleUnique(*wanted[index], accounts());
        }
        // The titles have changed since the last save.
        writeList();
        return true;
    }

    using Job = std::function<bool(Private &, Error *)>;
    static void perform(const std::shared_ptr<Private> &d, const Job &job, const Completion &completion) {
        {
            // Done at once, on the caller's thread, so the accounts are known before the job gets
            // its turn.
            const std::lock_guard lock(d->mutex);
            d->readListIfNeeded();
        }
        // The job shares the state, which therefore lives until the job is done, whatever happens
        // to the store.
        d->queue->async([d, job, completion] {
            Error error;
            const bool isDone = job(*d, &error);
            if (completion)
                MainLoop::shared().post([completion, isDone, error] { completion(isDone, error); });
        });
    }

    /// The program doesn't end before it's stored, unless that takes too long.
    static void change(const std::shared_ptr<Private> &d, const Job &job, const Completion &completion) {
        // Begun before the job is queued, so the wait in the queue is covered, too. The job ends
        // it on success and on failure alike.
        const qint64 task = AppLifecycle::shared()->beginBackgroundTask(u"KTACAccountStore"_s);
        const Job whole = [job, task](Private &d, Error *error) {
            const bool isDone = d.knowsList(error) && job(d, error);
            AppLifecycle::shared()->endBackgroundTask(task);
            return isDone;
        };
        perform(d, whole, completion);
    }
};

const KTACAccountStore::Pointer &KTACAccountStore::sharedStore() {
    // Never deleted, so code that runs while the program exits can still use it.
    static const Pointer &store = *new Pointer(make<KTACAccountStore>());
    return store;
}

void KTACAccountStore::init(Defaults *defaults, Secrets *secrets) {
    d = std::make_shared<Private>();
    d->defaults = defaults ? defaults : &Defaults::standard();
    d->secrets = secrets;
}

KTACAccountStore::~KTACAccountStore() {
    // Jobs that are queued get done first. From a job of the queue itself this would wait for its
    // own end.
    if (!d->queue->isCurrent())
        d->queue->drain();
}

QList<KTACAccount::Pointer> KTACAccountStore::accounts() {
    // The main thread must not block, and the queue's own thread would wait for a reading that can
    // only run there. Both may get accounts with pending credentials.
    const bool waits = !MainLoop::shared().isMainThread() && !d->queue->isCurrent();
    std::unique_lock lock(d->mutex);
    d->readListIfNeeded();
    // Who has to wait for them anyway tries again when they couldn't be reached before.
    const bool triesAgain =
        waits && d->readingCount == 0 && d->list &&
        std::any_of(d->list->begin(), d->list->end(), std::mem_fn(&KTACAccount::isCredentialPending));
    if (!d->hasBegunReading || triesAgain) {
        // loadCredentials() locks the same mutex, which can't be locked twice by one thread.
        lock.unlock();
        loadCredentials();
        lock.lock();
    }
    if (waits)
        d->readingEnded.wait(lock, [&] { return d->readingCount == 0; });
    return d->list.value_or(QList<Account>());
}

KTACAccount::Pointer KTACAccountStore::accountWithIdentifier(const QString &identifier) {
    for (const Account &account : accounts())
        if (account->identifier() == identifier)
            return account;
    return nullptr;
}

KTACAccount::Pointer KTACAccountStore::accountWithServiceURL(const Url &url) {
    const QList<Account> all = accounts();
    // Of several accounts with the same folder and user, the last one in the list is found.
    QHash<Url, Account> accountOfFolder;
    for (const Account &account : all)
        if (const Url folder = account->serviceURL())
            accountOfFolder.insert(normalized(folder), account);
    // Goes up from the address to the root, so the innermost folder wins. For "/memos/a/b" an
    // account at "/memos/a/" comes before one at "/memos/".
    Url folder = normalized(url);
    while (folder) {
        const Account account = accountOfFolder.value(folder);
        if (account && account->username() == folder.user())
            return account;
        const Url parent = folder.deletingLastPathComponent();
        // A parent that isn't shorter means that the root is reached; without this the loop
        // wouldn't end.
        if (parent.encodedPath().size() >= folder.encodedPath().size())
            break;
        folder = parent;
    }
    return nullptr;
}

void KTACAccountStore::loadCredentials(const Completion &completion) {
    {
        const std::lock_guard lock(d->mutex);
        d->readListIfNeeded();
        d->hasBegunReading = d->list.has_value();
        // Raised before the job is queued, so that a thread asking for accounts right after this
        // call already waits for it.
        ++d->readingCount;
    }
    const auto read = [](Private &d, Error *error) {
        const bool isDone = d.knowsList(error) && d.readCredentials(error);
        // Reached after a failure, too, or waiting threads would never wake up. The lock comes
        // only now because the reading itself calls functions that take it.
        const std::lock_guard lock(d.mutex);
        --d.readingCount;
        d.readingEnded.notify_all();
        return isDone;
    };
    Private::perform(d, read, completion);
}

void KTACAccountStore::saveAccount(const KTACAccount::Pointer &account, const Completion &completion) {
    saveAccount(account, end, completion);
}

void KTACAccountStore::saveAccount(
    const KTACAccount::Pointer &account, qsizetype atIndex, const Completion &completion) {
    Private::change(
        d, [=](Private &d, Error *error) { return d.save(account, atIndex, true, error); }, completion);
}

void KTACAccountStore::updateAccount(const KTACAccount::Pointer &account, const Completion &completion) {
    // An account that was removed in the meantime isn't brought back by this.
    Private::change(
        d, [=](Private &d, Error *error) { return d.save(account, end, false, error); }, completion);
}

void KTACAccountStore::saveAccounts(
    const QList<KTACAccount::Pointer> &accounts, const Completion &completion) {
    const auto saveAll = [accounts](Private &d, Error *error) {
        bool areSaved = true;
        for (const Account &account : accounts)
            areSaved &= d.save(account, end, true, error);
        return areSaved;
    };
    Private::change(d, saveAll, completion);
}

bool KTACAccountStore::findFolder(const KTACAccount::Pointer &account, Error *error) {
    if (!account->isFolderUnknown())
        return true;
    if (!account->findFolder(error))
        return false;
    // Only queued: the caller can use the folder at once, before the list is written.
    updateAccount(account);
    return true;
}

void KTACAccountStore::removeAccount(const KTACAccount::Pointer &account, const Completion &completion) {
    // Read now, so that later changes to the object don't matter to the job.
    const QString identifier = account ? account->identifier() : QString();
    Private::change(
        d, [=](Private &d, Error *error) { return d.remove(identifier, error); }, completion);
}

void KTACAccountStore::removeAllAccounts(const Completion &completion) {
    const auto removeAll = [](Private &d, Error *error) {
        // Runs over a copy, since remove() replaces the list on each round.
        for (const Account &account : d.accounts())
            if (!d.remove(account->identifier(), error))
                return false;
        return true;
    };
    Private::change(d, removeAll, completion);
}

void KTACAccountStore::replaceAccounts(const QList<KTACAccount::Pointer> &accounts,
    const std::function<bool(const KTACAccount &)> &isKept, const Completion &completion) {
    Private::change(
        d, [=](Private &d, Error *error) { return d.replace(accounts, isKept, error); }, completion);
}

void KTACAccountStore::renewCredentials(const Renewal &renewal) {
    {
        const std::lock_guard lock(d->mutex);
        d->readListIfNeeded();
    }
    const qint64 task = AppLifecycle::shared()->beginBackgroundTask(u"KTACAccountStore"_s);
    // Shared with the job, which may signal long after the waiting below has been given up.
    const auto stored = std::make_shared<Semaphore>();
    d->queue->async([d = d, renewal, task, stored] {
        d->renew(renewal);
        Private::storeRenewed(d);
        AppLifecycle::shared()->endBackgroundTask(task);
        stored->signal();
    });
    // Other threads wait until the first try to store is over, but no longer than the limit. What
    // failed is tried again on the queue without them.
    if (!MainLoop::shared().isMainThread())
        stored->wait(longestWaitSeconds);
}
