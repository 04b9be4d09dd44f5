#include "Sonvera/ServiceClients/Box/BoxTransferOperations.h"

#include <QUuid>

namespace {
/// As browsers write names in a form's headers, which a quote or line break would end.
QString quoted(QString name) {
    name.replace(u'"', u"%22"_s);
    name.replace(u'\r', u"%0D"_s).replace(u'\n', u"%0A"_s);
    return u'"' + name + u'"';
}
} // namespace

void BoxAPIDataOperation::performSuccess() {
    if (success)
        success(fileID, response().expectedContentLength);
}

void BoxAPIUploadOperation::prepare(HttpTransferOptions *options) const {
    options->body = body;
    for (const auto &[name, value] : headers)
        options->request.headers.set(name, value);
}

QByteArray BoxAPIMultipartPiece::headersData() const {
    QString text = u"Content-Disposition: form-data; name="_s + quoted(fieldName);
    if (!filename.isNull())
        text += u"; filename="_s + quoted(filename);
    if (!MIMEType.isEmpty())
        text += u"\r\nContent-Type: "_s + MIMEType;
    return text.toUtf8() + "\r\n\r\n";
}

void BoxAPIMultipartToJSONOperation::setFormPieces(const QList<BoxAPIMultipartPiece> &pieces) {
    // The boundary must not occur in the contents.
    const QByteArray boundary = QUuid::createUuid().toByteArray(QUuid::Id128);
    QByteArray between = "--" + boundary + "\r\n";
    for (const BoxAPIMultipartPiece &piece : pieces) {
        body.append({.bytes = between + piece.headersData()});
        body.append(piece.content);
        between = "\r\n--" + boundary + "\r\n";
    }
    body.append({.bytes = "\r\n--" + boundary + "--\r\n"});
    headers.set(u"Content-Type"_s, u"multipart/form-data; boundary="_s + QString::fromLatin1(boundary));
}
