#pragma once

#include "Sonvera/ServiceClients/Box/BoxAPIJSONOperation.h"

/// Fetches a file's contents. Its progress is what has arrived.
class BoxAPIDataOperation : public BoxAPIAuthenticatedOperation {
public:
    /// Replaced once all has come, and else left as it is.
    QString outputFile;
    QString fileID;
    /// Gets the length that the service has announced; -1 if it hasn't.
    std::function<void(const QString &fileID, qint64 contentLength)> success;

protected:
    void prepare(HttpTransferOptions *options) const override { options->destinationFile = outputFile; }
    void performSuccess() override;
    qint64 doneOf(const HttpTransfer::Counts &counts) const override { return counts.received; }
};

/// Sends what is read only while it is sent. Its progress is what has been sent. Only the caller can make it
/// again.
class BoxAPIUploadOperation : public BoxAPIJSONOperation {
public:
    QList<HttpBodyPiece> body;
    HttpHeaders headers;

protected:
    void prepare(HttpTransferOptions *options) const override;
    std::shared_ptr<BoxAPIAuthenticatedOperation> copy() const override { return nullptr; }
};

/// One part of a form.
struct BoxAPIMultipartPiece {
    QString fieldName;
    HttpBodyPiece content;
    QString filename = {};
    QString MIMEType = {};

    QByteArray headersData() const;
};

/// Sends a form.
class BoxAPIMultipartToJSONOperation : public BoxAPIUploadOperation {
public:
    /// At least one.
    void setFormPieces(const QList<BoxAPIMultipartPiece> &pieces);
};
