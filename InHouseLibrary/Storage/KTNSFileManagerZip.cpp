#include "InHouseLibrary/Storage/KTNSFileManagerZip.h"

#include "InHouseLibrary/Foundation/KTNSDataMappingFile.h"
#include "InHouseLibrary/Foundation/KTNSProgress.h"
#include "InHouseLibrary/Foundation/NSString.h"
#include "InHouseLibrary/Foundation/NSURL.h"
#include "InHouseLibrary/Storage/ZipEntryName.h"
#include "Platform/Kernel/FileTree.h"
#include "Platform/Kernel/Format.h"

namespace {
constexpr qint64 ownerReads = 0400;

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

/// Ends an operation: its progress, its error and its answer.
template <typename Answer>
Answer finish(
    const Answer &answer, const Error &reason, Error *error, const KTNSFileManager::Progress &progress) {
    if (progress)
        progress->setProgressFinishedWithError(reason);
    if (!reason)
        return answer;
    fail(error, reason);
    return Answer();
}
} // namespace

void KTNSFileManagerZip::init(const Url &archiveURL) {
    m_archive = ZipArchive::archiveWithArchivePath(archiveURL.path(), passwordOf(archiveURL));
    if (!m_archive)
        return;
    // Some programs mark a folder by its name alone. No other thread knows the entries yet.
    for (const Header &entry : m_archive->entries()) {
        const QString name = entry->filename();
        if ((name.endsWith('/') || name.endsWith('\\')) && !entry->isDirectory() &&
            entry->uncompressedSize() == 0)
            entry->setExternalFileAttributes(directoryAttributes);
    }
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

bool KTNSFileManagerZip::setNotSupportedErrorForProgress(const Progress &progress, Error *error) {
    return finish(false, Error::url(UrlError::Unknown), error, progress);
}

QString KTNSFileManagerZip::passwordFor(const Url &url) const {
    const QString password = passwordOf(url);
    return password.isEmpty() && m_archive ? m_archive->generalPassword() : password;
}

std::unique_lock<std::recursive_mutex> KTNSFileManagerZip::lockArchive() const {
    return m_archive ? std::unique_lock(m_archive->monitor()) : std::unique_lock<std::recursive_mutex>();
}

Error KTNSFileManagerZip::run(const Progress &progress, const Work &work) {
    int code = ZipArchive::Cancelled;
    if (m_archive && !progress->isCanceled()) {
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
    const QVariantMap &attributes, Error *error, const Progress &givenProgress) {
    const Progress progress =
        givenProgress ? givenProgress
                      : KTNSProgress::compressingProgress(KT_absoluteStringWithoutCredentials(url));
    QString path = url.path();
    if (zipNameLeavesFolder(path) || lastZipNameComponent(path).isEmpty())
        return finish(Url(), Error::cocoa(CocoaError::FileWriteNoPermission, path), error, progress);
    while (path.startsWith('/'))
        path.remove(0, 1);
    const QString password = passwordFor(url);
    const Error reason = run(progress, [&](const ZipArchive::Handler &handler) {
        return m_archive->deflateFile(
            contentsFromURL.path(), path, true, password, encryptionTypeOf(attributes, password), handler);
    });
    return finish(url, reason, error, progress);
}

Url KTNSFileManagerZip::doCreateDirectory(const Url &url, bool withIntermediateDirectories,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    const auto lock = lockArchive();
    if (const Header existing = headerForArchive(m_archive, url)) {
        const bool isThere = withIntermediateDirectories && existing->isDirectory();
        return finish(url, isThere ? Error() : Error::cocoa(CocoaError::FileWriteFileExists, url.path()),
            error, progress);
    }
    const QString folder = newTempPathForURL(url);
    Error reason;
    if (!files().createFolder(folder, true, {}, &reason))
        return finish(Url(), reason, error, progress);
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
    if (files().fileExists(source.path(), &isFolder) && isFolder)
        return finish(Url(), Error::url(UrlError::FileIsDirectory), error, progress);
    // Held until the name that was found free is taken.
    const auto lock = lockArchive();
    Url place = url;
    const bool hasName = !lastZipNameComponent(url.path()).isEmpty();
    for (qint64 number = 2; hasName && headerForArchive(m_archive, place); ++number) {
        if (attributes.contains(KTNSFileVersion))
            return finish(Url(), Error::cocoa(CocoaError::FileWriteFileExists, url.path()), error, progress);
        place = url.deletingLastPathComponent().appendingPathComponent(fittingFileName(
            url.deletingPathExtension().lastPathComponent(), format(" %ld", number), url.pathExtension()));
    }
    return urlForCreatingFileOrDirectoryAtURL(place, source, attributes, error, progress);
}

Url KTNSFileManagerZip::doCopyItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    return urlForCopyingItemAtURLCreatingItemAtURL(url, toURL, error, progress);
}

Url KTNSFileManagerZip::doMoveItem(const Url &, const Url &, Error *error, const Progress &progress) {
    setNotSupportedErrorForProgress(progress, error);
    return {};
}

bool KTNSFileManagerZip::doRemoveItem(const Url &, Error *error, const Progress &progress) {
    return setNotSupportedErrorForProgress(progress, error);
}

// Reading

std::optional<QStringList> KTNSFileManagerZip::doContentsOfDirectory(
    const Url &url, Error *, AttributesList *contentsAttributes, const Progress &progress) {
    QStringList names;
    AttributesList items;
    for (const Header &header : headersForArchive(m_archive, url, true)) {
        items.append(attributesForQlcdHeader(header));
        names.append(items.last().value(KTNSFileName).toString());
    }
    if (contentsAttributes)
        *contentsAttributes = items;
    return finish(std::optional(names), {}, nullptr, progress);
}

QVariantMap KTNSFileManagerZip::doAttributesOfItem(const Url &url, Error *error, const Progress &progress) {
    Error reason;
    const Header header = headerForArchive(m_archive, url, &reason);
    return finish(header ? attributesForQlcdHeader(header) : QVariantMap(), reason, error, progress);
}

QString KTNSFileManagerZip::extract(
    const Header &header, const Url &url, Error *error, const Progress &progress) {
    if (header->isDirectory()) {
        fail(error, Error::url(UrlError::FileIsDirectory));
        return {};
    }
    const QString path = newTempPathForURL(url);
    const QString password = passwordFor(url);
    Error reason = run(progress, [&](const ZipArchive::Handler &handler) {
        return m_archive->inflateFile(header, path, password, handler);
    });
    const QVariantMap attributes = files().attributesOfItem(path);
    // The entry of a link makes the link, which may point anywhere.
    if (!reason && attributes.value(FileAttribute::type) != FileAttribute::typeRegular)
        reason = Error::cocoa(CocoaError::FileReadNoPermission, url.path());
    const qint64 permissions = attributes.value(FileAttribute::permissions).toLongLong();
    if (!reason && !(permissions & ownerReads))
        files().setAttributes({{FileAttribute::permissions, permissions | ownerReads}}, path, &reason);
    if (!reason)
        return path;
    files().removeItem(path);
    fail(error, reason);
    return {};
}

MappedFile KTNSFileManagerZip::doContents(
    const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &givenProgress) {
    const Progress progress =
        givenProgress ? givenProgress
                      : KTNSProgress::decompressingProgress(KT_absoluteStringWithoutCredentials(url));
    Error reason;
    QString path;
    MappedFile contents;
    if (const Header header = headerForArchive(m_archive, url, &reason))
        path = extract(header, url, &reason, progress);
    if (!path.isNull()) {
        contents = KTNSDataMappingFile::dataWithContentsOfMappedFile(path, &reason);
        // Nobody else would ever remove it; the bytes stay.
        if (!cacheAbsolutePath || contents.isNull())
            files().removeItem(path);
    }
    if (cacheAbsolutePath)
        *cacheAbsolutePath = reason ? QString() : path;
    return finish(contents, reason, error, progress);
}

// Unpacking

bool KTNSFileManagerZip::unpackFolder(
    const Url &url, const QString &folder, const QString &topFolder, Error *error) {
    // A link that was there before may lead out.
    if (!liesIn(systemPath(folder), systemPath(topFolder)))
        return fail(error, Error::cocoa(CocoaError::FileWriteNoPermission, folder));
    for (const Header &header : headersForArchive(m_archive, url, true)) {
        const QString name = lastZipNameComponent(header->filename());
        if (name.startsWith("__"))
            continue;
        const Url item = url.appendingPathComponent(name);
        const QString target = folder + '/' + name;
        if (header->isDirectory()) {
            if (!files().createFolder(target, true, {}, error) ||
                !unpackFolder(item, target, topFolder, error))
                return false;
            continue;
        }
        const QString path = extract(header, item, error,
            KTNSProgress::decompressingProgress(KT_absoluteStringWithoutCredentials(item)));
        if (path.isNull())
            return false;
        if (!files().moveItem(path, target, error)) {
            files().removeItem(path);
            return false;
        }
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
        fail(error, Error::cocoa(CocoaError::FileReadCorruptFile, url.path()));
        return {};
    }
    for (const Header &entry : store->m_archive->entries()) {
        if (zipNameLeavesFolder(entry->filename())) {
            fail(error, Error::cocoa(CocoaError::FileWriteNoPermission, entry->filename()));
            return {};
        }
    }
    const Url root = Url::fromString(
        password.isEmpty() ? QStringLiteral("zip:///")
                           : QStringLiteral("zip://:") + KT_stringBySanitizingURLPassword(password) + "@/");
    const QString folder = toFolderURL.path();
    if (!files().createFolder(folder, true, {}, error) || !store->unpackFolder(root, folder, folder, error))
        return {};
    for (const Header &header : headersForArchive(store->m_archive, root, true)) {
        const QString name = lastZipNameComponent(header->filename());
        if (!name.startsWith('_') && !name.startsWith('.'))
            return toFolderURL.appendingPathComponent(name, header->isDirectory());
    }
    return {};
}
