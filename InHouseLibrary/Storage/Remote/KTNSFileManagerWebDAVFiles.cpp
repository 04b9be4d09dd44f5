#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerWebDAV.h"
#include "InHouseLibrary/Storage/Remote/ListedSize.h"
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
    static auto &servers = *new KnownPlaces(KnownPlaces::Kind::Servers);
    return servers;
}

/// Those whose server has shown that it puts nothing in the place of a file if it is asked so. Beside them,
/// another server may answer.
KnownPlaces &carefulFolders() {
    static auto &folders = *new KnownPlaces(KnownPlaces::Kind::Folders);
    return folders;
}

KnownPlaces &triedFolders() {
    static auto &folders = *new KnownPlaces(KnownPlaces::Kind::Folders);
    return folders;
}

/// Goes so fast that nobody else comes between: others wait longer for a lock, which servers write to their
/// disks.
constexpr qint64 largestUnlocked = 256 << 10;

/// By the address of what is locked.
const WorkNotes locks(u"Locks"_s);
const QString tokenKey = u"Token"_s, madeFileKey = u"HasMadeFile"_s, userKey = u"User"_s;

/// What the program's last end has cut off.
bool isSentAnew(const Url &url) {
    const auto transfers = KTNSURLSessionRestorationManager::restoredSessionManagers();
    return std::ranges::any_of(
        transfers, [address = KT_absoluteStringWithoutCredentials(url)](
                       const auto &one) { return one->remoteURL().toString() == address; });
}

void demandFreePlace(HttpRequest &upload) {
    upload.headers.set(u"If-None-Match"_s, u"*"_s);
    // Some heed only this.
    upload.headers.set(u"Overwrite"_s, u"F"_s);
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
    if (token.isEmpty())
        return {};
    const Lock lock{u'<' + token + u'>', answer.status == 201};
    locks.write(KT_absoluteStringWithoutCredentials(url),
        {{tokenKey, lock.token}, {madeFileKey, lock.hasMadeFile}, {userKey, url.user()}},
        WorkNotes::Outlives::Program);
    return lock;
}

void KTNSFileManagerWebDAV::unlock(const Url &url, const Lock &lock) {
    if (lock.token.isNull())
        return;
    HttpRequest request = {.url = url, .method = u"UNLOCK"_s, .timeoutSeconds = tidyingTimeout};
    request.headers.set(u"Lock-Token"_s, lock.token);
    // One that the server refuses to end has ended.
    if (send(request, {204}, nullptr).status != 0)
        locks.remove(KT_absoluteStringWithoutCredentials(url));
}

bool KTNSFileManagerWebDAV::removeMadeFile(const Url &url, const Lock &lock) {
    HttpRequest request = {.url = url, .method = u"DELETE"_s, .timeoutSeconds = tidyingTimeout};
    // Apache wants the address, and nginx doesn't know it again if it has a blank.
    for (const QString &address : {u'<' + addressInRequests(url) + u"> "_s, QString()}) {
        request.headers.set(u"If"_s, address + u'(' + lock.token + u')');
        if (!send(request, {200, 202, 204}, nullptr).error) {
            locks.remove(KT_absoluteStringWithoutCredentials(url));
            return true;
        }
    }
    return false;
}

bool KTNSFileManagerWebDAV::endLeftLock(const Url &url) {
    const QVariantMap note = locks.read(KT_absoluteStringWithoutCredentials(url)).value_or(QVariantMap());
    if (note.isEmpty() || note[userKey].toString() != url.user() || isSentAnew(url))
        return false;
    const Lock lock{note[tokenKey].toString(), note[madeFileKey].toBool()};
    // What was sent with it may have arrived.
    const QVariant size =
        doAttributesOfItem(url, nullptr, std::make_shared<KTNSProgress>()).value(FileAttribute::size);
    if (lock.hasMadeFile && size.isValid() && size.toLongLong() == 0 && removeMadeFile(url, lock))
        return true;
    unlock(url, lock);
    return false;
}

