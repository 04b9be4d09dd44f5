/*
 * Turns the text that an FTP server answers for a folder into items, each with a name in the
 * server's own bytes and a map of attributes. The listing is cut into lines without empty ones.
 * Each line then has its facts split at the semicolons, or is matched against the Unix pattern
 * and, if that fails, the Windows one. Nothing but the compiled patterns is kept between calls. A
 * line of no known form makes the whole answer null, while an empty listing gives an empty list.
 */
#include "InHouseLibrary/Storage/Remote/FtpListing.h"

#include "InHouseLibrary/Foundation/Files/KTNSFileAttributes.h"
#include "Platform/Kernel/Date.h"

#include <QRegularExpression>

namespace {
// An invalid date leaves the map as it is, so callers need not check what they have read.
void setDate(QVariantMap *attributes, const QDateTime &date) {
    if (!date.isValid())
        return;
    // No server tells when a file was made.
    for (const QString &key : {FileAttribute::modificationDate, FileAttribute::creationDate})
        attributes->insert(key, QVariant::fromValue(Date::fromDateTime(date)));
}

/// "Jan 31 12:34", "Jan 31 2020" or "2020-01-31 12:34".
QDateTime dateOfUnixLine(const QString &text, const QDateTime &now) {
    const QLocale english = QLocale::c();
    const QStringList words = text.simplified().split(u' ');
    // The digits of the clock stay as they are and are only labelled UTC, so the time zone of this
    // computer doesn't shift them.
    const auto read = [&](const QString &value, const QString &pattern) {
        QDateTime date = english.toDateTime(value, pattern);
        date.setTimeSpec(Qt::UTC);
        return date;
    };
    if (words.size() == 2)
        return read(words.join(u' '), u"yyyy-MM-dd HH:mm"_s);
    const QString day = words.value(0) + u' ' + words.value(1) + u' ';
    if (!words.value(2).contains(u':'))
        return read(day + words.value(2), u"MMM d yyyy"_s);
    // The server's clock may be ahead by its time zone. 29 February may be some years ago.
    for (int year = now.date().year() + 1; year > now.date().year() - 8; --year) {
        // With now at 2023-12-31 20:00, "Jan 1 03:00" becomes 2024-01-01, less than a day ahead.
        // "Mar 5 10:00" is too late for 2024 and becomes 2023-03-05.
        const QDateTime date =
            read(day + QString::number(year) + u' ' + words.value(2), u"MMM d yyyy HH:mm"_s);
        if (date.isValid() && date <= now.addDays(1))
            return date;
    }
    return {};
}

// The groups are type, size, date and name. In "drwxr-xr-x 2 web team 4096 Jan 31 12:34 My docs"
// the owner takes as little as it can until a number with a date behind it comes, so the size is
// 4096. Just one blank is taken before the name; further ones belong to it.
std::optional<FtpItem> itemOfUnixLine(const QString &line, const QDateTime &now) {
    // The owner may be missing, and consist of several words. A device has two numbers for a size.
    static const QRegularExpression pattern(
        u"\\A([-a-zA-Z])[-rwxsStTlL]{9}[+.@]?\\s+\\d+\\s+(?:\\S.*?\\s+)?(?:\\d+,\\s*)?(\\d+)\\s+"
        "([A-Z][a-z]{2}\\s+\\d{1,2}\\s+(?:\\d{4}|\\d{1,2}:\\d{2})|\\d{4}-\\d{2}-\\d{2}\\s+\\d{2}:\\d{2}) "
        "(.+)\\z"_s);
    const auto match = pattern.match(line);
    if (!match.hasMatch())
        return std::nullopt;
    const QChar type = match.captured(1).front();
    FtpItem item;
    const bool isLink = type == u'l';
    QString name = match.captured(4);
    if (isLink && name.contains(u" -> "))
        name.truncate(name.indexOf(u" -> "));
    // Undoes the fromLatin1 of readLines, which gives back the server's bytes.
    item.name = name.toLatin1();
    item.attributes = {{FileAttribute::size, match.captured(2).toLongLong()},
        {FileAttribute::type, type == u'd' ? FileAttribute::typeDirectory
                              : isLink     ? FileAttribute::typeSymbolicLink
                                           : FileAttribute::typeRegular}};
    setDate(&item.attributes, dateOfUnixLine(match.captured(3), now));
    return item;
}

// The month comes first, as in "01-31-24  02:05PM  <DIR>  docs". A tag that isn't one of a link
// makes a folder; without a tag there is a size and the item is a file.
std::optional<FtpItem> itemOfWindowsLine(const QString &line) {
    static const QRegularExpression pattern(
        u"\\A(\\d{2})-(\\d{2})-(\\d{2}|\\d{4})\\s+(\\d{2}):(\\d{2})(AM|PM)?\\s+(?:(<[A-Z]+>)"
        "\\s+|([\\d,.]+) )(.+)\\z"_s);
    const auto match = pattern.match(line);
    if (!match.hasMatch())
        return std::nullopt;
    const auto number = [&](int index) { return match.captured(index).toInt(); };
    // 24 becomes 2024 and 98 becomes 1998; four digits stay.
    const int year = number(3) >= 100 ? number(3) : number(3) + (number(3) < 70 ? 2000 : 1900);
    // 12:05AM gives hour 0, 12:05PM gives 12 and 02:05PM gives 14.
    const int hour =
        match.captured(6).isEmpty() ? number(4) : number(4) % 12 + (match.captured(6) == u"PM" ? 12 : 0);
    const QString kind = match.captured(7);
    FtpItem item;
    const bool isLink = kind == u"<SYMLINK>" || kind == u"<SYMLINKD>" || kind == u"<JUNCTION>";
    item.name = match.captured(9).toLatin1();
    item.attributes.insert(FileAttribute::type, isLink           ? FileAttribute::typeSymbolicLink
                                                : kind.isEmpty() ? FileAttribute::typeRegular
                                                                 : FileAttribute::typeDirectory);
    if (kind.isEmpty())
        item.attributes.insert(FileAttribute::size, match.captured(8).remove(u',').remove(u'.').toLongLong());
    setDate(&item.attributes, QDateTime(QDate(year, number(1), number(2)), QTime(hour, number(5)), Qt::UTC));
    return item;
}

QByteArrayList linesOf(const QByteArray &listing) {
    QByteArrayList lines = listing.split('\n');
    for (QByteArray &line : lines)
        if (line.endsWith('\r'))
            line.chop(1);
    // Has to follow the cutting of "\r", so that lines of nothing else go, too. An empty line
    // would make both readers give up.
    lines.removeAll(QByteArray());
    return lines;
}
} // namespace

