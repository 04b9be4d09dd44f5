/*
 * Carries out the calls of CloudClient as requests to Google Drive, over the ServiceConnection
 * that open makes; nothing can be sent before that. Most requests take their address from address
 * and go through ask, which turns a failure into an empty map. Lists come in pages that are
 * followed by their tokens. An upload first begins a session with the item's description, and
 * sendPieces then sends the bytes to the address of that session.
 */
#include "Sonvera/ServiceClients/GoogleDriveClient.h"

#include "Platform/Files/DiskFile.h"
#include "Platform/Kernel/Url.h"
#include "Sonvera/ServiceClients/PieceUpload.h"

#include <QDateTime>
#include <QJsonDocument>
#include <QTimeZone>

namespace {
const QString folderType = u"application/vnd.google-apps.folder"_s;
const QString itemFields =
    u"id, name, kind, mimeType, createdTime, modifiedTime, trashed, version, size, parents"_s;

QString encoded(const QString &text) {
    return percentEncoded(text, UrlCharacters::unreserved);
}

QString textOf(const Date &date) {
    // Rounds to the nearest millisecond, as a product of doubles may fall just below a whole one.
    return QDateTime::fromMSecsSinceEpoch(qRound64(date.secondsSince1970() * 1000), QTimeZone::utc())
        .toString(Qt::ISODateWithMs);
}

/// What an item is to be like; the place of one that exists is no field of it.
QVariantMap resourceOf(const CloudItem &item, bool isNew) {
    // A field that is left out stays as it is at the service, so a null name or an unset date
    // means no change. A new item gets its folder here, while one that exists is moved by the
    // parameters that change adds.
    QVariantMap resource;
    if (!item.name.isNull())
        resource["name"] = item.name;
    if (item.modificationDate)
        resource["modifiedTime"] = textOf(*item.modificationDate);
    if (isNew && item.creationDate)
        resource["createdTime"] = textOf(*item.creationDate);
    if (isNew && !item.folder.isNull())
        resource["parents"] = QVariantList{item.folder};
    return resource;
}

bool asksToWait(const Error &refusal) {
    const QVariantMap answer = refusal.userInfo().value(CloudClientAnswerKey).toMap();
    // The reasons lie in the body as {"error": {"errors": [{"reason": ...}]}}. One that matches is
    // enough. A missing key gives an empty map or list, so other refusals end in false.
    for (const QVariant &detail : answer["error"].toMap().value("errors").toList()) {
        const QString reason = detail.toMap().value("reason").toString();
        if (reason == u"rateLimitExceeded" || reason == u"userRateLimitExceeded")
            return true;
    }
    return false;
}
} // namespace

CloudSignIn GoogleDriveClient::signIn(const QVariantMap &) const {
    // Who has agreed before gets no refresh token without being asked again.
    return {.address = m_addresses.accounts + "/o/oauth2/v2/auth",
        .tokenAddress = m_addresses.login + "/token",
        .fields = {{"access_type", "offline"}, {"prompt", "select_account consent"}}};
}

void GoogleDriveClient::open(const CloudAccess &access) {
    m_connection = std::make_unique<ServiceConnection>(access,
        ServiceConnection::Service{.tokenAddress = m_addresses.login + "/token", .asksToWait = asksToWait});
}

QString GoogleDriveClient::address(const QString &item, const Parameters &parameters) const {
    QString result = m_addresses.api + "/drive/v3/files";
    // The item must come encoded already, because callers also pass an identifier followed by
    // "/copy" or "/export", whose slash has to stay. Null gives the address of the whole
    // collection, for lists and new folders.
    if (!item.isNull())
        result += u'/' + item;
    return result + u'?' + formText(parameters);
}

QVariantMap GoogleDriveClient::ask(const QString &method, const QString &address, const QVariant &body,
    Error *error, const Progress &progress) {
    return m_connection->ask(method, address, body, error, progress).value_or(QVariantMap());
}

QVariantMap GoogleDriveClient::information(const QString &item, Error *error, const Progress &progress) {
    return ask(u"GET"_s, address(encoded(item), {{"fields", itemFields}}), {}, error, progress);
}

