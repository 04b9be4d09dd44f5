/*
 * Turns a server's vague answers into definite ones, and passes file contents through files of
 * this device. Where a refusal leaves its cause open, a listing or the folder above is asked, and
 * a clearer error found there carries the refusal as its underlying one. Downloads go to a fresh
 * temporary file, which takes the cache's name only when it is complete; contents from memory are
 * written to such a file before the upload. Claims on addresses are shared by all stores of the
 * process and guarded by one mutex.
 */
#include "InHouseLibrary/Storage/Remote/RemoteStore.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Storage/Remote/OperationStep.h"

#include <cerrno>
#include <condition_variable>
#include <cstdio>
#include <mutex>

namespace {
struct Claims {
    std::mutex mutex;
    std::condition_variable changed;
    // Without credentials. Each address stands here at most once, as a claim adds it only while it
    // is absent.
    QStringList addresses;
};

// Allocated once and never deleted, so a thread that still holds a claim while the program ends
// finds the mutex intact.
Claims &claims() {
    static auto &claims = *new Claims;
    return claims;
}
} // namespace

std::optional<RemoteStore::Place> RemoteStore::placeAt(
    const Url &url, Error *error, const Progress &progress) {
    Error reason;
    const QVariantMap attributes = doAttributesOfItem(url, &reason, progress);
    if (!attributes.isEmpty())
        return FileAttribute::isFolder(attributes) ? Place::Folder : Place::File;
    if (reason.isNoSuchFile())
        return Place::Free;
    // An empty answer without an error counts as unreadable, not as free: a caller might otherwise
    // put a file over what stands there.
    fail(error, reason ? reason : Error::cocoa(CocoaError::FileReadUnknown, url.path()));
    return std::nullopt;
}

bool RemoteStore::isFree(const Url &url, Error *error, const Progress &progress) {
    Error reason;
    if (doFileExists(url, &reason, progress))
        return fail(error, Error::cocoa(CocoaError::FileWriteFileExists, url.path()));
    // No error, or a plain "not found", means free. After any other, such as a lost connection,
    // the question stays open, and the error is passed on.
    return !reason || reason.isNoSuchFile() || fail(error, reason);
}

QVariantMap RemoteStore::attributesInFolder(const Url &url, Error *error, const Progress &progress) {
    const Url folder = url.deletingLastPathComponent();
    AttributesList items;
    Error reason;
    if (listFolder(folder, &reason, &items, progress)) {
        for (const QVariantMap &attributes : std::as_const(items))
            if (addressedName(attributes) == url.lastPathComponent())
                return attributes;
        fail(error, Error::cocoa(CocoaError::FileReadNoSuchFile, url.path()));
        return {};
    }
    // If b in /a/b/c can't be listed, /a is asked about b. Where /a doesn't list b, that "not
    // found" becomes the reason for c, too; where b turns out to be a file, c can't exist either.
    // If b is a folder, the first error stays. Each round takes one component off the path, so the
    // search ends.
    if (!reason.isNoSuchFile() && !reason.isCancelled() && folder.pathComponents().size() > 1) {
        const QVariantMap attributes = attributesInFolder(folder, &reason, progress);
        if (!attributes.isEmpty() && !FileAttribute::isFolder(attributes))
            reason = Error::cocoa(CocoaError::FileReadNoSuchFile, url.path());
    }
    fail(error, reason);
    return {};
}

Error RemoteStore::reasonOfRefusedAccess(const Url &url, const Error &refusal, const Progress &progress) {
    Error reason;
    if (refusal.isCancelled() || url.pathComponents().size() <= 1)
        return refusal;
    attributesInFolder(url, &reason, progress);
    // Only a listing that lacks the item changes the verdict. If the listing itself fails for
    // another reason, the refusal stands.
    return reason.isNoSuchFile() ? reason.withUnderlying(refusal) : refusal;
}

Error RemoteStore::reasonOfRefusedCreation(const Url &url, const Error &refusal, const Progress &progress) {
    if (refusal.isCancelled())
        return refusal;
    // Without the "/" of a folder, a file is found, too.
    const auto place = placeAt(withoutEndSlash(url), nullptr, progress);
    // Both a free place and an unclear answer lead on to the question whether the folder is
    // missing.
    return place && *place != Place::Free
               ? Error::cocoa(CocoaError::FileWriteFileExists, url.path()).withUnderlying(refusal)
               : reasonOfRefusedFile(url, refusal, progress);
}

