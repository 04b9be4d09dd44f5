#include "InHouseLibrary/Storage/Local/KTNSFileManagerUbiquitous.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/KTNSMetadataItem.h"
#include "InHouseLibrary/Storage/Local/KTNSUbiquitousItemProgress.h"
#include "Platform/Files/CloudContainer.h"
#include "Platform/Files/FileCoordinator.h"
#include "Platform/Files/MetadataQuery.h"
#include "Platform/Formats/PropertyList.h"

#include <cerrno>

namespace {
using Progress = KTNSFileManager::Progress;

/// A coordinator whose waiting ends when the progress is cancelled.
class Coordination {
public:
    explicit Coordination(const Progress &progress)
        : m_progress(progress) {
        const auto cancel = [isCancelled = m_isCancelled, coordinator = m_coordinator](const Progress &) {
            *isCancelled = true;
            coordinator->cancel();
        };
        m_progress->setProgressProcessorBlock(cancel);
        if (m_progress->isCanceled())
            cancel(m_progress);
    }
    ~Coordination() { m_progress->setProgressProcessorBlock({}); }
    Coordination(const Coordination &) = delete;
    Coordination &operator=(const Coordination &) = delete;
    FileCoordinator *operator->() const { return m_coordinator.get(); }

    /// Has the cloud bring an item with all below it, which a coordinated read of a folder doesn't. For
    /// accessors: what is here then stays here until they are done.
    bool fetchAll(const Url &item, Error *error) const {
        const auto cloud = CloudContainer::shared();
        return !cloud || !cloud->isUbiquitous(item) || cloud->waitForTree(item, *m_isCancelled, error);
    }

private:
    const Progress m_progress;
    const std::shared_ptr<std::atomic<bool>> m_isCancelled = std::make_shared<std::atomic<bool>>(false);
    const std::shared_ptr<FileCoordinator> m_coordinator = std::make_shared<FileCoordinator>();
};

/// A folder on a volume that has gone, or whose server has, needs the user.
Error readableError(const Error &error) {
    const auto is = [&](int number) {
        return error.is(PosixErrorDomain, number) || error.underlying().is(PosixErrorDomain, number);
    };
    return is(EIO) || is(ENOTCONN) ? Error(CocoaErrorDomain, CocoaError::ServiceInterrupted,
                                         localizedText("Error-ReconnectOrRebootToCommunicateWithFilesApp"))
                                         .withUnderlying(error)
                                   : error;
}

/// Folders that were filled by another system may hold ".name.icloud" in place of a file that it didn't
/// fetch. Answers the file's name, and completes its attributes.
QString nameOfPlaceholder(const QString &name, const QString &path, QVariantMap *attributes) {
    const QVariantMap known = PropertyList::readFile(path).toMap();
    QString realName = known.value(NSURLNameKey).toString();
    if (realName.isEmpty())
        realName = QString::fromUtf8(FileManager::defaultManager()
                                         .attributesOfItem(path)
                                         .value(FileAttribute::extendedAttributes)
                                         .toMap()
                                         .value("com.apple.icloud.itemName")
                                         .toByteArray());
    if (realName.isEmpty() || realName == "." || realName == ".." || realName.contains('/'))
        return name;
    if (attributes) {
        attributes->insert(KTNSFileName, realName);
        if (const QVariant size = known.value(NSURLFileSizeKey); isNumber(size))
            attributes->insert(FileAttribute::size, size);
        if (QString type = known.value("NSURLFileResourceTypeKey").toString(); !type.isEmpty())
            attributes->insert(FileAttribute::type, type.replace("NSURLFileResourceType", "NSFileType"));
    }
    return realName;
}
} // namespace

std::shared_ptr<KTNSFileManagerUbiquitous> KTNSFileManagerUbiquitous::defaultManager() {
    static const auto manager = make<KTNSFileManagerUbiquitous>();
    return manager;
}

Url KTNSFileManagerUbiquitous::ubiquitousURLForURL(const Url &url) const {
    const Url base = baseURL();
    const bool isFolder = base.path().size() > 1 && (base.isFileUrl() || base.host().isEmpty());
    if (isFolder)
        return fileBelow(Url::fromFilePath(base.path(), true), url);
    if (!url || (url.isFileUrl() && base.host().isEmpty()))
        return url;
    const auto container = CloudContainer::shared();
    const Url root = container ? container->containerURL(base ? base.host() : url.host()) : Url();
    return fileBelow(base ? fileBelow(root, base) : root, url);
}

