/*
 * Builds alerts from dictionaries and shows them if their condition holds.
 * showAlertIfNeededForDictionary() does the slow work, condition and picture, on the calling
 * thread and then posts the rest to the main loop, where alertControllerWithDictionary() makes the
 * buttons. It returns before the alert is on screen.
 */
#include "InHouseLibrary/Services/Actions/KTSCommandDoShowAlert.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Usage/MakerServices.h"
#include "Platform/Formats/ForeignPicture.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Values.h"

bool KTSCommandDoShowAlert::showAlertIfNeededForDictionary(const QVariantMap &description,
    const KTSExecutorContext &context, const std::function<void()> &whenAnswered) {
    const QVariant condition = description.value(KTUIAlertControllerManagerKeyCondition);
    // A condition that is missing or isn't a list doesn't hold the alert back. On false nothing is
    // posted, so whenAnswered is never called.
    if (isList(condition) && !KTSExecutor::performActionsInURLsSummaryValue(condition, context))
        return false;
    QImage picture;
    if (const QString address = description.value(KTUIAlertControllerManagerKeyImage).toString();
        address.contains(u"://"))
        picture = pictureIn(KT_dataWithContentsOfURLShortTimeout(Url::fromString(address)));
    // Everything is captured by value, because the caller's references may be gone when this runs.
    MainLoop::shared().post([description, picture, context, whenAnswered] {
        const auto alert = alertControllerWithDictionary(description, context);
        alert->setImage(picture);
        const auto shown = alert->presentFromViewController(context.viewController.lock());
        shown->presentation()->addEndHandler([whenAnswered](Presentation::End how) {
            // An alert that went away with its window has not been answered.
            if (whenAnswered && how != Presentation::End::WindowClosed)
                whenAnswered();
        });
    });
    return true;
}

KTUIAlertControllerManager::Pointer KTSCommandDoShowAlert::alertControllerWithDictionary(
    const QVariantMap &description, const KTSExecutorContext &context) {
    const auto text = [&](const QString &key) { return description.value(key).toString(); };
    const auto runs = [&](const QString &action) -> AlertAction::Handler {
        // The actions and the context are copied into the handler, which outlives the description.
        return [urls = description.value(KTUIAlertControllerManagerKeyActionPrefix + action), context](
                   const auto &) { KTSExecutor::performActionsInURLsDiscardValue(urls, context); };
    };
    const auto alert =
        KTUIAlertControllerManager::alertControllerWithTitle(text(KTUIAlertControllerManagerKeyTitle),
            text(KTUIAlertControllerManagerKeyMessage), KTUIAlertControllerManager::Style::Alert);
    const QString cancel = text(KTUIAlertControllerManagerKeyCancelTitle);
    alert->addActionWithTitle(cancel.isEmpty() ? localizedText(u"CancelButtonTitle"_s) : cancel,
        AlertAction::Style::Cancel, runs(u"C"_s));
    int number = 0;
    for (const QString &key : {KTUIAlertControllerManagerKeyOtherTitle1,
             KTUIAlertControllerManagerKeyOtherTitle2, KTUIAlertControllerManagerKeyOtherTitle3}) {
        // The first missing title ends the list: with titles 1 and 3 only button 1 appears. So the
        // number always fits the title, and button 2 runs the actions under the prefix followed by
        // "2".
        if (!description.contains(key))
            break;
        alert->addActionWithTitle(text(key), AlertAction::Style::Default, runs(QString::number(++number)));
    }
    return alert;
}