Error RemoteStore::reasonOfRefusedFile(const Url &url, const Error &refusal, const Progress &progress) {
    const Url folder = url.deletingLastPathComponent();
    // An empty optional doesn't equal Place::Free, so a folder that the server can't tell about
    // isn't reported as missing.
    const bool isMissing = !refusal.isCancelled() && folder.pathComponents().size() > 1 &&
                           placeAt(folder, nullptr, progress) == Place::Free;
    return isMissing ? Error::cocoa(CocoaError::FileNoSuchFile, folder.path()).withUnderlying(refusal)
                     : refusal;
}

bool RemoteStore::hasUsableName(const Url &url, Error *error) {
    return !url.lastPathComponent().contains(u'/') || url.pathComponents().size() <= 1 ||
           fail(error, Error::cocoa(CocoaError::FileWriteInvalidFileName, url.path()));
}

QString RemoteStore::addressedName(const QVariantMap &attributes) {
    const QString name = attributes.value(KTNSFileName).toString();
    return name.endsWith(u'/') ? name.chopped(1) : name;
}

Url RemoteStore::withoutEndSlash(const Url &url) {
    return url.hasFolderPath() && url.pathComponents().size() > 1
               ? url.deletingLastPathComponent().appendingPathComponent(url.lastPathComponent())
               : url;
}

bool RemoteStore::isItemName(const QString &name) {
    return !name.isEmpty() && name != u"." && name != u".." && !name.contains(u'/');
}

MappedFile RemoteStore::fetch(const Url &url, QString *cacheAbsolutePath, Error *error,
    const std::function<bool(const QString &file)> &write) const {
    const QString path = tempPathForURL(url);
    // Told before anything is fetched: whether the fetch worked shows in the result, not in this
    // path.
    if (cacheAbsolutePath)
        *cacheAbsolutePath = path;
    FileManager &files = FileManager::defaultManager();
    const QString fresh = files.createTemporaryFile(path, error);
    if (fresh.isNull())
        return {};
    // The callback has to report its own error, as none is set here.
    if (!write(fresh)) {
        files.removeItem(fresh);
        return {};
    }
    if (!cacheAbsolutePath)
        return MappedFile::takeOver(fresh, error);
    // Before anybody else can see it.
    const MappedFile contents = MappedFile::openOwn(fresh, error);
    // rename() swaps the file in as a whole, so whoever opens the path gets the old copy or the
    // new one, never a part. The contents are open by then, and a later fetch that replaces the
    // name doesn't take them away.
    if (!contents.isNull() && std::rename(fresh.toUtf8().constData(), path.toUtf8().constData()) == 0)
        return contents;
    // With contents at hand it was rename() that failed, and errno tells why.
    if (!contents.isNull())
        fail(error, Error::fromErrno(errno, path, true));
    files.removeItem(fresh);
    return {};
}

Url RemoteStore::doCreateFileWithContents(const Url &url, const MappedFile &contents,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    FileManager &files = FileManager::defaultManager();
    const QString file = files.createTemporaryFile(tempPathForURL(url), error);
    Url created;
    if (!file.isNull() && files.writeFile(contents.view(), file, error))
        created = doCreateFileFromURL(url, Url::fromFilePath(file, false), attributes, error, progress);
    // Goes whether the upload worked or not, so doCreateFileFromURL() must be done with the file
    // when it returns.
    files.removeItem(file);
    return created;
}

KTNSFileManager::Progress RemoteStore::newProgress(Transfer transfer, const Url &url) const {
    return transfer == Transfer::Reading    ? KTNSProgress::downloadingURLProgress(url)
           : transfer == Transfer::Creating ? KTNSProgress::uploadingURLProgress(url)
                                            : KTNSFileManager::newProgress(transfer, url);
}

RemoteStore::Claim::Claim(const Url &url, const Progress &progress) {
    const QString address = KT_absoluteStringWithoutCredentials(url);
    // Takes the mutex before it notifies: a cancel that fell between the test below and the sleep
    // would otherwise be missed. The hook is made before this thread locks that mutex, which can't
    // be locked twice.
    const CancelHook hook(progress, [] {
        const std::lock_guard lock(claims().mutex);
        claims().changed.notify_all();
    });
    std::unique_lock lock(claims().mutex);
    claims().changed.wait(
        lock, [&] { return progress->isCanceled() || !claims().addresses.contains(address); });
    // Cancelled while another operation holds the address. This claim then owns nothing, and its
    // null m_address keeps the destructor from removing the other's entry.
    if (claims().addresses.contains(address))
        return;
    m_address = address;
    claims().addresses.append(address);
}

RemoteStore::Claim::~Claim() {
    const std::lock_guard lock(claims().mutex);
    if (!m_address.isNull())
        claims().addresses.removeOne(m_address);
    // Wakes all, since they wait for different addresses: a single one woken might want another
    // and sleep on.
    claims().changed.notify_all();
}
