#pragma once

#include "Platform/Kernel/DispatchQueue.h"
#include "SonveraShared/Model/RecordingList.h"

/// For notes of unfinished work, which go with their memos: calls behind the scan that was asked for last, since
/// that may bring memos back, such as those of a damaged database. On a thread that may wait, and not at all
/// while the list isn't loaded.
inline void findGoneMemos(const RecordingList::Pointer &list,
    const std::function<void(const std::function<bool(const QString &uid)> &isGone)> &call) {
    RecordingList::listOperationQueue()->async([list, call] {
        DispatchQueue::global()->async([list, call] {
            if (list->knowsItsRecordings())
                call([&](const QString &uid) { return !list->recordingForUid(uid); });
        });
    });
}
