#include "InHouseLibrary/Accounts/AccountErrorText.h"
#include "InHouseLibrary/Accounts/KTACAccountStore.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Interface/Settings/SettingsDescription.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Kernel/Values.h"
#include "Platform/Linux/NetworkMonitor.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <QVersionNumber>

namespace {
using Account = KTACAccount::Pointer;

const QString configurationKey = u"com.apple.configuration.managed"_s;
/// The identifiers of provided accounts begin so.
const QString providedMark = u"M:"_s;

void postChangeOf(const QString &key) {
    NotificationCenter::defaultCenter().post(kKTSettingsChangedNotification, nullptr,
        {{KTSettingsChangedNotificationKeyKeySet, QStringList{key}}});
}

/// Applies one configuration after the other. Main thread.
class ManagedConfiguration {
public:
    static ManagedConfiguration &shared() {
        static ManagedConfiguration &shared = *new ManagedConfiguration;
        return shared;
    }

    void applyIfNew() {
        const QVariantMap configuration = UserDefaults::standardUserDefaults().map(configurationKey);
        // A configuration that is being applied looks again at its end.
        if (m_isApplying || configuration.isEmpty() || valuesEqual(configuration, m_latest))
            return;
        m_latest = configuration;
        const QVariant format = configuration.value(u"Format"_s);
        if (isText(format) && QVersionNumber::fromString(format.toString()).normalized() > QVersionNumber(1))
            return;
        const QVariant version = configuration.value(u"Version"_s);
        m_version = isText(version) ? version.toString() : u""_s;
        const QVariant applied =
            UserDefaults::standardUserDefaults().value(UserDefaults::managedDefaultsVersion.key());
        if (isText(version) && isText(applied) && applied.toString() == m_version)
            return;
        m_isApplying = true;
        apply(configuration.value(u"Accounts"_s).toMap());
    }

private:
    void apply(const QVariantMap &accounts) {
        const auto editable = booleanOf(accounts.value(u"Editable"_s));
        if (editable) {
            UserDefaults::setAccountListEditable(*editable);
            postChangeOf(UserDefaults::isAccountListEditable.key());
        }
        const QVariant list = accounts.value(u"List"_s);
        if (!isList(list))
            return end(true, true);
        // Servers may take their time to answer.
        DispatchQueue::global()->async([this, list = list.toList(), keepsOwn = editable.value_or(true)] {
            QList<Account> provided;
            bool areChecked = true;
            for (const QVariant &entry : list) {
                if (!isMap(entry))
                    continue;
                const QVariantMap values = entry.toMap();
                const Account account = KTACAccount::accountWithDictionary(values);
                account->setIdentifier(providedMark + account->identifier());
                const bool isChecked = booleanOf(values.value(u"Validate"_s)).value_or(true);
                if (isChecked)
                    account->takeTypeFromServerAddress();
                const Account checked = account->copy();
                const auto check = std::make_shared<KTNSProgress>();
                const bool isValid = isChecked && checked->validateAccount(check);
                areChecked &= isValid || !isUnreachedAccountServer(check->error());
                // A check that fails, maybe for want of a network, leaves the account as it was provided. But
                // no password goes out without the TLS that a server speaks.
                account->takeConnectionOf(*checked);
                provided << (isValid ? checked : account);
            }
            const auto isOwn = [keepsOwn](const KTACAccount &account) {
                return keepsOwn && !account.identifier().startsWith(providedMark);
            };
            m_store->replaceAccounts(provided, isOwn,
                [this, areChecked](bool areStored, const Error &) { end(areStored, areChecked); });
        });
    }

    /// What couldn't be stored is tried again at the next launch; where a server couldn't be asked whether it
    /// speaks TLS, say, also when the network has changed.
    void end(bool areStored, bool areChecked) {
        m_isApplying = false;
        // Whoever hasn't unlocked the passwords isn't asked again with each change.
        m_waitsForNetwork = areStored && !areChecked;
        if (areStored && areChecked)
            UserDefaults::setManagedDefaultsVersion(m_version);
        if (m_waitsForNetwork && !m_network)
            m_network = std::make_unique<NetworkMonitor>([this] {
                if (!std::exchange(m_waitsForNetwork, false))
                    return;
                m_latest.clear();
                applyIfNew();
            });
        if (isList(m_latest.value(u"Accounts"_s).toMap().value(u"List"_s)))
            postChangeOf(KTACAccountStoreUserDefaultsKey);
        applyIfNew();
    }

    const KTACAccountStore::Pointer m_store = KTACAccountStore::sharedStore();
    /// Applied, or being applied.
    QVariantMap m_latest;
    QString m_version;
    bool m_isApplying = false, m_waitsForNetwork = false;
    std::unique_ptr<NetworkMonitor> m_network;
};
} // namespace

void UserDefaults::registerForManagedConfiguration() {
    Defaults &defaults = standardUserDefaults();
    if (!defaults.contains(isAccountListEditable.key()))
        setAccountListEditable(true);
    const auto apply = [] { ManagedConfiguration::shared().applyIfNew(); };
    static Observation &following = *new Observation;
    following = defaults.follow({configurationKey}, apply);
    apply();
}
