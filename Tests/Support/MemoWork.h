#pragma once

#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/RecordingList.h"

/// Waits for what memos and their lists do in the background, and runs what that leads to on the main thread.
inline void finishMemoWork() {
    for (int round = 0; round < 3; ++round) {
        RecordingList::listOperationQueue()->drain();
        MemoWork::fileOperationQueue()->drain();
        DispatchQueue::global()->drain();
        MainLoop::shared().runPending();
    }
}
