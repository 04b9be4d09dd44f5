/*
 * Turns file operations into HTTP and WebDAV requests and the answers back into names, attributes
 * and errors. An operation writes a log line, then goes through send, which makes a transfer, and
 * finish, which runs it, blocks until it has ended and fills an Answer. Callers look at the
 * Answer's error first and at its status where a refusal needs a closer reason; PROPFIND and
 * PROPPATCH bodies then go through WebDavMessages. Trusted hosts and client certificates are
 * shared between threads, so they are read and written under the monitor and handed to a transfer
 * before it starts.
 */
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerWebDAV.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Storage/Remote/OperationStep.h"
#include "InHouseLibrary/Storage/Remote/RecordedTransfer.h"
#include "InHouseLibrary/Storage/Remote/SharedManagers.h"
#include "InHouseLibrary/Storage/Remote/WebDavMessages.h"

namespace {
constexpr qsizetype longestLoggedBody = 5000;

// For answers that arrived but can't be accepted. Domain and code are the same for all of them, so
// only the description tells them apart.
Error refusal(const QString &description) {
    return Error(u"WebDAV Error"_s, 1, description);
}

// URLs here carry the login, so an address must pass through this before it is logged.
QString addressForLog(const Url &url) {
    return KT_absoluteStringWithoutCredentials(url);
}

// A body of 4999 bytes is written out as text; from 5000 on only its length is.
QString textForLog(const QByteArray &body) {
    return body.size() < longestLoggedBody ? QString::fromUtf8(body) : format("len %lu", body.size());
}
} // namespace

std::shared_ptr<KTNSFileManagerWebDAV> KTNSFileManagerWebDAV::defaultManagerWithOptions(
    const QVariantMap &options) {
    // Allocated and never deleted, so it stays usable while other static objects are destroyed at
    // exit.
    static auto &managers = *new SharedManagers<KTNSFileManagerWebDAV>;
    const PathOptions pathOptions = PathOptions::fromOptions(options);
    return managers.get(pathOptions.key(), [&] { return make<KTNSFileManagerWebDAV>(pathOptions); });
}

const std::shared_ptr<KTNSLogger> &KTNSFileManagerWebDAV::logger() {
    static const auto logger = KTNSLogger::loggerForIdentifier(u"KTNSFileManagerWebDAV"_s);
    return logger;
}

QStringList KTNSFileManagerWebDAV::trustedHosts() const {
    // The list is copied under the lock, so the caller's copy stays as it is when another thread
    // sets a new one.
    const std::lock_guard lock(monitor());
    return m_trustedHosts;
}

void KTNSFileManagerWebDAV::setTrustedHosts(const QStringList &hosts) {
    const std::lock_guard lock(monitor());
    m_trustedHosts = hosts;
}

QHash<QString, ClientCertificate> KTNSFileManagerWebDAV::clientCredentials() const {
    const std::lock_guard lock(monitor());
    return m_clientCredentials;
}

void KTNSFileManagerWebDAV::setClientCredentials(const QHash<QString, ClientCertificate> &credentials) {
    // Replaces the whole table: a host that isn't in the new one loses its certificate. Transfers
    // made before keep what they were given.
    const std::lock_guard lock(monitor());
    m_clientCredentials = credentials;
}

// Requests

std::shared_ptr<KTNSURLDownload> KTNSFileManagerWebDAV::makeTransfer(const HttpRequest &request,
    const Url &bodyContentURL, const RecordedTransfer *record, const KTNSProgress::Pointer &step) const {
    // Without a record the transfer gets an empty identifier and no delegate, as for the plain
    // requests of send.
    const auto transfer = make<KTNSURLDownload>(request, bodyContentURL,
        record ? record->identifier : QString(), record ? record->delegate : nullptr, step);
    transfer->setTrustedHosts(trustedHosts());
    transfer->setClientCredentials(clientCredentials());
    return transfer;
}

