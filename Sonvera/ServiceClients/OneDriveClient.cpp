/*
 * Turns the calls of CloudClient into requests to Microsoft Graph or to a SharePoint site's own
 * interface. open settles the addresses and makes the ServiceConnection, so it must come before
 * anything that sends through it. An upload goes at once or in pieces, depending on the size and
 * on the service's answer; when the outcome is in doubt, the file found in its place is compared
 * by quickXorHash. Copies run on at the service and are asked after until they end.
 */
#include "Sonvera/ServiceClients/OneDriveClient.h"

#include "Sonvera/ServiceClients/FileHashes.h"
#include "Sonvera/ServiceClients/PieceUpload.h"

#include <QDateTime>

#include <algorithm>

namespace {
/// The service takes multiples of 320 KiB.
constexpr qint64 pieceSize = 12 * 327680;
constexpr double firstPauseSeconds = 0.25, longestPauseSeconds = 5;

QString encoded(const QString &name) {
    return percentEncoded(name, UrlCharacters::unreserved);
}

QVariantMap datesOf(const CloudItem &item) {
    QVariantMap dates;
    const auto add = [&](const char *key, const std::optional<Date> &date) {
        if (date)
            dates[QString::fromLatin1(key)] = date->toDateTime().toUTC().toString(Qt::ISODateWithMs);
    };
    add("createdDateTime", item.creationDate);
    add("lastModifiedDateTime", item.modificationDate);
    return dates;
}

/// What the monitor of a copy says, as the other requests would tell it.
Error errorOfCopy(const QVariantMap &status) {
    const QVariantMap reason = status["error"].toMap();
    // The code may stand in an "error" object or beside it as "errorCode"; the object goes first.
    // {"errorCode": "nameAlreadyExists"} gives 409, the status of an ordinary conflict, with the
    // code as its message. The answer is rebuilt as {"error": {"code": ...}}, so it can be read
    // like another refusal.
    const QString code = reason.value("code", status["errorCode"]).toString();
    return Error(CloudClientErrorDomain, code == u"nameAlreadyExists" ? 409 : 500,
        reason.value("message", code).toString(),
        {{CloudClientAnswerKey, QVariantMap{{"error", QVariantMap{{"code", code}}}}}});
}

/// What was begun at the service is given up, whether or not that arrives.
void discard(const QString &session) {
    // Nobody waits for the answer or gets its error, so the failure that led here stays the one
    // reported.
    HttpTransfer::create(
        {.request = {.url = Url::fromString(session), .method = u"DELETE"_s}, .logsIn = false}, {})
        ->resume();
}
} // namespace

CloudSignIn OneDriveClient::signIn(const QVariantMap &addresses) const {
    const QString base = addresses.value(u"authority"_s, m_addresses.authority).toString() + "/oauth2/v2.0/";
    return {.address = base + "authorize",
        .tokenAddress = base + "token",
        .fields = {{"prompt", "select_account"}}};
}

void OneDriveClient::open(const CloudAccess &access) {
    // What the access leaves out keeps its present value. The api has to be set before m_isSite,
    // which is read from it.
    m_addresses.api = access.addresses.value(u"api"_s, m_addresses.api).toString();
    m_addresses.authority = access.addresses.value(u"authority"_s, m_addresses.authority).toString();
    m_isSite = m_addresses.api.contains(u"/_api/");
    m_connection = std::make_unique<ServiceConnection>(
        access, ServiceConnection::Service{.tokenAddress = m_addresses.authority + "/oauth2/v2.0/token"});
}

QString OneDriveClient::address(const CloudItem &item) const {
    // Names an item by its folder and name, so it works before the item exists and has an
    // identifier. "a b.txt" adds ":/a%20b.txt"; encoding keeps characters such as # or ? from
    // ending the path. What follows the name needs another colon, as in ":/content".
    return address(item.folder) + ":/" + encoded(item.name);
}

QString OneDriveClient::conflictOption() const {
    // The same setting bears another name at a site's own interface. It serves both as a key in
    // bodies and as a parameter in addresses.
    return m_isSite ? u"@name.conflictBehavior"_s : u"@microsoft.graph.conflictBehavior"_s;
}

std::optional<QVariantMap> OneDriveClient::ask(const QString &method, const QString &address,
    const QVariant &body, Error *error, const Progress &progress) {
    return m_connection->ask(method, address, body, error, progress);
}

QVariantMap OneDriveClient::information(const QString &item, Error *error, const Progress &progress) {
    return ask(u"GET"_s, address(item), {}, error, progress).value_or(QVariantMap());
}

