#include "Platform/Kernel/CloudContainer.h"

#include <mutex>

namespace {
std::mutex mutex;
std::shared_ptr<CloudContainer> current;
} // namespace

std::shared_ptr<CloudContainer> CloudContainer::shared() {
    const std::lock_guard lock(mutex);
    return current;
}

void CloudContainer::setShared(const std::shared_ptr<CloudContainer> &container) {
    const std::lock_guard lock(mutex);
    current = container;
}
