#pragma once

#include "Platform/Network/HttpTransfer.h"
#include "Platform/Optional/CloudClient.h"

/// Asks a service for a login, as OAuth 2.0 has it.
struct TokenRequest {
    using Fields = QList<std::pair<QString, QString>>;

    QString address;
    CloudKeys keys;
    /// "grant_type" and what belongs to it; the keys are added.
    Fields fields;
    /// The service may keep the old refresh token by sending none.
    QString refreshToken = {};
};

/// For another login, with what the last one came with.
TokenRequest renewalRequest(const QString &address, const CloudKeys &keys, const QString &refreshToken);

/// `answer` is all that the service says, which may tell whose login it is. A service that will never give
/// one for these fields answers with CloudClientLoginRefused.
using TokenHandler =
    std::function<void(const Error &error, const CloudLogin &login, const QVariantMap &answer)>;

/// To be started and cancelled by the caller. The handler comes once, on a background thread.
std::shared_ptr<HttpTransfer> makeTokenTransfer(const TokenRequest &request, const TokenHandler &handler);

/// The text of a form's body, or of an address's query.
QString formText(const TokenRequest::Fields &fields);
