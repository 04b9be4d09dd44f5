#include "SonveraShared/Model/Files/MemoWork.h"

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "Platform/Kernel/DispatchQueue.h"

const std::shared_ptr<DispatchQueue> &MemoWork::fileOperationQueue() {
    static const auto queue = DispatchQueue::concurrent(QStringLiteral("Memo files"));
    return queue;
}

const std::shared_ptr<KTNSLogger> &MemoWork::iCloudLogger() {
    static const auto logger = KTNSLogger::loggerForIdentifier(QStringLiteral("iCloud"));
    return logger;
}

const std::shared_ptr<KTNSLogger> &MemoWork::memosLogger() {
    static const auto logger = KTNSLogger::loggerForIdentifier(QStringLiteral("Memos"));
    return logger;
}
