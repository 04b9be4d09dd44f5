#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Watch/ParentApplicationManager.h"
#include "SonveraShared/Model/Files/GroupContainerManager.h"

#include <QCryptographicHash>
#include <QFile>

namespace {
/// The memo database as it is now, in a file that nobody else changes.
struct Snapshot {
    /// Null when there is no database, or none that can be read.
    Url file;
    /// Another one for other contents.
    QString tag;
};

Snapshot makeSnapshot(Error *error) {
    const Url database = GroupContainerManager::databaseURL();
    if (!KT_fileExistsAtURL(database))
        return {};
    const Url copy = KT_sharedTemporaryFileURLWithName(database.lastPathComponent());
    QCryptographicHash hash(QCryptographicHash::Sha1);
    QFile file(copy.path());
    if (RecordingDatabase::writeSnapshot(database.path(), copy.path(), error)) {
        if (file.open(QFile::ReadOnly) && hash.addData(&file))
            return {copy, QString::fromLatin1(hash.result().toHex())};
        fail(error, Error::cocoa(CocoaError::FileReadUnknown, copy.path()));
    }
    KT_removeTemporaryFileURL(copy);
    return {};
}
} // namespace

void ParentApplicationManager::executeFileSyncCommand(const QVariantMap &message, const Reply &reply) {
    // The application there has been opened: now it hears what it has missed.
    importInbox();
    const QString knownTag = message.value(ParentApplicationManagerParametersKey).toString();
    m_snapshots->async([weak = std::weak_ptr(sharedFrom(this)), knownTag, reply] {
        Error error;
        const auto snapshot = makeSnapshot(&error);
        MainLoop::shared().post([weak, snapshot, knownTag, error, reply] {
            const auto self = weak.lock();
            const bool isSent = self && snapshot.file && snapshot.tag != knownTag &&
                                self->sendDatabase(snapshot.file, snapshot.tag);
            if (!isSent)
                KT_removeTemporaryFileURL(snapshot.file);
            if (!self)
                return;
            self->sendSettingsUpdateForModifiedKeys({}, true);
            if (error)
                logger()->errorWithError(error);
            if (reply)
                reply(error ? QVariantMap{{ParentApplicationManagerErrorKey, error.localizedDescription()}}
                            : QVariantMap{{ParentApplicationManagerParametersKey, isSent}});
        });
    });
}

bool ParentApplicationManager::sendDatabase(const Url &snapshot, const QString &tag) {
    const auto session = wcsession();
    if (!session)
        return false;
    for (const auto &transfer : session->outstandingFileTransfers()) {
        if (transfer->isTransferring())
            return false;
        if (transfer->userInfo().contains(ParentApplicationManagerDatabaseTagKey))
            transfer->cancel();
    }
    session->transferFile(snapshot, {{ParentApplicationManagerDatabaseTagKey, tag}});
    return true;
}