std::optional<CloudClient::Page> OneDriveClient::page(
    const QString &address, Error *error, const Progress &progress) {
    const auto answer = ask(u"GET"_s, address, {}, error, progress);
    if (!answer)
        return std::nullopt;
    Page page;
    for (const QVariant &item : answer->value("value").toList())
        page.items.append(item.toMap());
    // The link is a whole address that holds its query, so it is asked for as it stands. An empty
    // one leaves next null, since the loop in children stops only at null.
    if (const QString next = answer->value("@odata.nextLink").toString(); !next.isEmpty())
        page.next = next;
    return page;
}

std::optional<CloudClient::Items> OneDriveClient::children(
    const QString &folder, Error *error, const Progress &progress) {
    Items items;
    for (QString next = address(folder); !next.isNull();) {
        const auto found = page(next, error, progress);
        if (!found)
            return std::nullopt;
        items += found->items;
        next = found->next;
    }
    return items;
}

QVariantMap OneDriveClient::createFolder(const CloudItem &folder, Error *error, const Progress &progress) {
    // The empty "folder" object makes the new item a folder, and "fail" refuses a taken name
    // instead of choosing another.
    return ask(u"POST"_s, address(folder.folder) + "/children",
        QVariantMap{{"name", folder.name}, {"folder", QVariantMap()}, {conflictOption(), "fail"}}, error,
        progress)
        .value_or(QVariantMap());
}

QVariantMap OneDriveClient::referenceTo(const QString &folder, Error *error, const Progress &progress) {
    // Splits an address such as ".../drives/D/items/I" into D and I, which needs no request. In
    // ".../drive/items/root" both parts are short names, and each costs one request for its
    // identifier.
    const QString driveAddress = folder.section(u"/items/"_s, 0, 0);
    QString drive = percentDecoded(driveAddress.section(u'/', -1));
    QString item = percentDecoded(folder.section(u'/', -1));
    const auto resolve = [&](const QString &address) {
        Error reason;
        const QString identifier = information(address, &reason, progress).value("id").toString();
        if (identifier.isEmpty())
            fail(error, reason ? reason : Error::url(UrlError::CannotParseResponse));
        return identifier;
    };
    // The short names of drives and roots aren't taken here.
    if (drive.toLower() == u"drive")
        drive = resolve(driveAddress);
    // Without a drive there can be no reference, so the folder isn't asked for, and the first
    // error stays.
    if (item == u"root" && !drive.isEmpty())
        item = resolve(folder);
    return drive.isEmpty() || item.isEmpty() ? QVariantMap() : QVariantMap{{"driveId", drive}, {"id", item}};
}

QVariantMap OneDriveClient::copy(
    const QString &item, const CloudItem &to, Error *error, const Progress &progress) {
    const QVariantMap reference = referenceTo(to.folder, error, progress);
    if (reference.isEmpty())
        return {};
    // A taken name makes it fail unasked; personal accounts don't take the option.
    const ServiceAnswer answer = m_connection->sendJson(u"POST"_s, address(item) + u'/' + action(u"copy"_s),
        QVariantMap{{"name", to.name}, {"parentReference", reference}}, error, progress);
    if (answer.status == 0)
        return {};
    const QString monitor = answer.headers.value(u"Location"_s);
    if (!monitor.isEmpty())
        return waitForCopy(monitor, error, progress);
    fail(error, Error::url(UrlError::CannotParseResponse));
    return {};
}

QVariantMap OneDriveClient::waitForCopy(const QString &monitor, Error *error, const Progress &progress) {
    progress->setTotalUnitCount(100);
    // The pauses are 0.25, 0.5, 1, 2 and 4 seconds, then 5 each time, so short copies end soon and
    // long ones cost few requests.
    for (double pause = firstPauseSeconds;; pause = std::min(2 * pause, longestPauseSeconds)) {
        // In the end it may point to the copy, which nobody gets without the login.
        const ServiceAnswer answer = m_connection->send(
            {.http = {.url = Url::fromString(monitor)}, .hasLogin = false, .followsSeeOther = false}, error,
            progress);
        if (answer.status == 0)
            return {};
        const QVariantMap status = answer.json();
        const QString name = status["status"].toString();
        // Only the identifier is given back, not a whole item as from change. Without an
        // identifier even "completed" goes on to the failure below.
        if (name == u"completed" && !status["resourceId"].toString().isEmpty())
            return {{"id", status["resourceId"]}};
        if (!QStringList{"notStarted", "inProgress", "waiting", "cancelPending"}.contains(name)) {
            fail(error, errorOfCopy(status));
            return {};
        }
        progress->setCompletedUnitCount(status["percentageComplete"].toLongLong());
        if (!ServicePauses::wait(pause, error, progress))
            return {};
    }
}