Url KTNSFileManagerUbiquitous::fileFor(const Url &url, Error *error) const {
    const Url file = ubiquitousURLForURL(url);
    if (!file)
        fail(error, Error::cocoa(CocoaError::FileNoSuchFile, url.path()));
    return file;
}

bool KTNSFileManagerUbiquitous::write(const Url &url, unsigned options, Error *error,
    const Progress &progress, const std::function<bool(const Url &file)> &work) const {
    const Url file = fileFor(url, error);
    bool success = false;
    return file &&
           Coordination(progress)->write(
               file, options, [&](const Url &place) { success = work(place); }, error) &&
           success;
}

Url KTNSFileManagerUbiquitous::doCreateDirectory(const Url &url, bool withIntermediateDirectories,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    const Url folder = url.hasFolderPath() ? url : url.appendingPathComponent({});
    const bool success =
        write(folder, FileCoordinator::WritingForReplacing, error, progress, [&](const Url &file) {
            return bool(KTNSFileManagerLocal::doCreateDirectory(
                file, withIntermediateDirectories, attributes, error, progress));
        });
    return success ? folder : Url();
}

Url KTNSFileManagerUbiquitous::doCreateFileWithContents(const Url &url, const MappedFile &contents,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    const bool success =
        write(url, FileCoordinator::WritingForReplacing, error, progress, [&](const Url &file) {
            return bool(
                KTNSFileManagerLocal::doCreateFileWithContents(file, contents, attributes, error, progress));
        });
    return success ? url : Url();
}

Url KTNSFileManagerUbiquitous::doCreateFileFromURL(const Url &url, const Url &contentsFromURL,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    const bool success =
        write(url, FileCoordinator::WritingForReplacing, error, progress, [&](const Url &file) {
            return bool(KTNSFileManagerLocal::doCreateFileFromURL(
                file, contentsFromURL, attributes, error, progress));
        });
    return success ? url : Url();
}

Url KTNSFileManagerUbiquitous::doCopyItem(
    const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    const Url source = fileFor(url, error);
    const Url target = source ? fileFor(toURL, error) : Url();
    if (!target)
        return {};
    bool success = false;
    const Coordination coordination(progress);
    coordination->readAndWrite(
        source, 0, target, FileCoordinator::WritingForReplacing,
        [&](const Url &from, const Url &to) {
            success = coordination.fetchAll(from, error) &&
                      KTNSFileManagerLocal::doCopyItem(from, to, error, progress);
        },
        error);
    return success ? toURL : Url();
}

Url KTNSFileManagerUbiquitous::doMoveItem(
    const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    const Url source = fileFor(url, error);
    const Url target = source ? fileFor(toURL, error) : Url();
    if (!target)
        return {};
    bool success = false;
    const Coordination coordination(progress);
    coordination->writeBoth(
        source, FileCoordinator::WritingForMoving, target, FileCoordinator::WritingForReplacing,
        [&](const Url &from, const Url &to) {
            // What leaves the cloud takes its content along.
            success = (KT_isUbiquitous(to) || coordination.fetchAll(from, error)) &&
                      KTNSFileManagerLocal::doMoveItem(from, to, error, progress);
            if (success)
                coordination->itemMoved(from, to);
        },
        error);
    return success ? toURL : Url();
}

bool KTNSFileManagerUbiquitous::doRemoveItem(const Url &url, Error *error, const Progress &progress) {
    return write(url, FileCoordinator::WritingForDeleting, error, progress,
        [&](const Url &file) { return KTNSFileManagerLocal::doRemoveItem(file, error, progress); });
}

bool KTNSFileManagerUbiquitous::doSetAttributes(
    const QVariantMap &attributes, const Url &ofItemAtURL, Error *error, const Progress &progress) {
    return write(ofItemAtURL, 0, error, progress, [&](const Url &file) {
        return KTNSFileManagerLocal::doSetAttributes(attributes, file, error, progress);
    });
}

