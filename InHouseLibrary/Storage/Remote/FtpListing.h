#pragma once

#include <QDateTime>
#include <QList>
#include <QVariantMap>

#include <optional>

/// One item of a folder, as an FTP server lists it.
struct FtpItem {
    /// In the server's encoding.
    QByteArray name;
    /// The attributes that the server tells; without a name. Of a link, they are its own.
    QVariantMap attributes;
};

namespace FtpListing {
/// The answer to MLSD.
std::optional<QList<FtpItem>> readFacts(const QByteArray &listing);
/// The answer to LIST, as servers on Unix and on Windows give it. It tells dates in the server's own time,
/// and recent ones without a year: they are the last ones before `now`.
std::optional<QList<FtpItem>> readLines(const QByteArray &listing, const QDateTime &now);
/// What one line of facts tells ("type=file;size=5;").
QVariantMap attributesOfFacts(const QByteArray &facts);
} // namespace FtpListing
