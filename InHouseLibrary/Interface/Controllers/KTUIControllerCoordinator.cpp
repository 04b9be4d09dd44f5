/*
 * Takes one screen from New through Running to Finished. The start presents it with a leave
 * handler that holds the coordinator. Being stopped, leaving and having nothing to show all meet
 * in stopCoordinator(), which lets only the first through.
 */
#include "InHouseLibrary/Interface/Controllers/KTUIControllerCoordinator.h"

#include "Platform/Kernel/MainLoop.h"

KTUIControllerCoordinator::Controller KTUIControllerCoordinator::makeController() {
    // The context is handed over and not kept.
    return KT_controllerWithIdentifier(m_controllerIdentifier, std::exchange(m_controllerContext, {}));
}

void KTUIControllerCoordinator::startCoordinator() {
    if (m_state != State::New)
        return;
    m_state = State::Running;
    const auto self = sharedFrom(this);
    if (!m_controller) {
        m_controller = makeController();
        if (m_controller)
            setupController(m_controller);
    }
    if (!m_presenter || !m_controller) {
        // The owner may still be about to keep it.
        MainLoop::shared().post([self] { self->stopCoordinator(); });
        return;
    }
    KT_presentController(m_presenter, m_controller, {}, [self] {
        // The screen has left already, so finishCoordinator() must find nothing to dismiss.
        self->m_controller = nullptr;
        self->stopCoordinator();
    });
    // Pushed onto a stack that has left the window, the screen would never leave.
    MainLoop::shared().post([self] {
        if (self->m_controller && !self->m_controller->isHeldByWindow())
            self->stopCoordinator();
    });
}

void KTUIControllerCoordinator::stopCoordinator() {
    if (m_state != State::Running)
        return;
    // Set before finishing, since dismissing the screen can call the leave handler, which comes
    // back here.
    m_state = State::Finished;
    // Letting go of the controller may drop the last other reference to this object.
    const auto self = sharedFrom(this);
    finishCoordinator();
}

void KTUIControllerCoordinator::finishCoordinator() {
    const auto presenter = std::exchange(m_presenter, nullptr);
    if (const auto controller = std::exchange(m_controller, nullptr); controller && presenter)
        KT_dismissController(presenter, controller);
}
