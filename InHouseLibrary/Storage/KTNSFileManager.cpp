#include "InHouseLibrary/Storage/KTNSFileManager.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Files/KTNSDataMappingFile.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Storage/Transfers/KTNSURLSessionRestorationManager.h"
#include "Platform/Files/DiskFile.h"

#include <QUuid>

#include <cerrno>

namespace {
/// Whether the operation answered anything. An empty file's contents are something.
template <typename Answer>
bool isSuccess(const Answer &answer) {
    if constexpr (requires { answer.isNull(); })
        return !answer.isNull();
    else if constexpr (requires { answer.isEmpty(); })
        return !answer.isEmpty();
    else
        return static_cast<bool>(answer);
}

/// With all steps that are left. What a step reported counts only as far as the operation failed by it.
void end(const KTNSFileManager::Progress &progress, const Error &reason) {
    progress->setError(reason);
    const auto steps = progress->subprogresses();
    for (const auto &step : steps) {
        if (!reason && step->isStopped())
            progress->ignoreFailedSubprogress(step);
    }
    for (const auto &step : steps) {
        if (!step->isStopped())
            step->setProgressFinishedWithError(reason);
    }
    progress->setProgressFinishedWithError(reason);
}
} // namespace

std::shared_ptr<KTNSFileManager> KTNSFileManager::defaultManager() {
    static const auto manager = make<KTNSFileManager>();
    return manager;
}

KTNSFileManager::Progress KTNSFileManager::newProgress(Transfer, const Url &) const {
    // Not made known to those who list all progresses.
    return std::make_shared<KTNSProgress>();
}

Error KTNSFileManager::errorOfPlaces(const Url &from, const Url &to) const {
    const auto partsOf = [](const Url &url) {
        return url.path().normalized(QString::NormalizationForm_C).split(u'/', Qt::SkipEmptyParts);
    };
    const QStringList parts = partsOf(from);
    const bool isInside = partsOf(to).size() > parts.size() && partsOf(to).first(parts.size()) == parts;
    return isInside && KT_URLReplacingPath(from, {}) == KT_URLReplacingPath(to, {})
               ? Error::fromErrno(EINVAL, to.path(), true)
               : Error();
}

template <typename Work>
auto KTNSFileManager::perform(
    const Url &url, Transfer transfer, Error *error, const Progress &givenProgress, const Work &work) const {
    const Progress progress = givenProgress ? givenProgress : newProgress(transfer, url);
    Error reason;
    decltype(work(&reason, progress)) answer{};
    if (!url)
        reason = Error::cocoa(CocoaError::FileNoSuchFile);
    else if (progress->isCanceled())
        reason = Error::cocoa(CocoaError::UserCancelled, url.path());
    else
        answer = work(&reason, progress);
    if (isSuccess(answer))
        reason = {};
    else if (!reason)
        reason = Error::cocoa(CocoaError::FileReadUnknown, url.path());
    end(progress, reason);
    if (reason)
        fail(error, reason);
    return answer;
}

Url KTNSFileManager::urlForCreatingDirectoryAtURL(const Url &url, bool withIntermediateDirectories,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    return perform(url, Transfer::None, error, progress, [&](Error *reason, const Progress &step) {
        return doCreateDirectory(url, withIntermediateDirectories, attributes, reason, step);
    });
}

Url KTNSFileManager::urlForCreatingFileAtURL(const Url &url, const MappedFile &contents,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    return perform(url, Transfer::Creating, error, progress, [&](Error *reason, const Progress &step) {
        return doCreateFileWithContents(url, contents, attributes, reason, step);
    });
}

Url KTNSFileManager::urlForCreatingFileAtURL(const Url &url, const Url &contentsFromURL,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    return perform(url, Transfer::Creating, error, progress, [&](Error *reason, const Progress &step) {
        return doCreateFileFromURL(url, contentsFromURL, attributes, reason, step);
    });
}

