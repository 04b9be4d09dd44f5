#include "InHouseLibrary/Accounts/KTACAccountTypeEvernote.h"

#include "InHouseLibrary/Accounts/KTACAccountLinker.h"
#include "InHouseLibrary/Foundation/Application/ApplicationExtensions.h"
#include "InHouseLibrary/Storage/CloudServices.h"
#include "InHouseLibrary/Storage/Remote/CloudAccounts.h"
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerEvernote.h"
#include "Platform/Optional/NoteSession.h"

namespace {
std::shared_ptr<NoteSession> sharedSession() {
    return ClassRegistry::shared().make<NoteSession>(
        cloudServiceOf(KTACAccountTypeIdentifierEvernote).clientClass);
}

class KTACAccountLinkerEvernote : public KTACAccountLinker {
public:
    void presentLinkingControllerFromViewController(
        const std::shared_ptr<ViewController> &controller, const Completion &completion) override {
        beginLinking(controller, completion);
        const auto type = account()->accountType();
        const auto session = type && type->accessGranted() ? sharedSession() : nullptr;
        if (!session)
            return endLinking(false, Error::url(UrlError::ResourceUnavailable));
        // Else it would answer for whoever has signed in before.
        session->logout();
        m_isSigningIn = true;
        session->authenticate(
            [self = sharedFrom(this)](const Url &page) {
                KT_openSignInPage(page, [self](const Error &reason) { self->endLinking(false, reason); });
            },
            [self = sharedFrom(this), session](
                const Error &error, const std::optional<NoteSession::Login> &login) {
                self->m_isSigningIn = false;
                const bool isLinked =
                    login && !login->authenticationToken.isEmpty() && !login->noteStoreUrl.isEmpty();
                if (isLinked) {
                    self->account()->setCredential(KTACAccountCredential{
                        .token = login->authenticationToken, .stringURL = login->noteStoreUrl});
                    self->nameUser();
                    // From now on the account has it.
                    session->logout();
                }
                self->endLinking(isLinked, errorOfBrowser(error));
            });
    }
    void unlinkAccountCompletion(const Completion &completion) override {
        account()->setCredential({});
        if (completion)
            completion(true, {});
    }

protected:
    void linkingDidEnd() override {
        if (std::exchange(m_isSigningIn, false))
            sharedSession()->cancel();
    }

private:
    bool m_isSigningIn = false;
};
} // namespace

KTACAccountTypeEvernote::KTACAccountTypeEvernote()
    : CloudAccountType({.identifier = KTACAccountTypeIdentifierEvernote,
          .scheme = u"evernote"_s,
          .needsSecret = true,
          .searchType = 0}) {}

QStringList KTACAccountTypeEvernote::scopes() const {
    const QStringList set = CloudAccountType::scopes();
    return set.isEmpty() ? QStringList{u"www.evernote.com"_s} : set;
}

void KTACAccountTypeEvernote::keySecretScopesDidChange() {
    const auto session = sharedSession();
    if (session && !clientKey().isEmpty() && !clientSecret().isEmpty())
        session->setHost(scopes().first(), clientKey(), clientSecret());
}

std::shared_ptr<KTNSFileManager> KTACAccountTypeEvernote::fileManagerForAccount(const Account &) const {
    return KTNSFileManagerEvernote::defaultManager();
}

std::shared_ptr<KTACAccountLinker> KTACAccountTypeEvernote::accountLinkerForAccount(
    const Account &account) const {
    return make<KTACAccountLinkerEvernote>(account);
}

bool KTACAccountTypeEvernote::updateAccount(const Account &account) const {
    auto credential = account->credential();
    if (!credential || credential->password.isEmpty())
        return CloudAccountType::updateAccount(account);
    // The address of the notes, and the token.
    const QStringList parts = std::exchange(credential->password, {}).split(u' ');
    if (parts.size() == 2 && parts.first().contains(u"http")) {
        credential->stringURL = parts.first();
        credential->token = parts.last();
    }
    account->setCredential(credential);
    return true;
}

bool KTACAccountTypeEvernote::findAddresses(
    const Account &account, QVariantMap *addresses, Error *error) const {
    const auto credential = account->credential();
    const QString notes = credential ? credential->stringURL : QString();
    // The login goes there.
    if (!notes.isEmpty() && !isSafeServer(Url::fromString(notes)))
        return fail(error, Error::url(UrlError::SecureConnectionFailed));
    addresses->insert(CloudAccountNoteStoreAddress, notes);
    return true;
}