std::optional<CloudClient::Page> GoogleDriveClient::page(
    Parameters parameters, const QString &next, Error *error, const Progress &progress) {
    parameters.emplaceBack("fields", "nextPageToken, files(" + itemFields + ')');
    parameters.emplaceBack("pageSize", "1000");
    if (!next.isNull())
        parameters.emplaceBack("pageToken", next);
    const QVariantMap answer = ask(u"GET"_s, address({}, parameters), {}, error, progress);
    // An answer of {"files": []} isn't empty, so a list that found nothing is a page without items
    // and not a failure.
    if (answer.isEmpty())
        return std::nullopt;
    Page page;
    for (const QVariant &item : answer["files"].toList())
        page.items.append(item.toMap());
    // The last page has no token. The missing key then gives a null string, which ends the loop in
    // children.
    page.next = answer["nextPageToken"].toString();
    return page;
}

std::optional<CloudClient::Items> GoogleDriveClient::children(
    const QString &folder, Error *error, const Progress &progress) {
    QString name = folder;
    // Backslashes go first, or those put before the quotes would be doubled as well: it's becomes
    // it\'s, and a\b becomes a\\b.
    name.replace(u"\\"_s, u"\\\\"_s).replace(u"'"_s, u"\\'"_s);
    const Parameters parameters = {{"q", u'\'' + name + "' in parents"}, {"orderBy", "name"}};
    Items items;
    QString next;
    do {
        const auto part = page(parameters, next, error, progress);
        if (!part)
            return std::nullopt;
        items += part->items;
        next = part->next;
    } while (!next.isNull());
    return items;
}

QVariantMap GoogleDriveClient::createFolder(const CloudItem &folder, Error *error, const Progress &progress) {
    QVariantMap resource = resourceOf(folder, true);
    resource["mimeType"] = folderType;
    return ask(u"POST"_s, address({}, {{"fields", itemFields}}), resource, error, progress);
}

QVariantMap GoogleDriveClient::copy(
    const QString &item, const CloudItem &to, Error *error, const Progress &progress) {
    return ask(u"POST"_s, address(encoded(item) + "/copy", {{"fields", itemFields}}), resourceOf(to, true),
        error, progress);
}

QVariantMap GoogleDriveClient::change(
    const QString &item, const CloudItem &to, Error *error, const Progress &progress) {
    Parameters parameters = {{"fields", itemFields}};
    if (!to.folder.isNull()) {
        const QVariantMap present = information(item, error, progress);
        // If the item can't be read, the folder isn't asked for, and the error of the first
        // request stays.
        const QVariantMap folder = present.isEmpty() ? present : information(to.folder, error, progress);
        if (folder.isEmpty())
            return {};
        // "root" is never called so there.
        const QString identifier = folder["id"].toString();
        const QStringList parents = present["parents"].toStringList();
        // A move adds one parent and removes the present ones in the same request: with the
        // parents A and B and the target R, it sends addParents=R and removeParents=A,B. An item
        // that is already in the target keeps its parents.
        if (!parents.contains(identifier)) {
            parameters.emplaceBack("addParents", identifier);
            parameters.emplaceBack("removeParents", parents.join(u','));
        }
    }
    return ask(u"PATCH"_s, address(encoded(item), parameters), resourceOf(to, false), error, progress);
}

bool GoogleDriveClient::remove(const QString &item, Error *error, const Progress &progress) {
    // A removal is answered without a body, so the status decides, with 0 for a failure.
    return m_connection->sendJson(u"DELETE"_s, address(encoded(item), {}), {}, error, progress).status != 0;
}

QVariantMap GoogleDriveClient::upload(const CloudUpload &upload, Error *error, const Progress &progress) {
    constexpr int mostSessions = 2;
    DiskFile source;
    const auto length =
        source.open(upload.file, DiskFile::Mode::Reading, error) ? source.size(error) : std::nullopt;
    if (!length)
        return {};
    const qint64 size = static_cast<qint64>(*length);
    progress->setTotalUnitCount(size);
    const bool isNew = upload.replacing.isNull();
    QVariantMap resource = resourceOf(upload.item, isNew);
    if (!upload.mimeType.isEmpty())
        resource["mimeType"] = upload.mimeType;
    // Only the description goes with this request. The bytes follow in sendPieces, to the address
    // that comes back in the "Location" header.
    ServiceRequest request = {
        .http = {.url = Url::fromString(m_addresses.api + "/upload/drive/v3/files" +
                                        (isNew ? QString() : u'/' + encoded(upload.replacing)) + u'?' +
                                        formText({{"uploadType", "resumable"}, {"fields", itemFields}})),
            .method = isNew ? u"POST"_s : u"PATCH"_s,
            .body = QJsonDocument::fromVariant(resource).toJson(QJsonDocument::Compact)}};
    request.http.headers.set(u"Content-Type"_s, u"application/json; charset=UTF-8"_s);
    request.http.headers.set(u"X-Upload-Content-Length"_s, QString::number(size));
    // The first session may be followed by one more, in which the file is sent from its start
    // again.
    for (int sessions = 1;; ++sessions) {
        ServiceAnswer answer;
        const auto begin = [&](Error *reason) {
            answer = m_connection->send(request, reason, progress);
            return answer.status != 0;
        };
        if (!PieceUpload::tryAgain(begin, error, progress))
            return {};
        const Url session = Url::fromString(answer.headers.value(u"Location"_s));
        if (!session) {
            fail(error, Error::url(UrlError::CannotParseResponse));
            return {};
        }
        Error reason;
        const QVariantMap item = sendPieces(session, source.lastingPath(), size, &reason, progress);
        if (!reason)
            return item;
        // A session may end before the file does.
        const bool isSessionRefused = reason.domain() == CloudClientErrorDomain && reason.code() / 100 == 4;
        if (!isSessionRefused || sessions == mostSessions) {
            fail(error, reason);
            return {};
        }
    }
}

