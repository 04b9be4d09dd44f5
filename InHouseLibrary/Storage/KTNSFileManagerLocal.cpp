#include "InHouseLibrary/Storage/KTNSFileManagerLocal.h"

#include "InHouseLibrary/Foundation/Files/KTNSDataMappingFile.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"

#include <cstdio>

namespace {
FileManager &files() {
    return FileManager::defaultManager();
}

/// Shows a copy on its progress, and lets that one cancel it.
CopyProgress copyProgress(const KTNSFileManager::Progress &progress, const Url &source) {
    if (!progress)
        return {};
    const quint64 size = KT_sizeOfItemAtURL(source);
    return [progress, size](qint64 copied) {
        // The end is told by the operation alone.
        if (size > 0)
            progress->setCurrentProgress(
                progress->maxProgress() * 0.999f *
                std::min(1.0f, static_cast<float>(copied) / static_cast<float>(size)));
        return !progress->isCanceled();
    };
}

/// Puts a copy in the place of an older one: not every caller removes it, and a file may be read again and
/// again. Who has the older one open, keeps it.
QString cachedCopy(const QString &source, const QString &path) {
    const QString folder = files().createTemporaryFolder(path);
    const QString fresh = folder + "/copy";
    const bool done = !folder.isNull() && files().copyItem(source, fresh) &&
                      std::rename(fresh.toUtf8().constData(), path.toUtf8().constData()) == 0;
    files().removeItem(folder);
    return done ? path : QString();
}
} // namespace

std::shared_ptr<KTNSFileManagerLocal> KTNSFileManagerLocal::defaultManager() {
    static const auto manager = make<KTNSFileManagerLocal>();
    return manager;
}

Url KTNSFileManagerLocal::baseURL() const {
    const std::lock_guard lock(monitor());
    return m_baseURL;
}

void KTNSFileManagerLocal::setBaseURL(const Url &url) {
    const std::lock_guard lock(monitor());
    m_baseURL = url;
}

Url KTNSFileManagerLocal::localURLForURL(const Url &url) const {
    const Url base = baseURL();
    return !url || base.path().size() <= 1 ? url : fileBelow(base, url);
}

Url KTNSFileManagerLocal::fileBelow(const Url &folder, const Url &url) {
    const QStringList components = url.path().split('/', Qt::SkipEmptyParts);
    if (!folder || !url || components.contains(".."))
        return {};
    return components.isEmpty()
               ? folder
               : Url::fromFilePath(folder.path() + '/' + components.join('/'), url.hasFolderPath());
}

void KTNSFileManagerLocal::setProgress(const Progress &progress, const Error &usingError, bool success) {
    if (!progress)
        return;
    if (!success)
        progress->setError(usingError);
    else
        progress->setCurrentProgress(progress->maxProgress());
    progress->progressFinished();
}

Url KTNSFileManagerLocal::doCreateDirectory(const Url &url, bool withIntermediateDirectories,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    const Url folder = url.hasFolderPath() ? url : url.appendingPathComponent({});
    Error reason;
    const bool success = files().createFolder(localURLForURL(folder).path(), withIntermediateDirectories,
        KT_platformAttributes(attributes), &reason);
    return finish(folder, success, reason, error, progress);
}

Url KTNSFileManagerLocal::doCreateFileWithContents(const Url &url, const MappedFile &contents,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    Error reason;
    const bool success = files().writeFile(contents.view(), localURLForURL(url).path(), &reason,
        attributes.contains(KTNSFileVersion) ? QVariantMap() : KT_platformAttributes(attributes));
    return finish(url, success, reason, error, progress);
}

Url KTNSFileManagerLocal::doCreateFileFromURL(const Url &url, const Url &contentsFromURL,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    const QString target = localURLForURL(url).path();
    // Of a link, its file's contents are wanted.
    const QString source = contentsFromURL.resolvingSymlinks().path();
    const CopyProgress copying = copyProgress(progress, contentsFromURL);
    Error reason;
    const bool success = attributes.contains(KTNSFileVersion)
                             ? files().copyItemReplacing(source, target, &reason, copying)
                             : files().copyItem(source, target, &reason, copying);
    return finish(url, success, reason, error, progress);
}

Url KTNSFileManagerLocal::doCopyItem(
    const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    const Url source = localURLForURL(url);
    Error reason;
    const bool success = files().copyItem(
        source.path(), localURLForURL(toURL).path(), &reason, copyProgress(progress, source));
    return finish(toURL, success, reason, error, progress);
}

Url KTNSFileManagerLocal::doMoveItem(
    const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    const Url source = localURLForURL(url);
    Error reason;
    const bool success = files().moveItem(
        source.path(), localURLForURL(toURL).path(), &reason, copyProgress(progress, source));
    return finish(toURL, success, reason, error, progress);
}

bool KTNSFileManagerLocal::doRemoveItem(const Url &url, Error *error, const Progress &progress) {
    Error reason;
    const bool success = files().removeItem(localURLForURL(url).path(), &reason);
    return finish(success, success, reason, error, progress);
}

std::optional<QStringList> KTNSFileManagerLocal::doContentsOfDirectory(
    const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) {
    const QString folder = localURLForURL(url).path();
    Error reason;
    const QStringList names = files().contentsOfFolder(folder, &reason);
    if (contentsAttributes && !reason) {
        contentsAttributes->clear();
        contentsAttributes->reserve(names.size());
        for (const QString &name : names) {
            QVariantMap attributes = files().attributesOfItem(folder + '/' + name);
            attributes.insert(KTNSFileName, name);
            contentsAttributes->append(attributes);
        }
    }
    return finish(reason ? std::nullopt : std::optional(names), !reason, reason, error, progress);
}

QVariantMap KTNSFileManagerLocal::doAttributesOfItem(const Url &url, Error *error, const Progress &progress) {
    const Url item = localURLForURL(url);
    Error reason;
    QVariantMap attributes = files().attributesOfItem(item.path(), &reason);
    if (!attributes.isEmpty())
        attributes.insert(KTNSFileName, item.lastPathComponent());
    return finish(attributes, !attributes.isEmpty(), reason, error, progress);
}

MappedFile KTNSFileManagerLocal::doContents(
    const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &progress) {
    const Url item = localURLForURL(url);
    Error reason;
    const MappedFile contents = KTNSDataMappingFile::dataWithContentsOfMappedFile(item.path(), &reason);
    if (cacheAbsolutePath && !contents.isNull())
        *cacheAbsolutePath = cachedCopy(item.resolvingSymlinks().path(), tempPathForURL(item));
    return finish(contents, !contents.isNull(), reason, error, progress);
}

bool KTNSFileManagerLocal::doSetAttributes(
    const QVariantMap &attributes, const Url &ofItemAtURL, Error *error, const Progress &progress) {
    Error reason;
    const bool success = KT_setAttributes(attributes, localURLForURL(ofItemAtURL), &reason);
    return finish(success, success, reason, error, progress);
}

bool KTNSFileManagerLocal::doFileExists(const Url &url, Error *, const Progress &progress) {
    setProgress(progress, {}, true);
    return KT_fileExistsAtURL(localURLForURL(url));
}

QVariantMap KTNSFileManagerLocal::doAttributesOfFileSystem(
    const Url &url, Error *error, const Progress &progress) {
    setProgress(progress, {}, true);
    return files().attributesOfFileSystem(localURLForURL(url).path(), error);
}
