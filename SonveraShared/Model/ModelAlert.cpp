#include "SonveraShared/Model/ModelAlert.h"

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/Recording.h"

std::function<void(const ModelAlert &)> &ModelAlert::presenter() {
    static std::function<void(const ModelAlert &)> presenter;
    return presenter;
}

namespace {
void show(const ModelAlert &alert) {
    using Manager = KTUIAlertControllerManager;
    const auto manager =
        alert.actions.isEmpty()
            ? Manager::infoAlertControllerWithTitle(alert.title, alert.message)
            : Manager::alertControllerWithTitle(alert.title, alert.message, Manager::Style::Alert);
    for (const auto &action : alert.actions)
        manager->addActionWithTitle(
            action.title, AlertAction::Style::Default, [run = action.run](const auto &) { run(); });
    if (!alert.actions.isEmpty())
        manager->addCancelActionWithTitle();
    manager->setCompletionHandler([alert](bool hasAppeared) {
        if (!hasAppeared)
            MemoWork::memosLogger()->error("%@: %@", alert.title, alert.message);
    });
    manager->tryPresentInKeyWindow();
}
} // namespace

ModelAlert ModelAlert::notConverted(const QString &memoTitle, const QString &reason) {
    QString message = format(localizedText(QStringLiteral("CreatingCopyFailedAlertViewMSG")), memoTitle);
    if (!reason.isEmpty())
        message += u'\n' + reason;
    return {localizedText(QStringLiteral("CreatingCopyFailedAlertViewTitle")), message, {}};
}

void ModelAlert::present() const {
    MainLoop::shared().post([alert = *this] {
        const auto &take = presenter();
        take ? take(alert) : show(alert);
    });
}
