#include "InHouseLibrary/Services/Actions/KTSCommandDoSetNotification.h"

#include "InHouseLibrary/Foundation/Formats/KTNSJSON.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Linux/NoticeSchedule.h"

#include <QRandomGenerator>

namespace {
const QString marker = u"KTSCommandDoSetNotification"_qs;
const QString idKey = u"id"_qs, actionKey = u"action"_qs;
} // namespace

QVariantList KTSCommandDoSetNotification::schedule(const KTSCommandCall &call) {
    const QVariantMap &parameters = call.parameters;
    double seconds = 0;
    if (parameters.contains(u"t"_qs))
        seconds = parameters[u"t"_qs].toString().toDouble();
    else if (parameters.contains(u"d"_qs))
        seconds = Date::since1970(parameters[u"d"_qs].toString().toDouble()).secondsSinceNow();
    if (!(seconds > 0) || std::isinf(seconds))
        return {false};
    const QString text = parameters.value(u"m"_qs).toString();
    // Nothing to be shown.
    if (text.isEmpty())
        return {true};
    QVariantMap userInfo{{idKey, marker}};
    if (parameters.contains(u"x"_qs))
        userInfo.insert(actionKey, parameters[u"x"_qs]);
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
