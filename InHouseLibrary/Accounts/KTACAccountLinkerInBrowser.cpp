/*
 * Signs in to a cloud service through the browser. The account's type describes the service, a
 * BrowserSignIn runs the exchange, and the type turns the login into a credential for the account.
 * Whatever happens ends in endLinking(), which through linkingDidEnd() also drops the sign-in.
 */
#include "InHouseLibrary/Accounts/KTACAccountLinkerInBrowser.h"

#include "InHouseLibrary/Accounts/CloudAccountType.h"
#include "InHouseLibrary/Foundation/Application/ApplicationExtensions.h"

void KTACAccountLinkerInBrowser::presentLinkingControllerFromViewController(
    const std::shared_ptr<ViewController> &controller, const Completion &completion) {
    beginLinking(controller, completion);
    const auto type = std::dynamic_pointer_cast<CloudAccountType>(account()->accountType());
    // Stands when the account's type isn't one for cloud services, as nothing else sets an error
    // then.
    Error error = Error::url(UrlError::ResourceUnavailable);
    const auto service = type ? type->signInForAccount(account(), &error) : std::nullopt;
    if (!service)
        return endLinking(false, error);
    m_signIn = BrowserSignIn::start(
        *service,
        [self = sharedFrom(this)](const Url &page) {
            // This only ever ends the link as failed; success comes through the next function
            // alone.
            KT_openSignInPage(page, [self](const Error &reason) { self->endLinking(false, reason); });
        },
        [self = sharedFrom(this), type](
            const Error &reason, const CloudLogin &login, const QVariantMap &answer) {
            // After a failed sign-in the type only words the error and isn't asked for a
            // credential.
            Error refusal = reason ? type->errorOfSignIn(errorOfBrowser(reason)) : reason;
            const auto credential =
                reason ? std::nullopt : type->credentialForSignIn(self->account(), login, answer, &refusal);
            if (credential) {
                self->account()->setCredential(credential);
                // Has to come before the end of the link, since the caller saves then, and the
                // user name decides where the credential is kept.
                self->nameUser();
            }
            self->endLinking(credential.has_value(), refusal);
        });
}

void KTACAccountLinkerInBrowser::unlinkAccountCompletion(const Completion &completion) {
    account()->setCredential({});
    if (completion)
        completion(true, {});
}

bool KTACAccountLinkerInBrowser::resumeLinkingHandlingOpenURL(const Url &url) {
    // False before the sign-in has started and after it has ended.
    return m_signIn && m_signIn->resume(url);
}

void KTACAccountLinkerInBrowser::linkingDidEnd() {
    // Emptied before cancelling, so a call that comes back from cancel() finds nothing left to
    // cancel.
    if (const auto signIn = std::exchange(m_signIn, nullptr))
        signIn->cancel();
}
