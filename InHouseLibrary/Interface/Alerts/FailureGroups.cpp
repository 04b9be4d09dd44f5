/*
 * Turns a list of failures into the text of one alert, with a line for each reason. Grouping comes
 * first and limits both names and reasons; the lines are then built from the groups alone. A group
 * with a null name stands for a reason without a name, or for the number of failures left out.
 */
#include "InHouseLibrary/Interface/Alerts/FailureGroups.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Kernel/Format.h"

#include <QStringList>

namespace {
constexpr qsizetype mostNames = 8, mostReasons = 8;

QString numberOfMore(qsizetype number) {
    return format(localizedText(u"Failures-More"_s), qint64(number));
}
} // namespace

QList<NamedFailure> groupedByReason(const QList<NamedFailure> &failures) {
    QStringList reasons;
    for (const NamedFailure &failure : failures)
        if (!reasons.contains(failure.reason))
            reasons << failure.reason;
    QList<NamedFailure> groups;
    qsizetype told = 0;
    for (const QString &reason : reasons.first(std::min(reasons.size(), mostReasons))) {
        QStringList names;
        for (const NamedFailure &failure : failures)
            if (failure.reason == reason)
                names << failure.name;
        // Names cut from the text count as told too, since their reason is shown. With ten
        // failures of ten reasons, eight are told and the last entry speaks of 2.
        told += names.size();
        const qsizetype more = names.size() - mostNames;
        QString text = names.first(std::min(names.size(), mostNames)).join(u", "_s);
        if (more > 0)
            text += u' ' + numberOfMore(more);
        // A single name is taken as it is: a null one must stay null, so that alertOfFailures()
        // shows the reason alone.
        groups << NamedFailure{names.size() > 1 ? text : names.first(), reason};
    }
    if (told < failures.size())
        groups << NamedFailure{{}, numberOfMore(failures.size() - told)};
    return groups;
}

UserAlert alertOfFailures(const QString &title, const QList<NamedFailure> &failures) {
    QStringList lines;
    for (const auto &[names, reason] : groupedByReason(failures))
        lines << (names.isNull() ? reason : reason.isEmpty() ? names : format("%@: %@", names, reason));
    return {title, lines.join(u'\n'), {}};
}
