/*
 * Answers GET and HEAD alike: a file goes out whole, in part or as "not modified", a folder as an
 * HTML page. startProcessingGetOrHead looks the item up by its store address and hands folders to
 * serveIndex. For files the order of steps matters: the date condition is settled before the
 * contents are read, and a range is worked out only afterwards, since readRange needs the length.
 * Headers gather in one object on the way, so that the 304 and 416 answers carry those set so far.
 */
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Server/KTNSWebDAVFileServer.h"
#include "Platform/Formats/HttpDate.h"

#include <QRegularExpression>

#include <cmath>

namespace {
/// The range that a client asks for; nothing for a text that isn't one. One without bytes lies outside.
std::optional<KTRange64> readRange(const QString &field, quint64 length) {
    // The pattern has no end anchor, so of several ranges only the first is read:
    // "bytes=0-99,200-299" gives bytes 0 to 99. A missing or foreign field leaves both captures
    // empty, and the branch below then returns nothing.
    static const QRegularExpression form(u"^\\s*bytes\\s*=\\s*(\\d*)-(\\d*)"_s);
    const auto match = form.match(field);
    const QString first = match.captured(1), last = match.captured(2);
    bool isNumber = true;
    if (first.isEmpty()) {
        // Without a first number the field asks for the last bytes: "bytes=-500" of 1000 gives
        // location 500 and length 500. A count above the length is cut to it, which keeps the
        // subtraction from wrapping.
        const quint64 count = std::min(last.toULongLong(&isNumber), length);
        return isNumber ? std::optional(KTRange64{length - count, count}) : std::nullopt;
    }
    const quint64 start = first.toULongLong(&isNumber);
    if (!isNumber || (!last.isEmpty() && last.toULongLong() < start))
        return {};
    // The client's last byte is inclusive, this end is not: "bytes=0-99" gives end 100. For an
    // empty file length - 1 wraps round, but no start is below a length of 0, so the result has no
    // bytes.
    const quint64 end = last.isEmpty() ? length : std::min(last.toULongLong(&isNumber), length - 1) + 1;
    return start < length ? KTRange64{start, end - start} : KTRange64{length, 0};
}
} // namespace

void KTNSWebDAVFileServer::startProcessingGetOrHead(const Request &request, const Connection &connection) {
    const Url url = localURLForRemoteURL(request->url());
    const QVariantMap attributes = fileManager()->attributesOfItemAtURL(url);
    if (attributes.isEmpty())
        return replyNotFound(request, connection);
    if (FileAttribute::isFolder(attributes))
        return serveIndex(request, connection);
    const QVariant date = attributes.value(FileAttribute::modificationDate);
    const Date modified = isDate(date) ? date.value<Date>() : Date::since1970(0);
    HttpHeaders headers;
    // Kept as text because If-Range is compared with it further down. It holds whole seconds, so a
    // file changed at 10.7 comes back as 10; the stored date must be rounded down too, or it would
    // look newer each time.
    const QString lastModified = httpDateText(modified);
    headers.set(u"Last-Modified"_s, lastModified);
    // Else browsers keep an old file for as long as they like, and ask nobody.
    headers.set(u"Cache-Control"_s, u"no-cache"_s);
    // Clients know whole seconds only.
    if (const auto known = readHttpDate(request->valueForHeaderName(u"If-Modified-Since"_s));
        known && std::floor(modified.secondsSince2001()) <= known->secondsSince2001())
        return void(connection->replyWithStatusCode(304, headers));
    // The item was there a moment ago, but other threads use the store too, so it can be gone by
    // now.
    KTNSData64 data = dataWithContentsOfURL(url);
    if (data.isNull())
        return replyNotFound(request, connection);

    int code = 200;
    // The rest of another file would be no use to the client.
    const QString condition = request->valueForHeaderName(u"If-Range"_s);
    // Without If-Range a range is always considered. With it, the text must equal our
    // Last-Modified exactly; otherwise Range is ignored and the whole file goes out with 200.
    if (condition.isNull() || condition == lastModified) {
        const quint64 length = data.length();
        if (const auto range = readRange(request->valueForHeaderName(u"Range"_s), length)) {
            const QString contentRange = u"Content-Range"_s;
            if (range->length == 0) {
                headers.set(contentRange, format("bytes */%qu", length));
                return void(connection->replyWithStatusCode(416, headers));
            }
            // The header names the last byte inclusively: location 500 and length 500 of 1000 give
            // "bytes 500-999/1000". A length of 0 would wrap here, hence the 416 above.
            headers.set(contentRange,
                format("bytes %qu-%qu/%qu", range->location, range->location + range->length - 1, length));
            data = data.subdata64WithRange(*range);
            code = 206;
        }
    }
    bool prefersDownload = false;
    headers.set(u"Content-Type"_s, mimeTypeForRespondingToRequest(request, &prefersDownload));
    if (prefersDownload) {
        const QString name = url.lastPathComponent();
        // A quote or backslash would break the quoted form, so they become "_" there; the second,
        // percent-encoded form keeps the exact name.
        QString plainName = name;
        plainName.replace(u'\\', u'_').replace(u'"', u'_');
        headers.set(
            u"Content-Disposition"_s, format("attachment;filename=\"%@\";filename*=UTF-8''%@", plainName,
                                          percentEncoded(name, UrlCharacters::unreserved)));
    }
    connection->replyWithStatusCode(code, headers, data);
}

