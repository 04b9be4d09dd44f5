/*
 * Decides from stored defaults, the store link and the network whether to ask for a review, and
 * records when and under which version that last happened. KT_requestReview() records it by
 * itself; whoever asks in another way has to call KT_didAskUserForReview(), or the next check may
 * pass again.
 */
#include "InHouseLibrary/Usage/ReviewRequest.h"

#include "InHouseLibrary/Foundation/Application/ApplicationExtensions.h"
#include "InHouseLibrary/Foundation/Network/KTNSNetworkReachability.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Usage/KTAKAnalyticsHelper.h"
#include "InHouseLibrary/Usage/StoreLinks.h"
#include "Platform/Kernel/Identity.h"
#include "Platform/Kernel/Values.h"
#include "Platform/Settings/Defaults.h"

#include <QRandomGenerator>

namespace {
constexpr double Month = 30 * 24 * 60 * 60;
constexpr int LaunchesBeforeTheFirst = 10;

const QString lastPromptKey = u"ShowedReviewAlertView"_s;
const QString dateKey = u"date"_s, versionKey = u"version"_s;

void storeLastPrompt(Date date, const QString &version) {
    Defaults::standard().set(
        lastPromptKey, QVariantMap{{dateKey, QVariant::fromValue(date)}, {versionKey, version}});
}

// Not a pure check: an entry that is no map is replaced by one with a date. The date lies between
// 3 months back and 1 month ahead, so the 6 months end in 3 to 7 months. A draw of 0.25 gives 4 *
// 0.25 - 3 = -2, which leaves 4 months.
bool isBlockedByLastPrompt() {
    const QVariant last = Defaults::standard().value(lastPromptKey);
    if (!last.isValid())
        return false;
    if (!isMap(last)) {
        // Older versions didn't say when. Not everybody shall be asked again on one day.
        const double months = 4 * QRandomGenerator::global()->generateDouble() - 3;
        storeLastPrompt(Date::now().addingSeconds(months * Month), u"3.0"_s);
        return true;
    }
    const QVariant date = last.toMap().value(dateKey), version = last.toMap().value(versionKey);
    const bool isOlderVersion = isText(version) && numericCompare(version.toString(), Identity::version) < 0;
    // Both must hold before asking again: a newer version and more than 6 months. After 7 months
    // with the same version it stays blocked, as it does when the date or version is unreadable.
    return !isOlderVersion || !isDate(date) || -date.value<Date>().secondsSinceNow() <= 6 * Month;
}
} // namespace

bool KT_needsAskUserForReview() {
    const auto &defaults = Defaults::standard();
    const QVariant firstRun = defaults.value(u"FirstRunDate"_s);
    // The last prompt is checked first, so an old entry is converted even if a later condition
    // fails. A missing first run date means no. The launch count must exceed 10, so 11 is the
    // first that passes.
    return !isBlockedByLastPrompt() && !defaults.contains(u"KTApplicationUtilsDontAskForReview"_s) &&
           KT_appStoreReviewURL() && isDate(firstRun) && -firstRun.value<Date>().secondsSinceNow() > Month &&
           defaults.integer(u"KTApplicationUtilsLaunchCount"_s) > LaunchesBeforeTheFirst &&
           KTNSNetworkReachability::reachabilityForInternetConnection()->currentReachabilityStatus() !=
               KTNSNetworkReachability::NotReachable;
}

bool KT_needsRandomAskUserForReview() {
    // Draws anew at each call and passes about three times in ten, so frequent calls soon add up
    // to a yes.
    return KT_needsAskUserForReview() && QRandomGenerator::global()->generateDouble() > 0.7;
}

void KT_didAskUserForReview() {
    storeLastPrompt(Date::now(), Identity::version);
}

void KT_requestReview() {
    KTAKAnalyticsHelper::logInstallTimedEvent(
        u"Ref/Go for review"_s, {.counterName = u"KTApplicationUtilsWhenForReviewCount"_s});
    if (const Url page = KT_appStoreReviewURL())
        KT_openURL(page);
    // Recorded even when there was no page to open.
    KT_didAskUserForReview();
}