// Translates by status, but only errors of the transfer's own domain; others go back as they are.
// The original stays reachable as the underlying error. Retry-After may also hold a date, for
// which toInt gives 0, and then a 429 keeps its plain error.
Error KTNSFileManagerWebDAV::errorOf(const KTNSURLDownload &transfer) {
    const Error error = transfer.error();
    const int status = transfer.response().status;
    if (error.domain() != KTNSURLDownloadErrorDomain)
        return error;
    if (status == 507)
        return Error(
            CocoaErrorDomain, CocoaError::FileWriteOutOfSpace, localizedText(u"Account-ServerFull"_s))
            .withUnderlying(error);
    // Such as after several wrong passwords.
    if (const int seconds = transfer.response().headers.value(u"Retry-After"_s).toInt();
        status == 429 && seconds > 0)
        return Error(error.domain(), error.code(), format(localizedText(u"Account-TooManyTries"_s), seconds))
            .withUnderlying(error);
    // It doesn't want files of this kind.
    if (status == 415)
        return Error(CocoaErrorDomain, CocoaError::FeatureUnsupported, error.localizedDescription())
            .withUnderlying(error);
    // Gone (410) counts like not found (404). The new domain matters to callers: doRemoveItem
    // takes this error as proof that the item has gone, and doFileExists ends with it instead of
    // searching the folder.
    return status == 404 || status == 410
               ? Error::cocoa(CocoaError::FileNoSuchFile, transfer.request().url.path()).withUnderlying(error)
               : error;
}

KTNSFileManagerWebDAV::Answer KTNSFileManagerWebDAV::finish(
    const std::shared_ptr<KTNSURLDownload> &transfer, const QList<int> &wantedStatuses) {
    const HttpRequest request = transfer->request();
    const QString address = addressForLog(request.url);
    logger()->debug("Method %@ on %@ [%@] sending %@", request.method, address, request.headers.toMap(),
        textForLog(request.body));
    Answer answer;
    // Blocks until the transfer has ended. The response and the error are read after it because
    // they only stand then.
    answer.data = transfer->getSynchronousData();
    answer.status = transfer->response().status;
    answer.url = transfer->response().url;
    answer.wasSentTwice = transfer->response().wasSentTwice;
    answer.error = errorOf(*transfer);
    if (answer.error)
        logger()->error("Method %@ on %@ FAIL: %@", request.method, address,
            KT_stringRemovingHTTPPasswords(answer.error.localizedDescription()));
    else
        logger()->debug(
            "Method %@ on %@ SUCCESS %d %@", request.method, address, answer.status, textForLog(answer.data));
    // The transfer may succeed with a status the caller can't use, such as 200 for a MKCOL that
    // wants 201. The status stays in the answer, so callers can still choose by it.
    if (!answer.error && !wantedStatuses.contains(answer.status))
        answer.error = refusal(format("%@ (%ld)", localizedTextForHttpStatus(answer.status), answer.status));
    return answer;
}

KTNSFileManagerWebDAV::Answer KTNSFileManagerWebDAV::send(
    const HttpRequest &request, const QList<int> &wantedStatuses, const Progress &progress) {
    // A step needs a progress to belong to, so a fresh one stands in when the caller has none. The
    // step must live until finish has returned, as the transfer reports to it.
    const OperationStep step(
        progress ? progress : std::make_shared<KTNSProgress>(), OperationStep::Display::Hidden);
    return finish(makeTransfer(request, {}, nullptr, step.progress), wantedStatuses);
}

KTNSFileManagerWebDAV::Answer KTNSFileManagerWebDAV::findProperties(
    const Url &url, const QString &depth, const Progress &progress) {
    HttpRequest request = WebDavMessages::request(u"PROPFIND"_s, url, WebDavMessages::propertiesQuery);
    request.headers.set(u"Depth"_s, depth);
    // Depth "0" asks about the item itself, "1" about its direct children as well. As a plain 200
    // is let through beside 207, callers must still parse the body.
    Answer answer = send(request, {200, 207}, progress);
    // Only the text is replaced. Domain and code stay, because doFileExists recognises by the
    // domain that it may try HEAD.
    if (answer.status == 405 || answer.status == 501)
        answer.error =
            Error(answer.error.domain(), answer.error.code(), localizedText(u"Account-NoWebDav"_s));
    return answer;
}

// Operations

