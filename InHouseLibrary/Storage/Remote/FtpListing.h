#pragma once

#include <QDateTime>
#include <QList>
#include <QVariantMap>

#include <optional>

/// One item of a folder, as an FTP server lists it.
struct FtpItem {
    /// In the server's encoding.
    QByteArray name;
    /// Those that the server tells; without a name.
    QVariantMap attributes;
    /// The type then is that of a link; what it leads to isn't known.
    bool isLink = false;
};

namespace FtpListing {
/// The answer to MLSD.
std::optional<QList<FtpItem>> readFacts(const QByteArray &listing);
/// The answer to LIST, as servers on Unix and on Windows give it. It tells dates in the server's own time,
/// and recent ones without a year: they are the last ones before `now`.
std::optional<QList<FtpItem>> readLines(const QByteArray &listing, const QDateTime &now);
/// The attributes that one line of facts tells ("type=file;size=5;"), and whether it's a link's.
FtpItem itemOfFacts(const QByteArray &facts);
/// KTNSFileName, by which the item can be addressed, and a readable name where that one isn't text in the
/// account's encoding.
void setName(QVariantMap *attributes, const QByteArray &name, quint32 encoding);
} // namespace FtpListing
