/*
 * Turns a client's call into HTTP exchanges and blocks until there is an answer or an error.
 * send() waits out the account's pause, takes a token from ServiceLogin, runs one exchange() and
 * decides from the status whether to go round again; sendJson() and ask() put JSON around it. A
 * transfer without an answer gives status 0 with its own error, while a refusal becomes a
 * CloudClientErrorDomain error whose code is the status. Calls share m_login and m_pauses, so one
 * call's renewal or pause serves the others too.
 */
#include "Sonvera/ServiceClients/ServiceConnection.h"

#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Values.h"

#include <QJsonDocument>

namespace {
const QString sentTwiceKey = u"wasSentTwice"_s;

/// What the service says to people, by whatever name.
QString descriptionIn(const QVariantMap &answer) {
    const QVariant error = answer.value(u"error"_s);
    // The first text that isn't empty wins, so the bare "error" comes last: {"error":
    // "invalid_grant", "error_description": "Expired"} gives "Expired", and "invalid_grant" only
    // where nothing better is there.
    const QVariant candidates[] = {answer.value(u"user_message"_s).toMap().value(u"text"_s),
        error.toMap().value(u"message"_s), answer.value(u"error_summary"_s),
        answer.value(u"error_description"_s), answer.value(u"message"_s), error};
    for (const QVariant &text : candidates)
        if (isText(text) && !text.toString().isEmpty())
            return text.toString();
    return {};
}

Error refusalIn(const ServiceAnswer &answer) {
    // Status 0 ends here too: the transfer's error is already set, and send() hands back the empty
    // answer as it is.
    if (answer.status < 400)
        return {};
    const QVariantMap json = answer.json();
    return refusalOf(
        answer.status, json.isEmpty() ? QVariant(QString::fromUtf8(answer.data)) : json, answer.wasSentTwice);
}

/// One exchange. A refusal is an answer, too.
ServiceAnswer exchange(const ServiceRequest &request, Error *error, const CloudClient::Progress &progress) {
    struct Result {
        ServiceAnswer answer;
        Error error;
        Semaphore ended;
    };
    // Shared with the handlers, which fill it in; the semaphore makes the answer complete before
    // this thread reads it.
    const auto result = std::make_shared<Result>();
    HttpTransfer::Handlers handlers = {
        .response =
            [result, progress, shows = request.bytesBefore.has_value()](const HttpResponse &response) {
                result->answer.status = response.status;
                result->answer.headers = response.headers;
                result->answer.wasSentTwice = response.wasSentTwice;
                if (shows && progress->totalUnitCount() < 0 && response.expectedContentLength > 0)
                    progress->setTotalUnitCount(response.expectedContentLength);
            },
        .finished =
            [result](const Error &reason, const QByteArray &data) {
                result->error = reason;
                result->answer.data = data;
                result->ended.signal();
            }};
    if (request.bytesBefore)
        handlers.progress = [progress, before = *request.bytesBefore,
                                receives = !request.destinationFile.isEmpty()](
                                const HttpTransfer::Counts &counts) {
            progress->setCompletedUnitCount(before + (receives ? counts.received : counts.sent));
        };
    const auto transfer = HttpTransfer::create({.request = request.http,
                                                   .body = request.body,
                                                   .destinationFile = request.destinationFile,
                                                   .highestWantedStatus = 599,
                                                   .followsSeeOther = request.followsSeeOther,
                                                   .logsIn = false},
        handlers);
    transfer->resume();
    progress->setCancellationHandler([transfer] { transfer->cancel(); });
    result->ended.wait();
    progress->setCancellationHandler({});
    if (!result->error)
        return result->answer;
    fail(error, result->error);
    return {};
}
} // namespace

Error refusalOf(int status, const QVariant &answer, bool wasSentTwice) {
    QString description = isText(answer) ? answer.toString() : descriptionIn(answer.toMap());
    if (description.isEmpty())
        description = localizedTextForHttpStatus(status);
    const Error refusal(CloudClientErrorDomain, status, description, {{CloudClientAnswerKey, answer}});
    return wasSentTwice ? refusal.withUserInfo(sentTwiceKey, true) : refusal;
}

QVariantMap ServiceAnswer::json() const {
    return QJsonDocument::fromJson(data).toVariant().toMap();
}

// A 500 or 503 and a broken connection may pass; a 404 does not, nor does a cancelled request. A
// 429 isn't among them, as send() does its own waiting for that.
bool mayPass(const Error &error) {
    return error.domain() == CloudClientErrorDomain
               ? error.code() >= 500
               : error.domain() == UrlErrorDomain && !error.isCancelled();
}

// Example: creating a folder ends in 503, is sent again and now gets 409. The second refusal
// carries the mark, so the folder may be there from the first try.
bool mayBeDone(const Error &error) {
    return mayPass(error) || error.userInfo().contains(sentTwiceKey);
}

ServiceAnswer ServiceConnection::send(
    const ServiceRequest &request, Error *error, const CloudClient::Progress &progress) {
    QString refusedToken;
    bool mayBeDone = false;
    for (int tries = 1;; ++tries) {
        if (!m_pauses.pass(error, progress))
            return {};
        ServiceRequest sent = request;
        QString token;
        if (request.hasLogin) {
            token = m_login.accessToken(refusedToken, error, progress);
            if (token.isNull())
                return {};
            sent.http.headers.set(u"Authorization"_s, u"Bearer "_s + token);
        }
        ServiceAnswer answer = exchange(sent, error, progress);
        answer.wasSentTwice |= mayBeDone;
        const Error refusal = refusalIn(answer);
        // Only the first 401 leads to a new token, without a pause. refusedToken is set from then
        // on, so a second 401 goes on as a plain refusal instead of going round for ever.
        if (answer.status == 401 && request.hasLogin && refusedToken.isNull()) {
            refusedToken = token;
            continue;
        }
        if (!refusal)
            return answer;
        const bool asksToWait = m_service.asksToWait && m_service.asksToWait(refusal);
        // Only a GET counts as harmless: after a 500 it's made again, while a POST is reported at
        // once, unless the service asks to wait, as it may have been carried out.
        if (!m_pauses.begin(
                {answer.status, answer.headers, request.http.method == u"GET", asksToWait}, tries)) {
            fail(error, refusal);
            return {};
        }
        mayBeDone |= answer.status >= 500;
    }
}

ServiceAnswer ServiceConnection::sendJson(const QString &method, const QString &address, const QVariant &body,
    Error *error, const CloudClient::Progress &progress) {
    // Copying a folder or putting a large file together may take a service a while.
    ServiceRequest request = {
        .http = {.url = Url::fromString(address), .method = method, .timeoutSeconds = 180}};
    if (body.isValid()) {
        request.http.body = QJsonDocument::fromVariant(body).toJson(QJsonDocument::Compact);
        request.http.headers.set(u"Content-Type"_s, u"application/json"_s);
    }
    return send(request, error, progress);
}

std::optional<QVariantMap> ServiceConnection::ask(const QString &method, const QString &address,
    const QVariant &body, Error *error, const CloudClient::Progress &progress) {
    const ServiceAnswer answer = sendJson(method, address, body, error, progress);
    const QVariantMap json = answer.json();
    if (!json.isEmpty())
        return json;
    // With status 0 the error is already set and must stay. An answer that is empty, no JSON
    // object or just {} is a failure here, even with status 200.
    if (answer.status != 0)
        fail(error, Error::url(UrlError::CannotParseResponse));
    return std::nullopt;
}
