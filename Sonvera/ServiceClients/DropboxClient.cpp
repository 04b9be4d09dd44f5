#include "Sonvera/ServiceClients/DropboxClient.h"

#include "Sonvera/ServiceClients/FileHashes.h"
#include "Sonvera/ServiceClients/PieceUpload.h"

#include <QDateTime>
#include <QJsonDocument>
#include <QTimeZone>

#include <cmath>

namespace {
/// What goes again after a break; a multiple of the 4 MiB that the service stores files in.
constexpr qint64 pieceSize = 48 << 20;

QVariantMap answerIn(const Error &refusal) {
    return refusal.userInfo().value(CloudClientAnswerKey).toMap();
}

QString tagOf(const QVariant &value) {
    return value.toMap().value(u".tag"_s).toString();
}

QString pathOf(const CloudItem &item) {
    return item.folder + u'/' + item.name;
}

/// As a header field can carry it.
QString inAscii(const QVariantMap &arguments) {
    QString result;
    for (const QChar character :
        QString::fromUtf8(QJsonDocument::fromVariant(arguments).toJson(QJsonDocument::Compact)))
        if (character < u'\x7f')
            result += character;
        else
            result += u"\\u%1"_s.arg(character.unicode(), 4, 16, QChar(u'0'));
    return result;
}

QVariantMap commitOf(const CloudUpload &upload) {
    QVariant mode = u"add"_s;
    if (!upload.replacing.isEmpty())
        mode = QVariantMap{{".tag", "update"}, {"update", upload.replacing}};
    QVariantMap commit = {{"path", pathOf(upload.item)}, {"mode", mode}, {"autorename", false},
        {"mute", false}, {"strict_conflict", true}};
    const auto date = upload.item.modificationDate ? upload.item.modificationDate : upload.item.creationDate;
    if (date)
        commit["client_modified"] = QDateTime::fromSecsSinceEpoch(
            static_cast<qint64>(std::floor(date->secondsSince1970())), QTimeZone::utc())
                                        .toString(Qt::ISODate);
    return commit;
}

QVariantMap folder(QVariantMap metadata) {
    // Routes that answer folders only leave it out.
    if (!metadata.isEmpty())
        metadata[".tag"] = u"folder"_s;
    return metadata;
}

QVariantMap file(QVariantMap metadata) {
    if (!metadata.isEmpty())
        metadata[".tag"] = u"file"_s;
    return metadata;
}
} // namespace

CloudSignIn DropboxClient::signIn(const QVariantMap &) const {
    // The page then offers to take another user's account, too.
    return {.address = m_addresses.web + "/oauth2/authorize",
        .tokenAddress = m_addresses.api + "/oauth2/token",
        .fields = {{"token_access_type", "offline"}, {"force_reapprove", "true"}}};
}

void DropboxClient::open(const CloudAccess &access) {
    m_connection = std::make_unique<ServiceConnection>(access,
        ServiceConnection::Service{
            .tokenAddress = m_addresses.api + "/oauth2/token", .asksToWait = [](const Error &refusal) {
                return answerIn(refusal)["error_summary"].toString().contains(u"too_many_write_operations");
            }});
}

std::optional<QVariantMap> DropboxClient::ask(
    const QString &route, const QVariantMap &arguments, Error *error, const Progress &progress) {
    return m_connection->ask(u"POST"_s, m_addresses.api + "/2/files/" + route, arguments, error, progress);
}

ServiceRequest DropboxClient::contentRequest(const QString &route, const QVariantMap &arguments) const {
    ServiceRequest request = {
        .http = {.url = Url::fromString(m_addresses.content + "/2/files/" + route), .method = u"POST"_s}};
    request.http.headers.set(u"Dropbox-API-Arg"_s, inAscii(arguments));
    return request;
}

QVariantMap DropboxClient::information(const QString &item, Error *error, const Progress &progress) {
    return ask(u"get_metadata"_s, {{"path", item}}, error, progress).value_or(QVariantMap());
}

std::optional<CloudClient::Items> DropboxClient::children(
    const QString &folder, Error *error, const Progress &progress) {
    constexpr int mostBeginnings = 3;
    const QString first = u"list_folder"_s;
    const QVariantMap arguments = {{"path", folder}, {"limit", 2000}};
    Items items;
    Error reason;
    auto page = ask(first, arguments, &reason, progress);
    for (int beginnings = 1;;) {
        if (!page && beginnings < mostBeginnings && tagOf(answerIn(reason)["error"]) == u"reset") {
            // So much has changed that the list has to begin anew.
            ++beginnings;
            items.clear();
            page = ask(first, arguments, &reason, progress);
            continue;
        }
        if (!page) {
            fail(error, reason);
            return std::nullopt;
        }
        for (const QVariant &item : page->value("entries").toList())
            items.append(item.toMap());
        if (!page->value("has_more").toBool())
            return items;
        page = ask(first + "/continue", {{"cursor", page->value("cursor")}}, &reason, progress);
    }
}

QVariantMap DropboxClient::createFolder(const CloudItem &item, Error *error, const Progress &progress) {
    const auto answer =
        ask(u"create_folder_v2"_s, {{"path", pathOf(item)}, {"autorename", false}}, error, progress);
    return answer ? folder(answer->value("metadata").toMap()) : QVariantMap();
}

QVariantMap DropboxClient::copy(
    const QString &item, const CloudItem &to, Error *error, const Progress &progress) {
    const auto answer = ask(
        u"copy_v2"_s, {{"from_path", item}, {"to_path", pathOf(to)}, {"autorename", false}}, error, progress);
    return answer ? answer->value("metadata").toMap() : QVariantMap();
}

