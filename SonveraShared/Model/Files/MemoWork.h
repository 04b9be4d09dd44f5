#pragma once

#include <memory>

class DispatchQueue;
class KTNSLogger;

/// Where work with memos is done, and what tells of it.
namespace MemoWork {

/// For all work with memo files; several jobs run side by side.
const std::shared_ptr<DispatchQueue> &fileOperationQueue();
const std::shared_ptr<KTNSLogger> &iCloudLogger();
const std::shared_ptr<KTNSLogger> &memosLogger();

} // namespace MemoWork
