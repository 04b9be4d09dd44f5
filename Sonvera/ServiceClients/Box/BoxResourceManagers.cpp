#include "Sonvera/ServiceClients/Box/BoxResourceManagers.h"

#include "Sonvera/ServiceClients/Box/BoxAPIQueueManager.h"
#include "Sonvera/ServiceClients/Box/BoxOAuth2Session.h"

#include <QJsonDocument>

namespace {
const QString get = u"GET"_s, post = u"POST"_s, put = u"PUT"_s, del = u"DELETE"_s;
const QString files = u"files"_s, folders = u"folders"_s, copy = u"copy"_s, content = u"content"_s,
              trash = u"trash"_s, sessions = u"upload_sessions"_s;

/// For calls that the service answers with nothing.
BoxAPIResourceManager::Success<QVariantMap> tell(
    const QString &ID, const BoxAPIResourceManager::Success<QString> &success) {
    return [ID, success](const QVariantMap &) { success(ID); };
}

QByteArray compactJSON(const QVariantMap &values) {
    return QJsonDocument::fromVariant(values).toJson(QJsonDocument::Compact);
}

/// What an upload is answered with is a list, or the file itself.
auto withFileIn(const BoxAPIResourceManager::Success<BoxFile> &success) {
    return [success](const QVariantMap &JSON) {
        const BoxFile alone(JSON);
        if (alone.type() == u"file")
            return success(alone);
        const auto first = BoxCollection(JSON).modelAtIndex(0);
        success(first ? BoxFile(first->rawResponseJSON()) : BoxFile());
    };
}

void setDigest(BoxAPIUploadOperation &operation, const QByteArray &SHA1) {
    operation.headers.set(u"Digest"_s, u"sha="_s + QString::fromLatin1(SHA1.toBase64()));
}
} // namespace

void BoxAPIResourceManager::init(const QString &APIBaseURL, const std::shared_ptr<BoxOAuth2Session> &session,
    const std::shared_ptr<BoxAPIQueueManager> &queueManager) {
    m_APIBaseURL = APIBaseURL;
    m_session = session;
    m_queueManager = queueManager;
}

Url BoxAPIResourceManager::URLWithResource(const QString &baseURL, const Resource &resource) {
    QString text = baseURL + (baseURL.endsWith(u'/') ? QString() : u"/"_s) + "2.0";
    for (const QString &part : resource)
        text += u'/' + percentEncoded(part, UrlCharacters::unreserved);
    return Url::fromString(text);
}

BoxAPIResourceManager::Operation BoxAPIResourceManager::sendJSON(
    const BoxAPICall &call, const Success<QVariantMap> &success, const BoxFailureBlock &failure) const {
    const auto operation = make<BoxAPIJSONOperation>(call, session());
    operation->success = success;
    operation->failure = failure;
    if (const auto queues = m_queueManager.lock())
        queues->enqueueOperation(operation);
    return operation;
}

BoxAPIResourceManager::Operation BoxItemsResourceManager::infoWithID(const QString &ID,
    const BoxAPIRequestBuilder &builder, const Success<BoxItem> &success,
    const BoxFailureBlock &failure) const {
    return send({URLWithResource({m_items, ID}), get, {}, builder.queryStringParameters}, success, failure);
}

BoxAPIResourceManager::Operation BoxItemsResourceManager::editWithID(const QString &ID,
    const BoxItemsRequestBuilder &builder, const Success<BoxItem> &success,
    const BoxFailureBlock &failure) const {
    return send(
        {URLWithResource({m_items, ID}), put, builder.bodyParameters(), builder.queryStringParameters},
        success, failure);
}

BoxAPIResourceManager::Operation BoxItemsResourceManager::copyWithID(const QString &ID,
    const BoxItemsRequestBuilder &builder, const Success<BoxItem> &success,
    const BoxFailureBlock &failure) const {
    return send(
        {URLWithResource({m_items, ID, copy}), post, builder.bodyParameters(), builder.queryStringParameters},
        success, failure);
}

