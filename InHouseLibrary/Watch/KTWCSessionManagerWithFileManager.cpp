/*
 * Asks the paired device to work on its files, sends it files and listings, and lists the
 * transfers that are still outstanding. File requests go through request(), which passes a command
 * to the session manager, lets a block judge the reply on the file operation queue and then ends
 * the progress. Contents take a second path: the answer to the command can only report failure,
 * and the file itself reaches handOutFile(), so waiting requests are kept in m_fileRequests by
 * path. That table is shared between threads and touched only under the monitor. The session
 * manager is dereferenced unchecked, so init() has to come before any of this.
 */
#include "InHouseLibrary/Watch/KTWCSessionManagerWithFileManager.h"

#include "InHouseLibrary/Foundation/Files/KTNSFileAttributes.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Watch/KTWCFileManager.h"
#include "InHouseLibrary/Watch/KTWCSessionManagerWithFileManagerProgress.h"
#include "InHouseLibrary/Watch/ProgressSteps.h"
#include "Platform/Kernel/Paths.h"
#include "Platform/Kernel/Values.h"

using Files = KTWCSessionManagerWithFileManager;

namespace {
const QString &pathKey = KTWCSessionManagerWithFileManagerPathKey;
const QString &sourceKey = KTWCSessionManagerWithFileManagerSourceKey;
const QString &destinationKey = KTWCSessionManagerWithFileManagerDestinationKey;
const QString &attributesKey = KTWCSessionManagerWithFileManagerAttributesKey;

// Stands for a reply that came without an error but lacks what was asked for.
Error withoutAnswer() {
    return Error::url(UrlError::BadServerResponse);
}

QVariant listOf(const Files::AttributesList &items) {
    return QVariantList(items.cbegin(), items.cend());
}

// A value that isn't a list gives an empty result, so callers that must tell a missing list from
// an empty folder have to check the variant first.
Files::AttributesList attributesIn(const QVariant &list) {
    Files::AttributesList items;
    for (const QVariant &item : list.toList())
        items.append(item.toMap());
    return items;
}

// Works on its own copy of the attributes; a type or name that is already in them is replaced.
QVariantMap described(QVariantMap attributes, const QString &type, const QString &path) {
    attributes.insert(FileAttribute::type, type);
    attributes.insert(KTNSFileName, Paths::lastPathComponent(path));
    return attributes;
}
} // namespace

Files::Pointer Files::sharedManager() {
    static const Pointer manager = make<KTWCSessionManagerWithFileManager>();
    return manager;
}

void Files::init(const KTWCSessionManager::Pointer &sessionManager) {
    m_sessionManager = sessionManager ? sessionManager : KTWCSessionManager::sharedManager();
}

KTWCSessionManager::Pointer Files::sharedSessionManager() const {
    return m_sessionManager;
}

// The delegate is set first, so that whatever arrives on activation already finds it. The session
// manager holds it only weakly, so somebody else must keep this object alive.
void Files::activate() {
    m_sessionManager->setDelegate(sharedFrom(this));
    m_sessionManager->activate();
}

// Only the shared instance is paired with the default file manager; any other gets a new one bound
// to itself with each call.
std::shared_ptr<KTWCFileManager> Files::remoteFileManager() {
    const auto self = sharedFrom(this);
    return self == sharedManager() ? KTWCFileManager::defaultManager() : make<KTWCFileManager>(self);
}

// Requests

Files::Progress Files::request(const QString &command, const QVariantMap &parameters, const Answer &answer) {
    const Progress progress = KTNSProgress::progress();
    const Progress sent = m_sessionManager->sendCommand(
        command, parameters,
        [progress, answer](const QVariantMap &reply, const Error &reason) {
            // A copy, because the block may turn a formally successful reply into a failure, and
            // the progress must then end with that one.
            Error error = reason;
            if (answer)
                answer(reply, error);
            progress->setProgressFinishedWithError(error);
        },
        m_fileOperationQueue);
    progress->setCancelable(true);
    // Cancelling only passes the wish on. The progress ends in the reply block above, once the
    // cancelled command reports its error, so the answer block still runs.
    progress->setProgressProcessorBlock([sent](const auto &) { sent->cancel(); });
    return progress;
}

Files::Progress Files::sendCommand(const QString &command, const QVariantMap &parameters) {
    return request(command, parameters);
}

Files::Progress Files::moveRemoteFileAtPath(const QString &path, const QString &toPath) {
    return request(
        KTWCSessionManagerWithFileManagerCommandMove, {{sourceKey, path}, {destinationKey, toPath}});
}

Files::Progress Files::copyRemoteFileAtPath(const QString &path, const QString &toPath) {
    return request(
        KTWCSessionManagerWithFileManagerCommandCopy, {{sourceKey, path}, {destinationKey, toPath}});
}

