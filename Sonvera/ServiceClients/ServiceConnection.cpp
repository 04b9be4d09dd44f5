#include "Sonvera/ServiceClients/ServiceConnection.h"

#include "Platform/Formats/HttpDate.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Values.h"

#include <QJsonDocument>

#include <cmath>

namespace {
constexpr int mostTries = 6;
/// Longer ones are the user's to wait for.
constexpr double longestPauseSeconds = 300;
const QString sentTwiceKey = QStringLiteral("wasSentTwice");

/// What the service says to people, by whatever name.
QString descriptionIn(const QVariantMap &answer) {
    const QVariant error = answer.value(QStringLiteral("error"));
    const QVariant candidates[] = {
        answer.value(QStringLiteral("user_message")).toMap().value(QStringLiteral("text")),
        error.toMap().value(QStringLiteral("message")), answer.value(QStringLiteral("error_summary")),
        answer.value(QStringLiteral("error_description")), answer.value(QStringLiteral("message")), error};
    for (const QVariant &text : candidates)
        if (isText(text) && !text.toString().isEmpty())
            return text.toString();
    return {};
}

Error refusalIn(const ServiceAnswer &answer) {
    if (answer.status < 400)
        return {};
    const QVariantMap json = answer.json();
    const QString text = QString::fromUtf8(answer.data);
    QString description = json.isEmpty() ? text : descriptionIn(json);
    if (description.isEmpty())
        description = localizedTextForHttpStatus(answer.status);
    const Error refusal(CloudClientErrorDomain, answer.status, description,
        {{CloudClientAnswerKey, json.isEmpty() ? QVariant(text) : QVariant(json)}});
    return answer.wasSentTwice ? refusal.withUserInfo(sentTwiceKey, true) : refusal;
}

/// One exchange. A refusal is an answer, too.
ServiceAnswer exchange(const ServiceRequest &request, Error *error, const CloudClient::Progress &progress) {
    struct Result {
        ServiceAnswer answer;
        Error error;
        Semaphore ended;
    };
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

QVariantMap ServiceAnswer::json() const {
    return QJsonDocument::fromJson(data).toVariant().toMap();
}

bool mayPass(const Error &error) {
    return error.domain() == CloudClientErrorDomain
               ? error.code() >= 500
               : error.domain() == UrlErrorDomain && !error.isCancelled();
}

bool mayBeDone(const Error &error) {
    return mayPass(error) || error.userInfo().contains(sentTwiceKey);
}

bool ServiceConnection::wait(double seconds, Error *error, const CloudClient::Progress &progress) {
    const auto over = std::make_shared<Semaphore>();
    const Timer timer = MainLoop::shared().after(seconds, [over] { over->signal(); });
    progress->setCancellationHandler([over] { over->signal(); });
    over->wait();
    progress->setCancellationHandler({});
    return !progress->isCancelled() || fail(error, Error::url(UrlError::Cancelled));
}

std::optional<double> ServiceConnection::pauseAfter(
    const ServiceRequest &request, const ServiceAnswer &answer, const Error &refusal, int tries) const {
    const bool asksToWait = answer.status == 429 || answer.status == 503 ||
                            (m_service.asksToWait && m_service.asksToWait(refusal));
    // Nothing is done twice when such a request is made again.
    const bool isHarmless = answer.status >= 500 && request.http.method == u"GET";
    if (tries >= mostTries || (!asksToWait && !isHarmless))
        return {};
    const QString wanted = answer.headers.value(QStringLiteral("Retry-After"));
    bool isNumber = false;
    double seconds = wanted.toDouble(&isNumber);
    if (!isNumber) {
        const auto date = readHttpDate(wanted);
        seconds = date ? date->secondsSinceNow() : std::ldexp(0.5, tries);
    }
    return seconds <= longestPauseSeconds ? std::optional(std::max(seconds, 0.0)) : std::nullopt;
}

ServiceAnswer ServiceConnection::send(
    const ServiceRequest &request, Error *error, const CloudClient::Progress &progress) {
    QString refusedToken;
    for (int tries = 1;; ++tries) {
        const double pause = [&] {
            const std::lock_guard lock(m_mutex);
            return m_pausedUntil - MainLoop::shared().uptime();
        }();
        if (pause > 0 && !wait(pause, error, progress))
            return {};
        ServiceRequest sent = request;
        QString token;
        if (request.hasLogin) {
            token = m_login.accessToken(refusedToken, error, progress);
            if (token.isNull())
                return {};
            sent.http.headers.set(QStringLiteral("Authorization"), QStringLiteral("Bearer ") + token);
        }
        const ServiceAnswer answer = exchange(sent, error, progress);
        const Error refusal = refusalIn(answer);
        if (answer.status == 401 && request.hasLogin && refusedToken.isNull()) {
            refusedToken = token;
            continue;
        }
        if (!refusal)
            return answer;
        const auto seconds = pauseAfter(request, answer, refusal, tries);
        if (!seconds) {
            fail(error, refusal);
            return {};
        }
        const std::lock_guard lock(m_mutex);
        m_pausedUntil = std::max(m_pausedUntil, MainLoop::shared().uptime() + *seconds);
    }
}

ServiceAnswer ServiceConnection::sendJson(const QString &method, const QString &address, const QVariant &body,
    Error *error, const CloudClient::Progress &progress) {
    // Copying a folder or putting a large file together may take a service a while.
    ServiceRequest request = {
        .http = {.url = Url::fromString(address), .method = method, .timeoutSeconds = 180}};
    if (body.isValid()) {
        request.http.body = QJsonDocument::fromVariant(body).toJson(QJsonDocument::Compact);
        request.http.headers.set(QStringLiteral("Content-Type"), QStringLiteral("application/json"));
    }
    return send(request, error, progress);
}

std::optional<QVariantMap> ServiceConnection::ask(const QString &method, const QString &address,
    const QVariant &body, Error *error, const CloudClient::Progress &progress) {
    const ServiceAnswer answer = sendJson(method, address, body, error, progress);
    const QVariantMap json = answer.json();
    if (!json.isEmpty())
        return json;
    if (answer.status != 0)
        fail(error, Error::url(UrlError::CannotParseResponse));
    return std::nullopt;
}
