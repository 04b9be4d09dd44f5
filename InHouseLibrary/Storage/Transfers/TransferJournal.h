#pragma once

#include "Platform/Network/HttpMessage.h"

#include <optional>

/// What is needed to begin a background transfer anew after the program's end. Never a login or a token.
namespace TransferJournal {
struct Entry {
    QString method;
    /// Null when the request can't be made again from what may be kept.
    QString address;
    HttpHeaders headers;
    Url bodyFile;
    Url destination;
    QStringList trustedHosts;
};

/// On the disk when it returns, with the sessions that were noted before.
void add(const QString &identifier, const Entry &entry);
/// Leaves the disk to the end of the session, so that each transfer waits for it but twice.
void remove(const QString &identifier);
/// The entry, which has no address from then on, so that no transfer is begun anew twice.
std::optional<Entry> takeOnce(const QString &identifier);
} // namespace TransferJournal
