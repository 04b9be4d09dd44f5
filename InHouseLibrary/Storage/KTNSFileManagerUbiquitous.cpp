#include "InHouseLibrary/Storage/KTNSFileManagerUbiquitous.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/KTNSMetadataItem.h"
#include "InHouseLibrary/Storage/KTNSUbiquitousItemProgress.h"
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
        if (!m_progress)
            return;
        const auto cancel = [isCancelled = m_isCancelled, coordinator = m_coordinator](const Progress &) {
            *isCancelled = true;
            coordinator->cancel();
        };
        m_progress->setProgressProcessorBlock(cancel);
        if (m_progress->isCanceled())
            cancel(m_progress);
    }
    ~Coordination() {
        if (m_progress)
            m_progress->setProgressProcessorBlock({});
    }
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

Error noSuchFile(const Url &url) {
    return Error::cocoa(CocoaError::FileNoSuchFile, url.path());
}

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

bool KTNSFileManagerUbiquitous::write(const Url &url, unsigned options, Error *error,
    const Progress &progress, const std::function<bool(const Url &file)> &work) const {
    const Url file = ubiquitousURLForURL(url);
    if (!file)
        return fail(error, noSuchFile(url));
    bool success = false;
    return Coordination(progress)->write(
               file, options, [&](const Url &place) { success = work(place); }, error) &&
           success;
}

Url KTNSFileManagerUbiquitous::doCreateDirectory(const Url &url, bool withIntermediateDirectories,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    const Url folder = url.hasFolderPath() ? url : url.appendingPathComponent({});
    Error reason;
    const bool success =
        write(folder, FileCoordinator::WritingForReplacing, &reason, progress, [&](const Url &file) {
            return bool(KTNSFileManagerLocal::doCreateDirectory(
                file, withIntermediateDirectories, attributes, &reason, nullptr));
        });
    return finish(folder, success, reason, error, progress);
}

Url KTNSFileManagerUbiquitous::doCreateFileWithContents(const Url &url, const MappedFile &contents,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    Error reason;
    const bool success =
        write(url, FileCoordinator::WritingForReplacing, &reason, progress, [&](const Url &file) {
            return bool(
                KTNSFileManagerLocal::doCreateFileWithContents(file, contents, attributes, &reason, nullptr));
        });
    return finish(url, success, reason, error, progress);
}

Url KTNSFileManagerUbiquitous::doCreateFileFromURL(const Url &url, const Url &contentsFromURL,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    Error reason;
    const bool success =
        write(url, FileCoordinator::WritingForReplacing, &reason, progress, [&](const Url &file) {
            return bool(KTNSFileManagerLocal::doCreateFileFromURL(
                file, contentsFromURL, attributes, &reason, progress));
        });
    return finish(url, success, reason, error, progress);
}

Url KTNSFileManagerUbiquitous::doCopyItem(
    const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    const Url source = ubiquitousURLForURL(url);
    const Url target = ubiquitousURLForURL(toURL);
    Error reason = !source ? noSuchFile(url) : !target ? noSuchFile(toURL) : Error();
    bool success = false;
    if (const Coordination coordination(progress); !reason)
        coordination->readAndWrite(
            source, 0, target, FileCoordinator::WritingForReplacing,
            [&](const Url &from, const Url &to) {
                success = coordination.fetchAll(from, &reason) &&
                          KTNSFileManagerLocal::doCopyItem(from, to, &reason, progress);
            },
            &reason);
    return finish(toURL, success, reason, error, progress);
}

Url KTNSFileManagerUbiquitous::doMoveItem(
    const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    const Url source = ubiquitousURLForURL(url);
    const Url target = ubiquitousURLForURL(toURL);
    Error reason = !source ? noSuchFile(url) : !target ? noSuchFile(toURL) : Error();
    bool success = false;
    if (const Coordination coordination(progress); !reason)
        coordination->writeBoth(
            source, FileCoordinator::WritingForMoving, target, FileCoordinator::WritingForReplacing,
            [&](const Url &from, const Url &to) {
                // What leaves the cloud takes its content along.
                success = (KT_isUbiquitous(to) || coordination.fetchAll(from, &reason)) &&
                          KTNSFileManagerLocal::doMoveItem(from, to, &reason, progress);
                if (success)
                    coordination->itemMoved(from, to);
            },
            &reason);
    return finish(toURL, success, reason, error, progress);
}

bool KTNSFileManagerUbiquitous::doRemoveItem(const Url &url, Error *error, const Progress &progress) {
    Error reason;
    const bool success = write(url, FileCoordinator::WritingForDeleting, &reason, progress,
        [&](const Url &file) { return KTNSFileManagerLocal::doRemoveItem(file, &reason, nullptr); });
    return finish(success, success, reason, error, progress);
}

bool KTNSFileManagerUbiquitous::doSetAttributes(
    const QVariantMap &attributes, const Url &ofItemAtURL, Error *error, const Progress &progress) {
    Error reason;
    const bool success = write(ofItemAtURL, 0, &reason, progress, [&](const Url &file) {
        return KTNSFileManagerLocal::doSetAttributes(attributes, file, &reason, nullptr);
    });
    return finish(success, success, reason, error, progress);
}

