#pragma once

#include "Sonvera/ServiceClients/Box/BoxOperationQueue.h"

class BoxOAuth2Session;

/// Runs the calls of a client. While another access token is being fetched, those that haven't begun wait, so
/// that they take the new one.
class BoxAPIQueueManager : public Object {
public:
    /// Whose monitor guards the order of what is enqueued.
    void setOAuth2Session(const std::shared_ptr<BoxOAuth2Session> &session) { m_session = session; }
    void enqueueOperation(const std::shared_ptr<BoxAPIOperation> &operation);

protected:
    using Queue = std::shared_ptr<BoxOperationQueue>;
    static Queue makeQueue(int width) { return make<BoxOperationQueue>(width); }
    virtual QList<Queue> queues() const = 0;
    virtual Queue queueFor(const BoxAPIOperation &operation) const = 0;

private:
    std::weak_ptr<BoxOAuth2Session> m_session;
};

/// One call at a time.
class BoxSerialAPIQueueManager : public BoxAPIQueueManager {
protected:
    QList<Queue> queues() const override { return {m_globalQueue}; }
    Queue queueFor(const BoxAPIOperation &) const override { return m_globalQueue; }

private:
    const Queue m_globalQueue = makeQueue(1);
};

/// One call at a time about items, and files side by side.
class BoxParallelAPIQueueManager : public BoxAPIQueueManager {
protected:
    QList<Queue> queues() const override { return {m_globalQueue, m_downloadsQueue, m_uploadsQueue}; }
    Queue queueFor(const BoxAPIOperation &operation) const override;

private:
    static constexpr int mostTransfers = 10;
    const Queue m_globalQueue = makeQueue(1);
    const Queue m_downloadsQueue = makeQueue(mostTransfers);
    const Queue m_uploadsQueue = makeQueue(mostTransfers);
};
