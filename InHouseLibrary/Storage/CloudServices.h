#pragma once

#include <QStringList>

/// What stores, accounts and the record of transfers have to know of a service that keeps files for accounts.
struct CloudService {
    /// From KTACAccountTypeIdentifiers.h. The first one is the service's own; the others name a server, too.
    QStringList accountTypes;
    /// The program's client, as the class registry knows it.
    QString clientClass;
    /// As the record of transfers names it. Null where its transfers aren't on record.
    QString transferClass = {};
    /// Where the JSON answer to an upload has the new file's identifier: the keys on the way to it. None
    /// where the file's address has its name.
    QStringList keysOfCreatedItem = {};
};

/// In the order in which they are offered.
const QList<CloudService> &cloudServices();
/// The one whose accounts these are. There must be one.
const CloudService &cloudServiceOf(const QString &accountType);
