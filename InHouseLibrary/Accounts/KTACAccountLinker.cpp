#include "InHouseLibrary/Accounts/KTACAccountLinker.h"

#include "InHouseLibrary/Accounts/KTACAccountStore.h"
#include "Platform/Interface/ViewController.h"
#include "Platform/Kernel/Format.h"

#include <QRandomGenerator>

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
    if (controller)
        controller->addLeaveHandler([self = sharedFrom(this)] { self->cancelLinking(); });
}

void KTACAccountLinker::cancelLinking() {
    endLinking(false, Error::cocoa(CocoaError::UserCancelled));
}

void KTACAccountLinker::endLinking(bool isLinked, const Error &error) {
    m_controller = nullptr;
    const Completion completion = std::exchange(m_completion, {});
    linkingDidEnd();
    if (completion)
        completion(isLinked, error);
}

bool KTACAccountLinker::isGeneratedUserName(const QString &name) {
    const QString prefix = QStringLiteral("unknown");
    bool isNumber = false;
    name.mid(prefix.size()).toInt(&isNumber);
    return isNumber && name.startsWith(prefix);
}

void KTACAccountLinker::nameUserIfNeeded() const {
    if (!m_account->username().isEmpty())
        return;
    const auto accounts = KTACAccountStore::sharedStore()->accounts();
    QString name;
    do
        name = format("unknown%d", QRandomGenerator::global()->bounded(1'000'000'000));
    while (std::any_of(accounts.begin(), accounts.end(),
        [&name](const KTACAccount::Pointer &other) { return other->username() == name; }));
    m_account->setUsername(name);
}
