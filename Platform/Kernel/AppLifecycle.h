#pragma once

#include "Platform/Kernel/Object.h"

/// Whether the application is in use. Observable key "state"; also posts the notifications below.
///
/// A minimised or hidden window or a locked session means inactive. Background comes only with system sleep
/// and on quitting, which runs inactive, background, terminate in this order. Changes happen on the main
/// thread. The application starts inactive.
class AppLifecycle : public Object {
public:
    enum class State { Active, Inactive, Background, Terminating };

    static const QString willResignActive, didEnterBackground, willEnterForeground, didBecomeActive,
        willTerminate;
    /// Sent on quitting, before all else. Background tasks that begin now are waited for.
    static const QString willQuit;
    /// Sent when the device runs short of memory.
    static const QString didReceiveMemoryWarning;

    static const std::shared_ptr<AppLifecycle> &shared();
    State state() const;
    /// Passes through the states between, each with its notification.
    void setState(State state);
    QVariant valueForKey(const QString &key) const override;

    /// Whether the screen is kept from sleeping. Observable key "idleTimerDisabled".
    bool isIdleTimerDisabled() const;
    void setIdleTimerDisabled(bool disabled);

    /// Work that should be done before the machine sleeps or the program ends. The expiration handler runs on
    /// the main thread when no more time is left. The answer ends the task; 0 is never given.
    qint64 beginBackgroundTask(const QString &name, std::function<void()> expirationHandler = {});
    void endBackgroundTask(qint64 task);
    /// Seconds left in the background; very large in the foreground.
    double backgroundTimeRemaining() const;
    /// How long tasks may go on once the background is reached; they expire then.
    void setBackgroundTime(double seconds);
    /// Calls once on the main thread, as soon as no task is running.
    void whenBackgroundTasksEnd(std::function<void()> call);
    /// On quitting: waits for running tasks, `seconds` at most, then expires the rest.
    void finishBackgroundTasks(double seconds);

    AppLifecycle();
    ~AppLifecycle() override;

private:
    struct Private;
    std::unique_ptr<Private> d;
};
