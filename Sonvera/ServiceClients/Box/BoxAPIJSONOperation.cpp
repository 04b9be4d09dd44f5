/*
 * Sends the body of a call as JSON, if there is one, and expects a JSON object back.
 * processResponseData() keeps the object in m_responseJSON, and performSuccess() hands it on only
 * if reading it hasn't failed.
 */
#include "Sonvera/ServiceClients/Box/BoxAPIJSONOperation.h"

#include "Platform/Kernel/Values.h"

#include <QJsonDocument>

void BoxAPIJSONOperation::prepare(HttpTransferOptions *options) const {
    if (call().body.isEmpty())
        return;
    options->request.body = QJsonDocument::fromVariant(call().body).toJson(QJsonDocument::Compact);
    options->request.headers.set(u"Content-Type"_s, u"application/json"_s);
}

void BoxAPIJSONOperation::processResponseData(const QByteArray &data, Error *error) {
    if (response().status == 204)
        return;
    QJsonParseError parsing;
    const QVariant answer = QJsonDocument::fromJson(data, &parsing).toVariant();
    // An answer of [1] is valid but no object, so it gives AnswerIsNoObject; one that breaks off,
    // such as {"a":, gives AnswerIsNoJSON.
    if (isMap(answer))
        m_responseJSON = answer.toMap();
    else
        *error = Error(BoxClientErrorDomain, parsing.error == QJsonParseError::NoError
                                                 ? BoxClientError::AnswerIsNoObject
                                                 : BoxClientError::AnswerIsNoJSON);
}

void BoxAPIJSONOperation::performSuccess() {
    if (success)
        success(m_responseJSON);
}

// The failure and progress blocks and the refused token are added by enqueueCopy().
std::shared_ptr<BoxAPIAuthenticatedOperation> BoxAPIJSONOperation::copy() const {
    const auto copy = make<BoxAPIJSONOperation>(call(), session());
    copy->success = success;
    return copy;
}
