/*
 * Puts operations into queues and orders them around the fetching of tokens: a fetch holds back
 * the calls enqueued before it that haven't begun, and those enqueued after it while it is still
 * listed.
 */
#include "Sonvera/ServiceClients/Box/BoxAPIQueueManager.h"

#include "Sonvera/ServiceClients/Box/BoxAPIOAuth2ToJSONOperation.h"
#include "Sonvera/ServiceClients/Box/BoxOAuth2Session.h"
#include "Sonvera/ServiceClients/Box/BoxTransferOperations.h"

namespace {
bool fetchesToken(const BoxAPIOperation &operation) {
    return dynamic_cast<const BoxAPIOAuth2ToJSONOperation *>(&operation) != nullptr;
}
} // namespace

void BoxAPIQueueManager::enqueueOperation(const std::shared_ptr<BoxAPIOperation> &operation) {
    const auto session = m_session.lock();
    // Held from the search to the adding. Otherwise a call and a fetch enqueued at the same moment
    // could miss each other, and the call would start with the old token.
    const std::lock_guard lock(session ? session->monitor() : monitor());
    const bool isForToken = fetchesToken(*operation);
    for (const Queue &queue : queues())
        for (const auto &other : queue->operations()) {
            // For a call that is already executing this changes nothing, as isReady() looks at
            // dependencies only in the state Ready.
            if (isForToken && !fetchesToken(*other))
                other->addDependency(operation);
            if (!isForToken && fetchesToken(*other))
                operation->addDependency(other);
        }
    queueFor(*operation)->addOperation(operation);
}

BoxParallelAPIQueueManager::Queue BoxParallelAPIQueueManager::queueFor(
    const BoxAPIOperation &operation) const {
    if (dynamic_cast<const BoxAPIDataOperation *>(&operation))
        return m_downloadsQueue;
    return dynamic_cast<const BoxAPIUploadOperation *>(&operation) ? m_uploadsQueue : m_globalQueue;
}