bool KTNSFileManagerWebDAV::isFreeFor(
    const Lock &lock, const Url &url, Error *error, const Progress &progress) {
    // Whoever makes a file for the lock says so, unless something was there. With any other lock, what is
    // there after a broken upload counts as our own: that must be so.
    const bool isServerCareful =
        lock.token.isNull() && carefulFolders().contains(url.deletingLastPathComponent());
    if (lock.hasMadeFile || isServerCareful)
        return true;
    Error reason;
    const QVariantMap attributes =
        lock.token.isNull() ? QVariantMap() : doAttributesOfItem(url, &reason, progress);
    if (attributes.isEmpty())
        return reason.isNoSuchFile() || isFree(url, error, progress);
    // Others make nothing but a name.
    const bool isNameOnly = !FileAttribute::isFolder(attributes) &&
                            !attributes.contains(FileAttribute::size) &&
                            !attributes.contains(FileAttribute::modificationDate);
    return isNameOnly || fail(error, Error::cocoa(CocoaError::FileWriteFileExists, url.path()));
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

bool KTNSFileManagerWebDAV::hasArrived(
    const Answer &answer, const Url &url, const Lock &lock, const MappedFile &sent) {
    const bool isLost =
        answer.status == 0 && (answer.error.is(UrlErrorDomain, UrlError::NetworkConnectionLost) ||
                                  answer.error.is(UrlErrorDomain, UrlError::TimedOut));
    // A lock may have made an empty one.
    if ((!isLost && !answer.wasSentTwice) || sent.size() == 0)
        return false;
    const auto progress = std::make_shared<KTNSProgress>();
    const QVariant size = doAttributesOfItem(url, nullptr, progress).value(FileAttribute::size);
    if (!size.isValid() || size.toLongLong() != sent.size())
        return false;
    // Without a lock, it may be another's.
    return !lock.token.isNull() || doContents(url, nullptr, nullptr, progress).view() == sent.view();
}

void KTNSFileManagerWebDAV::tryCare(
    HttpRequest upload, const Url &contentsFromURL, const Progress &progress) {
    triedFolders().add(upload.url.deletingLastPathComponent());
    // Where it's done, the same file is there again.
    demandFreePlace(upload);
    const OperationStep step(progress, OperationStep::Display::Hidden);
    if (finish(makeTransfer(upload, contentsFromURL, nullptr, step.progress), {412}).status == 412)
        carefulFolders().add(upload.url.deletingLastPathComponent());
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
    Url url = URLForNewItem(givenUrl, error);
    if (!url || !hasUsableName(url, error))
        return {};
    logger()->info("-------- Create file at %@ --------", KT_absoluteStringWithoutCredentials(url));
    const Claim claim(url, progress);
    endLeftLock(url);
    const bool replaces = attributes.contains(KTNSFileVersion);
    const qint64 size =
        contentsFromURL ? static_cast<qint64>(KT_sizeOfItemAtURL(contentsFromURL)) : contents.size();
    const bool needsLock =
        replaces || size > largestUnlocked || !carefulFolders().contains(url.deletingLastPathComponent());
    const Lock lock = needsLock ? this->lock(url, progress) : Lock();
    if (!replaces && !isFreeFor(lock, url, error, progress)) {
        unlock(url, lock);
        logger()->errorWithError(*error);
        return {};
    }
    HttpRequest request = {
        .url = url, .method = u"PUT"_s, .body = contents, .timeoutSeconds = storingTimeout};
    // What the lock has made would be in the way.
    if (!replaces && !lock.hasMadeFile)
        demandFreePlace(request);
    else
        request.headers.set(u"Overwrite"_s, u"T"_s);
    // The second list is always true: no upload fails for a lock that has run out.
    if (!lock.token.isNull())
        request.headers.set(u"If"_s, u'(' + lock.token + u")(Not <DAV:no-lock>)"_s);
    const Answer answer = put(request, contentsFromURL, progress);
    const auto sent = [&] {
        return contentsFromURL ? MappedFile::open(contentsFromURL.path()) : MappedFile(contents);
    };
    if (answer.error && !hasArrived(answer, url, lock, sent())) {
        // Without a refusal, some of the file may have come all the same.
        const bool mayHaveMadeFile = lock.hasMadeFile || (answer.status < 400 && !replaces);
        if (lock.token.isNull() || !mayHaveMadeFile || !removeMadeFile(url, lock))
            unlock(url, lock);
        const bool mayMeanOther = answer.status == 409 || answer.status == 412;
        fail(error, mayMeanOther ? reasonOfRefusedCreation(url, answer.error, progress) : answer.error);
        return {};
    }
    if (!replaces && size <= largestUnlocked && !triedFolders().contains(url.deletingLastPathComponent()))
        tryCare(request, contentsFromURL, progress);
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
    const auto listedSize = static_cast<qint64>(progress->maxProgress());
    const OperationStep step(progress, OperationStep::Display::Shown);
    const HttpRequest request = {.url = url, .cachePolicy = HttpRequest::CachePolicy::ReloadIgnoringLocal};
    const auto transfer = makeTransfer(request, {}, record, step.progress);
    transfer->setDestinationPrivate(!record);
    // Who has seen the file's size in a list begins the progress with it.
    transfer->setMostBytes(mostBytesOfFile(listedSize));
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