Url KTNSFileManagerWebDAV::doCreateDirectory(const Url &url, bool withIntermediateDirectories,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    // The name is converted before it is checked, and from here on only the converted URL is used,
    // also for the result.
    Url folder = URLForNewItem(url, error);
    if (!folder || !hasUsableName(folder, error))
        return {};
    // An empty component adds the closing slash, so that /a becomes /a/ and names a folder.
    if (!folder.hasFolderPath())
        folder = folder.appendingPathComponent({});
    if (withIntermediateDirectories)
        return KTNSFileManager::doCreateDirectory(folder, true, attributes, error, progress);
    logger()->info("-------- Create folder at %@ --------", addressForLog(folder));
    // Only 201 means that a folder was made. For anything else reasonOfRefusedCreation finds the
    // error to report.
    const Answer answer = send({.url = folder, .method = u"MKCOL"_s}, {201}, progress);
    if (answer.error) {
        fail(error, reasonOfRefusedCreation(folder, answer.error, progress));
        return {};
    }
    // The folder exists by now, so refused attributes are logged and the creation still counts.
    if (!attributes.isEmpty() && !doSetAttributes(attributes, folder, error, progress))
        logger()->warn("Attributes not set for created directory");
    return folder;
}

Url KTNSFileManagerWebDAV::copyOrMove(
    const QString &method, const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    // Held until the method returns, so it spans the check, the request and its repetition.
    const Claim claim(toURL, progress);
    Error found;
    if (!hasUsableName(toURL, error))
        return {};
    // A target that is taken gives the text of status 409; if the check itself failed, its own
    // error is passed on.
    if (!isFree(toURL, &found, progress)) {
        const bool isTaken = found.is(CocoaErrorDomain, CocoaError::FileWriteFileExists);
        fail(error, isTaken ? refusal(localizedTextForHttpStatus(409)) : found);
        return {};
    }
    HttpRequest request = {.url = url, .method = method};
    request.headers.set(u"Destination"_s, addressInRequests(toURL));
    // Nothing is replaced that has come since.
    request.headers.set(u"Overwrite"_s, u"F"_s);
    // A folder is to be copied with all that is in it.
    if (method == u"COPY")
        request.headers.set(u"Depth"_s, u"infinity"_s);
    const QList<int> wanted = {200, 201, 204};
    Answer answer = send(request, wanted, progress);
    // A locked item (423) gets one more try at once, and the second answer counts whatever it is.
    if (answer.status == 423)
        answer = send(request, wanted, progress);
    if (!answer.error)
        return toURL;
    // With Overwrite set to F, 412 means that something has appeared at the target since the
    // check, so it reads like a taken target. A 409 usually comes from a missing parent folder and
    // is looked into.
    fail(error, answer.status == 412   ? refusal(localizedTextForHttpStatus(409))
                : answer.status == 409 ? reasonOfRefusedCreation(toURL, answer.error, progress)
                                       : answer.error);
    return {};
}

Url KTNSFileManagerWebDAV::doCopyItem(
    const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    logger()->info("-------- Copy %@ to %@ --------", addressForLog(url), addressForLog(toURL));
    return copyOrMove(u"COPY"_s, url, toURL, error, progress);
}

Url KTNSFileManagerWebDAV::doMoveItem(
    const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    logger()->info("-------- Move %@ to %@ --------", addressForLog(url), addressForLog(toURL));
    return copyOrMove(u"MOVE"_s, url, toURL, error, progress);
}

bool KTNSFileManagerWebDAV::doRemoveItem(const Url &url, Error *error, const Progress &progress) {
    logger()->info("-------- Remove %@ --------", addressForLog(url));
    // If an upload that broke off had left just an empty file, it goes together with its lock and
    // there is nothing more to delete. The claim ends with this statement, before the DELETE.
    if (const Claim claim(url, progress); endLeftLock(url))
        return true;
    const Answer answer = send({.url = url, .method = u"DELETE"_s}, {200, 202, 204}, progress);
    // 202 and 204 are believed; a 200 is checked below.
    if (answer.error || answer.status != 200)
        return !answer.error || fail(error, answer.error);
    // So the login page of a network answers, too.
    Error reason;
    // The result is ignored because only the reason counts: the removal is proven by a "no such
    // file". If the item is still found, the reason is empty and the answer is reported as
    // unreadable.
    doFileExists(url, &reason, progress);
    return reason.isNoSuchFile() || fail(error, reason ? reason : Error::url(UrlError::CannotParseResponse));
}

