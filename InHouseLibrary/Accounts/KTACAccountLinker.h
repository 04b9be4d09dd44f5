#pragma once

#include "InHouseLibrary/Accounts/KTACAccount.h"

/// Lets the user sign in to a service for one account, once. What comes of it is written into the account,
/// which the caller then saves. Main thread only.
class KTACAccountLinker : public Object {
public:
    using Completion = KTACAccount::Completion;

    void init(const KTACAccount::Pointer &account) { m_account = account; }
    const KTACAccount::Pointer &account() const { return m_account; }

    /// The completion comes once. Giving up is no error for some services.
    virtual void presentLinkingControllerFromViewController(
        const std::shared_ptr<ViewController> &controller, const Completion &completion);
    virtual void unlinkAccountCompletion(const Completion &completion);
    /// As if the user had given up; does nothing once it has ended.
    void cancelLinking();
    /// Whether nobody knows the account by that name, which linking has given it.
    static bool isGeneratedUserName(const QString &name);
    /// Whether the address was the answer that this sign-in waits for.
    virtual bool resumeLinkingHandlingOpenURL(const Url &) { return false; }

protected:
    /// From now on this object lives as long as the controller, whose leaving the screen cancels it.
    void beginLinking(const std::shared_ptr<ViewController> &controller, const Completion &completion);
    /// Calls the completion. Further ends do nothing.
    void endLinking(bool isLinked, const Error &error = {});
    /// For what is still waiting for the user.
    virtual void linkingDidEnd() {}
    /// Null once the link has ended.
    const std::shared_ptr<ViewController> &presentingViewController() const { return m_controller; }
    /// Gives the account a user name that no other one of its service has, as these would share a credential.
    /// What the user has entered is kept, with a number where needed.
    void nameUser() const;
    /// For the user: what has gone wrong on the way to the browser and back.
    static Error errorOfBrowser(const Error &reason);

private:
    KTACAccount::Pointer m_account;
    std::shared_ptr<ViewController> m_controller;
    Completion m_completion;
};
