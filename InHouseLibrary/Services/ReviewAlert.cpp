#include "InHouseLibrary/Services/ReviewAlert.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "InHouseLibrary/Usage/KTAKAnalyticsHelper.h"
#include "InHouseLibrary/Usage/Prompts/KTAKExpectation.h"
#include "InHouseLibrary/Usage/ReviewRequest.h"
#include "Platform/Settings/Defaults.h"

namespace {
void present(const std::shared_ptr<ViewController> &controller,
    const KTAKExpectationObservation::Pointer &observation) {
    const auto log = [](const QString &answer) {
        KTAKAnalyticsHelper::logEvent(u"Ref/Review shown"_s, u"Answer"_s, answer);
    };
    const auto alert =
        KTUIAlertControllerManager::alertControllerWithTitle(localizedText(u"ReviewThisAppAlertViewTitle"_s),
            localizedText(u"ReviewThisAppAlertViewMSG"_s), KTUIAlertControllerManager::Style::Alert);
    alert->addActionWithTitle(
        localizedText(u"ReviewLater"_s), AlertAction::Style::Cancel, [log, observation](const auto &) {
            log(u"Later"_s);
            observation->reportResult(false, 0);
        });
    alert->addActionWithTitle(
        localizedText(u"ReviewNow"_s), AlertAction::Style::Default, [log, observation](const auto &) {
            KTAKAnalyticsHelper::logInstallTimedEvent(
                u"Ref/Go for review LTU"_s, {.counterName = u"KTApplicationUtilsWhenForReviewCount"_s});
            log(u"Now"_s);
            observation->reportResult(true, 0);
            KT_requestReview();
        });
    alert->addActionWithTitle(
        localizedText(u"ReviewNever"_s), AlertAction::Style::Default, [log, observation](const auto &) {
            Defaults::standard().set(u"KTApplicationUtilsDontAskForReview"_s, true);
            observation->reportResult(false, 0);
            log(u"Never"_s);
        });
    alert->presentFromViewController(controller);
    KT_didAskUserForReview();
}
} // namespace

bool KT_askUserForReviewIfNeeded(const std::shared_ptr<ViewController> &controller) {
    if (!KT_needsAskUserForReview())
        return false;
    KTAKExpectation::sharedExpectation()->optimizeFactor(
        u"ReviewCustom"_s, [controller = std::weak_ptr(controller)](
                               const auto &observation) { present(controller.lock(), observation); });
    return true;
}
