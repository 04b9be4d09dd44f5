#include "InHouseLibrary/Storage/Remote/CloudAccounts.h"

#include <mutex>

namespace {
struct Shared {
    std::mutex mutex;
    std::shared_ptr<CloudAccounts> accounts;
};

Shared &theShared() {
    static Shared shared;
    return shared;
}
} // namespace

std::shared_ptr<CloudAccounts> CloudAccounts::shared() {
    const std::lock_guard lock(theShared().mutex);
    return theShared().accounts;
}

void CloudAccounts::setShared(const std::shared_ptr<CloudAccounts> &accounts) {
    const std::lock_guard lock(theShared().mutex);
    theShared().accounts = accounts;
}
