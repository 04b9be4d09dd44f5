#include "Platform/Network/TokenRequest.h"

#include <QJsonDocument>
#include <QUrl>

namespace {
/// What the user must sign in anew for; all others may pass.
const QStringList lastingRefusals = {
    u"invalid_grant"_s, u"invalid_scope"_s, u"interaction_required"_s, u"consent_required"_s};

Error errorOfAnswer(int status, const QVariantMap &answer) {
    const QString reason = answer.value(u"error"_s).toString();
    QString description = answer.value(u"error_description"_s, reason).toString();
    if (description.isEmpty())
        description = localizedTextForHttpStatus(status);
    const bool isLasting = status < 500 && lastingRefusals.contains(reason);
    return Error(CloudClientErrorDomain, isLasting ? CloudClientLoginRefused : status, description,
        {{CloudClientAnswerKey, answer}});
}
} // namespace

QString formText(const TokenRequest::Fields &fields) {
    QStringList parts;
    for (const auto &[name, value] : fields)
        parts.append(name + u'=' + QString::fromLatin1(QUrl::toPercentEncoding(value)));
    return parts.join(u'&');
}

TokenRequest renewalRequest(const QString &address, const CloudKeys &keys, const QString &refreshToken) {
    return {address, keys, {{u"grant_type"_s, u"refresh_token"_s}, {u"refresh_token"_s, refreshToken}},
        refreshToken};
}

std::shared_ptr<HttpTransfer> makeTokenTransfer(const TokenRequest &request, const TokenHandler &handler) {
    TokenRequest::Fields fields = request.fields;
    fields.append({u"client_id"_s, request.keys.clientKey});
    if (!request.keys.clientSecret.isEmpty())
        fields.append({u"client_secret"_s, request.keys.clientSecret});
    HttpTransferOptions options = {.request = {.url = Url::fromString(request.address),
                                       .method = u"POST"_s,
                                       .body = formText(fields).toUtf8()},
        .highestWantedStatus = 599,
        .logsIn = false};
    options.request.headers.set(u"Content-Type"_s, u"application/x-www-form-urlencoded"_s);
    options.request.headers.set(u"Accept"_s, u"application/json"_s);
    const auto status = std::make_shared<int>(0);
    return HttpTransfer::create(options,
        {.response = [status](const HttpResponse &response) { *status = response.status; },
            .finished =
                [status, handler, old = request.refreshToken](const Error &error, const QByteArray &data) {
                    const QVariantMap answer = QJsonDocument::fromJson(data).toVariant().toMap();
                    const auto text = [&](const char *key) {
                        return answer.value(QString::fromLatin1(key)).toString();
                    };
                    if (error || *status >= 400)
                        return handler(error ? error : errorOfAnswer(*status, answer), {}, answer);
                    CloudLogin login = {text("access_token"), text("refresh_token"), std::nullopt};
                    if (login.accessToken.isEmpty())
                        return handler(Error::url(UrlError::CannotParseResponse), {}, answer);
                    if (login.refreshToken.isEmpty())
                        login.refreshToken = old;
                    if (const double seconds = answer.value(u"expires_in"_s).toDouble(); seconds > 0)
                        login.expirationDate = Date::now().addingSeconds(seconds);
                    handler({}, login, answer);
                }});
}
