#include "InHouseLibrary/Storage/KTNSFileManager.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Files/KTNSDataMappingFile.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Storage/KTNSURLSessionRestorationManager.h"
#include "Platform/Kernel/Format.h"

#include <QUuid>

namespace {
using Progress = KTNSFileManager::Progress;

/// Ends the operation with an error that is the caller's, too.
Url failWith(const Error &reason, Error *error, const Progress &progress) {
    fail(error, reason);
    progress->setError(reason);
    progress->progressFinished();
    return {};
}
} // namespace

std::shared_ptr<KTNSFileManager> KTNSFileManager::defaultManager() {
    static const auto manager = make<KTNSFileManager>();
    return manager;
}

bool KTNSFileManager::setError(Error *error, const Progress &progress) {
    const Error reason(
        KTNSFileManagerErrorDomain, KTNSFileManagerNotImplemented, localizedText("Method not implemented"));
    if (progress)
        progress->setProgressFailedWithError(reason);
    return fail(error, reason);
}

void KTNSFileManager::finishWithError(const Error &reason, Error *error, const Progress &progress) {
    if (progress)
        progress->setProgressFinishedWithError(reason);
    if (reason)
        fail(error, reason);
}

Url KTNSFileManager::doCreateDirectory(const Url &url, bool withIntermediateDirectories,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    if (!withIntermediateDirectories) {
        setError(error, progress);
        return {};
    }
    // Up to the first folder that can be made, then down again.
    QStringList missing;
    Url requested = url;
    Url created;
    // What the root gets, which is never made.
    Error reason = Error::cocoa(CocoaError::FileWriteFileExists, url.path());
    for (qsizetype count = url.pathComponents().size(); count >= 2; --count) {
        created = doCreateDirectory(requested, false, attributes, &reason, nullptr);
        if (created)
            break;
        missing.append(requested.lastPathComponent());
        requested = requested.deletingLastPathComponent();
    }
    // Below what the store has answered, which may have a new identifier for an address.
    while (created && !missing.isEmpty())
        created = doCreateDirectory(
            created.appendingPathComponent(missing.takeLast(), true), false, attributes, &reason, nullptr);
    return finish(created, created ? Error() : reason, error, progress);
}

Url KTNSFileManager::doCreateFileWithContents(
    const Url &, const MappedFile &, const QVariantMap &, Error *error, const Progress &progress) {
    setError(error, progress);
    return {};
}

Url KTNSFileManager::doCreateFileFromURL(const Url &url, const Url &contentsFromURL,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    Error reason;
    const auto contents = KTNSDataMappingFile::dataWithContentsOfMappedFile(contentsFromURL.path(), &reason);
    if (!contents.isNull())
        return doCreateFileWithContents(url, contents, attributes, error, progress);
    return finish(Url(), reason, error, progress);
}

Url KTNSFileManager::urlForCreatingFileAtURLCreatingURLWithContents(const Url &url,
    const MappedFile &contents, const QVariantMap &attributes, Error *error, const Progress &progress) {
    // A folder of its own for each call: two uploads of one name must not meet. The file stays, as a transfer
    // may still read it after this call; the temporary folder is cleaned by age.
    const Url folder = KTNSURLSessionRestorationManager::temporaryFolderURL().appendingPathComponent(
        QUuid::createUuid().toString(QUuid::WithoutBraces).toUpper(), true);
    const Url file = folder.appendingPathComponent(fittingFileName(url.lastPathComponent()));
    FileManager &files = FileManager::defaultManager();
    Error reason;
    if (files.createFolder(folder.path(), true, {}, &reason) &&
        files.writeFile(contents.view(), file.path(), &reason))
        return urlForCreatingFileAtURL(url, file, attributes, error, progress);
    files.removeItem(folder.path());
    return finish(Url(), reason, error, progress);
}

Url KTNSFileManager::doCopyItem(const Url &, const Url &, Error *error, const Progress &progress) {
    setError(error, progress);
    return {};
}

