#pragma once

#include "Platform/Kernel/Object.h"
#include "Platform/Network/HttpTransfer.h"

#include <QList>

/// What a call of the service fails with, unless the way there has failed: the answer's HTTP status, or one
/// of the following.
inline const QString BoxClientErrorDomain = u"com.vexmora.Sonvera2.Box"_s;
namespace BoxClientError {
inline constexpr int
    /// A status that the service isn't known to answer with.
    UnknownStatus = 999,
    AnswerIsNoJSON = 10000, AnswerIsNoObject = 10002,
    /// The access token was refused; a copy of this call will tell the outcome.
    TokenRejectedAndReenqueued = 20000,
    /// The access token was refused; the caller may make the call again.
    TokenRejected = 20001,
    /// The access token was refused again, or there is no other.
    TokenRejectedAgain = 20002;
} // namespace BoxClientError
/// In the user info of such errors: the service's own words, as a map.
inline const QString BoxClientJSONErrorResponseKey = u"BoxClientJSONErrorResponse"_s;

/// One call of the service, made once. A queue starts it when all that it depends on has finished. May be
/// used from any thread.
///
/// It ends with one call of its blocks, on a background thread, whatever becomes of it. None of its locks is
/// held then.
class BoxAPIOperation : public Object {
public:
    enum class State { Ready, Executing, Finished };

    /// Returns at once.
    void start();
    /// Also while it waits: it then no longer waits for anything.
    virtual void cancel();
    bool isCancelled() const;
    /// Not ended yet, and with nothing to wait for.
    bool isReady() const;
    bool isFinished() const { return state() == State::Finished; }

    /// Not for one that has been started.
    void addDependency(const std::shared_ptr<BoxAPIOperation> &operation);
    /// Called when isReady() or isFinished() may have changed. Its queue sets it.
    void setStateHandler(const std::function<void()> &handler);

protected:
    /// The request, which answers by complete(). Null, with an error, where there can't be any.
    virtual std::shared_ptr<HttpTransfer> makeTransfer(Error *error) = 0;
    /// Tells the caller.
    virtual void performCompletionCallback(const Error &error) = 0;
    void complete(const Error &error);

private:
    State state() const;
    void tellState() const;

    // Guarded by the monitor.
    State m_state = State::Ready;
    bool m_isCancelled = false;
    std::shared_ptr<HttpTransfer> m_transfer;
    std::function<void()> m_stateHandler;
    QList<std::shared_ptr<BoxAPIOperation>> m_dependencies;
    QList<std::weak_ptr<BoxAPIOperation>> m_dependents;
};
