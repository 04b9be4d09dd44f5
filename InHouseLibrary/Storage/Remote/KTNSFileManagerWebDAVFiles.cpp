#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerWebDAV.h"
#include "InHouseLibrary/Storage/Remote/OperationStep.h"
#include "InHouseLibrary/Storage/Remote/RecordedTransfer.h"
#include "InHouseLibrary/Storage/Remote/WebDavMessages.h"
#include "InHouseLibrary/Storage/Transfers/KnownPlaces.h"
#include "Platform/Kernel/DispatchQueue.h"

// What moves files' contents.

namespace {
/// Nobody waits long for what is only tidied up.
constexpr double tidyingTimeout = 10;
/// Some servers put a large file in its place, or look through it, before they answer.
constexpr double storingTimeout = 180;

KnownPlaces &locklessServers() {
    static KnownPlaces servers(KnownPlaces::Kind::Servers);
    return servers;
}

/// Those whose lock on a new file makes nothing but a name.
KnownPlaces &nameKeepingServers() {
    static KnownPlaces servers(KnownPlaces::Kind::Servers);
    return servers;
}
} // namespace

KTNSFileManagerWebDAV::Lock KTNSFileManagerWebDAV::lock(const Url &url, const Progress &progress) {
    if (locklessServers().contains(url))
        return {};
    HttpRequest request = WebDavMessages::request(u"LOCK"_s, url, WebDavMessages::lockRequest);
    request.headers.set(u"Timeout"_s, u"Second-3600"_s);
    const Answer answer = send(request, {200, 201}, progress);
    if (answer.status == 405 || answer.status == 501)
        locklessServers().add(url);
    const auto root = answer.error ? nullptr : WebDavMessages::parse(answer.data, u"prop"_s, nullptr);
    const QString token = root ? WebDavMessages::lockTokenOf(*root) : QString();
    return token.isEmpty() ? Lock() : Lock{u'<' + token + u'>', answer.status == 201};
}

void KTNSFileManagerWebDAV::unlock(const Url &url, const Lock &lock) {
    if (lock.token.isNull())
        return;
    HttpRequest request = {.url = url, .method = u"UNLOCK"_s, .timeoutSeconds = tidyingTimeout};
    request.headers.set(u"Lock-Token"_s, lock.token);
    send(request, {204}, nullptr);
}

bool KTNSFileManagerWebDAV::removeMadeFile(const Url &url, const Lock &lock) {
    HttpRequest request = {.url = url, .method = u"DELETE"_s, .timeoutSeconds = tidyingTimeout};
    // Apache wants the address, and nginx doesn't know it again if it has a blank.
    for (const QString &address : {u'<' + addressInRequests(url) + u"> "_s, QString()}) {
        request.headers.set(u"If"_s, address + u'(' + lock.token + u')');
        if (!send(request, {200, 202, 204}, nullptr).error)
            return true;
    }
    return false;
}

bool KTNSFileManagerWebDAV::isFreeFor(
    const Lock &lock, const Url &url, Error *error, const Progress &progress) {
    // Whoever makes a file for the lock says so, unless something was there.
    if (lock.hasMadeFile || (!lock.token.isNull() && nameKeepingServers().contains(url)))
        return true;
    if (isFree(url, error, progress))
        return true;
    const bool isListed =
        !lock.token.isNull() && error->is(CocoaErrorDomain, CocoaError::FileWriteFileExists);
    const QVariantMap attributes = isListed ? doAttributesOfItem(url, nullptr, progress) : QVariantMap();
    const bool isNameOnly = !attributes.isEmpty() && !FileAttribute::isFolder(attributes) &&
                            !attributes.contains(FileAttribute::size) &&
                            !attributes.contains(FileAttribute::modificationDate);
    if (!isNameOnly)
        return false;
    nameKeepingServers().add(url);
    *error = {};
    return true;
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

bool KTNSFileManagerWebDAV::isWhole(const Answer &answer, const Url &url, const Lock &lock, qint64 size) {
    const bool isLost = answer.error.is(UrlErrorDomain, UrlError::NetworkConnectionLost) ||
                        answer.error.is(UrlErrorDomain, UrlError::TimedOut);
    // Without a lock, it may be another's; and the lock may have made an empty one.
    if (!isLost || answer.status != 0 || lock.token.isNull() || size == 0)
        return false;
    const QVariant present =
        doAttributesOfItem(url, nullptr, std::make_shared<KTNSProgress>()).value(FileAttribute::size);
    return present.isValid() && present.toLongLong() == size;
}

QVariantMap KTNSFileManagerWebDAV::lookAndUnlock(
    const Url &url, const Lock &lock, Error *error, const Progress &progress) {
    Semaphore unlocked;
    if (!lock.token.isNull())
        DispatchQueue::global()->async([&] {
            unlock(url, lock);
            unlocked.signal();
        });
    const QVariantMap attributes = doAttributesOfItem(url, error, progress);
    if (!lock.token.isNull())
        unlocked.wait();
    return attributes;
}

Url KTNSFileManagerWebDAV::createFile(const Url &givenUrl, const Url &contentsFromURL,
    const QByteArray &contents, const QVariantMap &attributes, Error *error, const Progress &progress) {
    Url url = m_options.convert(givenUrl, error);
    if (!url || !hasUsableName(url, error))
        return {};
    logger()->info("-------- Create file at %@ --------", KT_absoluteStringWithoutCredentials(url));
    const Claim claim(url, progress);
    const bool replaces = attributes.contains(KTNSFileVersion);
    const Lock lock = this->lock(url, progress);
    if (!replaces && !isFreeFor(lock, url, error, progress)) {
        unlock(url, lock);
        logger()->errorWithError(*error);
        return {};
    }
    HttpRequest request = {
        .url = url, .method = u"PUT"_s, .body = contents, .timeoutSeconds = storingTimeout};
    request.headers.set(u"Overwrite"_s, u"T"_s);
    // The second list is always true: no upload fails for a lock that has run out.
    if (!lock.token.isNull())
        request.headers.set(u"If"_s, u'(' + lock.token + u")(Not <DAV:no-lock>)"_s);
    // What the lock has made would be in the way.
    if (!replaces && !lock.hasMadeFile)
        request.headers.set(u"If-None-Match"_s, u"*"_s);
    const qint64 size = contentsFromURL ? qint64(KT_sizeOfItemAtURL(contentsFromURL)) : contents.size();
    const Answer answer = put(request, contentsFromURL, progress);
    if (answer.error && !isWhole(answer, url, lock, size)) {
        // Without a refusal, some of the file may have come all the same.
        const bool mayHaveMadeFile = lock.hasMadeFile || (answer.status < 400 && !replaces);
        if (lock.token.isNull() || !mayHaveMadeFile || !removeMadeFile(url, lock))
            unlock(url, lock);
        const bool mayMeanOther = answer.status == 409 || answer.status == 412;
        fail(error, mayMeanOther ? reasonOfRefusedCreation(url, answer.error, progress) : answer.error);
        return {};
    }
    Error unseen;
    const QVariantMap present = lookAndUnlock(url, lock, &unseen, progress);
    // The login page of a network agrees with everything, too.
    if (unseen.isNoSuchFile() || unseen.is(UrlErrorDomain, UrlError::CannotParseResponse)) {
        fail(error, unseen);
        return {};
    }
    if (attributes.size() > (replaces ? 1 : 0) && !doSetAttributes(attributes, url, error, progress))
        logger()->warn("Attributes not set for created file");
    KT_setTemporaryResourceValuesFromAttributes(url, present);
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
