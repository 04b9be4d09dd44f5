#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUIControllerCoordinator.h"
#include "Platform/Interface/AlertController.h"

/// An answer that knows which coordinator shows it.
class KTUIAlertCoordinatorAction : public AlertAction {
public:
    using Pointer = std::shared_ptr<KTUIAlertCoordinatorAction>;
    using Handler = std::function<void(const Pointer &)>;

    static Pointer actionWithTitle(
        const QString &title, Style style = Style::Default, const Handler &handler = {});
    /// Stops the coordinator. "Cancel", if it has no title.
    static Pointer cancelActionWithTitle(const QString &title = {});
    /// A new one, which no coordinator shows yet.
    Pointer copy() const;

    std::shared_ptr<KTUIControllerCoordinator> coordinator() const { return m_coordinator.lock(); }

private:
    friend class KTUIAlertCoordinator;
    std::weak_ptr<KTUIControllerCoordinator> m_coordinator;
};

/// Shows an alert or action sheet as a coordinated screen.
class KTUIAlertCoordinator : public KTUIControllerCoordinator {
public:
    using Actions = QList<KTUIAlertCoordinatorAction::Pointer>;
    struct Contents {
        QString title, message;
        AlertController::Style preferredAlertStyle = AlertController::Style::Alert;
        Actions actions;
    };

    /// The completion comes once, after the alert has gone and after the handler of what was chosen.
    void init(const Controller &presenter, const Contents &contents, std::function<void()> completion = {});
    /// With "OK" alone.
    void init(const Controller &presenter, const QString &infoTitle, const QString &message,
        std::function<void()> completion = {});
    /// A coordinator that was never started completes now.
    ~KTUIAlertCoordinator() override;

protected:
    Controller makeController() override;
    void finishCoordinator() override;

private:
    Contents m_contents;
    std::function<void()> m_completionHandler;
};