Files::Progress Files::deleteRemoteFileAtPath(const QString &path) {
    return request(KTWCSessionManagerWithFileManagerCommandDelete, {{pathKey, path}});
}

Files::Progress Files::createRemoteFolderAtPath(const QString &path) {
    return request(KTWCSessionManagerWithFileManagerCommandCreateFolder, {{pathKey, path}});
}

Files::Progress Files::requestFileListForPath(
    const QString &path, const std::function<void(const AttributesList &, const Error &)> &withReply) {
    return request(KTWCSessionManagerWithFileManagerCommandFileListRequest, {{pathKey, path}},
        whileAlive(this, [withReply](Files &files, const QVariantMap &reply, Error &error) {
            // An empty list is a valid answer for an empty folder; a reply with no list at all
            // becomes an error. The error is a reference into request(), so setting it here also
            // fails the progress.
            const QVariant items = reply.value(attributesKey);
            if (!error && !isList(items))
                error = withoutAnswer();
            if (withReply)
                withReply(attributesIn(items), error);
            else if (!error)
                files.receiveListing(reply);
        }));
}

Files::Progress Files::requestAttributesForPath(
    const QString &path, const std::function<void(const QVariantMap &, const Error &)> &withReply) {
    return request(KTWCSessionManagerWithFileManagerCommandAttributesRequest, {{pathKey, path}},
        [withReply](const QVariantMap &reply, Error &error) {
            // Unlike a listing, empty attributes can't be valid: a reply of {} without an error
            // ends as a bad response.
            const QVariantMap attributes = reply.value(attributesKey).toMap();
            if (!error && attributes.isEmpty())
                error = withoutAnswer();
            withReply(attributes, error);
        });
}

// The file comes by itself, before the answer or after it.

Files::Progress Files::requestContentsForPath(const QString &path, const FileBlock &withReply) {
    const Progress progress = KTNSProgress::progress();
    {
        // Registered before the command is sent, since the file may arrive before the answer does.
        std::lock_guard lock(monitor());
        m_fileRequests[path].prepend({progress, withReply});
    }
    // A successful answer does nothing here: the request goes on waiting for its file, and its
    // progress ends in handOutFile().
    const Progress asked = request(KTWCSessionManagerWithFileManagerCommandContentsRequest, {{pathKey, path}},
        whileAlive(this, [path, progress](Files &files, const QVariantMap &, Error &error) {
            if (error)
                files.failFileRequest(path, progress, error);
        }));
    progress->setCancelable(true);
    progress->setProgressProcessorBlock(
        whileAlive(this, [path, asked](Files &files, const Progress &canceled) {
            // The cancelled command also reports an error, which leads to failFileRequest() as
            // well. Whichever call takes the request out first ends it, and the other finds
            // nothing, so the block runs once.
            asked->cancel();
            files.failFileRequest(path, canceled, Error::cocoa(CocoaError::UserCancelled, path));
        }));
    return progress;
}

// Taking requests out under the lock is what lets each be answered only once. With A and B waiting
// for a path and B's progress given, both are taken, A is put back and B is returned. Without a
// progress nothing counts as other, so both are returned and the path's entry is gone.
QList<Files::FileRequest> Files::takeFileRequests(const QString &path, const Progress &progress) {
    std::lock_guard lock(monitor());
    const auto isOther = [&](const FileRequest &request) { return progress && request.progress != progress; };
    QList<FileRequest> requests = m_fileRequests.take(path), others;
    std::copy_if(requests.cbegin(), requests.cend(), std::back_inserter(others), isOther);
    requests.removeIf(isOther);
    if (!others.isEmpty())
        m_fileRequests.insert(path, others);
    return requests;
}

// The blocks run after the lock has been released, so they may make new requests for the same
// path.
void Files::failFileRequest(const QString &path, const Progress &progress, const Error &error) {
    for (const FileRequest &request : takeFileRequests(path, progress)) {
        request.block({}, error);
        request.progress->setProgressFinishedWithError(error);
    }
}

// Each block may move its file away, so all but the last taker get a copy. With three requests and
// no delegate, two copies are made and the third block gets the original; with a delegate there
// are three copies, and the original is left for it. If copying fails, that request gets the error
// and the others still have their turn.
void Files::handOutFile(const Url &file, const QString &path) {
    const auto delegate = this->delegate();
    QList<FileRequest> requests = takeFileRequests(path);
    while (!requests.isEmpty()) {
        const FileRequest request = requests.takeFirst();
        Error error;
        // Whoever comes last may have the file itself.
        const Url own =
            delegate || !requests.isEmpty() ? KT_createTemporaryCopyOfFileAtURL(file, &error) : file;
        request.block(own, error);
        // The received file itself is not removed here, only the copies made above.
        if (own && own != file)
            KT_removeTemporaryFileURL(own);
        request.progress->setProgressFinishedWithError(error);
    }
    if (delegate)
        delegate->sessionManagerWithFileManagerReceivedFile(sharedFrom(this), file, path);
}

