#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerWebDAV.h"
#include "InHouseLibrary/Storage/Remote/OperationStep.h"
#include "InHouseLibrary/Storage/Remote/RecordedTransfer.h"
#include "InHouseLibrary/Storage/Remote/WebDavMessages.h"

// What moves files' contents.

namespace {
/// Nobody waits long for what is only tidied up.
constexpr double tidyingTimeout = 10;
} // namespace

KTNSFileManagerWebDAV::Lock KTNSFileManagerWebDAV::lock(const Url &url, const Progress &progress) {
    HttpRequest request = WebDavMessages::request(u"LOCK"_s, url, WebDavMessages::lockRequest);
    request.headers.set(u"Timeout"_s, u"Second-3600"_s);
    const Answer answer = send(request, {200, 201}, progress);
    const auto root = answer.error ? nullptr : WebDavMessages::parse(answer.data, u"prop"_s, nullptr);
    const QString token = root ? WebDavMessages::lockTokenOf(*root) : QString();
    if (token.isEmpty())
        return {.isDoubtful = !answer.error && !root};
    return {u'<' + token + u'>', answer.status == 201};
}

void KTNSFileManagerWebDAV::unlock(const Url &url, const Lock &lock) {
    HttpRequest request = {.url = url, .method = u"UNLOCK"_s, .timeoutSeconds = tidyingTimeout};
    request.headers.set(u"Lock-Token"_s, lock.token);
    send(request, {204}, nullptr);
}

bool KTNSFileManagerWebDAV::removeMadeFile(const Url &url, const Lock &lock) {
    HttpRequest request = {.url = url, .method = u"DELETE"_s, .timeoutSeconds = tidyingTimeout};
    request.headers.set(u"If"_s, format("<%@> (%@)", addressInRequests(url), lock.token));
    return !send(request, {200, 202, 204}, nullptr).error;
}

KTNSFileManagerWebDAV::Answer KTNSFileManagerWebDAV::put(
    const HttpRequest &request, const Url &contentsFromURL, const Progress &progress) {
    const OperationStep step(progress, OperationStep::Display::Shown);
    std::optional<RecordedTransfer> record;
    if (contentsFromURL)
        record.emplace(BackgroundTransfer{.className = KTNSURLSessionRestorationManagerRelatedClassWebDAV,
            .operationType = BackgroundTransfer::Upload,
            .localURL = contentsFromURL,
            .remoteURL = request.url,
            .user = request.url.user(),
            .progress = progress});
    return finish(
        makeTransfer(request, contentsFromURL, record ? &*record : nullptr, step.progress), {200, 201, 204});
}

Url KTNSFileManagerWebDAV::createFile(const Url &givenUrl, const Url &contentsFromURL,
    const QByteArray &contents, const QVariantMap &attributes, Error *error, const Progress &progress) {
    const Url url = m_options.convert(givenUrl, error);
    if (!url || !hasUsableName(url, error))
        return {};
    logger()->info("-------- Create file at %@ --------", KT_absoluteStringWithoutCredentials(url));
    const Claim claim(url, progress);
    const bool replaces = attributes.contains(KTNSFileVersion);
    if (!replaces && !isFree(url, error, progress)) {
        logger()->errorWithError(*error);
        return {};
    }
    HttpRequest request = {.url = url, .method = u"PUT"_s, .body = contents};
    request.headers.set(u"Overwrite"_s, u"T"_s);
    const Lock lock = this->lock(url, progress);
    // The second list is always true: no upload fails for a lock that has run out.
    if (!lock.token.isNull())
        request.headers.set(
            u"If"_s, format("<%@> (%@)(Not <DAV:no-lock>)", addressInRequests(url), lock.token));
    else if (!replaces)
        request.headers.set(u"If-None-Match"_s, u"*"_s);
    Answer answer = put(request, contentsFromURL, progress);
    if (!answer.error && lock.isDoubtful)
        doFileExists(url, &answer.error, progress);
    // Without a refusal, some of the file may have come all the same.
    const bool mayHaveMadeFile = answer.error && (lock.hasMadeFile || (answer.status < 400 && !replaces));
    if (!lock.token.isNull() && !(mayHaveMadeFile && removeMadeFile(url, lock)))
        unlock(url, lock);
    if (answer.error) {
        const bool mayMeanOther = answer.status == 409 || answer.status == 412;
        fail(error, mayMeanOther ? reasonOfRefusedCreation(url, answer.error, progress) : answer.error);
        return {};
    }
    if (attributes.size() > (replaces ? 1 : 0) && !doSetAttributes(attributes, url, error, progress))
        logger()->warn("Attributes not set for created file");
    return url;
}

Url KTNSFileManagerWebDAV::doCreateFileWithContents(const Url &url, const MappedFile &contents,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    return createFile(url, {}, contents.toByteArray(), attributes, error, progress);
}

Url KTNSFileManagerWebDAV::doCreateFileFromURL(const Url &url, const Url &contentsFromURL,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    return createFile(url, contentsFromURL, {}, attributes, error, progress);
}

bool KTNSFileManagerWebDAV::download(const Url &url, const QString &toFile, const RecordedTransfer *record,
    Error *error, const Progress &progress) {
    logger()->info("-------- Contents %@ --------", KT_absoluteStringWithoutCredentials(url));
    const OperationStep step(progress, OperationStep::Display::Shown);
    const HttpRequest request = {.url = url, .cachePolicy = HttpRequest::CachePolicy::ReloadIgnoringLocal};
    const auto transfer = makeTransfer(request, {}, record, step.progress);
    transfer->setDestinationPrivate(!record);
    transfer->startDownloadToDestination(Url::fromFilePath(toFile, false), KTNSURLDownload::Always, true);
    if (!transfer->error())
        return true;
    logger()->errorWithError(transfer->error());
    return fail(error, errorOf(*transfer));
}

bool KTNSFileManagerWebDAV::doFetchContents(
    const Url &url, const QString &toFile, Error *error, const Progress &progress) {
    return download(url, toFile, nullptr, error, progress);
}

MappedFile KTNSFileManagerWebDAV::doContents(
    const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &progress) {
    // For a later launch of the program, only a file with a known place is worth finishing.
    if (!cacheAbsolutePath)
        return fetch(url, nullptr, error,
            [&](const QString &file) { return doFetchContents(url, file, error, progress); });
    *cacheAbsolutePath = tempPathForURL(url);
    const RecordedTransfer record({.className = KTNSURLSessionRestorationManagerRelatedClassWebDAV,
        .operationType = BackgroundTransfer::Download,
        .localURL = Url::fromFilePath(*cacheAbsolutePath, false),
        .remoteURL = url,
        .user = url.user(),
        .progress = progress});
    return download(url, *cacheAbsolutePath, &record, error, progress)
               ? MappedFile::openOwn(*cacheAbsolutePath, error)
               : MappedFile();
}
