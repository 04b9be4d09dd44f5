/*
 * Takes in files that clients send to the WebDAV server, bare with PUT or inside a browser's form
 * with POST. The start methods check the headers, hang a FileUpload or a FormUpload on the request
 * as its work and hand over the first piece of the body; continueProcessingRequest() passes later
 * pieces on by the type of that work. Both ways meet in beginUpload(), which checks the target and
 * opens a temporary file, and in finishUpload(), which closes that file and stores it in its
 * place.
 */
#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Server/FileUpload.h"
#include "InHouseLibrary/Server/KTNSWebDAVFileServer.h"
#include "InHouseLibrary/Server/MultipartReader.h"

namespace {
// In bytes. The field is gathered in memory, so it has to end somewhere: 65536 bytes pass, one
// more is answered with 400.
constexpr qsizetype longestFolderName = 64 * 1024;
/// No form may have a longer one, which would take minutes to be looked for.
constexpr qsizetype longestBoundary = 70;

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

    // The result is what a handler returns to the reader: 201 lets the reading go on, while other
    // codes stop it, even 200.
    bool finish(int code) {
        status = code;
        return code == 201;
    }
};

int statusOf(const Error &error) {
    return error.is(CocoaErrorDomain, CocoaError::FileWriteOutOfSpace) ? 507 : 500;
}

// The body is stored as it comes, without decoding, so a coding other than "identity" has to be
// refused.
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
    const bool isKept = upload.existing == ExistingItem::IsKept;
    if (!isKept && isLocked(remoteUrl, request))
        return 423;
    upload.url = newItemURL(remoteUrl);
    const QVariantMap existing = fileManager()->attributesOfItemAtURL(upload.url);
    if (!upload.url || FileAttribute::isFolder(existing))
        return 405;
    if (!existing.isEmpty() && upload.existing == ExistingItem::RefusesOthers)
        return 412;
    if (const int status = statusForUpload(upload.url, upload.existing); status != 200)
        return status;
    Error error;
    return upload.open(temporaryFileForUpload(upload.url), &error) ? 200 : statusOf(error);
}

void KTNSWebDAVFileServer::startProcessingPut(const Request &request, const Connection &connection) {
    if (isEncoded(request))
        return void(connection->replyWithStatusCode(415));
    if (request->headers().contains(u"Content-Range"_s))
        return void(connection->replyWithStatusCode(501));
    const auto upload = make<FileUpload>(request->url(), request->bodyLength());
    // Both headers ask for a new file and not for a replaced one. beginUpload() then answers 412
    // if something is there.
    if (request->valueForHeaderName(u"Overwrite"_s) == u"F" ||
        request->valueForHeaderName(u"If-None-Match"_s).trimmed() == u"*")
        upload->existing = ExistingItem::RefusesOthers;
    if (const int status = beginUpload(request, request->url(), *upload); status != 200)
        return status == 405 ? replyMethodNotAllowed(request, connection)
                             : void(connection->replyWithStatusCode(status));
    // Only an upload that has begun becomes the request's work, so continuePut() can count on an
    // opened file.
    request->setWork(upload);
    continuePut(request, connection);
}

void KTNSWebDAVFileServer::continuePut(const Request &request, const Connection &connection) {
    const auto upload = std::static_pointer_cast<FileUpload>(request->work());
    Error error;
    if (!upload->write(request->bodyData(), &error))
        return void(connection->replyWithStatusCode(statusOf(error)));
    if (!request->isBodyComplete())
        return;
    logger()->info(
        "%p: Finished PUT (%lu bytes)", static_cast<const void *>(connection.get()), upload->size());
    connection->replyWithStatusCode(finishUpload(*upload));
}

int KTNSWebDAVFileServer::finishUpload(FileUpload &upload) {
    Error error;
    const QString file = upload.close(&error);
    return file.isNull() ? statusOf(error) : storeUpload(file, upload.url, upload.existing);
}