Url KTNSFileManager::urlForCreatingFileAtURLCreatingURLWithContents(const Url &url,
    const MappedFile &contents, const QVariantMap &attributes, Error *error, const Progress &progress) {
    return perform(url, Transfer::Creating, error, progress, [&](Error *reason, const Progress &step) {
        // A folder of its own for each call: two uploads of one name must not meet. The file stays, as a
        // transfer may still read it after this call; the temporary folder is cleaned by age.
        const Url folder = KTNSURLSessionRestorationManager::temporaryFolderURL().appendingPathComponent(
            QUuid::createUuid().toString(QUuid::WithoutBraces).toUpper(), true);
        const Url file = folder.appendingPathComponent(fittingFileName(url.lastPathComponent()));
        FileManager &files = FileManager::defaultManager();
        if (files.createFolder(folder.path(), true, {}, reason) &&
            files.writeFile(contents.view(), file.path(), reason))
            return doCreateFileFromURL(url, file, attributes, reason, step);
        files.removeItem(folder.path());
        return Url();
    });
}

Url KTNSFileManager::urlForCopyingItemAtURL(
    const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    return perform(url, Transfer::Creating, error, progress, [&](Error *reason, const Progress &step) {
        *reason = errorOfPlaces(url, toURL);
        return *reason ? Url() : doCopyItem(url, toURL, reason, step);
    });
}

Url KTNSFileManager::urlForMovingItemAtURL(
    const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    return perform(url, Transfer::None, error, progress, [&](Error *reason, const Progress &step) {
        *reason = errorOfPlaces(url, toURL);
        return *reason ? Url() : doMoveItem(url, toURL, reason, step);
    });
}

bool KTNSFileManager::removeItemAtURL(const Url &url, Error *error, const Progress &progress) {
    return perform(url, Transfer::None, error, progress, [&](Error *reason, const Progress &step) {
        // An empty name makes this address, too.
        if (url.pathComponents().size() <= 1)
            return fail(reason, Error::cocoa(CocoaError::FileWriteNoPermission, url.path()));
        return doRemoveItem(url, reason, step);
    });
}

std::optional<QStringList> KTNSFileManager::contentsOfDirectoryAtURL(
    const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) {
    if (contentsAttributes)
        contentsAttributes->clear();
    return perform(url, Transfer::None, error, progress, [&](Error *reason, const Progress &step) {
        return doContentsOfDirectory(url, reason, contentsAttributes, step);
    });
}

QVariantMap KTNSFileManager::attributesOfItemAtURL(const Url &url, Error *error, const Progress &progress) {
    return perform(url, Transfer::None, error, progress,
        [&](Error *reason, const Progress &step) { return doAttributesOfItem(url, reason, step); });
}

MappedFile KTNSFileManager::contentsAtURL(
    const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &progress) {
    if (cacheAbsolutePath)
        *cacheAbsolutePath = QString();
    return perform(url, Transfer::Reading, error, progress, [&](Error *reason, const Progress &step) {
        return doContents(url, reason, cacheAbsolutePath, step);
    });
}

bool KTNSFileManager::fetchContentsAtURL(
    const Url &url, const QString &toFile, Error *error, const Progress &progress) {
    return perform(url, Transfer::Reading, error, progress, [&](Error *reason, const Progress &step) {
        const bool isMade = DiskFile().open(toFile, DiskFile::Mode::Creating, reason);
        return isMade && doFetchContents(url, toFile, reason, step);
    });
}

bool KTNSFileManager::setAttributes(
    const QVariantMap &attributes, const Url &ofItemAtURL, Error *error, const Progress &progress) {
    return perform(ofItemAtURL, Transfer::None, error, progress, [&](Error *reason, const Progress &step) {
        return doSetAttributes(attributes, ofItemAtURL, reason, step);
    });
}

bool KTNSFileManager::fileExistsAtURL(const Url &url, Error *error, const Progress &progress) {
    const auto exists =
        perform(url, Transfer::None, error, progress, [&](Error *reason, const Progress &step) {
            const bool isThere = doFileExists(url, reason, step);
            return isThere || !*reason || reason->isNoSuchFile() ? std::optional(isThere) : std::nullopt;
        });
    return exists.value_or(false);
}

