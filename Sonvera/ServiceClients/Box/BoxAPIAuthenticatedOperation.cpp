/*
 * Signs a call with the session's access token, sends it and turns the answer into a success, a
 * refusal or a renewal of the token. makeTransfer() takes the token when the operation starts, not
 * when it is enqueued. The transfer's blocks fill m_response and end in answered(), which settles
 * the error and passes it to complete(). After a refused token, renewToken() has the session fetch
 * another and, where copy() gives one, enqueues a copy that carries the refused token along, so
 * the call is repeated once at most.
 */
#include "Sonvera/ServiceClients/Box/BoxAPIAuthenticatedOperation.h"

#include "Sonvera/ServiceClients/Box/BoxAPIQueueManager.h"
#include "Sonvera/ServiceClients/Box/BoxOAuth2Session.h"

#include <QJsonDocument>

#include <algorithm>
#include <array>

namespace {
constexpr std::array knownStatuses = {202, 400, 401, 403, 404, 405, 409, 412, 413, 428, 429, 500, 507};

// Status 0, where no answer has come, and 2xx give no error. 202 is the exception: it has to fail
// for BoxCalls::run() to wait and ask again. 404 stays 404, while 418 isn't in the list and
// becomes 999.
Error errorOfStatus(int status) {
    if (status == 0 || (status / 100 == 2 && status != 202))
        return {};
    const bool isKnown = std::ranges::find(knownStatuses, status) != knownStatuses.end();
    return Error(BoxClientErrorDomain, isKnown ? status : BoxClientError::UnknownStatus,
        localizedTextForHttpStatus(status));
}

Url urlWithParameters(const Url &url, const QVariantMap &parameters) {
    if (parameters.isEmpty())
        return url;
    TokenRequest::Fields fields;
    for (const auto &[name, value] : parameters.asKeyValueRange())
        fields.append({name, value.toString()});
    const QString text = url.toString();
    // With b=2, "x" becomes "x?b=2", and "x?a=1" becomes "x?a=1&b=2".
    return Url::fromString(text + (text.contains(u'?') ? u'&' : u'?') + formText(fields));
}
} // namespace

void BoxAPIAuthenticatedOperation::init(
    const BoxAPICall &call, const std::shared_ptr<BoxOAuth2Session> &session) {
    m_call = call;
    m_session = session;
}

std::shared_ptr<HttpTransfer> BoxAPIAuthenticatedOperation::makeTransfer(Error *error) {
    const auto session = this->session();
    m_accessToken = session ? session->accessToken() : QString();
    // m_rejectedToken is null unless the call is made again. If the session still has the same
    // token then, the renewal has brought nothing, and the request would be refused once more.
    if (!session || (!m_rejectedToken.isNull() && m_accessToken == m_rejectedToken)) {
        fail(error, Error(BoxClientErrorDomain, BoxClientError::TokenRejectedAgain));
        return nullptr;
    }
    // Copying a folder or putting a large file together may take the service a while.
    HttpTransferOptions options = {
        .request = {.url = urlWithParameters(m_call.URL, m_call.queryStringParameters),
            .method = m_call.HTTPMethod,
            .timeoutSeconds = 180},
        .highestWantedStatus = 599,
        .logsIn = false};
    options.request.headers.set(u"Authorization"_s, u"Bearer "_s + m_accessToken);
    prepare(&options);
    // The blocks own the operation while m_transfer owns the transfer. complete() clears
    // m_transfer, so that the two don't keep each other alive.
    const auto self = sharedFrom(this);
    return HttpTransfer::create(options,
        {.response = [self](const HttpResponse &response) { self->m_response = response; },
            .progress =
                [self](const HttpTransfer::Counts &counts) {
                    // The text of a refusal isn't what was asked for.
                    if (self->progress && !errorOfStatus(self->m_response.status))
                        self->progress(
                            counts.toSend > 0 ? counts.toSend : self->m_response.expectedContentLength,
                            self->doneOf(counts));
                },
            .finished = [self](
                            const Error &reason, const QByteArray &data) { self->answered(reason, data); }});
}

// A refusal replaces an error of the connection, but a cancellation stays what it is and never
// renews a token.
void BoxAPIAuthenticatedOperation::answered(const Error &error, const QByteArray &data) {
    Error result = error;
    // What the service says tells more than what became of the connection afterwards.
    if (const Error refusal = errorOfStatus(m_response.status); refusal && !error.isCancelled())
        result = isTokenRejected() ? Error(BoxClientErrorDomain, renewToken()) : refusal;
    // Reading the answer may itself set an error, and the call then fails in spite of its good
    // status. For a call that has failed, the body is added only if it is a JSON object with
    // something in it.
    if (!result)
        processResponseData(data, &result);
    else if (const QVariantMap reason = QJsonDocument::fromJson(data).toVariant().toMap(); !reason.isEmpty())
        result = result.withUserInfo(BoxClientJSONErrorResponseKey, reason);
    complete(result);
}

// Either sign is enough: a 401 without the header, or the header with another refusal, such as
// 400.
bool BoxAPIAuthenticatedOperation::isTokenRejected() const {
    return m_response.status == 401 ||
           m_response.headers.value(u"WWW-Authenticate"_s).contains(u"error=\"invalid_token\""_s);
}

int BoxAPIAuthenticatedOperation::renewToken() {
    const auto session = this->session();
    // A call that carries a refused token has had its second try, and without a session there is
    // nobody to ask for another token.
    if (!session || !m_rejectedToken.isNull())
        return BoxClientError::TokenRejectedAgain;
    // What is enqueued from now on waits for the new one.
    session->performRefreshTokenGrant(m_accessToken);
    // Without a copy, repeating is up to the caller, who hands the refused token on by
    // setRejectedToken().
    return enqueueCopy(*session) ? BoxClientError::TokenRejectedAndReenqueued : BoxClientError::TokenRejected;
}

bool BoxAPIAuthenticatedOperation::enqueueCopy(BoxOAuth2Session &session) {
    const auto again = copy();
    const auto queues = session.queueManager();
    if (!again || !queues)
        return false;
    again->failure = failure;
    again->progress = progress;
    again->setRejectedToken(m_accessToken);
    {
        // cancel() sets the flag and then reads m_copy, both under this lock. So a cancellation is
        // either seen here, and no copy is enqueued, or it finds the copy and cancels it.
        const std::lock_guard lock(monitor());
        if (isCancelled())
            return false;
        m_copy = again;
    }
    queues->enqueueOperation(again);
    return true;
}

void BoxAPIAuthenticatedOperation::cancel() {
    BoxAPIOperation::cancel();
    // The lock ends with the lambda, because cancelling the copy calls its state handler, and no
    // lock may be held then.
    const auto copy = [this] {
        const std::lock_guard lock(monitor());
        return m_copy.lock();
    }();
    if (copy)
        copy->cancel();
}

void BoxAPIAuthenticatedOperation::performCompletionCallback(const Error &error) {
    if (!error)
        performSuccess();
    else if (failure)
        failure(m_response, error);
}
