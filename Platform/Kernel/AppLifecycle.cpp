#include "Platform/Kernel/AppLifecycle.h"

#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/NotificationCenter.h"

#include <limits>
#include <map>

const QString AppLifecycle::willResignActive = u"ApplicationWillResignActive"_s;
const QString AppLifecycle::didEnterBackground = u"ApplicationDidEnterBackground"_s;
const QString AppLifecycle::willEnterForeground = u"ApplicationWillEnterForeground"_s;
const QString AppLifecycle::didBecomeActive = u"ApplicationDidBecomeActive"_s;
const QString AppLifecycle::willTerminate = u"ApplicationWillTerminate"_s;
const QString AppLifecycle::willQuit = u"ApplicationWillQuit"_s;
const QString AppLifecycle::didReceiveMemoryWarning = u"ApplicationDidReceiveMemoryWarning"_s;

namespace {
const QString idleTimerKey = u"idleTimerDisabled"_s;
}

struct AppLifecycle::Private {
    std::atomic<State> state = State::Inactive;
    std::atomic<bool> isIdleTimerDisabled = false;
    mutable std::mutex mutex;
    std::map<qint64, std::function<void()>> tasks; // With their expiration handlers.
    qint64 lastTask = 0;
    double backgroundTime = 30;
    double backgroundEnd = 0;
    QList<std::function<void()>> endCalls;
    Timer expiration;

    bool hasTasks() const {
        std::lock_guard lock(mutex);
        return !tasks.empty();
    }

    void expireTasks() {
        std::map<qint64, std::function<void()>> expired;
        {
            std::lock_guard lock(mutex);
            expired = tasks;
        }
        for (const auto &[task, handler] : expired) {
            if (handler)
                handler();
            end(task);
        }
    }

    void end(qint64 task) {
        std::function<void()> handler; // May hold the last pointer to something that ends tasks too.
        QList<std::function<void()>> calls;
        {
            std::lock_guard lock(mutex);
            auto found = tasks.find(task);
            if (found == tasks.end())
                return;
            handler = std::move(found->second);
            tasks.erase(found);
            if (tasks.empty())
                calls = std::exchange(endCalls, {});
        }
        for (const auto &call : std::as_const(calls))
            MainLoop::shared().post(call);
    }
};

AppLifecycle::AppLifecycle()
    : d(std::make_unique<Private>()) {}
AppLifecycle::~AppLifecycle() = default;

const std::shared_ptr<AppLifecycle> &AppLifecycle::shared() {
    static const auto &lifecycle = *new std::shared_ptr<AppLifecycle>(::make<AppLifecycle>());
    return lifecycle;
}

AppLifecycle::State AppLifecycle::state() const {
    return d->state;
}

void AppLifecycle::setState(State target) {
    const auto self = sharedFrom(this);
    const auto post = [&](const QString &name) { NotificationCenter::defaultCenter().post(name, self); };
    const auto enter = [&](State state) {
        ChangeScope change(this, u"state"_s);
        d->state = state;
    };
    // What is announced with "will" is told before the state changes, what is told with "did" after it.
    while (d->state < target) {
        switch (d->state) {
        case State::Active:
            post(willResignActive);
            enter(State::Inactive);
            break;
        case State::Inactive: {
            {
                std::lock_guard lock(d->mutex);
                d->backgroundEnd = MainLoop::shared().uptime() + d->backgroundTime;
            }
            enter(State::Background);
            d->expiration = MainLoop::shared().after(d->backgroundTime, [this] { d->expireTasks(); });
            post(didEnterBackground);
            break;
        }
        default:
            post(willTerminate);
            enter(State::Terminating);
        }
    }
    while (d->state > target && d->state != State::Terminating) {
        if (d->state == State::Background) {
            d->expiration.invalidate();
            post(willEnterForeground);
            enter(State::Inactive);
        } else {
            enter(State::Active);
            post(didBecomeActive);
        }
    }
}

QVariant AppLifecycle::valueForKey(const QString &key) const {
    if (key == u"state")
        return int(state());
    if (key == idleTimerKey)
        return isIdleTimerDisabled();
    return Object::valueForKey(key);
}

bool AppLifecycle::isIdleTimerDisabled() const {
    return d->isIdleTimerDisabled;
}

void AppLifecycle::setIdleTimerDisabled(bool disabled) {
    if (d->isIdleTimerDisabled == disabled)
        return;
    ChangeScope change(this, idleTimerKey);
    d->isIdleTimerDisabled = disabled;
}

qint64 AppLifecycle::beginBackgroundTask(const QString &, std::function<void()> expirationHandler) {
    std::lock_guard lock(d->mutex);
    d->tasks.emplace(++d->lastTask, std::move(expirationHandler));
    return d->lastTask;
}

void AppLifecycle::endBackgroundTask(qint64 task) {
    d->end(task);
}

double AppLifecycle::backgroundTimeRemaining() const {
    if (state() < State::Background)
        return std::numeric_limits<double>::max();
    std::lock_guard lock(d->mutex);
    return std::max(0.0, d->backgroundEnd - MainLoop::shared().uptime());
}

void AppLifecycle::setBackgroundTime(double seconds) {
    std::lock_guard lock(d->mutex);
    d->backgroundTime = seconds;
}

void AppLifecycle::whenBackgroundTasksEnd(std::function<void()> call) {
    std::lock_guard lock(d->mutex);
    if (d->tasks.empty())
        MainLoop::shared().post(std::move(call));
    else
        d->endCalls.append(std::move(call));
}

void AppLifecycle::finishBackgroundTasks(double seconds) {
    MainLoop::shared().runUntil([this] { return !d->hasTasks(); }, seconds);
    d->expireTasks();
}