void KTNSWebDAVFileServer::startProcessingPost(const Request &request, const Connection &connection) {
    const QString type = request->valueForHeaderName(u"Content-Type"_s);
    // Takes what follows "boundary=" up to the next semicolon, without quotes:
    // multipart/form-data; boundary="ab"; x=1 gives ab.
    const QString boundary = type.section(u"boundary="_s, 1).section(u';', 0, 0).remove(u'"');
    if (isLocked(request->url(), request))
        return void(connection->replyWithStatusCode(423));
    if (isEncoded(request) || !type.startsWith(u"multipart/form-data", Qt::CaseInsensitive) ||
        boundary.isEmpty() || boundary.size() > longestBoundary)
        return void(connection->replyWithStatusCode(415));

    const auto form = make<FormUpload>();
    form->folder = request->url().path();
    // The functions below are called only while the request, and with it the form, is at work.
    FormUpload &self = *form;
    // Plain references, because the form owns the reader and the reader owns these functions: a
    // shared pointer to the form in them would close a circle that is never freed.
    KTNSHTTPRequest &owner = *request;
    const auto began = [this, &self, &owner](const MultipartReader::Part &part) {
        if (part.name == u"folder")
            self.folderField = QByteArray();
        // One file for each form.
        if (part.name != u"file" || part.fileName.isNull() || self.file)
            return true;
        // A path before the name is cut off: "a/b.txt" becomes "b.txt". An empty name is what a
        // browser sends when no file was chosen; 200 then ends the reading without an error.
        const QString name = part.fileName.section(u'/', -1);
        if (name.isEmpty())
            return self.finish(200);
        // The folder counts as it is known now, so its field must come before the file in the
        // form.
        const Url remoteUrl =
            KTNSHTTPRequest::urlWithTarget(KT_stringBySanitizingURLPath(self.folder + u'/' + name).toUtf8());
        if (!remoteUrl)
            return self.finish(400);
        self.file = make<FileUpload>(remoteUrl, owner.bodyLength());
        // Phones give all their recordings the same name.
        self.file->existing = ExistingItem::IsKept;
        const int status = beginUpload(owner.sharedFrom(&owner), remoteUrl, *self.file);
        return status == 200 || self.finish(status);
    };
    const auto data = [&self](QByteArrayView bytes) {
        if (self.folderField)
            *self.folderField += bytes;
        if (self.folderField && self.folderField->size() > longestFolderName)
            return self.finish(400);
        Error error;
        return !self.file || !self.file->isOpen() || self.file->write(bytes, &error) ||
               self.finish(statusOf(error));
    };
    const auto ended = [this, &self] {
        // A field of one byte, such as "/", leaves the folder at the path of the request; "/a"
        // replaces it. The exchange also ends the field, so that bytes of later parts aren't added
        // to it.
        if (const auto field = std::exchange(self.folderField, {}); field && field->size() > 1)
            self.folder = QString::fromUtf8(*field);
        if (!self.file || !self.file->isOpen())
            return true;
        // Storing may succeed with another code below 300, which finish() would turn into a stop;
        // hence the 201.
        const int status = finishUpload(*self.file);
        return self.finish(status < 300 ? 201 : status);
    };
    form->reader =
        std::make_unique<MultipartReader>(boundary.toUtf8(), MultipartReader::Handlers{began, data, ended});
    request->setWork(form);
    continuePost(request, connection);
}

void KTNSWebDAVFileServer::continuePost(const Request &request, const Connection &connection) {
    const auto form = std::static_pointer_cast<FormUpload>(request->work());
    // When a handler stops the reading, the answer goes out at once, without the rest of the body.
    // A stored file doesn't stop it.
    const bool goesOn = form->reader->read(request->bodyData());
    if (goesOn && !request->isBodyComplete())
        return;
    // A status of 0 with a finished form means that no file was in it, and leads to the redirect
    // as well. With an unfinished form it means that the body was malformed or cut short: 500.
    const bool isWhole = form->status != 0 || form->reader->isFinished();
    const int status = !isWhole ? 500 : form->status;
    if (status < 300) {
        if (form->file)
            logger()->info("%p: Finished POST (%lu bytes)", static_cast<const void *>(connection.get()),
                form->file->size());
        // Reloading an answer to the form itself would send the file again.
        HttpHeaders page;
        page.set(u"Location"_s, u"/"_s);
        return void(connection->replyWithStatusCode(303, page));
    }
    replyRefusedForm(connection, status);
}

void KTNSWebDAVFileServer::replyRefusedForm(const Connection &connection, int status) {
    connection->replyWithStatusCode(status);
}
