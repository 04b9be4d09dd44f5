#include "InHouseLibrary/Storage/Archives/KTNSFileManagerZip.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Files/KTNSDataMappingFile.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Storage/Archives/ZipEntryName.h"
#include "Platform/Files/FileTree.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/SystemLog.h"

#include <cstdio>

namespace {
FileManager &files() {
    return FileManager::defaultManager();
}

/// Decoded. One that can't be is taken as it stands: nothing may lose its encryption by that.
QString passwordOf(const Url &url) {
    const QString password = url.password();
    return password.isEmpty() ? url.encodedPassword() : password;
}

ZipArchive::EncryptionType encryptionTypeOf(const QVariantMap &attributes, const QString &password) {
    const qint64 type = attributes.value(KTNSFileEncryptionKey).toLongLong();
    if (password.isEmpty())
        return ZipArchive::NoEncryption;
    if (type == KTNSFileManagerZipEncryptionTypeTraditional)
        return ZipArchive::TraditionalEncryption;
    // Copies of entries with shorter keys must not lose their encryption.
    return type > 0 && type <= KTNSFileManagerZipEncryptionTypeAES256 ? ZipArchive::AESEncryption
                                                                      : ZipArchive::NoEncryption;
}

bool isLink(const KTNSFileManagerZip::Header &header) {
    return header->externalFileAttributes() >> 29 == 5;
}
} // namespace

void KTNSFileManagerZip::init(const Url &archiveURL) {
    m_archivePath = archiveURL.path();
    m_archive = ZipArchive::archiveWithArchivePath(m_archivePath, passwordOf(archiveURL));
    if (!m_archive)
        return;
    // Some programs mark a folder by its name alone. No other thread knows the entries yet.
    for (const Header &entry : m_archive->entries()) {
        const QString name = entry->filename();
        if ((name.endsWith('/') || name.endsWith('\\')) && !entry->isDirectory() &&
            entry->uncompressedSize() == 0)
            entry->setExternalFileAttributes(zipDirectoryAttributes);
    }
}

KTNSFileManagerZip::~KTNSFileManagerZip() {
    if (!m_temporaryFolder.isNull())
        files().removeItem(m_temporaryFolder);
}

std::optional<int> KTNSFileManagerZip::firstEncryptionType() const {
    switch (firstEncryptionTypeInArchive(m_archive)) {
    case ZipArchive::NoEncryption:
        return KTNSFileEncryptionTypeNone;
    case ZipArchive::TraditionalEncryption:
        return KTNSFileManagerZipEncryptionTypeTraditional;
    case ZipArchive::AESEncryption:
        return KTNSFileManagerZipEncryptionTypeAES256;
    default:
        return std::nullopt;
    }
}

Error KTNSFileManagerZip::errorFromReturnCode(int code, const Progress &progress) {
    switch (code) {
    case ZipArchive::Done:
        return {};
    case ZipArchive::Cancelled:
        return Error::url(UrlError::Cancelled);
    case ZipArchive::WrongPassword:
        return Error::url(UrlError::UserAuthenticationRequired);
    default:
        return progress && progress->error() ? progress->error() : Error::url(UrlError::Unknown);
    }
}

KTNSFileManager::Progress KTNSFileManagerZip::newProgress(Transfer transfer, const Url &url) const {
    const QString name = KT_absoluteStringWithoutCredentials(url);
    return transfer == Transfer::Reading    ? KTNSProgress::decompressingProgress(name)
           : transfer == Transfer::Creating ? KTNSProgress::compressingProgress(name)
                                            : KTNSFileManager::newProgress(transfer, url);
}

QString KTNSFileManagerZip::passwordFor(const Url &url) const {
    const QString password = passwordOf(url);
    return password.isEmpty() && m_archive ? m_archive->generalPassword() : password;
}

std::unique_lock<std::recursive_mutex> KTNSFileManagerZip::lockArchive() const {
    return m_archive ? std::unique_lock(m_archive->monitor()) : std::unique_lock<std::recursive_mutex>();
}

QString KTNSFileManagerZip::newTemporaryPath(Error *error) {
    const std::lock_guard lock(monitor());
    if (m_temporaryFolder.isNull())
        m_temporaryFolder = files().createTemporaryFolder(pathForTemporaryDirectory(), error);
    return m_temporaryFolder.isNull() ? QString()
                                      : m_temporaryFolder + '/' + QString::number(++m_temporaryCount);
}

Error KTNSFileManagerZip::run(const Progress &progress, const Work &work) {
    if (!m_archive)
        return unreadable();
    int code = ZipArchive::Cancelled;
    if (!progress->isCanceled()) {
        const auto lock = lockArchive();
        try {
            code = work([&](quint64 done, quint64 total, bool finished, bool &stop, const Error &error) {
                progress->setMaxProgress(static_cast<float>(total));
                progress->setCurrentProgress(static_cast<float>(done));
                if (finished && error)
                    progress->setError(error);
                stop = stop || progress->isCanceled();
            });
        } catch (const std::exception &) {
            code = ZipArchive::Failed;
        }
    }
    return errorFromReturnCode(code, progress);
}

