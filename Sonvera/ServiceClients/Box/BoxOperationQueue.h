#pragma once

#include "Sonvera/ServiceClients/Box/BoxAPIOperation.h"

/// Starts operations in their order, as soon as they are ready, and no more than a number at a time. Keeps
/// them until they have finished.
class BoxOperationQueue : public Object {
public:
    void init(int maxConcurrentOperationCount) { m_width = maxConcurrentOperationCount; }
    void addOperation(const std::shared_ptr<BoxAPIOperation> &operation);
    QList<std::shared_ptr<BoxAPIOperation>> operations() const;

private:
    void update();

    struct Entry {
        std::shared_ptr<BoxAPIOperation> operation;
        bool isStarted = false;
    };
    int m_width = 1;
    /// Guarded by the monitor.
    QList<Entry> m_entries;
};
