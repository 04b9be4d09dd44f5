#include "Platform/Kernel/MainLoop.h"

#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Exception.h"
#include "Platform/Kernel/ThreadPool.h"

#include <QCoreApplication>
#include <QPointer>
#include <QSocketNotifier>
#include <QTimer>

#include <cmath>
#include <deque>
#include <exception>
#include <map>

#include <poll.h>
#include <sys/eventfd.h>
#include <time.h>
#include <unistd.h>

namespace {

// Moments and delays are whole nanoseconds of uptime, so that 0.1 s three times is 0.3 s.
constexpr qint64 second = 1'000'000'000;
constexpr qint64 manualStart = 1000 * second;

qint64 nanoseconds(double seconds) {
    return std::llround(std::clamp(std::isnan(seconds) ? 0.0 : seconds, 0.0, 1e9) * double(second));
}

qint64 readClock(clockid_t clock) {
    timespec time;
    clock_gettime(clock, &time);
    return time.tv_sec * second + time.tv_nsec;
}

/// When a timer is due, and a number that keeps those of one moment in order.
using Due = std::pair<qint64, quint64>;

} // namespace

struct Timer::State {
    std::function<void()> call;
    qint64 interval = 0; // 0 for a single call.
    Due due;
    std::atomic<bool> valid = true;
};

struct MainLoop::Private {
    std::mutex mutex;
    // The event descriptor is readable exactly while the inbox holds something: a nested loop sees what is
    // left.
    std::deque<std::function<void()>> inbox;
    int event = eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
    std::map<Due, std::shared_ptr<Timer::State>> timers;
    quint64 timerCount = 0;

    std::condition_variable clockMoved;
    std::atomic<bool> isManual = false;
    std::atomic<qint64> manualUptime = manualStart;
    std::atomic<double> manualEpoch = 0; // The wall clock at manualStart.

    // Only used on the main thread.
    QPointer<QSocketNotifier> notifier;
    QPointer<QTimer> alarm;
    std::atomic<bool> isQuitting = false;
    int exitCode = 0;

    qint64 uptime() const { return isManual ? manualUptime.load() : readClock(CLOCK_MONOTONIC); }

    // The mutex is held.
    void enqueue(std::function<void()> call) {
        if (inbox.empty())
            eventfd_write(event, 1);
        inbox.push_back(std::move(call));
    }

    void schedule(const std::shared_ptr<Timer::State> &state, qint64 moment) {
        state->due = {moment, ++timerCount};
        timers.emplace(state->due, state);
    }

    Timer start(qint64 delay, qint64 interval, std::function<void()> call);

    // The mutex is held. What is already waiting keeps the time it has left.
    void shiftTimers(qint64 shift) {
        std::map<Due, std::shared_ptr<Timer::State>> shifted;
        for (auto &[due, state] : timers) {
            state->due.first += shift;
            shifted.emplace(state->due, state);
        }
        timers = std::move(shifted);
    }

    // The mutex is held. Timers become calls in the inbox, where they can still be invalidated.
    void enqueueDueTimers(qint64 moment) {
        while (!timers.empty() && timers.begin()->first.first <= moment) {
            auto state = timers.begin()->second;
            timers.erase(timers.begin());
            enqueue([this, state, moment] { fire(state, moment); });
        }
    }

    void fire(const std::shared_ptr<Timer::State> &state, qint64 moment) {
        if (!state->valid)
            return;
        if (state->interval == 0) {
            state->valid = false;
            auto call = std::exchange(state->call, nullptr);
            call();
            return;
        }
        {
            // Beats that were missed are left out.
            std::lock_guard lock(mutex);
            const qint64 missed = (moment - state->due.first) / state->interval;
            schedule(state, state->due.first + (missed + 1) * state->interval);
        }
        state->call();
    }

    std::function<void()> next() {
        std::lock_guard lock(mutex);
        if (inbox.empty())
            return nullptr;
        auto call = std::move(inbox.front());
        inbox.pop_front();
        if (inbox.empty()) {
            eventfd_t count;
            eventfd_read(event, &count);
        }
        return call;
    }