// Adding

Url KTNSFileManagerZip::urlForCreatingFileOrDirectoryAtURL(const Url &url, const Url &contentsFromURL,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    QString path = url.path();
    if (zipNameLeavesFolder(path) || hasSlashInName(url) || lastZipNameComponent(path).isEmpty()) {
        fail(error, Error::cocoa(CocoaError::FileWriteNoPermission, path));
        return {};
    }
    while (path.startsWith('/'))
        path.remove(0, 1);
    const QString password = passwordFor(url);
    *error = run(progress, [&](const ZipArchive::Handler &handler) {
        return m_archive->deflateFile(
            contentsFromURL.path(), path, true, password, encryptionTypeOf(attributes, password), handler);
    });
    return *error ? Url() : url;
}

Url KTNSFileManagerZip::doCreateDirectory(const Url &url, bool withIntermediateDirectories,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    const auto lock = lockArchive();
    if (const Header existing = headerFor(url)) {
        if (withIntermediateDirectories && existing->isDirectory())
            return url;
        fail(error, Error::cocoa(CocoaError::FileWriteFileExists, url.path()));
        return {};
    }
    const QString folder = newTemporaryPath(error);
    if (folder.isNull() || !files().createFolder(folder, false, {}, error))
        return {};
    const Url created =
        urlForCreatingFileOrDirectoryAtURL(url, Url::fromFilePath(folder, true), attributes, error, progress);
    files().removeItem(folder);
    return created;
}

Url KTNSFileManagerZip::doCreateFileFromURL(const Url &url, const Url &contentsFromURL,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    // A link would arrive without what it points to, and so would a folder.
    const Url source = contentsFromURL.resolvingSymlinks();
    bool isFolder = false;
    if (files().fileExists(source.path(), &isFolder) && isFolder) {
        fail(error, Error::url(UrlError::FileIsDirectory));
        return {};
    }
    // Held until the name that was found free is taken.
    const auto lock = lockArchive();
    Url place = url;
    const bool hasName = !lastZipNameComponent(url.path()).isEmpty();
    for (qint64 number = 2; hasName && headerFor(place); ++number) {
        if (attributes.contains(KTNSFileVersion)) {
            fail(error, Error::cocoa(CocoaError::FileWriteFileExists, url.path()));
            return {};
        }
        place = url.deletingLastPathComponent().appendingPathComponent(fittingFileName(
            url.deletingPathExtension().lastPathComponent(), format(" %ld", number), url.pathExtension()));
    }
    return urlForCreatingFileOrDirectoryAtURL(place, source, attributes, error, progress);
}

Url KTNSFileManagerZip::doCopyItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    return urlForCopyingItemAtURLCreatingItemAtURL(url, toURL, error, progress);
}

Url KTNSFileManagerZip::doMoveItem(const Url &, const Url &, Error *error, const Progress &) {
    fail(error, Error::url(UrlError::Unknown));
    return {};
}

bool KTNSFileManagerZip::doRemoveItem(const Url &, Error *error, const Progress &) {
    return fail(error, Error::url(UrlError::Unknown));
}

// Reading

std::optional<QStringList> KTNSFileManagerZip::doContentsOfDirectory(
    const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &) {
    if (!m_archive) {
        fail(error, unreadable());
        return std::nullopt;
    }
    QStringList names;
    for (const Header &header : headersFor(url, true)) {
        const QVariantMap attributes = attributesForQlcdHeader(header);
        names.append(attributes.value(KTNSFileName).toString());
        if (contentsAttributes)
            contentsAttributes->append(attributes);
    }
    return names;
}

QVariantMap KTNSFileManagerZip::doAttributesOfItem(const Url &url, Error *error, const Progress &) {
    const Header header = headerFor(url, error);
    return header ? attributesForQlcdHeader(header) : QVariantMap();
}

QString KTNSFileManagerZip::extract(
    const Header &header, const Url &url, Error *error, const Progress &progress) {
    if (header->isDirectory()) {
        fail(error, Error::url(UrlError::FileIsDirectory));
        return {};
    }
    const QString path = newTemporaryPath(error);
    if (path.isNull())
        return {};
    const QString password = passwordFor(url);
    Error reason = run(progress, [&](const ZipArchive::Handler &handler) {
        return m_archive->inflateFile(header, path, password, handler);
    });
    struct stat status = {};
    // The entry of a link makes the link, which may point anywhere.
    if (!reason && !(isThere(path.toUtf8(), &status) && S_ISREG(status.st_mode)))
        reason = Error::cocoa(CocoaError::FileReadNoPermission, url.path());
    if (!reason && !(status.st_mode & S_IRUSR))
        files().setAttributes(
            {{FileAttribute::permissions, qint64{(status.st_mode | S_IRUSR) & 0777}}}, path, &reason);
    if (!reason)
        return path;
    files().removeItem(path);
    fail(error, reason);
    return {};
}