QVariantMap OneDriveClient::change(
    const QString &item, const CloudItem &to, Error *error, const Progress &progress) {
    QVariantMap changes = {{conflictOption(), "fail"}};
    if (!to.name.isNull())
        changes["name"] = to.name;
    // Dates that aren't set stay out, as do a null name or folder, and so remain as they are.
    // "fileSystemInfo" holds the dates that a client may set; the item's own two belong to the
    // service.
    if (const QVariantMap dates = datesOf(to); !dates.isEmpty())
        changes["fileSystemInfo"] = dates;
    if (!to.folder.isNull()) {
        const QVariantMap reference = referenceTo(to.folder, error, progress);
        if (reference.isEmpty())
            return {};
        changes["parentReference"] = reference;
    }
    return ask(u"PATCH"_s, address(item), changes, error, progress).value_or(QVariantMap());
}

bool OneDriveClient::remove(const QString &item, Error *error, const Progress &progress) {
    return m_connection->sendJson(u"DELETE"_s, address(item), {}, error, progress).status != 0;
}

QString OneDriveClient::lastingUploadAddress(const CloudUpload &upload, qint64 size) const {
    // Only a new file that fits into one request has such an address. It holds no token;
    // authorizationForUpload adds that later, along with the option "fail", which wouldn't suit a
    // replacement.
    return upload.replacing.isEmpty() && size <= largestSingleUpload ? address(upload.item) + ":/content"
                                                                     : QString();
}

std::optional<CloudClient::Authorization> OneDriveClient::authorizationForUpload(
    const QString &address, Error *error, const Progress &progress) {
    // The token is given out only for addresses below the api. The slash counts: without it, a
    // host whose name merely begins like the api's would pass.
    if (!address.startsWith(m_addresses.api + u'/')) {
        fail(error, Error::url(UrlError::UserAuthenticationRequired));
        return std::nullopt;
    }
    // This renews a token that has ended meanwhile.
    const QString folder = address.mid(m_addresses.api.size() + 1).section(u":/"_s, 0, 0);
    // With the api and its slash cut off, "me/drive/items/F:/a.txt:/content" leaves
    // "me/drive/items/F". The folder is asked for because the file itself needn't exist yet.
    if (information(folder, error, progress).isEmpty())
        return std::nullopt;
    const QString token = m_connection->accessToken(error, progress);
    return token.isNull() ? std::nullopt
                          : std::optional(Authorization{address + u'?' + conflictOption() + "=fail", token});
}

QVariantMap OneDriveClient::upload(const CloudUpload &upload, Error *error, const Progress &progress) {
    DiskFile source;
    const auto length =
        source.open(upload.file, DiskFile::Mode::Reading, error) ? source.size(error) : std::nullopt;
    if (!length)
        return {};
    const qint64 size = static_cast<qint64>(*length);
    progress->setTotalUnitCount(size);
    Error reason;
    QVariantMap item;
    // Where this service draws the line, only it knows.
    bool isTooLarge = size > largestSingleUpload;
    if (!isTooLarge) {
        item = uploadAtOnce(upload, source.lastingPath(), size, &reason, progress);
        isTooLarge = reason.is(CloudClientErrorDomain, 413);
    }
    if (isTooLarge) {
        reason = {};
        item = uploadInPieces(upload, source.lastingPath(), size, &reason, progress);
    }
    // A session ends with the file, but it may end before.
    const bool hasSessionEnded = isTooLarge && reason.is(CloudClientErrorDomain, 404);
    if (hasSessionEnded || mayBeDone(reason)) {
        // The file may have arrived, and only the answer was lost.
        const QVariantMap there =
            ask(u"GET"_s, address(upload.item), {}, nullptr, progress).value_or(QVariantMap());
        const QString hash = there["file"].toMap()["hashes"].toMap()["quickXorHash"].toString();
        // The local file is hashed only if the service names a hash. If it can't be read, the
        // result is null, which doesn't equal a hash that isn't empty.
        if (!hash.isEmpty() && hash == quickXorHash(source))
            return there;
    }
    // The new session starts from the first byte. This happens once; a second 404 is reported.
    if (hasSessionEnded) {
        reason = {};
        item = uploadInPieces(upload, source.lastingPath(), size, &reason, progress);
    }
    if (reason)
        fail(error, reason);
    return item;
}

QVariantMap OneDriveClient::uploadAtOnce(
    const CloudUpload &upload, const QString &file, qint64 size, Error *error, const Progress &progress) {
    ServiceRequest request = {
        .http = {.url = Url::fromString(address(upload.item) + ":/content?" + conflictOption() +
                                        (upload.replacing.isEmpty() ? "=fail" : "=replace")),
            .method = u"PUT"_s},
        .body = {{.file = file, .length = static_cast<quint64>(size)}},
        .bytesBefore = 0};
    request.http.headers.set(u"Content-Type"_s, u"application/octet-stream"_s);
    return m_connection->send(request, error, progress).json();
}

