#include "InHouseLibrary/Storage/Remote/RemoteStore.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Storage/Remote/OperationStep.h"
#include "Platform/Formats/TextEncoding.h"
#include "Platform/Kernel/Format.h"

#include <condition_variable>

namespace {
struct Claims {
    std::mutex mutex;
    std::condition_variable changed;
    QStringList addresses;
};

Claims &claims() {
    static Claims claims;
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
    fail(error, reason ? reason : Error::cocoa(CocoaError::FileReadUnknown, url.path()));
    return std::nullopt;
}

bool RemoteStore::isFree(const Url &url, Error *error, const Progress &progress) {
    Error reason;
    if (doFileExists(url, &reason, progress))
        return fail(error, Error::cocoa(CocoaError::FileWriteFileExists, url.path()));
    return !reason || reason.isNoSuchFile() || fail(error, reason);
}

QVariantMap RemoteStore::attributesInFolder(const Url &url, Error *error, const Progress &progress) {
    const Url folder = url.deletingLastPathComponent();
    AttributesList items;
    Error reason;
    if (const auto names = doContentsOfDirectory(folder, &reason, &items, progress)) {
        const qsizetype index = names->indexOf(url.lastPathComponent());
        if (index >= 0)
            return items.at(index);
        fail(error, Error::cocoa(CocoaError::FileReadNoSuchFile, url.path()));
        return {};
    }
    if (!reason.isNoSuchFile() && !reason.isCancelled() && folder.pathComponents().size() > 1) {
        const QVariantMap attributes = attributesInFolder(folder, &reason, progress);
        if (!attributes.isEmpty() && !FileAttribute::isFolder(attributes))
            reason = Error::cocoa(CocoaError::FileReadNoSuchFile, url.path());
    }
    fail(error, reason);
    return {};
}

Error RemoteStore::reasonOfRefusal(const Url &url, const Error &refusal, const Progress &progress) {
    if (refusal.isCancelled())
        return refusal;
    const Url folder = url.deletingLastPathComponent();
    // Without the "/" of a folder, a file is found, too.
    const auto place = placeAt(folder.appendingPathComponent(url.lastPathComponent()), nullptr, progress);
    if (place && *place != Place::Free)
        return Error::cocoa(CocoaError::FileWriteFileExists, url.path()).withUnderlying(refusal);
    if (place && folder.pathComponents().size() > 1 && placeAt(folder, nullptr, progress) == Place::Free)
        return Error::cocoa(CocoaError::FileNoSuchFile, folder.path()).withUnderlying(refusal);
    return refusal;
}

bool RemoteStore::hasUsableName(const Url &url, Error *error) {
    return !url.lastPathComponent().contains(u'/') || url.pathComponents().size() <= 1 ||
           fail(error, Error::cocoa(CocoaError::FileWriteInvalidFileName, url.path()));
}

bool RemoteStore::isItemName(const QString &name) {
    return !name.isEmpty() && name != u"." && name != u".." && !name.contains(u'/');
}

KTNSFileManager::Progress RemoteStore::newProgress(Transfer transfer, const Url &url) const {
    return transfer == Transfer::Reading    ? KTNSProgress::downloadingURLProgress(url)
           : transfer == Transfer::Creating ? KTNSProgress::uploadingURLProgress(url)
                                            : KTNSFileManager::newProgress(transfer, url);
}

RemoteStore::Claim::Claim(const Url &url, const Progress &progress) {
    const QString address = KT_absoluteStringWithoutCredentials(url);
    const CancelHook hook(progress, [] {
        const std::lock_guard lock(claims().mutex);
        claims().changed.notify_all();
    });
    std::unique_lock lock(claims().mutex);
    claims().changed.wait(
        lock, [&] { return progress->isCanceled() || !claims().addresses.contains(address); });
    if (claims().addresses.contains(address))
        return;
    m_address = address;
    claims().addresses.append(address);
}

RemoteStore::Claim::~Claim() {
    const std::lock_guard lock(claims().mutex);
    if (!m_address.isNull())
        claims().addresses.removeOne(m_address);
    claims().changed.notify_all();
}

PathOptions PathOptions::fromOptions(const QVariantMap &options) {
    PathOptions result;
    result.fileNameEncoding =
        options.value(QStringLiteral("FileNameEncoding"), result.fileNameEncoding).toUInt();
    result.unicodeNormalization =
        options.value(QStringLiteral("UnicodeNormalization"), result.unicodeNormalization).toLongLong();
    return result;
}

QString PathOptions::key() const {
    return format("%ld-%ld", fileNameEncoding, unicodeNormalization);
}

Url PathOptions::convert(const Url &url, Error *error) const {
    if (fileNameEncoding == TextEncoding::Utf8 && unicodeNormalization == 0)
        return url;
    const Url converted = KT_URLChangingPathEncoding(url, fileNameEncoding, unicodeNormalization);
    if (!converted)
        fail(error, Error::cocoa(CocoaError::FileWriteInvalidFileName, url.path()));
    return converted;
}
