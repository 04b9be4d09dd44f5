#include "Sonvera/ServiceClients/Evernote/EvernoteSession.h"

#include "Platform/Kernel/Exception.h"

std::shared_ptr<EvernoteSession> EvernoteSession::sharedSession() {
    static const auto session = make<EvernoteSession>();
    return session;
}

void EvernoteSession::setHost(
    const QString &host, const QString &consumerKey, const QString &consumerSecret) {
    m_service = {host, consumerKey, consumerSecret};
}

void EvernoteSession::useStore(const Work &work) {
    m_queue->async([self = sharedFrom(this), work] {
        if (!self->m_credentialStore)
            self->m_credentialStore = ENCredentialStore::loadCredentialStore();
        work(*self->m_credentialStore, self->m_secrets ? *self->m_secrets : Secrets::shared());
    });
}

void EvernoteSession::authenticate(const OpenPage &openPage, const Completion &completion) {
    end(Error::url(UrlError::Cancelled));
    const auto isSet = [](const QString &value, const char *placeholder) {
        return !value.isEmpty() && value != QLatin1StringView(placeholder);
    };
    if (!isSet(m_service.consumerKey, "your key") || !isSet(m_service.consumerSecret, "your secret"))
        throw Exception(
            u"Invalid EvernoteSession"_s, u"Please use a valid consumerKey and consumerSecret."_s);
    m_completion = completion;
    const auto next = postedWhileAlive(this, [turn = m_turn, openPage](EvernoteSession &self,
                                                 const Error &error, const std::optional<Login> &login) {
        if (turn == self.m_turn)
            error || login ? self.end(error, login) : self.beginSignIn(openPage);
    });
    useStore([this, next, host = m_service.host](ENCredentialStore &store, Secrets &secrets) {
        const auto credentials = m_isLoggedOut ? nullptr : store.credentialsForHost(host);
        Error error;
        const QString token = credentials ? credentials->authenticationToken(secrets, &error) : QString();
        next(
            error, token.isEmpty() ? std::nullopt : std::optional(Login{token, credentials->noteStoreUrl()}));
    });
}

void EvernoteSession::beginSignIn(const OpenPage &openPage) {
    if (!openPage)
        return end(Error(EvernoteSessionErrorDomain, EvernoteSessionError::NoPage));
    m_signIn = EvernoteSignIn::start(m_service, openPage,
        whileAlive(this,
            [turn = m_turn](EvernoteSession &self, const Error &error, const EvernoteSignIn::Fields &fields) {
                if (turn == self.m_turn)
                    error || fields.isEmpty() ? self.end(error) : self.keepLogin(fields);
            }));
}

void EvernoteSession::keepLogin(const EvernoteSignIn::Fields &fields) {
    const auto field = [&](const char *name) { return fields.value(QLatin1StringView(name)); };
    const Login login = {field("oauth_token"), field("edam_noteStoreUrl")};
    const auto credentials = make<ENCredentials>(
        m_service.host, field("edam_userId"), login.noteStoreUrl, field("edam_webApiUrlPrefix"));
    const auto next = postedWhileAlive(
        this, [turn = m_turn, credentials, login](EvernoteSession &self, const Error &error) {
            if (turn == self.m_turn)
                return self.end(error, error ? std::nullopt : std::optional(login));
            // The sign-in was cancelled meanwhile.
            self.useStore([credentials](ENCredentialStore &store, Secrets &secrets) {
                if (store.credentialsForHost(credentials->host()) == credentials)
                    store.clearAllCredentials(credentials->host(), secrets, nullptr);
            });
        });
    useStore([this, next, credentials, login](ENCredentialStore &store, Secrets &secrets) {
        Error error;
        if (store.addCredentials(credentials, login.authenticationToken, secrets, &error))
            m_isLoggedOut = false;
        next(error);
    });
}

void EvernoteSession::logout(const std::function<void(const Error &error)> &completion) {
    end(Error::url(UrlError::Cancelled));
    useStore([this, completion, host = m_service.host](ENCredentialStore &store, Secrets &secrets) {
        Error error;
        m_isLoggedOut = true;
        store.clearAllCredentials(host, secrets, &error);
        if (completion)
            MainLoop::shared().post([completion, error] { completion(error); });
    });
}

void EvernoteSession::end(const Error &error, const std::optional<Login> &login) {
    const Completion completion = std::exchange(m_completion, {});
    if (!completion)
        return;
    ++m_turn;
    if (const auto signIn = std::exchange(m_signIn, nullptr))
        signIn->cancel();
    completion(error, login);
}
