/*
 * Serves files of the file manager to the other device, and takes in files and listings from it. A
 * path to be served or stored to is first turned into a URL under the base URL, or refused. The
 * file work then runs on the file operation queue, and its outcome goes to the reply block or to a
 * progress that was returned at once. Sending a file makes a local copy first, whose transfer then
 * drives that progress. Commands and files that aren't known here are offered to the delegate.
 */
#include "InHouseLibrary/Foundation/Files/KTNSFileAttributes.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerLocal.h"
#include "InHouseLibrary/Watch/KTWCSessionManagerWithFileManager.h"
#include "InHouseLibrary/Watch/ProgressSteps.h"
#include "Platform/Kernel/Paths.h"
#include "Platform/Kernel/SystemLog.h"
#include "Platform/Kernel/Values.h"

// What the other device may do with the files that are served here.

using Files = KTWCSessionManagerWithFileManager;

namespace {
const QString &pathKey = KTWCSessionManagerWithFileManagerPathKey;
const QString &attributesKey = KTWCSessionManagerWithFileManagerAttributesKey;

/// Also for what isn't served, so that nobody learns what is there.
Error refusal(const QString &path) {
    return Error::cocoa(CocoaError::FileReadNoPermission, path);
}
} // namespace

// Empty parts are dropped, so "/a//b" becomes a and b below the base URL, and both "" and "/" give
// the base URL itself. An empty URL means that the path must be refused.
Url Files::fileManagerURLForLocalPath(const QString &path) const {
    if (!m_fileManager || !m_fileManagerBaseURL)
        return {};
    Url url = m_fileManagerBaseURL;
    for (const QString &component : path.split('/', Qt::SkipEmptyParts)) {
        // Such components are refused, not resolved: "a/../b" gives nothing although it would end
        // inside the base folder.
        if (component == "." || component == "..")
            return {};
        url = url.appendingPathComponent(component);
    }
    // In a local store a link inside the served folder may lead out of it, so both places are
    // compared with their links resolved. For other stores local is null, and the test of it below
    // must come first, since place() dereferences it.
    const auto local = std::dynamic_pointer_cast<KTNSFileManagerLocal>(m_fileManager);
    const auto place = [&](const Url &item) {
        return Paths::resolvingSymlinks(local->localURLForURL(item).path());
    };
    return !local || Paths::isInside(place(url), place(m_fileManagerBaseURL)) ? url : Url();
}

// Answers true for unknown commands too: if the delegate doesn't take one, the error reply is sent
// from here.
bool Files::sessionManagerProcessCommand(
    const Manager &manager, const QString &command, const QVariant &parameters, const Reply &reply) {
    const QVariantMap values = parameters.toMap();
    const QString path = values.value(pathKey).toString();
    // Without a reply block the listing goes back as a command of its own. With one, the same
    // request passes on to the queue below and is answered there.
    if (command == KTWCSessionManagerWithFileManagerCommandFileListRequest && !reply) {
        sendFileListUpdateForLocalPath(path);
    } else if (command == KTWCSessionManagerWithFileManagerCommandFileListUpdate) {
        receiveListing(values);
        if (reply)
            reply({}, {});
    } else if (command == KTWCSessionManagerWithFileManagerCommandContentsRequest) {
        // The reply waits for the progress to stop. One that was completed gives an empty error,
        // and one that stopped without a reason counts as cancelled.
        sendFileAtLocalPath(path)->addProgressListeningBlock([reply](const Progress &ended) {
            if (reply)
                reply({}, failureOf(ended));
        });
    } else if (command == KTWCSessionManagerWithFileManagerCommandFileListRequest ||
               command == KTWCSessionManagerWithFileManagerCommandAttributesRequest ||
               command == KTWCSessionManagerWithFileManagerCommandCreateFolder ||
               command == KTWCSessionManagerWithFileManagerCommandDelete ||
               command == KTWCSessionManagerWithFileManagerCommandMove ||
               command == KTWCSessionManagerWithFileManagerCommandCopy) {
        // The block captures copies, because the references passed to this method may be gone when
        // the queue gets to it.
        m_fileOperationQueue->async(whileAlive(this, [command, values, reply](Files &files) {
            Error error;
            const QVariantMap answer = files.serve(command, values, &error);
            if (reply)
                reply(answer, error);
        }));
    } else {
        const auto delegate = this->delegate();
        if ((!delegate || !delegate->sessionManagerProcessCommand(manager, command, parameters, reply)) &&
            reply)
            reply({}, {KTWCSessionManagerWithFileManagerErrorDomain, 0, u"Command not found"_s});
    }
    return true;
}

