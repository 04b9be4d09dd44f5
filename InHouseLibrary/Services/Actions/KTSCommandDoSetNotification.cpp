/*
 * Schedules a notice for later and, once it is opened, runs the actions stored with it. schedule()
 * puts the marker and the actions into the notice's userInfo, and executeActionInNotification()
 * knows its own notices by that marker.
 */
#include "InHouseLibrary/Services/Actions/KTSCommandDoSetNotification.h"

#include "InHouseLibrary/Foundation/Formats/KTNSJSON.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Linux/NoticeSchedule.h"

#include <QRandomGenerator>

namespace {
const QString marker = u"KTSCommandDoSetNotification"_s;
const QString idKey = u"id"_s, actionKey = u"action"_s;
} // namespace

QVariantList KTSCommandDoSetNotification::schedule(const KTSCommandCall &call) {
    const QVariantMap &parameters = call.parameters;
    // "t" counts seconds from now and wins over "d", which is a time in seconds since 1970.
    double seconds = 0;
    if (parameters.contains(u"t"_s))
        seconds = parameters[u"t"_s].toString().toDouble();
    else if (parameters.contains(u"d"_s))
        seconds = Date::since1970(parameters[u"d"_s].toString().toDouble()).secondsSinceNow();
    // Written as a negation so that NaN is refused too. Text that isn't a number gives 0 and ends
    // here as well.
    if (!(seconds > 0) || std::isinf(seconds))
        return {false};
    const QString text = parameters.value(u"m"_s).toString();
    // Nothing to be shown.
    if (text.isEmpty())
        return {true};
    QVariantMap userInfo{{idKey, marker}};
    if (parameters.contains(u"x"_s))
        userInfo.insert(actionKey, parameters[u"x"_s]);
    NoticeSchedule::shared()->add(format("%@-%d", marker, qint32(QRandomGenerator::global()->generate())),
        {Date::now().addingSeconds(seconds), text, userInfo});
    return {true};
}

bool KTSCommandDoSetNotification::executeActionInNotification(
    const QVariantMap &userInfo, const KTSExecutorContext &context) {
    if (userInfo.value(idKey) != marker)
        return false;
    KTSExecutor::performActionsInURLsDiscardValue(
        KTNSJSON::objectWithJSONString(userInfo.value(actionKey).toString(), nullptr), context);
    return true;
}