// Leaves the flag untouched, so the caller's false stands and files open in the browser unless a
// subclass sets it.
QString KTNSWebDAVFileServer::mimeTypeForRespondingToRequest(const Request &request, bool *) {
    const QString type = KTNSFileManager::mimeTypeForFileExtensionAtPath(request->url().path());
    return type.isNull() ? u"application/octet-stream"_s : type;
}

void KTNSWebDAVFileServer::serveIndex(const Request &request, const Connection &connection) {
    static const QString head =
        u"<!DOCTYPE HTML><html><head><meta charset=\"UTF-8\"><style type=\"text/css\">:root {color-scheme: "
        "light "
        "dark;--c-background: white;--c-label: #333;--c-link: #007aff;} @media (prefers-color-scheme: dark) "
        "{:root "
        "{--c-background: black;--c-label: #eee;--c-link: #0984ff;}} body {font-size: "
        "1.5em;background-color: "
        "var(--c-background);color: var(--c-label);} a[href] {color: var(--c-link);}</style></head><body>"_s;
    const Url url = localURLForRemoteURL(request->url());
    KTNSFileManager::AttributesList attributes;
    const auto contents = fileManager()->contentsOfDirectoryAtURL(url, nullptr, &attributes);
    if (!contents)
        return void(connection->replyWithStatusCode(503));
    const QStringList &names = *contents;
    // The links below are this path plus a name, so it has to end in "/" even if the client left
    // that out.
    QString folder = request->url().encodedPath();
    if (!folder.endsWith(u'/'))
        folder += u'/';
    const auto link = [](const QString &address, const QString &text) {
        return format("<a href=\"%@\">%@</a>", address.toHtmlEscaped(), text.toHtmlEscaped());
    };

    QStringList lines{
        head + format("<h1>Directory listing for %@</h1>",
                   fileManager()->URLWithDisplayNamesForURL(request->url()).path().toHtmlEscaped())};
    // Searching from -2 skips the closing slash: "/a/b/" gives "/a/". The root has no parent and
    // gets no such link.
    if (folder.size() > 1)
        lines.append(link(folder.left(folder.lastIndexOf(u'/', -2) + 1), u".."_s));
    for (qsizetype i = 0; i < names.size(); ++i) {
        const QString end = FileAttribute::isFolder(attributes[i]) ? u"/"_s : QString();
        const QString displayName = attributes[i].value(KTNSFileDisplayName).toString();
        // The address is built from the real name, the visible text from the display name where
        // there is one.
        lines.append(link(folder + KT_stringBySanitizingURLFileName(names[i]) + end,
            (displayName.isNull() ? names[i] : displayName) + end));
    }
    if (allowedHTTPMethodsForRequest(request).contains(u"POST"))
        lines.append(format(
            "<form action=\"\" method=\"post\" enctype=\"multipart/form-data\" name=\"form1\"><input "
            "type=\"hidden\" name=\"folder\" value=\"%@\" /><input type=\"file\" name=\"file\" /><input "
            "type=\"submit\" value=\"Upload\" /></form>",
            request->url().path().toHtmlEscaped()));
    replyWithPage(connection, 200, lines.join(u"<br/>\n"_s) + u"</body></html>"_s);
}
