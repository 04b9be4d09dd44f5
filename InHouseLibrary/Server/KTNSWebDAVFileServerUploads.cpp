#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Server/FileUpload.h"
#include "InHouseLibrary/Server/KTNSWebDAVFileServer.h"
#include "InHouseLibrary/Server/MultipartReader.h"

namespace {
constexpr qsizetype longestFolderName = 64 * 1024;

/// The form that a browser is sending.
class FormUpload : public Object {
public:
    std::unique_ptr<MultipartReader> reader;
    std::shared_ptr<FileUpload> file;
    QString folder;
    /// Of the field that is read now, if it names the folder.
    std::optional<QByteArray> folderField;
    /// Set as soon as it is known what becomes of the file.
    int status = 0;

    bool finish(int code) {
        status = code;
        return code == 201;
    }
};

bool isEncoded(const KTNSHTTPRequest::Pointer &request) {
    const QString coding = request->valueForHeaderName(u"Content-Encoding"_s);
    return !coding.isNull() && coding.compare(u"identity", Qt::CaseInsensitive) != 0;
}
} // namespace

void KTNSWebDAVFileServer::continueProcessingRequest(const Request &request, const Connection &connection) {
    if (std::dynamic_pointer_cast<FileUpload>(request->work()))
        continuePut(request, connection);
    else if (std::dynamic_pointer_cast<FormUpload>(request->work()))
        continuePost(request, connection);
    else
        replyBadRequest(connection);
}

/// Answers 200, or the status that refuses it.
int KTNSWebDAVFileServer::beginUpload(const Request &request, const Url &remoteUrl, FileUpload &upload) {
    if (isLocked(remoteUrl, request))
        return 423;
    upload.url = newItemURL(remoteUrl);
    const QVariantMap existing = fileManager()->attributesOfItemAtURL(upload.url);
    if (!upload.url || FileAttribute::isFolder(existing))
        return 405;
    upload.replaces = !existing.isEmpty();
    if (upload.replaces && request->valueForHeaderName(u"Overwrite"_s) == u"F")
        return 412;
    const int status = statusForUpload(upload.url);
    return status != 200 ? status : upload.open(temporaryFileForUpload(upload.url)) ? 200 : 500;
}

void KTNSWebDAVFileServer::startProcessingPut(const Request &request, const Connection &connection) {
    if (isEncoded(request))
        return void(connection->replyWithStatusCode(415));
    if (request->headers().contains(u"Content-Range"_s))
        return void(connection->replyWithStatusCode(501));
    const auto upload = make<FileUpload>(request->url(), request->bodyLength());
    if (const int status = beginUpload(request, request->url(), *upload); status != 200)
        return status == 405 ? replyMethodNotAllowed(request, connection)
                             : void(connection->replyWithStatusCode(status));
    request->setWork(upload);
    continuePut(request, connection);
}

void KTNSWebDAVFileServer::continuePut(const Request &request, const Connection &connection) {
    const auto upload = std::static_pointer_cast<FileUpload>(request->work());
    if (!upload->write(request->bodyData()))
        return void(connection->replyWithStatusCode(500, u"Internal Server Error"_s));
    if (!request->isBodyComplete())
        return;
    logger()->info(
        "%p: Finished PUT (%lu bytes)", static_cast<const void *>(connection.get()), upload->size());
    const int status = storeUpload(upload->close(), upload->url, upload->replaces);
    connection->replyWithStatusCode(status, status == 500 ? u"Internal Server Error"_s : QString());
}

void KTNSWebDAVFileServer::startProcessingPost(const Request &request, const Connection &connection) {
    const QString type = request->valueForHeaderName(u"Content-Type"_s);
    const QString boundary = type.section(u"boundary="_s, 1).section(u';', 0, 0).remove(u'"');
    if (isLocked(request->url(), request))
        return void(connection->replyWithStatusCode(423));
    if (isEncoded(request) || !type.startsWith(u"multipart/form-data", Qt::CaseInsensitive) ||
        boundary.isEmpty())
        return void(connection->replyWithStatusCode(415));

    const auto form = make<FormUpload>();
    form->folder = request->url().path();
    // The functions below are called only while the request, and with it the form, is at work.
    FormUpload &self = *form;
    KTNSHTTPRequest &owner = *request;
    const auto began = [this, &self, &owner](const MultipartReader::Part &part) {
        if (part.name == u"folder")
            self.folderField = QByteArray();
        // One file for each form.
        if (part.name != u"file" || part.fileName.isNull() || self.file)
            return true;
        const QString name = part.fileName.section(u'/', -1);
        if (name.isEmpty())
            return self.finish(200);
        const Url remoteUrl =
            KTNSHTTPRequest::urlWithTarget(KT_stringBySanitizingURLPath(self.folder + u'/' + name).toUtf8());
        if (!remoteUrl)
            return self.finish(400);
        self.file = make<FileUpload>(remoteUrl, owner.bodyLength());
        const int status = beginUpload(owner.sharedFrom(&owner), remoteUrl, *self.file);
        return status == 200 || self.finish(status);
    };
    const auto data = [&self](QByteArrayView bytes) {
        if (self.folderField)
            *self.folderField += bytes;
        if (self.folderField && self.folderField->size() > longestFolderName)
            return self.finish(400);
        return !self.file || !self.file->isOpen() || self.file->write(bytes) || self.finish(500);
    };
    const auto ended = [this, &self] {
        if (const auto field = std::exchange(self.folderField, {}); field && field->size() > 1)
            self.folder = QString::fromUtf8(*field);
        if (!self.file || !self.file->isOpen())
            return true;
        const int status = storeUpload(self.file->close(), self.file->url, self.file->replaces);
        return self.finish(status < 300 ? 201 : status);
    };
    form->reader =
        std::make_unique<MultipartReader>(boundary.toUtf8(), MultipartReader::Handlers{began, data, ended});
    request->setWork(form);
    continuePost(request, connection);
}

void KTNSWebDAVFileServer::continuePost(const Request &request, const Connection &connection) {
    const auto form = std::static_pointer_cast<FormUpload>(request->work());
    const bool goesOn = form->reader->read(request->bodyData());
    if (goesOn && !request->isBodyComplete())
        return;
    const bool isWhole = form->status != 0 || form->reader->isFinished();
    const int status = !isWhole ? 500 : form->status;
    if (status < 300) {
        if (form->file)
            logger()->info("%p: Finished POST (%lu bytes)", static_cast<const void *>(connection.get()),
                form->file->size());
        return serveIndex(request, connection);
    }
    replyRefusedForm(connection, status);
}

void KTNSWebDAVFileServer::replyRefusedForm(const Connection &connection, int status) {
    connection->replyWithStatusCode(status, status == 500 ? u"Internal Server Error"_s : QString());
}
