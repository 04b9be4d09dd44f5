#pragma once

#include "Platform/Kernel/Date.h"
#include "Platform/Kernel/Object.h"

#include <functional>
#include <memory>

/// Ends a delayed or repeated call when it goes; made by MainLoop. Empty ones do nothing.
/// Ending it on the main thread guarantees that the call doesn't come any more.
class Timer {
public:
    Timer() = default;
    Timer(Timer &&) noexcept = default;
    Timer &operator=(Timer &&other) noexcept;
    ~Timer() { invalidate(); }
    void invalidate();
    bool isValid() const;
    /// Lets the call come although nobody keeps the Timer.
    void release() { m_state.reset(); }

private:
    friend class MainLoop;
    struct State;
    std::shared_ptr<State> m_state;
};

/// The main thread's queue of calls, and every delay of the system.
///
/// All functions may be called from any thread; the calls come on the main thread, in order.
class MainLoop {
public:
    static MainLoop &shared();

    bool isMainThread() const;
    /// At once when called on the main thread; else posts and waits until it has run.
    void runNow(const std::function<void()> &call);
    void post(std::function<void()> call);
    [[nodiscard]] Timer after(double seconds, std::function<void()> call);
    [[nodiscard]] Timer repeat(double seconds, std::function<void()> call);

    /// The wall clock.
    Date now() const;
    /// Seconds that only grow, whatever is done to the wall clock; they stand still while the machine sleeps.
    double uptime() const;
    /// Blocks the calling thread until that much time has gone on this clock. Not for the main thread.
    void sleep(double seconds);

    /// Runs calls until quit(), inside Qt's loop where an application object exists.
    int run();
    void quit(int code = 0);
    /// Runs what is due until `condition` holds or `seconds` of real time have gone; answers whether it
    /// holds. For callers on the main thread that must wait for something which needs the main thread.
    bool runUntil(const std::function<bool()> &condition, double seconds);
    /// Runs what is due now, without waiting.
    void runPending();

    // Tests: time stands still until it is advanced. Every delay due on the way runs at its own moment.
    void useManualClock(Date now = Date(700000000));
    void useSystemClock();
    void advance(double seconds);

private:
    MainLoop();
    ~MainLoop();
    struct Private;
    std::unique_ptr<Private> d;
    friend class Timer;
};

/// Posts a call to the main thread that comes only if the object still lives then. Gets the object.
template <typename T, typename Call>
void onMainWhileAlive(T *object, Call call) {
    MainLoop::shared().post(whileAlive(object, std::move(call)));
}

/// For other threads to call: each time, the call is posted to the main thread, with copies of its arguments,
/// and comes only if the object still lives then. Gets the object first, as with whileAlive().
///
///     queue->async([show = postedWhileAlive(this, &Screen::show)] { show(search()); });
template <typename T, typename Call>
auto postedWhileAlive(T *object, Call call) {
    return [call = whileAlive(object, std::move(call))](const auto &...arguments) {
        MainLoop::shared().post([call, arguments...] { call(arguments...); });
    };
}