QVariantMap FtpListing::attributesOfFacts(const QByteArray &facts) {
    QVariantMap attributes;
    for (const QByteArray &fact : facts.split(';')) {
        // A piece without "=", such as the empty one after the last ";", gets an empty name and is
        // passed over.
        const QByteArray name = fact.left(std::max<qsizetype>(0, fact.indexOf('='))).trimmed().toLower();
        // Only the first "=" divides: "type=OS.unix=slink:/target" has the value
        // "OS.unix=slink:/target".
        const QByteArray value = fact.mid(fact.indexOf('=') + 1);
        if (name == "type") {
            const QByteArray type = value.toLower();
            const bool isLink = type.startsWith("os.unix=slink") || type.startsWith("os.unix=symlink");
            const bool isFolder = type == "dir" || type == "cdir" || type == "pdir";
            attributes.insert(FileAttribute::type, isLink     ? FileAttribute::typeSymbolicLink
                                                   : isFolder ? FileAttribute::typeDirectory
                                                              : FileAttribute::typeRegular);
        } else if (name == "size") {
            attributes.insert(FileAttribute::size, value.toLongLong());
        } else if (name == "modify") {
            // "20240131123456"
            const auto number = [&](qsizetype place, qsizetype size) {
                return value.mid(place, size).toInt();
            };
            setDate(&attributes, QDateTime(QDate(number(0, 4), number(4, 2), number(6, 2)),
                                     QTime(number(8, 2), number(10, 2), number(12, 2)), Qt::UTC));
        }
    }
    return attributes;
}

std::optional<QList<FtpItem>> FtpListing::readFacts(const QByteArray &listing) {
    QList<FtpItem> items;
    for (const QByteArray &line : linesOf(listing)) {
        // The first blank ends the facts; later ones are part of the name.
        const qsizetype blank = line.indexOf(' ');
        if (blank < 0)
            return std::nullopt;
        items.append({line.mid(blank + 1), attributesOfFacts(line.left(blank))});
    }
    return items;
}

std::optional<QList<FtpItem>> FtpListing::readLines(const QByteArray &listing, const QDateTime &now) {
    QList<FtpItem> items;
    for (const QByteArray &line : linesOf(listing)) {
        // One character stands for each byte.
        const QString text = QString::fromLatin1(line);
        auto item = itemOfUnixLine(text, now);
        if (!item)
            item = itemOfWindowsLine(text);
        if (item)
            items.append(*item);
        else if (!line.startsWith("total "))
            return std::nullopt;
    }
    return items;
}
