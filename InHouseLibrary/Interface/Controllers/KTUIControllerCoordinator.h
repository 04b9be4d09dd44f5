#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUIControllerPresenter.h"

/// Owns the life of one screen: shows it, learns when it leaves, and finishes. Subclasses report their result
/// then. Main thread only.
///
/// Started once, and finished exactly once: stopped by its owner, or after its screen has left in whatever
/// way, or soon after the start when there is nothing to show. It lives until then, whoever lets go of it.
class KTUIControllerCoordinator : public Object {
public:
    using Controller = std::shared_ptr<ViewController>;

    void init(const Controller &presenter, const Controller &controller) {
        m_presenter = presenter;
        m_controller = controller;
    }
    /// The controller is made at the start and gets the context.
    void init(
        const Controller &presenter, const QString &controllerIdentifier, const QVariant &context = {}) {
        m_presenter = presenter;
        m_controllerIdentifier = controllerIdentifier;
        m_controllerContext = context;
    }

    bool isRunning() const { return m_state == State::Running; }
    const Controller &presenter() const { return m_presenter; }
    /// Null before the start, unless it was given, and after the end.
    const Controller &controller() const { return m_controller; }

    void startCoordinator();
    /// Takes the screen away. Does nothing before the start and after the end.
    void stopCoordinator();

protected:
    /// Makes the controller if none was given; null when it can't.
    virtual Controller makeController();
    /// Called with a controller that was made, before it is shown.
    virtual void setupController(const Controller &) {}
    /// Overrides call this first, then report.
    virtual void finishCoordinator();

private:
    enum class State { New, Running, Finished };

    State m_state = State::New;
    Controller m_presenter, m_controller;
    QString m_controllerIdentifier;
    QVariant m_controllerContext;
};
