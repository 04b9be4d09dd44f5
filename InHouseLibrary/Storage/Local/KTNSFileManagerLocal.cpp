/*
 * Carries out file operations on the local disk. An operation first maps its URL below the base
 * folder, if one is set, and hands the path to the platform's file manager; those that make or
 * move something then return the URL the caller used, not the mapped one. The base is shared
 * between threads and guarded by the monitor. Longer copies report to a progress that can also
 * cancel them, and reading prefers a temporary copy when the caller asks for a path.
 */
#include "InHouseLibrary/Storage/Local/KTNSFileManagerLocal.h"

#include "InHouseLibrary/Foundation/Files/KTNSDataMappingFile.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/LocalCopy.h"

#include <cerrno>

namespace {
FileManager &files() {
    return FileManager::defaultManager();
}

/// Shows a copy on its progress, and lets that one cancel it.
CopyProgress copyProgress(const KTNSFileManager::Progress &progress, const Url &source) {
    // Counted once something is really copied: most moves don't.
    return [progress, source, size = std::optional<quint64>()](qint64 copied) mutable {
        // The lambda keeps the size between calls, so the source is measured once. With 50 of 200
        // bytes copied and a maximum of 1, the progress stands at 0.24975. A source that grows
        // meanwhile is capped, and an empty one reports nothing, which avoids dividing by zero.
        if (!size)
            size = KT_sizeOfItemAtURL(source);
        // The end is told by the operation alone.
        if (*size > 0)
            progress->setCurrentProgress(
                progress->maxProgress() * 0.999f *
                std::min(1.0f, static_cast<float>(copied) / static_cast<float>(*size)));
        return !progress->isCanceled();
    };
}
} // namespace

std::shared_ptr<KTNSFileManagerLocal> KTNSFileManagerLocal::defaultManager() {
    static const auto manager = make<KTNSFileManagerLocal>();
    return manager;
}

Url KTNSFileManagerLocal::baseURL() const {
    // The value is copied under the lock, so a later setBaseURL can't change what the caller
    // holds.
    const std::lock_guard lock(monitor());
    return m_baseURL;
}

void KTNSFileManagerLocal::setBaseURL(const Url &url) {
    const std::lock_guard lock(monitor());
    m_baseURL = url;
}

Url KTNSFileManagerLocal::localURLForURL(const Url &url) const {
    const Url base = baseURL();
    // An empty base or a bare "/" means no base, and the URL stays as it is. With the base
    // "/data", "/x/y" becomes "/data/x/y".
    return !url || base.path().size() <= 1 ? url : fileBelow(base, url);
}

Url KTNSFileManagerLocal::fileBelow(const Url &folder, const Url &url) {
    const QStringList components = url.path().split('/', Qt::SkipEmptyParts);
    // Two dots would climb out of the folder, and a slash within a name would turn one component
    // into two; both give a null URL.
    if (!folder || !url || components.contains("..") || hasSlashInName(url))
        return {};
    // Empty parts were dropped, so "/" leads to the folder itself. Otherwise the URL stays a
    // folder or a file URL as it was.
    return components.isEmpty()
               ? folder
               : Url::fromFilePath(folder.path() + '/' + components.join('/'), url.hasFolderPath());
}

Url KTNSFileManagerLocal::doCreateDirectory(const Url &url, bool withIntermediateDirectories,
    const QVariantMap &attributes, Error *error, const Progress &) {
    // Turned into a folder URL first, because this is also what the caller gets back.
    const Url folder = url.hasFolderPath() ? url : url.appendingPathComponent({});
    return files().createFolder(localURLForURL(folder).path(), withIntermediateDirectories,
               KT_platformAttributes(attributes), error)
               ? folder
               : Url();
}

Url KTNSFileManagerLocal::doCreateFileWithContents(const Url &url, const MappedFile &contents,
    const QVariantMap &attributes, Error *error, const Progress &) {
    // The attributes are passed on only for a plain creation, not when a file version marks the
    // contents as a new version.
    return files().writeFile(contents.view(), localURLForURL(url).path(), error,
               attributes.contains(KTNSFileVersion) ? QVariantMap() : KT_platformAttributes(attributes))
               ? url
               : Url();
}