QVariantMap GoogleDriveClient::sendPieces(
    const Url &session, const QString &file, qint64 size, Error *error, const Progress &progress) {
    QVariantMap item;
    // Answers where to go on.
    const auto put = [&](ServiceRequest request, const QString &stretch,
                         Error *reason) -> std::optional<qint64> {
        // The address holds a right of its own, which outlasts tokens.
        request.hasLogin = false;
        request.http.url = session;
        request.http.method = u"PUT"_s;
        request.http.headers.set(u"Content-Range"_s, u"bytes %1/%2"_s.arg(stretch).arg(size));
        const ServiceAnswer answer = m_connection->send(request, reason, progress);
        if (answer.status == 0)
            return std::nullopt;
        // 308 says that the file isn't complete yet. Another successful answer has to hold the
        // finished item, and only together with that is size given back.
        if (answer.status != 308) {
            item = answer.json();
            if (!item.isEmpty())
                return size;
            fail(reason, Error::url(UrlError::CannotParseResponse));
            return std::nullopt;
        }
        const QString range = answer.headers.value(u"Range"_s);
        // The header names the last byte that has arrived: "bytes=0-262143" makes 262144 the next
        // place. Without the header nothing has arrived, and the file starts at 0.
        const qint64 place = range.isEmpty() ? 0 : range.section(u'-', 1).toLongLong() + 1;
        if (place < size)
            return place;
        // All has come, but there is no item yet.
        fail(reason, Error::url(UrlError::NetworkConnectionLost));
        return std::nullopt;
    };
    // An asterisk and no bytes ask how far the session has come. If the file is already complete,
    // the answer is the item itself, which put keeps for the end.
    const auto findPlace = [&](Error *reason) { return put({}, u"*"_s, reason); };
    const auto send = [&](qint64 offset, qint64 length, Error *reason) {
        return put({.body = {{.file = file,
                        .offset = static_cast<quint64>(offset),
                        .length = static_cast<quint64>(length)}},
                       .bytesBefore = offset},
            u"%1-%2"_s.arg(offset).arg(offset + length - 1), reason);
    };
    // An empty file has no piece.
    if (size == 0)
        findPlace(error);
    else
        PieceUpload{size, pieceSize, send, findPlace}.run(error, progress);
    return item;
}

bool GoogleDriveClient::download(const QString &item, const QString &toFile, const QString &mimeType,
    Error *error, const Progress &progress) {
    // Google's own documents have no bytes to fetch and must be exported to a type that the caller
    // chooses. For other files, "alt=media" gets the contents instead of the description.
    const QString source = mimeType.isEmpty() ? address(encoded(item), {{"alt", "media"}})
                                              : address(encoded(item) + "/export", {{"mimeType", mimeType}});
    return m_connection
               ->send({.http = {.url = Url::fromString(source)}, .destinationFile = toFile, .bytesBefore = 0},
                   error, progress)
               .status != 0;
}

std::optional<CloudClient::Page> GoogleDriveClient::search(
    const QVariantMap &query, const QString &next, Error *error, const Progress &progress) {
    const QString condition = query["q"].toString();
    // Without a condition the service lists whatever the user can reach. A later page needs the
    // same condition along with its token.
    return page(condition.isEmpty() ? Parameters() : Parameters{{"q", condition}}, next, error, progress);
}
