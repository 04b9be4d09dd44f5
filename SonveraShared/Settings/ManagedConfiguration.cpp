#include "InHouseLibrary/Accounts/KTACAccountStore.h"
#include "InHouseLibrary/Interface/Settings/SettingsDescription.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Kernel/Values.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <QVersionNumber>

namespace {
using Account = KTACAccount::Pointer;
using Completion = KTACAccount::Completion;

const QString configurationKey = QStringLiteral("com.apple.configuration.managed");
/// The identifiers of provided accounts begin so.
const QString providedMark = QStringLiteral("M:");

void postChangeOf(const QString &key) {
    NotificationCenter::defaultCenter().post(kKTSettingsChangedNotification, nullptr,
        {{KTSettingsChangedNotificationKeyKeySet, QStringList{key}}});
}

/// For as many calls, the last of which calls `end`, with whether all went well; at once for none.
Completion joined(qsizetype count, const std::function<void(bool areDone)> &end) {
    if (count == 0)
        end(true);
    return [left = std::make_shared<qsizetype>(count), areDone = std::make_shared<bool>(true), end](
               bool isDone, const Error &) {
        *areDone &= isDone;
        if (--*left == 0)
            end(*areDone);
    };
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
        // One that is being applied looks again at its end.
        if (m_isApplying || configuration.isEmpty() || valuesEqual(configuration, m_latest))
            return;
        m_latest = configuration;
        const QVariant format = configuration.value(QStringLiteral("Format"));
        if (isText(format) && QVersionNumber::fromString(format.toString()).normalized() > QVersionNumber(1))
            return;
        const QVariant version = configuration.value(QStringLiteral("Version"));
        m_version = isText(version) ? version.toString() : QStringLiteral("");
        const QVariant applied =
            UserDefaults::standardUserDefaults().value(UserDefaults::managedDefaultsVersion.key());
        if (isText(version) && isText(applied) && applied.toString() == m_version)
            return;
        m_isApplying = true;
        apply(configuration.value(QStringLiteral("Accounts")).toMap());
    }

private:
    void apply(const QVariantMap &accounts) {
        const auto editable = booleanOf(accounts.value(QStringLiteral("Editable")));
        if (editable) {
            UserDefaults::setAccountListEditable(*editable);
            postChangeOf(UserDefaults::isAccountListEditable.key());
        }
        const QVariant list = accounts.value(QStringLiteral("List"));
        if (!isList(list))
            return end(true);
        // Servers may take their time to answer.
        DispatchQueue::global()->async([this, list = list.toList(), keepsOwn = editable.value_or(true)] {
            QList<Account> provided;
            for (const QVariant &entry : list) {
                if (!isMap(entry))
                    continue;
                const QVariantMap values = entry.toMap();
                const Account account = KTACAccount::accountWithDictionary(values);
                account->setIdentifier(providedMark + account->identifier());
                if (booleanOf(values.value(QStringLiteral("Validate"))).value_or(true))
                    account->validateAccount(nullptr);
                provided << account;
            }
            MainLoop::shared().post([=, this] { save(provided, keepsOwn); });
        });
    }

    /// First the new ones, so that a failure leaves the user with the old.
    void save(const QList<Account> &provided, bool keepsOwn) {
        QStringList titles;
        for (const Account &account : provided)
            titles << account->title();
        const Completion completion = joined(provided.size(), [=, this](bool areSaved) {
            if (areSaved)
                removeOthers(provided, titles, keepsOwn);
            else
                end(false);
        });
        for (qsizetype index = 0; index < provided.size(); ++index)
            m_store->saveAccount(provided[index], index, completion);
    }

    void removeOthers(const QList<Account> &provided, const QStringList &titles, bool keepsOwn) {
        QList<Account> others = m_store->accounts();
        others.removeIf([&](const Account &account) {
            return provided.contains(account) ||
                   (keepsOwn && !account->identifier().startsWith(providedMark));
        });
        const Completion completion = joined(others.size(), [=, this](bool areRemoved) {
            // Their titles may be free only now.
            for (qsizetype index = 0; index < provided.size(); ++index) {
                if (provided[index]->title() == titles[index])
                    continue;
                provided[index]->setTitle(titles[index]);
                m_store->updateAccount(provided[index]);
            }
            end(areRemoved);
        });
        for (const Account &account : others)
            m_store->removeAccount(account, completion);
    }

    /// What couldn't be stored is tried again at the next launch.
    void end(bool isApplied) {
        m_isApplying = false;
        if (isApplied)
            UserDefaults::setManagedDefaultsVersion(m_version);
        if (isList(m_latest.value(QStringLiteral("Accounts")).toMap().value(QStringLiteral("List"))))
            postChangeOf(KTACAccountStoreUserDefaultsKey);
        applyIfNew();
    }

    const KTACAccountStore::Pointer m_store = KTACAccountStore::sharedStore();
    /// Applied, or being applied.
    QVariantMap m_latest;
    QString m_version;
    bool m_isApplying = false;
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