std::optional<QStringList> KTNSFileManagerWebDAV::doContentsOfDirectory(
    const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) {
    logger()->info("-------- List %@ --------", addressForLog(url));
    const Answer answer = findProperties(url, u"1"_s, progress);
    if (answer.error) {
        fail(error, answer.error);
        return std::nullopt;
    }
    const auto root = WebDavMessages::parse(answer.data, u"multistatus"_s, error);
    if (!root)
        return std::nullopt;
    // The folder itself stands there, too, maybe in another Unicode form.
    const auto comparable = [](const QString &path) { return path.normalized(QString::NormalizationForm_C); };
    // Both the path asked for and the one after redirects are compared, in composed form, so that
    // "é" matches whether it is sent as one character or as a letter with an accent.
    const QStringList own = {comparable(url.path()), comparable(answer.url.path())};
    QStringList names;
    for (const auto &response : root->childArray()) {
        const WebDavMessages::Item item = WebDavMessages::itemOf(*response);
        const QString name = item.attributes.value(KTNSFileName).toString();
        if (!isItemName(name) || own.contains(comparable(percentDecodedPath(item.path))))
            continue;
        names.append(name);
        // Skipped entries add to neither list, so names and attributes keep the same order.
        if (contentsAttributes)
            contentsAttributes->append(item.attributes);
    }
    return names;
}

QVariantMap KTNSFileManagerWebDAV::doAttributesOfItem(
    const Url &url, Error *error, const Progress &progress) {
    logger()->info("-------- Attributes %@ --------", addressForLog(url));
    const Answer answer = findProperties(url, u"0"_s, progress);
    if (answer.error) {
        fail(error, answer.error);
        return {};
    }
    // No error is taken from the parser, since an unreadable body and one without any response end
    // in the same error below.
    const auto root = WebDavMessages::parse(answer.data, u"multistatus"_s, nullptr);
    // Depth 0 concerns one item; should several responses come, the last is used.
    if (root && !root->childArray().isEmpty())
        return WebDavMessages::itemOf(*root->childArray().last()).attributes;
    fail(error, Error::url(UrlError::CannotParseResponse));
    return {};
}

bool KTNSFileManagerWebDAV::doSetAttributes(
    const QVariantMap &attributes, const Url &ofItemAtURL, Error *error, const Progress &progress) {
    logger()->info("-------- Set attributes %@ --------", addressForLog(ofItemAtURL));
    const Answer answer =
        send(WebDavMessages::request(u"PROPPATCH"_s, ofItemAtURL, WebDavMessages::propertyUpdate(attributes)),
            {207}, progress);
    if (answer.error)
        return fail(error, answer.error);
    const auto root = WebDavMessages::parse(answer.data, u"multistatus"_s, error);
    if (!root)
        return false;
    // A 207 only says that the answer has several parts. Single properties may be refused inside
    // it, so success means that no refusal was found there.
    const QString refused = WebDavMessages::refusalIn(*root);
    return refused.isNull() || fail(error, refusal(refused));
}

bool KTNSFileManagerWebDAV::doFileExists(const Url &url, Error *error, const Progress &progress) {
    logger()->info("-------- Test file existence %@ --------", addressForLog(url));
    const Answer answer = findProperties(url, u"0"_s, progress);
    // The body must parse as a multistatus, so an ordinary web page sent with status 200 doesn't
    // count as a file.
    if (!answer.error)
        return WebDavMessages::parse(answer.data, u"multistatus"_s, nullptr) ||
               fail(error, Error::url(UrlError::CannotParseResponse));
    // True when the server answered with a status that errorOf left in the transfer's domain, such
    // as 403. A 404 has another domain by now and is final.
    const bool isRefused = answer.error.domain() == KTNSURLDownloadErrorDomain;
    // A server that doesn't know the question may answer a browser's.
    if (isRefused && (answer.status == 405 || answer.status == 501)) {
        const Answer plain = send({.url = url, .method = u"HEAD"_s}, {200}, progress);
        return !plain.error || fail(error, plain.error);
    }
    // Where the item itself may not be asked about, the listing of its folder may still show it.
    // Other errors, such as a lost connection, are reported without that second look.
    return isRefused ? !attributesInFolder(url, error, progress).isEmpty() : fail(error, answer.error);
}
