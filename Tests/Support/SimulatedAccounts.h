#pragma once

#include "InHouseLibrary/Storage/Remote/CloudAccounts.h"

#include <map>
#include <mutex>

/// Accounts of cloud services that exist in memory only. Stores find them while this lives.
class SimulatedAccounts {
public:
    SimulatedAccounts() { CloudAccounts::setShared(m_accounts); }
    ~SimulatedAccounts() { CloudAccounts::setShared(nullptr); }
    SimulatedAccounts(const SimulatedAccounts &) = delete;
    SimulatedAccounts &operator=(const SimulatedAccounts &) = delete;

    /// An account with the user's name as its identifier, and its service URL.
    Url add(const QString &scheme, const QString &user, const CloudLogin &login,
        const QVariantMap &addresses = {}) const {
        const std::lock_guard lock(m_accounts->mutex);
        m_accounts->accounts[user] = {user, login, addresses};
        return Url::fromString(scheme + "://" + percentEncoded(user, UrlCharacters::user) + ":credential@/");
    }
    /// Nothing when the account has to be linked again.
    std::optional<CloudLogin> login(const QString &user) const {
        const std::lock_guard lock(m_accounts->mutex);
        return m_accounts->accounts[user].login;
    }
    void setLogin(const std::optional<CloudLogin> &login, const QString &user) const {
        const std::lock_guard lock(m_accounts->mutex);
        m_accounts->accounts[user].login = login;
    }
    /// What the program may do with all of them.
    void setScopes(const QStringList &scopes) const {
        const std::lock_guard lock(m_accounts->mutex);
        m_accounts->scopes = scopes;
    }

private:
    struct Accounts : CloudAccounts {
        CloudAccount accountWithServiceURL(const Url &url) const override {
            const std::lock_guard lock(mutex);
            const auto found = accounts.find(url.user());
            return found == accounts.end() ? CloudAccount() : found->second;
        }
        void replaceLogin(const CloudLogin &former, const std::optional<CloudLogin> &login) override {
            const std::lock_guard lock(mutex);
            for (auto &[user, account] : accounts)
                if (account.login == former)
                    account.login = login;
        }
        CloudKeys keysForAccountType(const QString &) const override {
            const std::lock_guard lock(mutex);
            return {"key", "secret", scopes};
        }

        mutable std::mutex mutex;
        std::map<QString, CloudAccount> accounts;
        QStringList scopes = {"scope"};
    };
    const std::shared_ptr<Accounts> m_accounts = std::make_shared<Accounts>();
};