QVariantMap KTNSFileManager::attributesOfFileSystemForURL(
    const Url &url, Error *error, const Progress &progress) {
    const auto attributes =
        perform(url, Transfer::None, error, progress, [&](Error *reason, const Progress &step) {
            const QVariantMap found = doAttributesOfFileSystem(url, reason, step);
            // A place may be on none.
            return found.isEmpty() && *reason ? std::nullopt : std::optional(found);
        });
    return attributes.value_or(QVariantMap());
}

// What a store without operations of its own does

bool KTNSFileManager::setError(Error *error) {
    return fail(error, Error(KTNSFileManagerErrorDomain, KTNSFileManagerNotImplemented,
                           localizedText("Method not implemented")));
}

Url KTNSFileManager::doCreateDirectory(const Url &url, bool withIntermediateDirectories,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    if (!withIntermediateDirectories) {
        setError(error);
        return {};
    }
    // Up to the first folder that can be made, then down again.
    QStringList missing;
    Url requested = url;
    Url created;
    // What the root gets, which is never made.
    *error = Error::cocoa(CocoaError::FileWriteFileExists, url.path());
    for (qsizetype count = url.pathComponents().size(); count >= 2; --count) {
        Error reason;
        created = doCreateDirectory(requested, false, attributes, &reason, progress);
        // What is there already isn't why nothing can be made in it.
        const bool isThere = reason.is(CocoaErrorDomain, CocoaError::FileWriteFileExists);
        if (!isThere || missing.isEmpty())
            *error = reason;
        // Only a missing parent can be helped: any other failure would be met again at each level.
        if (!reason.isNoSuchFile())
            break;
        missing.append(requested.lastPathComponent());
        requested = requested.deletingLastPathComponent();
    }
    // Below what the store has answered, which may have a new identifier for an address.
    while (created && !missing.isEmpty())
        created = doCreateDirectory(
            created.appendingPathComponent(missing.takeLast(), true), false, attributes, error, progress);
    return created;
}

Url KTNSFileManager::doCreateFileWithContents(
    const Url &, const MappedFile &, const QVariantMap &, Error *error, const Progress &) {
    setError(error);
    return {};
}

Url KTNSFileManager::doCreateFileFromURL(const Url &url, const Url &contentsFromURL,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    const auto contents = KTNSDataMappingFile::dataWithContentsOfMappedFile(contentsFromURL.path(), error);
    return contents.isNull() ? Url() : doCreateFileWithContents(url, contents, attributes, error, progress);
}

Url KTNSFileManager::doCopyItem(const Url &, const Url &, Error *error, const Progress &) {
    setError(error);
    return {};
}

Url KTNSFileManager::doMoveItem(const Url &, const Url &, Error *error, const Progress &) {
    setError(error);
    return {};
}

bool KTNSFileManager::doRemoveItem(const Url &, Error *error, const Progress &) {
    return setError(error);
}

std::optional<QStringList> KTNSFileManager::doContentsOfDirectory(
    const Url &, Error *error, AttributesList *, const Progress &) {
    setError(error);
    return std::nullopt;
}

QVariantMap KTNSFileManager::doAttributesOfItem(const Url &, Error *error, const Progress &) {
    setError(error);
    return {};
}

MappedFile KTNSFileManager::doContents(const Url &, Error *error, QString *, const Progress &) {
    setError(error);
    return {};
}

bool KTNSFileManager::doFetchContents(
    const Url &url, const QString &toFile, Error *error, const Progress &progress) {
    const MappedFile contents = doContents(url, error, nullptr, progress);
    DiskFile file;
    return !contents.isNull() && file.open(toFile, DiskFile::Mode::Writing, error) &&
           file.writeAt(0, contents.view(), error);
}

bool KTNSFileManager::doSetAttributes(const QVariantMap &, const Url &, Error *error, const Progress &) {
    return setError(error);
}

bool KTNSFileManager::doFileExists(const Url &url, Error *error, const Progress &progress) {
    return !doAttributesOfItem(url, error, progress).isEmpty();
}

QVariantMap KTNSFileManager::doAttributesOfFileSystem(const Url &, Error *error, const Progress &) {
    setError(error);
    return {};
}