Url KTNSFileManagerLocal::doCreateFileFromURL(const Url &url, const Url &contentsFromURL,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    const QString target = localURLForURL(url).path();
    // Of a link, its file's contents are wanted.
    const Url source = contentsFromURL.resolvingSymlinks();
    bool isSourceFolder = false, isTargetFolder = false;
    files().fileExists(source.path(), &isSourceFolder);
    files().fileExists(target, &isTargetFolder);
    // No file is a new version of a whole folder.
    const bool replaces = attributes.contains(KTNSFileVersion) && isSourceFolder == isTargetFolder;
    // A file sent as a new version of a folder, or the reverse, takes the plain copy instead of
    // the replacing one.
    const auto copy = replaces ? &FileManager::copyItemReplacing : &FileManager::copyItem;
    return (files().*copy)(source.path(), target, error, copyProgress(progress, source), syncsCopies())
               ? url
               : Url();
}

Url KTNSFileManagerLocal::doCopyItem(
    const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    // Mapped once, as both the copy and the measuring of its size need the real place.
    const Url source = localURLForURL(url);
    return files().copyItem(source.path(), localURLForURL(toURL).path(), error,
               copyProgress(progress, source), syncsCopies())
               ? toURL
               : Url();
}

Url KTNSFileManagerLocal::doMoveItem(
    const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    const Url source = localURLForURL(url);
    return files().moveItem(
               source.path(), localURLForURL(toURL).path(), error, copyProgress(progress, source))
               ? toURL
               : Url();
}

bool KTNSFileManagerLocal::doRemoveItem(const Url &url, Error *error, const Progress &) {
    return files().removeItem(localURLForURL(url).path(), error);
}

std::optional<QStringList> KTNSFileManagerLocal::doContentsOfDirectory(
    const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &) {
    const QString folder = localURLForURL(url).path();
    const QStringList names = files().contentsOfFolder(folder, error);
    // An empty list may be an empty folder or a failure, and only the error tells them apart. It
    // must be non-null and empty on entry.
    if (*error)
        return std::nullopt;
    if (contentsAttributes) {
        contentsAttributes->reserve(names.size());
        for (const QString &name : names) {
            // No error is passed, so one unreadable entry doesn't spoil the listing. It is still
            // appended with its name, which keeps the attributes in step with names.
            QVariantMap attributes = files().attributesOfItem(folder + '/' + name);
            attributes.insert(KTNSFileName, name);
            contentsAttributes->append(attributes);
        }
    }
    return names;
}

QVariantMap KTNSFileManagerLocal::doAttributesOfItem(const Url &url, Error *error, const Progress &) {
    const Url item = localURLForURL(url);
    QVariantMap attributes = files().attributesOfItem(item.path(), error);
    // An empty map is the sign of failure, so the name is added only to a filled one.
    if (!attributes.isEmpty())
        attributes.insert(KTNSFileName, item.lastPathComponent());
    return attributes;
}

MappedFile KTNSFileManagerLocal::doContents(
    const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &) {
    const Url item = localURLForURL(url);
    // Links are followed so that the copy holds the file's contents and not the link.
    const QString source = item.resolvingSymlinks().path();
    if (cacheAbsolutePath && files().file(source)) {
        const auto copy = [&](const QString &path, Error *reason) {
            return files().copyItem(source, path, reason);
        };
        // The error isn't passed on, because a failed copy is followed by another way of reading.
        const MappedFile contents =
            contentsOfLocalCopy(tempPathForURL(item), copy, nullptr, cacheAbsolutePath);
        if (!contents.isNull())
            return contents;
    }
    // Without room for a copy, a file can still be read.
    return KTNSDataMappingFile::dataWithContentsOfMappedFile(item.path(), error);
}

bool KTNSFileManagerLocal::doSetAttributes(
    const QVariantMap &attributes, const Url &ofItemAtURL, Error *error, const Progress &) {
    return KT_setAttributes(attributes, localURLForURL(ofItemAtURL), error);
}

bool KTNSFileManagerLocal::doFileExists(const Url &url, Error *error, const Progress &) {
    const Url item = localURLForURL(url);
    // The common case ends here; the lookup below only serves to find out why the answer is no.
    if (KT_fileExistsAtURL(item))
        return true;
    // What can't be looked at may be there all the same; below a file there is nothing.
    files().attributesOfItem(item.path(), error);
    // For "/x.txt/y", where "/x.txt" is a file, the system reports ENOTDIR. That is a certain no,
    // so the error is cleared; others stay for the caller.
    if (error->is(PosixErrorDomain, ENOTDIR))
        *error = {};
    return false;
}

QVariantMap KTNSFileManagerLocal::doAttributesOfFileSystem(const Url &url, Error *error, const Progress &) {
    return files().attributesOfFileSystem(localURLForURL(url).path(), error);
}
