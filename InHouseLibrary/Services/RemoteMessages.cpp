#include "InHouseLibrary/Services/RemoteMessages.h"

#include "InHouseLibrary/Foundation/Application/ApplicationExtensions.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Services/Actions/KTSCommandDoShowAlert.h"
#include "InHouseLibrary/Usage/KTAKAnalyticsHelper.h"
#include "InHouseLibrary/Usage/StoreLinks.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Identity.h"
#include "Platform/Kernel/Values.h"
#include "Platform/Settings/Defaults.h"

namespace {
const QString lastUpdateWarningKey = u"LastUpdateWarning"_s;
const QString lastShownKey = u"KTApplicationUtilsLastShowedAlert"_s;
const QString shownKey = u"KTApplicationUtilsShowedAlerts"_s;

/// Answers whether there was something to tell.
bool presentUpdate(const QString &latestVersion, const std::shared_ptr<ViewController> &usingViewController) {
    auto &defaults = Defaults::standard();
    const bool isVersion = !latestVersion.isEmpty() && latestVersion[0] >= u'1' && latestVersion[0] <= u'9';
    if (!isVersion || numericCompare(latestVersion, Identity::version) <= 0 ||
        latestVersion == defaults.string(lastUpdateWarningKey) || !KT_appStoreUpdateURL())
        return false;
    const auto alert = KTUIAlertControllerManager::alertControllerWithTitle(
        localizedText(u"UpdateAvailableAlertViewTitle"_s), localizedText(u"UpdateAvailableAlertViewMSG"_s),
        KTUIAlertControllerManager::Style::Alert);
    alert->addCancelActionWithTitle(localizedText(u"UpdateLaterButton"_s));
    alert->addActionWithTitle(
        localizedText(u"UpdateNowButton"_s), AlertAction::Style::Default, [](const auto &) {
            KTAKAnalyticsHelper::logEvent(u"Ref/Go to AppStore for update"_s);
            KT_openURL(KT_appStoreUpdateURL());
        });
    alert->presentFromViewController(usingViewController);
    defaults.set(lastUpdateWarningKey, latestVersion);
    return true;
}

/// Answers whether it appears.
bool presentMessage(const QVariantMap &message, const KTSExecutorContext &context,
    const std::function<void()> &whenAnswered) {
    auto &defaults = Defaults::standard();
    const QVariant id = message.value(u"id"_s);
    const QString identifier = isText(id) ? id.toString() : QString();
    QVariantList shown = defaults.array(shownKey);
    if (!identifier.isEmpty() && (shown.contains(identifier) || identifier == defaults.string(lastShownKey)))
        return false;
    const QVariant type = message.value(u"type"_s);
    if (type.isValid() && !((isText(type) || isNumber(type)) && (type.toInt() == 0 || type.toInt() == 1)))
        return false;
    if (!KTSCommandDoShowAlert::showAlertIfNeededForDictionary(message, context, whenAnswered))
        return false;
    KTAKAnalyticsHelper::logEvent(
        u"Misc/Messages displayed"_s, {.counterName = u"KTApplicationUtilsMessagesDisplayCount"_s});
    if (identifier.isEmpty())
        return true;
    shown << identifier;
    defaults.set(shownKey, shown);
    defaults.set(lastShownKey, identifier);
    defaults.synchronize();
    return true;
}

/// Each waits until the one before was answered. Those that the user never gets to see come at the next
/// start.
void presentMessages(const QVariantList &messages, const KTSExecutorContext &context) {
    // Their conditions may take long.
    static const auto queue = DispatchQueue::serial(u"Messages"_s);
    queue->async([messages, context] {
        for (qsizetype i = 0; i < messages.size(); ++i) {
            const auto presentRest = [rest = messages.mid(i + 1), context] {
                presentMessages(rest, context);
            };
            if (isMap(messages[i]) && presentMessage(messages[i].toMap(), context, presentRest))
                return;
        }
    });
}
} // namespace

void KT_presentMessageFromLoginDictionary(
    const QVariantMap &answer, const std::shared_ptr<ViewController> &usingViewController) {
    const QVariant messages = answer.value(u"msgs"_s);
    if (!presentUpdate(answer.value(u"latestVersion"_s).toString(), usingViewController) && isList(messages))
        presentMessages(messages.toList(), {usingViewController});
}