// Sending

Files::Progress Files::sendFileAtFileURL(
    const Url &file, const QString &toRemotePath, const QString &localPath) {
    QVariantMap metadata;
    const QVariant date = KT_attributesOfItemAtURL(file).value(FileAttribute::modificationDate);
    if (date.isValid())
        metadata.insert(attributesKey, QVariantMap{{FileAttribute::modificationDate, date}});
    // Null and empty differ here: only a null path counts as not given.
    if (!localPath.isNull())
        metadata.insert(sourceKey, localPath);
    if (toRemotePath.isNull())
        return m_sessionManager->transferFile(file, metadata);
    metadata.insert(destinationKey, toRemotePath);
    // The block is empty because the outcome is read from the progress. Passing one selects the
    // overload whose progress waits for the other side's reply, so a failure to store the file
    // there shows up in it; the call above ends with the delivery.
    return m_sessionManager->transferFile(
        file, metadata, [](const QVariantMap &, const Error &) {}, m_fileOperationQueue);
}

// The file keeps its name: "/a/b.txt" sent to "/docs" is to be stored as "/docs/b.txt".
Files::Progress Files::sendFileAtLocalPath(const QString &path, const QString &toRemoteDirectory) {
    return sendServedFile(
        path, Paths::appendingPathComponent(toRemoteDirectory, Paths::lastPathComponent(path)));
}

Files::Progress Files::sendFileAtLocalPath(const QString &path) {
    return sendServedFile(path, {});
}

// Asks for no answer, so the progress ends with the delivery and doesn't tell what the other side
// made of the listing.
Files::Progress Files::sendFileListUpdate(const AttributesList &items, const QString &forPath) {
    const QString path = forPath.isEmpty() ? u"/"_s : forPath;
    return m_sessionManager->sendBackgroundCommand(KTWCSessionManagerWithFileManagerCommandFileListUpdate,
        QVariantMap{{pathKey, path}, {attributesKey, listOf(items)}});
}

// Files come first, then folders; a false from the block ends the whole enumeration, not just the
// current loop.
void Files::enumerateOutstandingTransfersUsingBlock(
    const std::function<bool(const QString &, const QVariantMap &, const Progress &)> &block) const {
    const auto session = m_sessionManager->sharedSession();
    if (!session)
        return;
    const auto restored = &KTWCSessionManagerWithFileManagerProgress::progressRestoringTransfer;
    for (const auto &transfer : session->outstandingFileTransfers()) {
        const QVariantMap metadata = transfer->userInfo();
        const QString path = metadata.value(destinationKey).toString();
        // A file without a destination was sent as news and has no place there to report.
        if (path.isEmpty())
            continue;
        const auto progress = restored(transfer, path);
        // Ties the restored progress to that of the running transfer; the folders below have no
        // such step.
        showStep(progress, KTNSProgress::progressWithNSProgress(transfer->progress()));
        if (!block(path, described(metadata.value(attributesKey).toMap(), FileAttribute::typeRegular, path),
                progress))
            return;
    }
    for (const auto &transfer : session->outstandingUserInfoTransfers()) {
        const QVariantMap message = transfer->userInfo();
        const QString path =
            KTWCSessionManager::parametersFromSendInfo(message).toMap().value(pathKey).toString();
        // The order of the conditions matters: the block is called last, and only for a queued
        // folder creation with a path. Other queued commands are passed over, and only a false
        // from the block leads to the return.
        if (KTWCSessionManager::commandFromSendInfo(message) ==
                KTWCSessionManagerWithFileManagerCommandCreateFolder &&
            !path.isEmpty() &&
            !block(path, described({}, FileAttribute::typeDirectory, path), restored(transfer, path)))
            return;
    }
}

// What isn't about files is the delegate's.

void Files::sessionManagerProcessContext(const Manager &manager, const QVariantMap &context) {
    if (const auto delegate = this->delegate())
        delegate->sessionManagerProcessContext(manager, context);
}

bool Files::sessionManagerShouldProcessMessage(
    const Manager &manager, const QVariantMap &message, const WatchSession::Reply &reply) {
    const auto delegate = this->delegate();
    // Without a delegate the answer is true, which leaves the message to the session manager.
    return !delegate || delegate->sessionManagerShouldProcessMessage(manager, message, reply);
}

std::optional<QVariantMap> Files::sessionManagerTransferableUserDefaultsDictionary(const Manager &manager) {
    const auto delegate = this->delegate();
    // Without a delegate there is no dictionary, so the session manager falls back on its list of
    // keys.
    return delegate ? delegate->sessionManagerTransferableUserDefaultsDictionary(manager) : std::nullopt;
}

Error Files::sessionManagerCannotConnectError(const Manager &manager, const Error &error) {
    const auto delegate = this->delegate();
    return delegate ? delegate->sessionManagerCannotConnectError(manager, error) : error;
}
