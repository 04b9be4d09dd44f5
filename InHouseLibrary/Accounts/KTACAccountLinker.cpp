/*
 * Carries one sign-in from its start to its single answer, for the linkers derived from it. These
 * call beginLinking(), which keeps the controller and the completion, and later endLinking(),
 * which hands out the result; cancelLinking() takes the same way with the error of a user who gave
 * up. The base class itself can't link anything and answers false without an error.
 */
#include "InHouseLibrary/Accounts/KTACAccountLinker.h"

#include "InHouseLibrary/Accounts/KTACAccountStore.h"
#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Interface/ViewController.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Optional/CloudClient.h"

#include <QRandomGenerator>

#include <cerrno>

void KTACAccountLinker::presentLinkingControllerFromViewController(
    const std::shared_ptr<ViewController> &, const Completion &completion) {
    if (completion)
        completion(false, {});
}

void KTACAccountLinker::unlinkAccountCompletion(const Completion &completion) {
    if (completion)
        completion(false, {});
}

void KTACAccountLinker::beginLinking(
    const std::shared_ptr<ViewController> &controller, const Completion &completion) {
    m_controller = controller;
    m_completion = completion;
    // The handler holds this linker while the linker holds the controller. That circle lasts until
    // endLinking() lets go of the controller.
    if (controller)
        controller->addLeaveHandler([self = sharedFrom(this)] { self->cancelLinking(); });
}

void KTACAccountLinker::cancelLinking() {
    endLinking(false, Error::cocoa(CocoaError::UserCancelled));
}

void KTACAccountLinker::endLinking(bool isLinked, const Error &error) {
    m_controller = nullptr;
    // Taken out before linkingDidEnd(), which may close a dialog and so lead back here. The second
    // pass then finds no completion and stays silent.
    const Completion completion = std::exchange(m_completion, {});
    linkingDidEnd();
    if (completion)
        completion(isLinked, error);
}

bool KTACAccountLinker::isGeneratedUserName(const QString &name) {
    const QString prefix = u"unknown"_s;
    bool isNumber = false;
    // "unknown123" passes; "unknown" and "unknown12b" don't, as no number is left after the
    // prefix.
    name.mid(prefix.size()).toInt(&isNumber);
    return isNumber && name.startsWith(prefix);
}

// The account needs a type here. Being compared by identifier, it never collides with its own
// saved entry, so linking again keeps the name.
void KTACAccountLinker::nameUser() const {
    const auto accounts = KTACAccountStore::sharedStore()->accounts();
    const QString scheme = m_account->accountType()->schemeForAccount(m_account);
    const auto isTaken = [&](const QString &name) {
        return std::any_of(accounts.begin(), accounts.end(), [&](const KTACAccount::Pointer &other) {
            const auto type = other->accountType();
            return type && type->schemeForAccount(other) == scheme && other->username() == name &&
                   other->identifier() != m_account->identifier();
        });
    };
    const QString given = m_account->username();
    QString name = given;
    // With "ann" taken, this tries "ann 2", then "ann 3". An empty name gets a random number below
    // a billion, drawn again while it is taken.
    for (int number = 2; name.isEmpty() || isTaken(name); ++number)
        name = given.isEmpty() ? format("unknown%d", QRandomGenerator::global()->bounded(1'000'000'000))
                               : format("%@ %ld", given, number);
    m_account->setUsername(name);
}

Error KTACAccountLinker::errorOfBrowser(const Error &reason) {
    const auto saying = [&](const char *text) {
        return Error(reason.domain(), reason.code(), localizedText(QString::fromLatin1(text)));
    };
    // Domain and code stay as they were, so callers can still test for them; only the text
    // changes.
    if (reason.domain() == CloudClientErrorDomain && reason.code() >= 500)
        return saying("Account-ServiceAway").withUnderlying(reason);
    return reason.is(UrlErrorDomain, UrlError::TimedOut) ? saying("Account-SignInTimedOut")
           : reason.is(PosixErrorDomain, EADDRINUSE)     ? saying("Account-SignInPortTaken")
                                                         : reason;
}
