#include "InHouseLibrary/Accounts/KTACAccountLinker.h"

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
        // An answer that comes when the screen has gone is for nobody.
        controller->addLeaveHandler([self = sharedFrom(this)] { self->m_controller = nullptr; });
}

void KTACAccountLinker::endLinking(bool isLinked, const Error &error) {
    m_controller = nullptr;
    if (const Completion completion = std::exchange(m_completion, {}))
        completion(isLinked, error);
}

void KTACAccountLinker::nameUserIfNeeded() const {
    if (m_account->username().isEmpty())
        m_account->setUsername(format("unknown%d", QRandomGenerator::global()->bounded(1'000'000'000)));
}