BoxAPIResourceManager::Operation BoxItemsResourceManager::deleteWithID(const QString &ID,
    const BoxAPIRequestBuilder &builder, const Success<QString> &success,
    const BoxFailureBlock &failure) const {
    return sendJSON(
        {URLWithResource({m_items, ID}), del, {}, builder.queryStringParameters}, tell(ID, success), failure);
}

std::shared_ptr<BoxAPIDataOperation> BoxFilesResourceManager::downloadFileWithID(
    const QString &ID, const QString &outputFile, const BoxAPIRequestBuilder &builder) const {
    const auto operation = make<BoxAPIDataOperation>(
        BoxAPICall{URLWithResource({files, ID, content}), get, {}, builder.queryStringParameters}, session());
    operation->fileID = ID;
    operation->outputFile = outputFile;
    return operation;
}

std::shared_ptr<BoxAPIDataOperation> BoxFilesResourceManager::thumbnailForFileWithID(
    const QString &ID, const QString &outputFile, int thumbnailSize) const {
    const auto operation =
        make<BoxAPIDataOperation>(BoxAPICall{URLWithResource({files, ID, u"thumbnail.png"_s}), get, {},
                                      {{"min_height", thumbnailSize}, {"min_width", thumbnailSize}}},
            session());
    operation->fileID = ID;
    operation->outputFile = outputFile;
    return operation;
}

std::shared_ptr<BoxAPIUploadOperation> BoxFilesResourceManager::sendForm(const Url &url,
    const BoxFileContents &contents, const BoxFilesRequestBuilder &builder, bool isNewVersion,
    const Success<BoxFile> &success) const {
    const auto operation = make<BoxAPIMultipartToJSONOperation>(
        BoxAPICall{url, post, {}, builder.queryStringParameters}, session());
    operation->setFormPieces(
        {{u"attributes"_s, {.bytes = compactJSON(builder.uploadAttributes(isNewVersion))}},
            {u"file"_s, contents.content, builder.name, contents.MIMEType}});
    operation->success = withFileIn(success);
    return operation;
}

std::shared_ptr<BoxAPIUploadOperation> BoxFilesResourceManager::uploadFile(const BoxFileContents &contents,
    const BoxFilesRequestBuilder &builder, const Success<BoxFile> &success) const {
    return sendForm(uploadURLWithResource({files, content}), contents, builder, false, success);
}

std::shared_ptr<BoxAPIUploadOperation> BoxFilesResourceManager::overwriteFileWithID(const QString &ID,
    const BoxFileContents &contents, const BoxFilesRequestBuilder &builder,
    const Success<BoxFile> &success) const {
    return sendForm(uploadURLWithResource({files, ID, content}), contents, builder, true, success);
}

BoxAPIResourceManager::Operation BoxFilesResourceManager::createUploadSession(
    const BoxFilesRequestBuilder &builder, qint64 fileSize, const Success<QVariantMap> &success,
    const BoxFailureBlock &failure) const {
    return sendJSON(
        {uploadURLWithResource({files, sessions}), post,
            {{"folder_id", builder.parentID}, {"file_name", builder.name}, {"file_size", fileSize}}},
        success, failure);
}

BoxAPIResourceManager::Operation BoxFilesResourceManager::createUploadSessionForFileWithID(const QString &ID,
    qint64 fileSize, const Success<QVariantMap> &success, const BoxFailureBlock &failure) const {
    return sendJSON(
        {uploadURLWithResource({files, ID, sessions}), post, {{"file_size", fileSize}}}, success, failure);
}

std::shared_ptr<BoxAPIUploadOperation> BoxFilesResourceManager::uploadPart(const QString &sessionID,
    const HttpBodyPiece &part, const QByteArray &SHA1, const QString &range,
    const Success<QVariantMap> &success) const {
    const auto operation = make<BoxAPIUploadOperation>(
        BoxAPICall{uploadURLWithResource({files, sessions, sessionID}), put}, session());
    operation->body = {part};
    setDigest(*operation, SHA1);
    operation->headers.set(u"Content-Range"_s, u"bytes "_s + range);
    operation->headers.set(u"Content-Type"_s, u"application/octet-stream"_s);
    operation->success = [success](const QVariantMap &JSON) { success(JSON["part"].toMap()); };
    return operation;
}

