/*
 * Takes up an upload that was cut off and finds the memos it belongs to by the name of the file
 * being sent. Their rows then show its progress, and deleting one of them cancels it.
 */
#include "Sonvera/Sending/RecordingRestorationManager.h"

#include "SonveraShared/Model/Files/PendingSends.h"

void RecordingRestorationManager::registerForList(const RecordingList::Pointer &list) {
    setFactory([list] { return make<RecordingRestorationManager>(list); });
}

bool RecordingRestorationManager::init(const QString &sessionIdentifier, const Handler &completionHandler) {
    if (!KTNSURLSessionRestorationManager::init(sessionIdentifier, completionHandler))
        return false;
    const QString name = originalLocalURL().lastPathComponent();
    if (type() != BackgroundTransfer::Upload || name.isEmpty())
        return true;
    QList<PendingSends::Entry> entries = PendingSends::all();
    // Several entries can remain, as the memos of one archive share its copy's name.
    entries.removeIf([&](const PendingSends::Entry &entry) { return entry.copyName != name; });
    const auto hasGone = [&](const PendingSends::Entry &entry) {
        // While the list doesn't know its recordings, an absent memo doesn't count as gone; its
        // copy is then kept below without a row.
        return m_list->knowsItsRecordings() && !m_list->recordingForUid(entry.memo);
    };
    // MemoSending::resume() packs the others anew.
    if (std::ranges::any_of(entries, hasGone))
        return false;
    for (const PendingSends::Entry &entry : std::as_const(entries)) {
        PendingSends::keepCopy(name);
        const auto memo = m_list->recordingForUid(entry.memo);
        if (!memo)
            continue;
        memo->setUploadProgress(progress());
        m_deletions.push_back(memo->observe(
            Recording::deletedKey, [sending = progress()](const Change &) { sending->cancel(); }));
    }
    return true;
}
