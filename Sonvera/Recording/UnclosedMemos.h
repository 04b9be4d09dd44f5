#pragma once

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "SonveraShared/Model/RecordingList.h"

/// Memos that something was recorded into since they were opened. What is to come of them when they are
/// closed comes at the next start if the program ends before. Main thread only.
namespace UnclosedMemos {
void add(const Recording &recording);
/// For each time that it was added. While what has come of it goes on, it stays on record.
void remove(const Recording &recording, const KTNSProgress::Pointer &sending = nullptr);
/// Tells which ones an earlier run has left, if there are any, once their takes are finished. They stay on
/// record until they are removed.
void find(
    const RecordingList::Pointer &list, const std::function<void(const QList<Recording::Pointer> &)> &tell);
/// Those that aren't there any more. Any thread.
void dropUnknown(const RecordingList::Pointer &list);
} // namespace UnclosedMemos
