#pragma once

#include "Sonvera/ServiceClients/ServiceLogin.h"
#include "Sonvera/ServiceClients/ServicePauses.h"

struct ServiceRequest {
    /// Without the login.
    HttpRequest http;
    /// Instead of the request's own body.
    QList<HttpBodyPiece> body = {};
    QString destinationFile = {};
    /// Not for addresses that carry a right of their own.
    bool hasLogin = true;
    /// Not for what tells of a result that lies elsewhere.
    bool followsSeeOther = true;
    /// For a file on its way: how many of its bytes went before. The progress then shows the bytes that move,
    /// and gets their number from the answer if it doesn't know it.
    std::optional<qint64> bytesBefore = {};
};

struct ServiceAnswer {
    int status = 0;
    HttpHeaders headers = {};
    QByteArray data = {};
    /// Whether the service may have done it before, without having said so.
    bool wasSentTwice = false;

    QVariantMap json() const;
};

/// Whether a failure says nothing about the request itself, which may be made again.
bool mayPass(const Error &error);
/// Whether what was asked for may have been done all the same.
bool mayBeDone(const Error &error);

/// What a service refuses with such a status, and says about it: a map, or text that isn't JSON.
Error refusalOf(int status, const QVariant &answer, bool wasSentTwice);

/// The way from a client to its service: adds the login, renews it once when the service refuses it, and
/// waits where the service asks for a pause, with all requests of the account. Blocks; may be used from any
/// thread.
class ServiceConnection {
public:
    struct Service {
        /// Where logins are renewed.
        QString tokenAddress;
        /// What that takes beyond the usual fields.
        TokenRequest::Fields tokenFields = {};
        /// Whether a refusal other than 429 and 503 only means "later".
        std::function<bool(const Error &refusal)> asksToWait = {};
    };
    ServiceConnection(const CloudAccess &access, const Service &service)
        : m_service(service)
        , m_login(access, service.tokenAddress, service.tokenFields) {}

    /// Status 0, with an error, for all that isn't an answer to the request. What the service refuses is an
    /// error of CloudClientErrorDomain.
    ServiceAnswer send(const ServiceRequest &request, Error *error, const CloudClient::Progress &progress);
    /// With a body of JSON, unless that is null, and a JSON answer.
    ServiceAnswer sendJson(const QString &method, const QString &address, const QVariant &body, Error *error,
        const CloudClient::Progress &progress);
    /// The same; nothing, with an error, when the answer says nothing.
    std::optional<QVariantMap> ask(const QString &method, const QString &address, const QVariant &body,
        Error *error, const CloudClient::Progress &progress);
    /// For requests that go another way; null, with an error, without any.
    QString accessToken(Error *error, const CloudClient::Progress &progress) const {
        return m_login.accessToken({}, error, progress);
    }

private:
    const Service m_service;
    const ServiceLogin m_login;
    ServicePauses m_pauses;
};