std::shared_ptr<BoxAPIUploadOperation> BoxFilesResourceManager::commitUploadSession(
    const BoxUploadCommit &commit, const Success<BoxFile> &success) const {
    const auto operation = make<BoxAPIUploadOperation>(
        BoxAPICall{uploadURLWithResource({files, sessions, commit.sessionID, u"commit"_s}), post}, session());
    QVariantMap attributes = commit.builder.uploadAttributes(commit.isNewVersion);
    // The session knows these.
    attributes.remove(u"name"_s);
    attributes.remove(u"parent"_s);
    operation->body = {{.bytes = compactJSON({{"parts", commit.parts}, {"attributes", attributes}})}};
    setDigest(*operation, commit.SHA1);
    operation->headers.set(u"Content-Type"_s, u"application/json"_s);
    operation->success = withFileIn(success);
    return operation;
}

BoxAPIResourceManager::Operation BoxFilesResourceManager::abortUploadSession(const QString &sessionID) const {
    return sendJSON({uploadURLWithResource({files, sessions, sessionID}), del}, {}, {});
}

BoxAPIResourceManager::Operation BoxFoldersResourceManager::createFolder(
    const BoxFoldersRequestBuilder &builder, const Success<BoxFolder> &success,
    const BoxFailureBlock &failure) const {
    return send({URLWithResource({folders}), post, builder.bodyParameters(), builder.queryStringParameters},
        success, failure);
}

BoxAPIResourceManager::Operation BoxFoldersResourceManager::folderItemsWithID(const QString &ID,
    const BoxAPIRequestBuilder &builder, const Success<BoxCollection> &success,
    const BoxFailureBlock &failure) const {
    return send({URLWithResource({folders, ID, u"items"_s}), get, {}, builder.queryStringParameters}, success,
        failure);
}

BoxAPIResourceManager::Operation BoxFoldersResourceManager::searchFolderItems(const BoxSearch &search,
    const BoxAPIRequestBuilder &builder, const Success<BoxCollection> &success,
    const BoxFailureBlock &failure) const {
    QVariantMap parameters = builder.queryStringParameters;
    if (!search.query.isEmpty())
        parameters["query"] = search.query;
    if (search.matchOnlyFilenames)
        parameters["content_types"] = u"name"_s;
    if (!search.fileExtensions.isEmpty())
        parameters["file_extensions"] = search.fileExtensions.join(u',');
    if (!search.ancestorID.isEmpty())
        parameters["ancestor_folder_ids"] = search.ancestorID;
    return send({URLWithResource({u"search"_s}), get, {}, parameters}, success, failure);
}

BoxAPIResourceManager::Operation BoxFoldersResourceManager::folderInfoFromTrashWithID(const QString &ID,
    const BoxAPIRequestBuilder &builder, const Success<BoxFolder> &success,
    const BoxFailureBlock &failure) const {
    return send(
        {URLWithResource({folders, ID, trash}), get, {}, builder.queryStringParameters}, success, failure);
}

BoxAPIResourceManager::Operation BoxFoldersResourceManager::restoreFolderFromTrashWithID(const QString &ID,
    const BoxFoldersRequestBuilder &builder, const Success<BoxFolder> &success,
    const BoxFailureBlock &failure) const {
    return send(
        {URLWithResource({folders, ID}), post, builder.bodyParameters(), builder.queryStringParameters},
        success, failure);
}

BoxAPIResourceManager::Operation BoxFoldersResourceManager::deleteFolderFromTrashWithID(const QString &ID,
    const BoxAPIRequestBuilder &builder, const Success<QString> &success,
    const BoxFailureBlock &failure) const {
    return sendJSON({URLWithResource({folders, ID, trash}), del, {}, builder.queryStringParameters},
        tell(ID, success), failure);
}
