#pragma once

#include "Platform/Network/HttpMessage.h"

#include <QStringList>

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

/// The entry outlives the program's sudden end when this returns.
void add(const QString &identifier, const Entry &entry);
void remove(const QString &identifier);
/// In the order in which they were begun.
QStringList identifiers();
/// The entry, which has no address from then on, so that no transfer is begun anew twice.
std::optional<Entry> takeOnce(const QString &identifier);
} // namespace TransferJournal
