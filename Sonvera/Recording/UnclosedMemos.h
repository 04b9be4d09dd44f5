#pragma once

#include "SonveraShared/Model/RecordingList.h"

/// Memos that something was recorded into since they were opened. What is to come of them when they are
/// closed comes at the next start if the program ends before. Main thread only.
namespace UnclosedMemos {
void add(const Recording &recording);
void remove(const Recording &recording);
/// Tells which ones an earlier run has left, if there are any, once their takes are finished. They stay on
/// record until they are removed.
void find(
    const RecordingList::Pointer &list, const std::function<void(const QList<Recording::Pointer> &)> &tell);
} // namespace UnclosedMemos
