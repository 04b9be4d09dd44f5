#pragma once

#include "InHouseLibrary/Interface/Alerts/UserAlert.h"

/// Something that has failed, for an alert.
struct NamedFailure {
    /// Null where it has none.
    QString name;
    QString reason;
};

/// One for each reason, with the names of all that it has hit; of many, the first ones and the number of the
/// rest.
QList<NamedFailure> groupedByReason(const QList<NamedFailure> &failures);
/// One alert for all of them.
UserAlert alertOfFailures(const QString &title, const QList<NamedFailure> &failures);