// Called on the file operation queue. The error must not be null, since it is read here as well as
// written.
QVariantMap Files::serve(const QString &command, const QVariantMap &parameters, Error *error) {
    const QString path = parameters.value(pathKey).toString();
    const QString source = parameters.value(KTWCSessionManagerWithFileManagerSourceKey).toString();
    const QString destination = parameters.value(KTWCSessionManagerWithFileManagerDestinationKey).toString();
    const bool hasTwo = command == KTWCSessionManagerWithFileManagerCommandMove ||
                        command == KTWCSessionManagerWithFileManagerCommandCopy;
    const Url url = fileManagerURLForLocalPath(hasTwo ? source : path);
    // Commands with one path repeat its URL here, so that the check below covers both kinds.
    const Url toURL = hasTwo ? fileManagerURLForLocalPath(destination) : url;
    // The served folder itself stays where it is.
    const bool takesAway = command == KTWCSessionManagerWithFileManagerCommandMove ||
                           command == KTWCSessionManagerWithFileManagerCommandDelete;
    if (!url || !toURL || (takesAway && url == m_fileManagerBaseURL)) {
        fail(error, refusal(url ? destination : hasTwo ? source : path));
        return {};
    }
    if (command == KTWCSessionManagerWithFileManagerCommandFileListRequest)
        return listing(path, error);
    if (command == KTWCSessionManagerWithFileManagerCommandAttributesRequest) {
        // A missing file is reported as such only if the second lookup says so without an error of
        // its own. If that lookup fails as well, nothing is known about the file, and the first
        // error stays.
        const QVariantMap attributes = m_fileManager->attributesOfItemAtURL(url, error);
        // Whatever its store makes of it, what is missing is called so.
        if (Error reason; *error && !m_fileManager->fileExistsAtURL(url, &reason) && !reason)
            fail(error, Error::cocoa(CocoaError::FileNoSuchFile, path));
        return {{attributesKey, attributes}};
    }
    // From here on the answer is empty, and the error alone tells how it went. The last branch is
    // the copy command, as the caller lets no further command through.
    if (command == KTWCSessionManagerWithFileManagerCommandCreateFolder)
        m_fileManager->createDirectoryAtURL(url, true, {}, error);
    else if (command == KTWCSessionManagerWithFileManagerCommandDelete)
        m_fileManager->removeItemAtURL(url, error);
    else if (command == KTWCSessionManagerWithFileManagerCommandMove)
        m_fileManager->moveItemAtURL(url, toURL, error);
    else
        m_fileManager->copyItemAtURL(url, toURL, error);
    return {};
}

// Listings

QVariantMap Files::listing(const QString &path, Error *error) {
    AttributesList items;
    // Mapped here as well, because sendFileListUpdateForLocalPath() comes here without passing
    // serve().
    const Url url = fileManagerURLForLocalPath(path);
    if (!url) {
        fail(error, refusal(path));
        return {};
    }
    m_fileManager->contentsOfDirectoryAtURL(url, error, &items);
    // The map is filled even when reading the folder failed, so callers have to go by the error.
    return {{pathKey, path.isEmpty() ? u"/"_s : path},
        {attributesKey, QVariantList(items.cbegin(), items.cend())}};
}

// Without a delegate the listing is dropped, and the sender still gets its empty reply. Entries
// that aren't maps arrive as empty ones.
void Files::receiveListing(const QVariantMap &parameters) {
    const auto delegate = this->delegate();
    if (!delegate)
        return;
    AttributesList items;
    for (const QVariant &item : parameters.value(attributesKey).toList())
        items.append(item.toMap());
    delegate->sessionManagerWithFileManagerReceivedFileListUpdate(
        sharedFrom(this), items, parameters.value(pathKey).toString());
}

// The progress is returned before the listing exists. If that can't be made, the progress fails;
// otherwise it follows the background command to its end.
Files::Progress Files::sendFileListUpdateForLocalPath(const QString &path) {
    const Progress progress = KTNSProgress::progress();
    progress->setCancelable(true);
    m_fileOperationQueue->async(whileAlive(this, [path, progress](Files &files) {
        Error error;
        const QVariantMap update = files.listing(path, &error);
        if (error)
            progress->setProgressFailedWithError(error);
        else
            endWithStep(progress, files.m_sessionManager->sendBackgroundCommand(
                                      KTWCSessionManagerWithFileManagerCommandFileListUpdate, update));
    }));
    return progress;
}

// Files for the other device

Files::Progress Files::sendServedFile(const QString &path, const QString &toRemotePath) {
    // Checked before anything is queued, so a refused path comes back as a progress that has
    // already finished.
    const Url url = fileManagerURLForLocalPath(path);
    if (!url)
        return KTNSProgress::finishedProgressWithError(refusal(path));
    const Progress progress = KTNSProgress::progress();
    progress->setCancelable(true);
    m_fileOperationQueue->async(whileAlive(this, [=](Files &files) {
        Error error;
        const Progress copying = KTNSProgress::downloadingURLProgress(url);
        // While the copy is being made, a cancel goes to the copying. Then endWithStep() sets a
        // block that cancels the transfer, and its own check catches a cancel that came in
        // between.
        progress->setProgressProcessorBlock([copying](const auto &) { copying->cancel(); });
        if (const Url copy = files.copyOfServedFile(url, &error, copying))
            endWithStep(progress, files.sendFileAtFileURL(copy, toRemotePath, path));
        else
            progress->setProgressFailedWithError(error);
    }));
    return progress;
}