    /// Runs what is there now; what these calls add waits for the next time, so that Qt gets its turn.
    void pump() {
        size_t count;
        {
            std::lock_guard lock(mutex);
            enqueueDueTimers(uptime());
            count = inbox.size();
        }
        setAlarm();
        for (; count > 0; --count) {
            auto call = next();
            if (!call)
                break;
            try {
                call();
            } catch (const Exception &exception) {
                noteCaughtException(exception, u"A call of the main loop"_s);
            }
        }
        setAlarm();
    }

    /// Milliseconds until the next timer, rounded up; -1 if there is none.
    int timeout() {
        std::lock_guard lock(mutex);
        if (timers.empty() || isManual)
            return -1;
        const qint64 left = timers.begin()->first.first - readClock(CLOCK_MONOTONIC);
        return int(std::clamp<qint64>((left + 999'999) / 1'000'000, 0, 3'600'000));
    }

    void setAlarm() {
        if (!attach())
            return;
        const int milliseconds = timeout();
        if (milliseconds < 0)
            alarm->stop();
        else
            alarm->start(milliseconds);
    }

    /// Hangs this loop into Qt's, once there is one. Answers whether there is.
    bool attach() {
        if (notifier)
            return true;
        auto *application = QCoreApplication::instance();
        if (!application)
            return false;
        notifier = new QSocketNotifier(event, QSocketNotifier::Read, application);
        alarm = new QTimer(application);
        alarm->setSingleShot(true);
        alarm->setTimerType(Qt::PreciseTimer);
        QObject::connect(notifier, &QSocketNotifier::activated, notifier, [this] { pump(); });
        QObject::connect(alarm, &QTimer::timeout, alarm, [this] { pump(); });
        return true;
    }

    /// Waits for something to do, `milliseconds` at most; -1 for no limit.
    void wait(int milliseconds) {
        const int next = timeout();
        if (next >= 0 && (milliseconds < 0 || next < milliseconds))
            milliseconds = next;
        pollfd descriptor{event, POLLIN, 0};
        poll(&descriptor, 1, milliseconds);
    }
};

Timer &Timer::operator=(Timer &&other) noexcept {
    if (this != &other) {
        invalidate();
        m_state = std::move(other.m_state);
    }
    return *this;
}

void Timer::invalidate() {
    auto state = std::exchange(m_state, nullptr);
    if (!state)
        return;
    state->valid = false;
    auto &loop = *MainLoop::shared().d;
    std::lock_guard lock(loop.mutex);
    auto found = loop.timers.find(state->due);
    if (found != loop.timers.end() && found->second == state)
        loop.timers.erase(found);
}

Timer MainLoop::Private::start(qint64 delay, qint64 interval, std::function<void()> call) {
    auto state = std::make_shared<Timer::State>();
    state->call = std::move(call);
    state->interval = interval;
    bool isNext;
    {
        std::lock_guard lock(mutex);
        schedule(state, uptime() + delay);
        isNext = timers.begin()->second == state;
    }
    if (isNext) {
        if (MainLoop::shared().isMainThread())
            setAlarm();
        else
            MainLoop::shared().post([] {}); // The main thread then waits for the new moment.
    }
    Timer timer;
    timer.m_state = std::move(state);
    return timer;
}

bool Timer::isValid() const {
    return m_state && m_state->valid;
}

MainLoop::MainLoop()
    : d(std::make_unique<Private>()) {}
MainLoop::~MainLoop() = default;

MainLoop &MainLoop::shared() {
    // Never destroyed: threads of the pool may still use it while the program ends.
    static MainLoop &loop = *new MainLoop;
    return loop;
}

bool MainLoop::isMainThread() const {
    static thread_local const bool isMain = gettid() == getpid();
    return isMain;
}

void MainLoop::runNow(const std::function<void()> &call) {
    if (isMainThread()) {
        call();
        return;
    }
    std::exception_ptr failure;
    Semaphore done;
    post([&] {
        try {
            call();
        } catch (...) {
            failure = std::current_exception();
        }
        done.signal();
    });
    done.wait();
    if (failure)
        std::rethrow_exception(failure);
}

void MainLoop::post(std::function<void()> call) {
    {
        std::lock_guard lock(d->mutex);
        d->enqueue(std::move(call));
    }
    if (isMainThread())
        d->attach();
}

Timer MainLoop::after(double seconds, std::function<void()> call) {
    return d->start(nanoseconds(seconds), 0, std::move(call));
}

Timer MainLoop::repeat(double seconds, std::function<void()> call) {
    const qint64 interval = std::max<qint64>(nanoseconds(seconds), 100'000);
    return d->start(interval, interval, std::move(call));
}

Date MainLoop::now() const {
    if (d->isManual)
        return Date(d->manualEpoch + double(d->manualUptime - manualStart) / double(second));
    return Date::since1970(double(readClock(CLOCK_REALTIME)) / double(second));
}

double MainLoop::uptime() const {
    return double(d->uptime()) / double(second);
}

void MainLoop::sleep(double seconds) {
    std::unique_lock lock(d->mutex);
    const qint64 end = d->uptime() + nanoseconds(seconds);
    const bool isManual = d->isManual; // A change of clocks ends the sleep.
    for (qint64 left = end - d->uptime(); left > 0 && d->isManual == isManual; left = end - d->uptime()) {
        if (isManual)
            d->clockMoved.wait(lock);
        else
            d->clockMoved.wait_for(lock, std::chrono::nanoseconds(left));
    }
}

int MainLoop::run() {
    d->setAlarm();
    // The program's end follows.
    const auto end = [](int code) {
        ThreadPool::shared().exitWith(code);
        return code;
    };
    if (auto *application = QCoreApplication::instance())
        return end(application->exec());
    d->isQuitting = false;
    while (!d->isQuitting) {
        d->pump();
        if (!d->isQuitting)
            d->wait(-1);
    }
    return end(d->exitCode);
}

void MainLoop::quit(int code) {
    post([this, code] {
        d->exitCode = code;
        d->isQuitting = true;
        QCoreApplication::exit(code);
    });
}

bool MainLoop::runUntil(const std::function<bool()> &condition, double seconds) {
    const qint64 end = readClock(CLOCK_MONOTONIC) + nanoseconds(seconds);
    for (;;) {
        runPending();
        if (condition())
            return true;
        const qint64 left = end - readClock(CLOCK_MONOTONIC);
        if (left <= 0)
            return false;
        // The condition may come true without a call here, and Qt may have something to do.
        d->wait(int(std::clamp<qint64>(left / 1'000'000, 1, 5)));
    }
}

void MainLoop::runPending() {
    d->pump();
    if (QCoreApplication::instance())
        QCoreApplication::processEvents();
}

void MainLoop::useManualClock(Date now) {
    std::lock_guard lock(d->mutex);
    d->shiftTimers(manualStart - d->uptime());
    d->manualEpoch = now.secondsSince2001();
    d->manualUptime = manualStart;
    d->isManual = true;
    d->clockMoved.notify_all();
}

void MainLoop::useSystemClock() {
    {
        std::lock_guard lock(d->mutex);
        if (!d->isManual)
            return;
        d->shiftTimers(readClock(CLOCK_MONOTONIC) - d->manualUptime);
        d->isManual = false;
        d->clockMoved.notify_all();
    }
    d->setAlarm();
}

void MainLoop::advance(double seconds) {
    const qint64 end = d->manualUptime + nanoseconds(seconds);
    auto runAll = [this] {
        for (;;) {
            runPending();
            std::lock_guard lock(d->mutex);
            if (d->inbox.empty())
                return;
        }
    };
    runAll();
    for (;;) {
        {
            std::lock_guard lock(d->mutex);
            const bool isTimerDue = !d->timers.empty() && d->timers.begin()->first.first <= end;
            d->manualUptime =
                std::max(d->manualUptime.load(), isTimerDue ? d->timers.begin()->first.first : end);
            d->clockMoved.notify_all();
            if (!isTimerDue)
                return;
        }
        runAll();
    }
}
