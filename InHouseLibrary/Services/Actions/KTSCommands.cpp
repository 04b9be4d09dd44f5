/*
 * Defines built-in commands of action URLs and registers them under a long and a short name. Most
 * handle one parameter at a time and are wrapped by commandForEachParameter(); those that need the
 * whole call are registered as they are. Values that hold further actions or an alert are JSON
 * texts, which parsed() turns into lists and maps. Under the name KTSInvertingParameter a question
 * or an opening answers the opposite.
 */
#include "InHouseLibrary/Services/Actions/KTSCommands.h"

#include "InHouseLibrary/Foundation/Application/ApplicationExtensions.h"
#include "InHouseLibrary/Foundation/Formats/KTNSJSON.h"
#include "InHouseLibrary/Services/Actions/KTSCommandDoSetNotification.h"
#include "InHouseLibrary/Services/Actions/KTSCommandDoShowAlert.h"
#include "InHouseLibrary/Usage/MakerServices.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Values.h"

namespace {
QVariant parsed(const QString &json) {
    return KTNSJSON::objectWithJSONString(json, nullptr);
}

bool doDownloadURL(const KTSCommandCall &, const QString &, const QString &value) {
    const auto lifecycle = AppLifecycle::shared();
    // Begun before the work is queued, so that there is no gap in which the download isn't
    // covered, and ended when the fetch returns. The data is dropped, and the answer is "yes"
    // before the outcome is known.
    const qint64 task = lifecycle->beginBackgroundTask(u"Download"_s);
    DispatchQueue::global()->async([url = Url::fromString(value), lifecycle, task] {
        KT_dataWithContentsOfURLShortTimeout(url);
        lifecycle->endBackgroundTask(task);
    });
    return true;
}

bool doSleepFor(const KTSCommandCall &, const QString &, const QString &value) {
    MainLoop::shared().sleep(value.toDouble());
    return true;
}

// Doesn't wait: the answer says nothing about how the actions went.
bool doBackgroundActions(const KTSCommandCall &run, const QString &, const QString &value) {
    DispatchQueue::global()->async(
        [urls = parsed(value), context = run.context] { KTSExecutor::performActionsInURLs(urls, context); });
    return true;
}

// The answer is "yes" even if the alert's condition fails or the text isn't a map.
bool doShowAlert(const KTSCommandCall &run, const QString &, const QString &value) {
    if (const QVariant description = parsed(value); isMap(description))
        KTSCommandDoShowAlert::showAlertIfNeededForDictionary(description.toMap(), run.context);
    return true;
}

// Runs the lists in the sorted order of the parameter names, not as they were sent, and stops
// after the first that answers "no". With lists a, b and c, where b fails, the results are yes and
// no, and c never runs. Values that aren't lists add no result.
QVariantList doConditionalActions(const KTSCommandCall &run) {
    QVariantList results;
    for (const QVariant &value : run.parameters) {
        const QVariant urls = parsed(value.toString());
        if (!isList(urls))
            continue;
        results << KTSExecutor::performActionsInURLsSummaryValue(urls, run.context);
        if (!results.last().toBool())
            break;
    }
    return results;
}

bool canOpenURL(const KTSCommandCall &, const QString &name, const QString &value) {
    const Url url = Url::fromString(value);
    // An address that can't be read counts as one that can't be opened, so it gives false, or true
    // when inverted.
    return (url && KT_canOpenURL(url)) != (name == KTSInvertingParameter);
}

bool doOpenURL(const KTSCommandCall &, const QString &name, const QString &value) {
    const Url url = Url::fromString(value);
    if (url)
        KT_openURL(url);
    // Tells whether the address could be read, not whether something opened. A readable one gives
    // true, or false when inverted, and is opened in both cases.
    return url.isNull() == (name == KTSInvertingParameter);
}

// No desktop has screens in which something is written for a social service.
QVariantList doSendToService(const KTSCommandCall &) {
    return {true};
}
// Sending is never possible, so only the inverted question is answered with "yes".
bool canSendToService(const KTSCommandCall &, const QString &name, const QString &) {
    return name == KTSInvertingParameter;
}
} // namespace

void registerCommands(KTSCommandRegistry &registry) {
    registry.registerCommand(commandForEachParameter(doDownloadURL), {u"doDownloadURL"_s, u"ddu"_s});
    registry.registerCommand(commandForEachParameter(doSleepFor), {u"doSleepFor"_s, u"dsf"_s});
    registry.registerCommand(
        commandForEachParameter(doBackgroundActions), {u"doBackgroundActions"_s, u"dba"_s});
    registry.registerCommand(commandForEachParameter(doShowAlert), {u"doShowAlert"_s, u"dsa"_s});
    // Spelled as those who send it do.
    registry.registerCommand(doConditionalActions, {u"doConditinalActions"_s, u"dca"_s});
    registry.registerCommand(commandForEachParameter(canOpenURL), {u"canOpenURL"_s, u"cou"_s});
    registry.registerCommand(commandForEachParameter(doOpenURL), {u"doOpenURL"_s, u"dou"_s});
    registry.registerCommand(doSendToService, {u"doSendToService"_s, u"dsts"_s});
    registry.registerCommand(commandForEachParameter(canSendToService), {u"canSendToService"_s, u"csts"_s});
    registry.registerCommand(KTSCommandDoSetNotification::schedule, {u"doSetNotification"_s, u"dsn"_s});
}
