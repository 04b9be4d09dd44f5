#include "Sonvera/Recording/UnclosedMemos.h"

#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Coordinator/GoneMemos.h"
#include "Sonvera/Coordinator/RecordingTake.h"

#include <QHash>

namespace {
WorkNotes notes() {
    return WorkNotes(u"Unclosed Memos"_s);
}

/// How often this run has added each memo: one may be recorded into again while it is sent.
QHash<QString, int> &ownUids() {
    static QHash<QString, int> uids;
    return uids;
}

void removeOnce(const QString &uid) {
    if (--ownUids()[uid] > 0)
        return;
    ownUids().remove(uid);
    WorkNotes::queue()->async([uid] { notes().remove(uid); });
}
} // namespace

void UnclosedMemos::add(const Recording &recording) {
    if (++ownUids()[recording.uid()] == 1)
        WorkNotes::queue()->async(
            [uid = recording.uid()] { notes().write(uid, {}, WorkNotes::Outlives::PowerLoss); });
}

void UnclosedMemos::remove(const Recording &recording, const KTNSProgress::Pointer &sending) {
    if (!sending)
        return removeOnce(recording.uid());
    // Nobody else may hold it.
    sending->addProgressListeningBlock([uid = recording.uid(), sending](const auto &) {
        MainLoop::shared().post([uid] { removeOnce(uid); });
    });
}

void UnclosedMemos::find(
    const RecordingList::Pointer &list, const std::function<void(const QList<Recording::Pointer> &)> &tell) {
    DispatchQueue::global()->async([list, tell] {
        TakeNotes::waitForAll();
        if (!list->knowsItsRecordings())
            return;
        QStringList uids;
        WorkNotes::queue()->sync([&] { uids = notes().keys(); });
        MainLoop::shared().post([list, tell, uids] {
            QList<Recording::Pointer> memos;
            for (const QString &uid : uids) {
                if (ownUids().contains(uid))
                    continue;
                // A scan may still find it.
                if (const auto memo = list->recordingForUid(uid))
                    memos << memo;
            }
            if (!memos.isEmpty())
                tell(memos);
        });
    });
}

void UnclosedMemos::dropUnknown(const RecordingList::Pointer &list) {
    findGoneMemos(list, [](const auto &isGone) {
        for (const QString &uid : notes().keys())
            if (isGone(uid))
                notes().remove(uid);
    });
}