Url KTNSFileManager::doMoveItem(const Url &, const Url &, Error *error, const Progress &progress) {
    setError(error, progress);
    return {};
}

bool KTNSFileManager::doRemoveItem(const Url &, Error *error, const Progress &progress) {
    return setError(error, progress);
}

std::optional<QStringList> KTNSFileManager::doContentsOfDirectory(
    const Url &, Error *error, AttributesList *, const Progress &progress) {
    setError(error, progress);
    return std::nullopt;
}

QVariantMap KTNSFileManager::doAttributesOfItem(const Url &, Error *error, const Progress &progress) {
    setError(error, progress);
    return {};
}

MappedFile KTNSFileManager::doContents(const Url &, Error *error, QString *, const Progress &progress) {
    setError(error, progress);
    return {};
}

bool KTNSFileManager::doSetAttributes(
    const QVariantMap &, const Url &, Error *error, const Progress &progress) {
    return setError(error, progress);
}

bool KTNSFileManager::doFileExists(const Url &url, Error *error, const Progress &progress) {
    return !attributesOfItemAtURL(url, error, progress).isEmpty();
}

QVariantMap KTNSFileManager::doAttributesOfFileSystem(const Url &, Error *error, const Progress &progress) {
    setError(error, progress);
    return {};
}

Url KTNSFileManager::urlForCopyingItemAtURLCreatingItemAtURL(
    const Url &url, const Url &creatingItemAtURL, Error *error, const Progress &givenProgress) {
    const Progress progress = givenProgress ? givenProgress : KTNSProgress::progress();
    const QVariantMap attributes = attributesOfItemAtURL(url);
    const Progress first = KTNSProgress::progress();
    progress->addSubprogress(first);
    Error reason;

    if (!FileAttribute::isFolder(attributes)) {
        const Progress second = KTNSProgress::progress();
        progress->addSubprogress(second);
        QString path;
        const MappedFile contents = contentsAtURL(url, &reason, &path, first);
        if (contents.isNull())
            return failWith(reason, error, progress);
        const Url created =
            path.isEmpty() ? urlForCreatingFileAtURL(creatingItemAtURL, contents, attributes, &reason, second)
                           : urlForCreatingFileAtURL(creatingItemAtURL, Url::fromFilePath(path, false),
                                 attributes, &reason, second);
        if (!path.isEmpty())
            FileManager::defaultManager().removeItem(path);
        if (!created)
            return failWith(reason, error, progress);
        progress->setProgressFinishedWithError({});
        return created;
    }

    AttributesList children;
    const auto names = contentsOfDirectoryAtURL(url, &reason, &children);
    if (!names)
        return failWith(reason, error, progress);
    QList<Progress> steps;
    for (qsizetype index = names->size(); index-- > 0;) {
        const Progress step = KTNSProgress::progress();
        step->setName(format(localizedText("CopyingFileNamed"), names->at(index)));
        if (const qint64 size = children.value(index).value(FileAttribute::size).toLongLong())
            step->setMaxProgress(static_cast<float>(size));
        progress->addSubprogress(step);
        steps.append(step);
    }
    const Url created = urlForCreatingDirectoryAtURL(creatingItemAtURL, true, attributes, &reason, first);
    if (!created)
        return failWith(reason, error, progress);
    Error lastError;
    for (qsizetype index = names->size(); index-- > 0;) {
        const QString &name = names->at(index);
        const bool isInnerFolder = FileAttribute::isFolder(children.value(index));
        Error childError;
        if (!copyItemAtURL(url.appendingPathComponent(name, isInnerFolder),
                creatingItemAtURL.appendingPathComponent(name, isInnerFolder), &childError,
                steps.takeFirst()))
            lastError = childError;
    }
    if (lastError || !progress->isComplete()) {
        fail(error, lastError ? lastError : progress->error());
        return {};
    }
    return created;
}