QString KTNSFileManagerZip::localCopyPath(const Header &header, const Url &url) const {
    // Archives may have entries of the same name.
    const Url item = Url::fromString("zip://" + KT_md5HexString(m_archivePath) + url.encodedPath());
    return header->isPasswordProtected() ? m_temporaryFolder + '/' + uniqueFileNameForURL(item)
                                         : tempPathForURL(item);
}

MappedFile KTNSFileManagerZip::doContents(
    const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &progress) {
    const Header header = headerFor(url, error);
    const QString path = header ? extract(header, url, error, progress) : QString();
    if (path.isNull())
        return {};
    MappedFile contents = MappedFile::openOwn(path, error);
    if (cacheAbsolutePath && !contents.isNull()) {
        // In the place of an older one, which stays open to whoever reads it.
        const QString copy = localCopyPath(header, url);
        if (std::rename(path.toUtf8().constData(), copy.toUtf8().constData()) == 0) {
            *cacheAbsolutePath = copy;
            return contents;
        }
        fail(error, Error::fromErrno(errno, copy));
        contents = {};
    }
    files().removeItem(path);
    return contents;
}

// Unpacking

bool KTNSFileManagerZip::unpackFolder(
    const Url &url, const QString &folder, const QString &topFolder, Error *error, Error &leftOut) {
    // A link that was there before may lead out; a real folder lies where its parent does.
    struct stat status;
    const QByteArray place = systemPath(folder);
    if (!(isThere(place, &status) && S_ISDIR(status.st_mode)) && !liesIn(place, systemPath(topFolder)))
        return fail(error, Error::cocoa(CocoaError::FileWriteNoPermission, folder));
    for (const Header &header : headersFor(url, true)) {
        const QString name = lastZipNameComponent(header->filename());
        if (name.startsWith("__"))
            continue;
        const Url item = url.appendingPathComponent(name);
        const QString target = folder + '/' + name;
        Error reason;
        if (header->isDirectory()) {
            if (files().createFolder(target, true, {}, &reason)) {
                if (!unpackFolder(item, target, topFolder, error, leftOut))
                    return false;
                continue;
            }
        } else if (isLink(header)) {
            reason = Error::cocoa(CocoaError::FileReadNoPermission, item.path());
        } else {
            const auto progress =
                KTNSProgress::decompressingProgress(KT_absoluteStringWithoutCredentials(item));
            const QString path = extract(header, item, &reason, progress);
            progress->setProgressFinishedWithError(reason);
            if (!path.isNull() && !files().moveItem(path, target, &reason))
                files().removeItem(path);
        }
        if (!reason)
            continue;
        if (!isLink(header) && !reason.is(CocoaErrorDomain, CocoaError::FileWriteInvalidFileName))
            return fail(error, reason);
        systemLog("Left out %@: %@", header->filename(), reason.localizedDescription());
        if (!leftOut)
            leftOut = reason;
    }
    return true;
}

Url KTNSFileManagerZip::unzipFileAtURL(
    const Url &url, const Url &toFolderURL, const QString &password, Error *error) {
    if (error)
        *error = {};
    if (KTNSDataMappingFile::dataWithContentsOfMappedFile(url.path(), 0, 2).toByteArray() != "PK")
        return {};
    const auto store = managerForArchiveAtURL(url);
    if (!store->m_archive) {
        fail(error, store->unreadable());
        return {};
    }
    for (const Header &entry : store->m_archive->entries()) {
        if (zipNameLeavesFolder(entry->filename())) {
            fail(error, Error::cocoa(CocoaError::FileWriteNoPermission, entry->filename()));
            return {};
        }
    }
    const Url root = Url::fromString(
        password.isEmpty() ? u"zip:///"_s : u"zip://:"_s + KT_stringBySanitizingURLPassword(password) + "@/");
    const QString folder = toFolderURL.path();
    Error leftOut;
    if (!files().createFolder(folder, true, {}, error) ||
        !store->unpackFolder(root, folder, folder, error, leftOut))
        return {};
    if (leftOut)
        fail(error, leftOut);
    for (const Header &header : store->headersFor(root, true)) {
        const QString name = lastZipNameComponent(header->filename());
        if (!name.startsWith('_') && !name.startsWith('.') && files().fileExists(folder + '/' + name))
            return toFolderURL.appendingPathComponent(name, header->isDirectory());
    }
    return {};
}