/// The copy is used again for as long as the file stays as it is.
Url Files::copyOfServedFile(const Url &url, Error *error, const Progress &progress) {
    // The delegate may forbid access to a file. If it gives no reason, the general refusal is
    // filled in, so that the caller doesn't report a failure with an empty error.
    const auto delegate = this->delegate();
    if (delegate && !delegate->sessionManagerWithFileManagerCanAccessFile(sharedFrom(this), url, error)) {
        if (!*error)
            fail(error, refusal(url.path()));
        return {};
    }
    const QVariantMap attributes = m_fileManager->attributesOfItemAtURL(url, error);
    if (attributes.isEmpty())
        return {};
    // Size and date together tell whether the file has stayed as it is. Where the store gives no
    // valid date, the copy is made anew.
    const QVariant date = attributes.value(FileAttribute::modificationDate);
    FileManager &files = FileManager::defaultManager();
    const QString copy = m_fileManager->tempPathForURL(url);
    const QVariantMap known = files.attributesOfItem(copy);
    if (known.value(FileAttribute::size) == attributes.value(FileAttribute::size) && date.isValid() &&
        known.value(FileAttribute::modificationDate) == date)
        return Url::fromFilePath(copy, false);

    QString made;
    if (m_fileManager->contentsAtURL(url, error, &made, progress).isNull())
        return {};
    // Gives the copy the date of the served file, for the comparison above to find next time. A
    // file of 2000 bytes from 10:00 gets a copy dated 10:00, however late it is made; once the
    // file is changed at 10:05, the dates differ and it is fetched again.
    files.setAttributes({{FileAttribute::modificationDate, date}}, made);
    // The contents may have been written right where the copy belongs; then there is nothing to
    // move.
    if (made == copy)
        return Url::fromFilePath(copy, false);
    // A copy that is still there at this point wasn't fit for use, so the new one takes its place.
    const bool isPlaced =
        files.fileExists(copy) ? files.replaceItem(copy, made, error) : files.moveItem(made, copy, error);
    return isPlaced ? Url::fromFilePath(copy, false) : Url();
}

// Files of the other device

bool Files::sessionManagerProcessFile(
    const Manager &manager, const Url &file, const QVariantMap &metadata, const Reply &reply) {
    // The metadata decides what becomes of the file: with a destination it is stored there, with a
    // source alone it is handed out, and with neither the delegate is asked. If both are given,
    // the destination wins.
    const QString destination = metadata.value(KTWCSessionManagerWithFileManagerDestinationKey).toString();
    const QString source = metadata.value(KTWCSessionManagerWithFileManagerSourceKey).toString();
    if (!destination.isEmpty()) {
        storeFile(file, destination, metadata.value(attributesKey).toMap(), reply);
        return true;
    }
    if (!source.isEmpty()) {
        handOutFile(file, source);
        if (reply)
            reply({}, {});
        return true;
    }
    const auto delegate = this->delegate();
    const bool isTaken = delegate && delegate->sessionManagerProcessFile(manager, file, metadata, reply);
    if (!isTaken)
        systemLog("KTLibrary: KTWCSessionManagerWithFileManager: No destination for received file");
    return isTaken;
}

void Files::storeFile(
    const Url &file, const QString &path, const QVariantMap &attributes, const Reply &reply) {
    Error error;
    // Done during this call and not in the queued block, which then works on the received file and
    // no longer on the one passed in.
    const Url received = KT_makeFileAtURLTemporary(file, &error);
    if (received)
        KT_setAttributes(attributes, received);
    m_fileOperationQueue->async(whileAlive(this, [=](Files &files) {
        // Starts with the error from above. If there is no received file, storing is skipped and
        // that error is logged and answered, unless the path is refused, which replaces it.
        Error reason = error;
        const Url url = files.fileManagerURLForLocalPath(path);
        if (!url) {
            reason = refusal(path);
        } else if (received) {
            const Url folder = url.deletingLastPathComponent();
            if (!files.m_fileManager->fileExistsAtURL(folder))
                files.m_fileManager->createDirectoryAtURL(folder, true);
            files.m_fileManager->createFileAtURL(url, received, attributes, &reason);
        }
        // The received file may be the only copy.
        if (reason)
            systemLog("KTLibrary: KTWCSessionManagerWithFileManager: Received file stays at %@: %@",
                received.path(), reason.localizedDescription());
        else
            KT_removeTemporaryFileURL(received);
        if (reply)
            reply({}, reason);
    }));
}