QVariantMap OneDriveClient::uploadInPieces(
    const CloudUpload &upload, const QString &file, qint64 size, Error *error, const Progress &progress) {
    const QVariantMap item = {
        {"name", upload.item.name}, {conflictOption(), upload.replacing.isEmpty() ? "fail" : "replace"}};
    std::optional<QVariantMap> begun;
    const auto begin = [&](Error *reason) {
        begun = ask(u"POST"_s, address(upload.item) + ":/" + action(u"createUploadSession"_s),
            QVariantMap{{"item", item}}, reason, progress);
        return begun.has_value();
    };
    if (!PieceUpload::tryAgain(begin, error, progress))
        return {};
    // The address holds a right of its own.
    const QString session = begun->value("uploadUrl").toString();
    // Takes the start of the first missing range: ["26-"] and ["26-99", "200-"] both give 26. An
    // empty or unreadable list gives nullopt and not 0, which would mean to send everything again.
    const auto nextPlace = [](const ServiceAnswer &answer) -> std::optional<qint64> {
        const QStringList ranges = answer.json().value("nextExpectedRanges").toStringList();
        bool isNumber = false;
        const qint64 place = ranges.value(0).section(u'-', 0, 0).toLongLong(&isNumber);
        return isNumber ? std::optional(place) : std::nullopt;
    };
    const auto findPlace = [&](Error *reason) -> std::optional<qint64> {
        const ServiceAnswer answer = m_connection->send(
            {.http = {.url = Url::fromString(session)}, .hasLogin = false}, reason, progress);
        const auto place = nextPlace(answer);
        if (answer.status != 0 && !place)
            fail(reason, Error::url(UrlError::CannotParseResponse));
        return place;
    };
    QVariantMap made;
    const auto send = [&](qint64 offset, qint64 length, Error *reason) -> std::optional<qint64> {
        ServiceRequest request = {.http = {.url = Url::fromString(session), .method = u"PUT"_s},
            .body = {{.file = file,
                .offset = static_cast<quint64>(offset),
                .length = static_cast<quint64>(length)}},
            .hasLogin = false,
            .bytesBefore = offset};
        // Both ends count: offset 7864320 and length 2135680 of 10000000 bytes give "bytes
        // 7864320-9999999/10000000".
        request.http.headers.set(
            u"Content-Range"_s, u"bytes %1-%2/%3"_s.arg(offset).arg(offset + length - 1).arg(size));
        // Kept apart from reason, so that a 416 that findPlace clears up leaves no error behind.
        Error refusal;
        const ServiceAnswer answer = m_connection->send(request, &refusal, progress);
        // A piece has come, but the answer to it was lost.
        if (refusal.is(CloudClientErrorDomain, 416))
            return findPlace(reason);
        if (refusal) {
            fail(reason, refusal);
            return std::nullopt;
        }
        // 202 asks for more. If the answer doesn't say where, the piece counts as taken whole.
        // Another success brings the finished item, and size marks the end.
        if (answer.status == 202)
            return nextPlace(answer).value_or(offset + length);
        made = answer.json();
        return size;
    };
    const bool isSent = PieceUpload{size, pieceSize, send, findPlace}.run(error, progress);
    // A session that didn't get the whole file is given up at the service. One that did, but
    // brought no item, needs an error here, since an empty map gives no reason.
    if (!isSent)
        discard(session);
    else if (made.isEmpty())
        fail(error, Error::url(UrlError::CannotParseResponse));
    return made;
}

bool OneDriveClient::download(
    const QString &item, const QString &toFile, const QString &, Error *error, const Progress &progress) {
    return m_connection
               ->send({.http = {.url = Url::fromString(address(item) + "/content")},
                          .destinationFile = toFile,
                          .bytesBefore = 0},
                   error, progress)
               .status != 0;
}

std::optional<CloudClient::Page> OneDriveClient::search(
    const QVariantMap &query, const QString &next, Error *error, const Progress &progress) {
    // A later page has its whole address in next, so the query isn't looked at again.
    if (!next.isNull())
        return page(next, error, progress);
    // Quotes within the quoted text are doubled, and that before encoding, which would hide them:
    // "it's" becomes "it''s" and then "it%27%27s".
    const QString text = query["text"].toString().replace(u"'"_s, u"''"_s);
    return page(
        address(query["folder"].toString()) + u'/' + action(u"search"_s) + "(q='" + encoded(text) + "')",
        error, progress);
}
