#include "Sonvera/Recording/UnclosedMemos.h"

#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"

#include <QSet>

namespace {
WorkNotes notes() {
    return WorkNotes(u"Unclosed Memos"_s);
}

QSet<QString> &ownUids() {
    static QSet<QString> uids;
    return uids;
}
} // namespace

void UnclosedMemos::add(const Recording &recording) {
    ownUids().insert(recording.uid());
    WorkNotes::queue()->async(
        [uid = recording.uid()] { notes().write(uid, {}, WorkNotes::Outlives::PowerLoss); });
}

void UnclosedMemos::remove(const Recording &recording) {
    ownUids().remove(recording.uid());
    WorkNotes::queue()->async([uid = recording.uid()] { notes().remove(uid); });
}

void UnclosedMemos::find(
    const RecordingList::Pointer &list, const std::function<void(const QList<Recording::Pointer> &)> &tell) {
    // Takes are finished there before.
    WorkNotes::queue()->async([list, tell] {
        if (!list->knowsItsRecordings())
            return;
        MainLoop::shared().post([list, tell, uids = notes().keys()] {
            QList<Recording::Pointer> memos;
            for (const QString &uid : uids) {
                if (ownUids().contains(uid))
                    continue;
                if (const auto memo = list->recordingForUid(uid))
                    memos << memo;
                else
                    WorkNotes::queue()->async([uid] { notes().remove(uid); });
            }
            if (!memos.isEmpty())
                tell(memos);
        });
    });
}
