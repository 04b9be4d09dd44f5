#include "Sonvera/ServiceClients/Box/BoxOperationQueue.h"

#include "Platform/Kernel/DispatchQueue.h"

#include <algorithm>

void BoxOperationQueue::addOperation(const std::shared_ptr<BoxAPIOperation> &operation) {
    operation->setStateHandler(whileAlive(this, &BoxOperationQueue::update));
    {
        const std::lock_guard lock(monitor());
        m_entries.append({operation});
    }
    update();
}

QList<std::shared_ptr<BoxAPIOperation>> BoxOperationQueue::operations() const {
    const std::lock_guard lock(monitor());
    QList<std::shared_ptr<BoxAPIOperation>> operations;
    for (const Entry &entry : m_entries)
        operations.append(entry.operation);
    return operations;
}

void BoxOperationQueue::update() {
    const std::lock_guard lock(monitor());
    m_entries.removeIf([](const Entry &entry) { return entry.operation->isFinished(); });
    auto running = std::ranges::count_if(m_entries, &Entry::isStarted);
    for (Entry &entry : m_entries) {
        // A cancelled one only has to end, which takes no place.
        if (entry.isStarted || (running >= m_width && !entry.operation->isCancelled()) ||
            !entry.operation->isReady())
            continue;
        entry.isStarted = true;
        ++running;
        DispatchQueue::global()->async([operation = entry.operation] { operation->start(); });
    }
}
