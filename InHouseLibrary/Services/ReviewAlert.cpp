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
        KTAKAnalyticsHelper::logEvent(u"Ref/Review shown"_qs, u"Answer"_qs, answer);
    };
    const auto alert =
        KTUIAlertControllerManager::alertControllerWithTitle(localizedText(u"ReviewThisAppAlertViewTitle"_qs),
            localizedText(u"ReviewThisAppAlertViewMSG"_qs), KTUIAlertControllerManager::Style::Alert);
    alert->addActionWithTitle(
        localizedText(u"ReviewLater"_qs), AlertAction::Style::Cancel, [log, observation](const auto &) {
            log(u"Later"_qs);
            observation->reportResult(false, 0);
        });
    alert->addActionWithTitle(
        localizedText(u"ReviewNow"_qs), AlertAction::Style::Default, [log, observation](const auto &) {
            KTAKAnalyticsHelper::logInstallTimedEvent(
                u"Ref/Go for review LTU"_qs, {.counterName = u"KTApplicationUtilsWhenForReviewCount"_qs});
            log(u"Now"_qs);
            observation->reportResult(true, 0);
            KT_requestReview();
        });
    alert->addActionWithTitle(
        localizedText(u"ReviewNever"_qs), AlertAction::Style::Default, [log, observation](const auto &) {
            Defaults::standard().set(u"KTApplicationUtilsDontAskForReview"_qs, true);
            observation->reportResult(false, 0);
            log(u"Never"_qs);
        });
    alert->presentFromViewController(controller);
    KT_didAskUserForReview();
}
} // namespace

bool KT_askUserForReviewIfNeeded(const std::shared_ptr<ViewController> &controller) {
    if (!KT_needsAskUserForReview())
        return false;
    KTAKExpectation::sharedExpectation()->optimizeFactor(
        u"ReviewCustom"_qs, [controller = std::weak_ptr(controller)](
                                const auto &observation) { present(controller.lock(), observation); });
    return true;
}
