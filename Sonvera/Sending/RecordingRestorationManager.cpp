#include "Sonvera/Sending/RecordingRestorationManager.h"

#include "Sonvera/Sending/PendingSends.h"

void RecordingRestorationManager::registerForList(const RecordingList::Pointer &list) {
    setFactory([list] { return make<RecordingRestorationManager>(list); });
}

bool RecordingRestorationManager::init(const QString &sessionIdentifier, const Handler &completionHandler) {
    if (!KTNSURLSessionRestorationManager::init(sessionIdentifier, completionHandler))
        return false;
    const QString name = originalLocalURL().lastPathComponent();
    if (type() != BackgroundTransfer::Upload || name.isEmpty())
        return true;
    for (const PendingSends::Entry &entry : PendingSends::all())
        if (entry.copyName == name) {
            PendingSends::keepCopy(name);
            if (const auto memo = m_list->recordingForUid(entry.memo))
                memo->setUploadProgress(progress());
        }
    return true;
}
