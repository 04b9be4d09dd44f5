/*
 * Takes a call from Ready through Executing to Finished and tells its queue, and those that depend
 * on it, when they may go on. start() makes the transfer, whose end leads to complete(); a
 * cancelled call takes the same way out. The monitor guards the state, but is released before
 * handlers and blocks are called.
 */
#include "Sonvera/ServiceClients/Box/BoxAPIOperation.h"

#include <algorithm>

BoxAPIOperation::State BoxAPIOperation::state() const {
    const std::lock_guard lock(monitor());
    return m_state;
}

bool BoxAPIOperation::isCancelled() const {
    const std::lock_guard lock(monitor());
    return m_isCancelled;
}

bool BoxAPIOperation::isReady() const {
    QList<std::shared_ptr<BoxAPIOperation>> dependencies;
    {
        const std::lock_guard lock(monitor());
        // A cancelled call that hasn't begun is ready at once, whatever it depends on, so that
        // start() can end it with Cancelled.
        if (m_state != State::Ready || m_isCancelled)
            return m_state == State::Ready;
        dependencies = m_dependencies;
    }
    return std::all_of(dependencies.begin(), dependencies.end(),
        [](const auto &operation) { return operation->isFinished(); });
}

void BoxAPIOperation::addDependency(const std::shared_ptr<BoxAPIOperation> &operation) {
    {
        const std::lock_guard lock(monitor());
        m_dependencies.append(operation);
    }
    // The two monitors are taken one after the other, never together, so two operations can't
    // block each other.
    const std::lock_guard lock(operation->monitor());
    operation->m_dependents.append(std::weak_ptr(sharedFrom(this)));
}

void BoxAPIOperation::setStateHandler(const std::function<void()> &handler) {
    const std::lock_guard lock(monitor());
    m_stateHandler = handler;
}

void BoxAPIOperation::tellState() const {
    std::function<void()> handler;
    {
        const std::lock_guard lock(monitor());
        handler = m_stateHandler;
    }
    if (handler)
        handler();
}

void BoxAPIOperation::start() {
    {
        const std::lock_guard lock(monitor());
        if (m_state != State::Ready)
            return;
        m_state = State::Executing;
    }
    Error error;
    const auto transfer = isCancelled() ? nullptr : makeTransfer(&error);
    {
        const std::lock_guard lock(monitor());
        // A cancellation during makeTransfer() has found no m_transfer to cancel. Testing the flag
        // again under the lock keeps such a request from being sent.
        if (transfer && !m_isCancelled) {
            m_transfer = transfer;
            transfer->resume();
            return;
        }
    }
    complete(error ? error : Error::url(UrlError::Cancelled));
}

void BoxAPIOperation::cancel() {
    {
        const std::lock_guard lock(monitor());
        m_isCancelled = true;
        if (m_transfer)
            m_transfer->cancel();
    }
    tellState();
}

void BoxAPIOperation::complete(const Error &error) {
    // This comes before Finished is set, so that dependents can't start until the caller has taken
    // the result, such as a new login.
    performCompletionCallback(error);
    QList<std::weak_ptr<BoxAPIOperation>> dependents;
    {
        const std::lock_guard lock(monitor());
        m_state = State::Finished;
        m_transfer = nullptr;
        m_dependencies.clear();
        dependents = std::exchange(m_dependents, {});
    }
    tellState();
    for (const auto &dependent : std::as_const(dependents))
        if (const auto operation = dependent.lock())
            operation->tellState();
}