QVariantMap DropboxClient::change(
    const QString &item, const CloudItem &to, Error *error, const Progress &progress) {
    const qsizetype slash = item.lastIndexOf(u'/');
    const CloudItem place = {
        to.folder.isNull() ? item.left(slash) : to.folder, to.name.isNull() ? item.mid(slash + 1) : to.name};
    const auto answer = ask(u"move_v2"_s,
        {{"from_path", item}, {"to_path", pathOf(place)}, {"autorename", false}}, error, progress);
    return answer ? answer->value("metadata").toMap() : QVariantMap();
}

bool DropboxClient::remove(const QString &item, Error *error, const Progress &progress) {
    return ask(u"delete_v2"_s, {{"path", item}}, error, progress).has_value();
}

QVariantMap DropboxClient::upload(const CloudUpload &upload, Error *error, const Progress &progress) {
    DiskFile source;
    const auto length =
        source.open(upload.file, DiskFile::Mode::Reading, error) ? source.size(error) : std::nullopt;
    if (!length)
        return {};
    const qint64 size = static_cast<qint64>(*length);
    progress->setTotalUnitCount(size);
    const QVariantMap commit = commitOf(upload);
    Error reason;
    const QVariantMap sent = size > largestSingleUpload
                                 ? uploadInPieces(commit, source.lastingPath(), size, &reason, progress)
                                 : uploadAtOnce(commit, source.lastingPath(), size, &reason, progress);
    if (!reason)
        return sent;
    if (mayBeDone(reason)) {
        // The file may have arrived, and only the answer was lost.
        const QVariantMap there = information(pathOf(upload.item), nullptr, progress);
        const QString hash = there["content_hash"].toString();
        if (!hash.isEmpty() && hash == dropboxContentHash(source))
            return there;
    }
    fail(error, reason);
    return {};
}

QVariantMap DropboxClient::uploadAtOnce(
    const QVariantMap &commit, const QString &path, qint64 size, Error *error, const Progress &progress) {
    ServiceRequest request = contentRequest(u"upload"_s, commit);
    request.http.headers.set(u"Content-Type"_s, u"application/octet-stream"_s);
    request.body = {{.file = path, .length = static_cast<quint64>(size)}};
    request.bytesBefore = 0;
    return file(m_connection->send(request, error, progress).json());
}

QVariantMap DropboxClient::uploadInPieces(
    const QVariantMap &commit, const QString &path, qint64 size, Error *error, const Progress &progress) {
    QVariant session;
    const auto send = [&](qint64 offset, qint64 length, Error *reason) -> std::optional<qint64> {
        const bool isFirst = !session.isValid();
        QVariantMap arguments = {{"close", offset + length == size}};
        if (!isFirst)
            arguments["cursor"] = QVariantMap{{"session_id", session}, {"offset", offset}};
        ServiceRequest request =
            contentRequest(isFirst ? u"upload_session/start"_s : u"upload_session/append_v2"_s, arguments);
        request.http.headers.set(u"Content-Type"_s, u"application/octet-stream"_s);
        request.body = {
            {.file = path, .offset = static_cast<quint64>(offset), .length = static_cast<quint64>(length)}};
        request.bytesBefore = offset;
        Error refusal;
        const ServiceAnswer answer = m_connection->send(request, &refusal, progress);
        if (refusal) {
            // A piece has come, but the answer to it was lost.
            const QVariantMap details = answerIn(refusal)["error"].toMap();
            if (tagOf(details) == u"incorrect_offset")
                return details["correct_offset"].toLongLong();
            if (tagOf(details) == u"closed" && offset + length == size)
                return size;
            fail(reason, refusal);
            return std::nullopt;
        }
        if (isFirst)
            session = answer.json().value("session_id");
        if (session.toString().isEmpty()) {
            fail(reason, Error::url(UrlError::CannotParseResponse));
            return std::nullopt;
        }
        return offset + length;
    };
    if (!PieceUpload{size, pieceSize, send}.run(error, progress))
        return {};
    const QVariantMap entry = {
        {"cursor", QVariantMap{{"session_id", session}, {"offset", size}}}, {"commit", commit}};
    const auto answer =
        ask(u"upload_session/finish_batch_v2"_s, {{"entries", QVariantList{entry}}}, error, progress);
    if (!answer)
        return {};
    const QVariantMap result = answer->value("entries").toList().value(0).toMap();
    if (tagOf(result) == u"success")
        return file(result);
    // As the other routes tell it.
    const QVariantMap failure = result.value("failure").toMap();
    fail(error, Error(CloudClientErrorDomain, 409, tagOf(failure),
                    {{CloudClientAnswerKey, QVariantMap{{"error", failure}}}}));
    return {};
}

bool DropboxClient::download(
    const QString &item, const QString &toFile, const QString &, Error *error, const Progress &progress) {
    ServiceRequest request = contentRequest(u"download"_s, {{"path", item}});
    request.destinationFile = toFile;
    request.bytesBefore = 0;
    return m_connection->send(request, error, progress).status != 0;
}

std::optional<CloudClient::Page> DropboxClient::search(
    const QVariantMap &query, const QString &next, Error *error, const Progress &progress) {
    const auto answer = next.isNull() ? ask(u"search_v2"_s, query, error, progress)
                                      : ask(u"search/continue_v2"_s, {{"cursor", next}}, error, progress);
    if (!answer)
        return std::nullopt;
    Page page;
    for (const QVariant &match : answer->value("matches").toList())
        page.items.append(match.toMap().value("metadata").toMap().value("metadata").toMap());
    if (answer->value("has_more").toBool())
        page.next = answer->value("cursor").toString();
    return page;
}
