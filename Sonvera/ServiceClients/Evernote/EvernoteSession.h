#pragma once

#include "Platform/Kernel/DispatchQueue.h"
#include "Sonvera/ServiceClients/Evernote/EDAMUserStoreClient.h"
#include "Sonvera/ServiceClients/Evernote/ENCredentials.h"
#include "Sonvera/ServiceClients/Evernote/EvernoteSignIn.h"

/// Signs users in to Evernote and keeps who is signed in. A sign-in whose token can't be stored has failed.
class EvernoteSession : public NoteSession {
public:
    /// From any thread. Without a host and keys until they are set.
    static std::shared_ptr<EvernoteSession> sharedSession();

    /// Null secrets are the user's own.
    void init(Secrets *secrets = nullptr) { m_secrets = secrets; }

    /// What the service tells before one knows where a user's notes are.
    EDAMUserStoreClient userStore() const {
        return EDAMUserStoreClient(Url::fromString(m_service.address(u"/edam/user"_s)));
    }

    void setHost(const QString &host, const QString &consumerKey, const QString &consumerSecret) override;
    /// Throws "Invalid EvernoteSession" without a key and a secret.
    void authenticate(const OpenPage &openPage, const Completion &completion) override;
    void cancel() override { end({}); }
    void logout(const std::function<void(const Error &error)> &completion = {}) override;

private:
    using Work = std::function<void(ENCredentialStore &store, Secrets &secrets)>;

    /// Has something done with what is stored, in its turn, and off the main thread.
    void useStore(const Work &work);
    void beginSignIn(const OpenPage &openPage);
    void keepLogin(const EvernoteSignIn::Fields &fields);
    void end(const Error &error, const std::optional<Login> &login = {});

    EvernoteSignIn::Service m_service;
    std::shared_ptr<EvernoteSignIn> m_signIn;
    Completion m_completion;
    /// Which sign-in runs. What comes for another one is too late.
    int m_turn = 0;

    Secrets *m_secrets = nullptr;
    const std::shared_ptr<DispatchQueue> m_queue = DispatchQueue::serial(u"EvernoteSession"_s);
    // On the queue.
    std::shared_ptr<ENCredentialStore> m_credentialStore;
    /// What is stored then only waits to be removed.
    bool m_isLoggedOut = false;
};
