/*
 * Makes the queue and the two loggers on first use and hands out the same ones from then on; C++
 * makes each of these statics once, even when several threads ask together.
 */
#include "SonveraShared/Model/Files/MemoWork.h"

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "Platform/Kernel/DispatchQueue.h"

const std::shared_ptr<DispatchQueue> &MemoWork::fileOperationQueue() {
    static const auto queue = DispatchQueue::concurrent(u"Memo files"_s);
    return queue;
}

const std::shared_ptr<KTNSLogger> &MemoWork::iCloudLogger() {
    static const auto logger = KTNSLogger::loggerForIdentifier(u"iCloud"_s);
    return logger;
}

const std::shared_ptr<KTNSLogger> &MemoWork::memosLogger() {
    static const auto logger = KTNSLogger::loggerForIdentifier(u"Memos"_s);
    return logger;
}