bool KTNSFileManagerUbiquitous::doFileExists(const Url &url, Error *error, const Progress &progress) {
    const Url file = ubiquitousURLForURL(url);
    if (!file)
        return finish(false, false, noSuchFile(url), error, progress);
    setProgress(progress, {}, true);
    return KT_fileExistsAtURLCoordinately(file);
}

QVariantMap KTNSFileManagerUbiquitous::doAttributesOfItem(
    const Url &url, Error *error, const Progress &progress) {
    const Url file = ubiquitousURLForURL(url);
    Error reason = file ? Error() : noSuchFile(url);
    QVariantMap attributes = file ? KT_attributesOfItemAtURLCoordinately(file, &reason) : QVariantMap();
    if (!attributes.isEmpty())
        attributes.insert(KTNSFileName, url.lastPathComponent());
    return finish(attributes, !attributes.isEmpty(), reason, error, progress);
}

QVariantMap KTNSFileManagerUbiquitous::doAttributesOfFileSystem(
    const Url &url, Error *error, const Progress &progress) {
    return KTNSFileManagerLocal::doAttributesOfFileSystem(ubiquitousURLForURL(url), error, progress);
}

MappedFile KTNSFileManagerUbiquitous::doContents(
    const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &progress) {
    const Url file = ubiquitousURLForURL(url);
    if (!file)
        return finish(MappedFile(), false, noSuchFile(url), error, progress);
    Progress step, download;
    if (progress) {
        step = progress->addSyncSubprogress();
        download = KTNSUbiquitousItemProgress::progressWithURL(file, KTNSUbiquitousItemProgress::Download);
        download->setCancelable(true);
        progress->addSubprogress(download);
    }
    Error reason;
    MappedFile contents;
    Coordination(progress)->read(
        file, 0,
        [&](const Url &place) {
            contents = KTNSFileManagerLocal::doContents(place, &reason, cacheAbsolutePath, nullptr);
        },
        &reason);
    if (progress) {
        if (!download->isStopped())
            download->setProgressFinishedWithError(reason);
        else if (!reason)
            progress->ignoreFailedSubprogress(download);
        // Now, since the given progress ends with its last step.
        progress->setError(reason);
        step->setProgressFinishedWithError();
    }
    return finish(contents, !contents.isNull(), reason, error, progress);
}

std::optional<QStringList> KTNSFileManagerUbiquitous::doContentsOfDirectory(
    const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) {
    const auto cloud = CloudContainer::shared();
    const bool isOrdinary = isBaseURLSecurityScoped();
    const Url folder = ubiquitousURLForURL(url);
    Error reason;
    std::optional<Items> items;
    if (!isOrdinary && (!cloud || cloud->identityToken().isNull()))
        reason = Error::cocoa(CocoaError::UbiquityServerNotAvailable, url.path());
    else if (!folder)
        reason = noSuchFile(url);
    else
        items = isOrdinary ? itemsInFolder(folder, contentsAttributes, &reason, progress)
                           : itemsInCloud(*cloud, folder, &reason, progress);
    if (items && contentsAttributes)
        *contentsAttributes = items->second;
    return finish(
        items ? std::optional(items->first) : std::nullopt, items.has_value(), reason, error, progress);
}

std::optional<KTNSFileManagerUbiquitous::Items> KTNSFileManagerUbiquitous::itemsInCloud(
    const CloudContainer &cloud, const Url &folder, Error *error, const Progress &progress) {
    Error reason;
    const auto results = MetadataQuery::itemsInFolder(cloud, folder, &reason);
    if (reason) {
        fail(error, reason);
        return std::nullopt;
    }
    if (progress && !results.isEmpty())
        progress->setMaxProgress(float(results.size()));
    Items items;
    for (const auto &item : results) {
        items.first.append(item->valueForAttribute(NSMetadataItemFSNameKey).toString());
        items.second.append(KTNSMetadataItem::fileAttributesFromMetadataItem(*item));
        if (progress)
            progress->setCurrentProgress(float(items.first.size()));
    }
    return items;
}

std::optional<KTNSFileManagerUbiquitous::Items> KTNSFileManagerUbiquitous::itemsInFolder(
    const Url &folder, bool withAttributes, Error *error, const Progress &progress) {
    std::optional<QStringList> names;
    AttributesList attributes;
    Error reason;
    Coordination(progress)->read(
        folder, 0,
        [&](const Url &place) {
            names = KTNSFileManagerLocal::doContentsOfDirectory(
                place, &reason, withAttributes ? &attributes : nullptr, nullptr);
        },
        &reason);
    if (!names) {
        fail(error, readableError(reason));
        return std::nullopt;
    }
    for (qsizetype index = 0; index < names->size(); ++index) {
        QString &name = (*names)[index];
        if (name.startsWith('.') && name.endsWith(".icloud"))
            name = nameOfPlaceholder(
                name, folder.path() + '/' + name, withAttributes ? &attributes[index] : nullptr);
    }
    return Items(*names, attributes);
}