bool KTNSFileManagerUbiquitous::doFileExists(const Url &url, Error *error, const Progress &progress) {
    const Url file = fileFor(url, error);
    return file && (KT_fileExistsAtURLCoordinately(file) ||
                       KTNSFileManagerLocal::doFileExists(file, error, progress));
}

QVariantMap KTNSFileManagerUbiquitous::doAttributesOfItem(const Url &url, Error *error, const Progress &) {
    const Url file = fileFor(url, error);
    QVariantMap attributes = file ? KT_attributesOfItemAtURLCoordinately(file, error) : QVariantMap();
    if (!attributes.isEmpty())
        attributes.insert(KTNSFileName, url.lastPathComponent());
    return attributes;
}

QVariantMap KTNSFileManagerUbiquitous::doAttributesOfFileSystem(
    const Url &url, Error *error, const Progress &progress) {
    const Url file = fileFor(url, error);
    return file ? KTNSFileManagerLocal::doAttributesOfFileSystem(file, error, progress) : QVariantMap();
}

MappedFile KTNSFileManagerUbiquitous::doContents(
    const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &progress) {
    const Url file = fileFor(url, error);
    if (!file)
        return {};
    if (const auto cloud = CloudContainer::shared();
        cloud && cloud->isUbiquitous(file) && !cloud->isDownloadedAndCurrent(file)) {
        // What the download says of its end isn't yet that of the operation.
        progress->addSyncSubprogress();
        const auto download =
            KTNSUbiquitousItemProgress::progressWithURL(file, KTNSUbiquitousItemProgress::Download);
        download->setCancelable(true);
        progress->addSubprogress(download);
    }
    MappedFile contents;
    Coordination(progress)->read(
        file, 0,
        [&](const Url &place) {
            contents = KTNSFileManagerLocal::doContents(place, error, cacheAbsolutePath, progress);
        },
        error);
    return contents;
}

std::optional<QStringList> KTNSFileManagerUbiquitous::doContentsOfDirectory(
    const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) {
    const auto cloud = CloudContainer::shared();
    const bool isOrdinary = isBaseURLSecurityScoped();
    if (!isOrdinary && (!cloud || cloud->identityToken().isNull())) {
        fail(error, Error::cocoa(CocoaError::UbiquityServerNotAvailable, url.path()));
        return std::nullopt;
    }
    const Url folder = fileFor(url, error);
    if (!folder)
        return std::nullopt;
    return isOrdinary ? namesInFolder(folder, error, contentsAttributes, progress)
                      : namesInCloud(*cloud, folder, error, contentsAttributes, progress);
}

std::optional<QStringList> KTNSFileManagerUbiquitous::namesInCloud(const CloudContainer &cloud,
    const Url &folder, Error *error, AttributesList *contentsAttributes, const Progress &progress) {
    const auto results = MetadataQuery::itemsInFolder(cloud, folder, error);
    if (*error)
        return std::nullopt;
    if (!results.isEmpty())
        progress->setMaxProgress(float(results.size()));
    QStringList names;
    for (const auto &item : results) {
        names.append(item->valueForAttribute(NSMetadataItemFSNameKey).toString());
        if (contentsAttributes)
            contentsAttributes->append(KTNSMetadataItem::fileAttributesFromMetadataItem(*item));
        progress->setCurrentProgress(float(names.size()));
    }
    return names;
}

std::optional<QStringList> KTNSFileManagerUbiquitous::namesInFolder(
    const Url &folder, Error *error, AttributesList *contentsAttributes, const Progress &progress) {
    std::optional<QStringList> names;
    Coordination(progress)->read(
        folder, 0,
        [&](const Url &place) {
            names = KTNSFileManagerLocal::doContentsOfDirectory(place, error, contentsAttributes, progress);
        },
        error);
    if (!names) {
        *error = readableError(*error);
        return std::nullopt;
    }
    for (qsizetype index = 0; index < names->size(); ++index) {
        QString &name = (*names)[index];
        if (name.startsWith('.') && name.endsWith(".icloud"))
            name = nameOfPlaceholder(name, folder.path() + '/' + name,
                contentsAttributes ? &(*contentsAttributes)[index] : nullptr);
    }
    return names;
}
