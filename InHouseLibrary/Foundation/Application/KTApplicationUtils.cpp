/*
 * Passes the application's life-cycle events on to handlers, slows long loops in the background
 * and reads the available memory. Each event has its own handler list, and the four lists sit with
 * the foreground flag in one object made at first use. Adding, removing and asking for the
 * foreground state all go through that object. Throttling keeps its state per thread and looks at
 * the flag to decide whether to sleep.
 */
#include "InHouseLibrary/Foundation/Application/KTApplicationUtils.h"

#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/NotificationCenter.h"

#include <QFile>

namespace {

/// The handlers of one event. It listens to the event for as long as the process lives.
class HandlerList {
public:
    explicit HandlerList(const QString &event, const std::function<void()> &before = {}) {
        // The observer keeps a bare pointer to this list, so the list must neither move nor be
        // destroyed while it observes.
        m_observation = NotificationCenter::defaultCenter().addObserver(
            event,
            [this, before](const Notification &) {
                // This comes before the handlers, so that one asking isApplicationForeground()
                // already gets the new answer.
                if (before)
                    before();
                run();
            },
            AppLifecycle::shared());
    }

    KTApplicationUtils::Token add(const KTApplicationUtils::Handler &handler) {
        std::lock_guard lock(m_mutex);
        // Each list counts its own tokens from 1. The same number can stand for another handler in
        // another list, so a token belongs to the remove function of its event.
        m_handlers.append({++m_lastToken, handler});
        return m_lastToken;
    }
    void remove(KTApplicationUtils::Token token) {
        // Locals end in reverse order, so the lock is released before this copy goes. A handler
        // may own an object whose destructor calls back into this list, which would otherwise lock
        // the same mutex twice.
        const auto before = handlers(); // What is removed ends after the lock.
        std::lock_guard lock(m_mutex);
        m_handlers.removeIf([&](const auto &entry) { return entry.first == token; });
    }

private:
    using Handlers = QList<std::pair<KTApplicationUtils::Token, KTApplicationUtils::Handler>>;

    Handlers handlers() const {
        std::lock_guard lock(m_mutex);
        return m_handlers;
    }
    void run() const {
        // Goes through a copy without holding the lock, so handlers can add and remove. One
        // removed meanwhile is still called in this round; one added waits for the next event.
        for (const auto &[token, handler] : handlers())
            handler();
    }

    mutable std::mutex m_mutex;
    Handlers m_handlers;
    KTApplicationUtils::Token m_lastToken = 0;
    Observation m_observation;
};

struct Lifecycle {
    // Read from the present state, since this object may be made long after launch. It stands
    // before the lists because their observers write to it.
    std::atomic<bool> isForeground = AppLifecycle::shared()->state() < AppLifecycle::State::Background;
    HandlerList willResignActive{AppLifecycle::willResignActive};
    HandlerList didBecomeActive{AppLifecycle::didBecomeActive};
    HandlerList didEnterBackground{AppLifecycle::didEnterBackground, [this] { isForeground = false; }};
    HandlerList willEnterForeground{AppLifecycle::willEnterForeground, [this] { isForeground = true; }};
};
Lifecycle &lifecycle() {
    static auto &lifecycle = *new Lifecycle;
    return lifecycle;
}

/// The throttled span of a thread.
struct Throttle {
    int depth = 0;
    double mark = 0; // Since when it has been working, as uptime; 0 when unknown.
};
thread_local Throttle throttle;

constexpr double longestWork = 180, shortestWork = 10;
// 45 parts of work to 55 of rest: work of 18 is followed by a rest of 22, and work of 180 or more
// by 220.
constexpr double restForWork = 0.55 / 0.45;

} // namespace

const std::shared_ptr<KTApplicationUtils> &KTApplicationUtils::sharedApplicationUtils() {
    static const auto &utils = *new std::shared_ptr<KTApplicationUtils>(::make<KTApplicationUtils>());
    return utils;
}

KTApplicationUtils::Token KTApplicationUtils::addApplicationWillResignActiveHandler(const Handler &handler) {
    return lifecycle().willResignActive.add(handler);
}
KTApplicationUtils::Token KTApplicationUtils::addApplicationDidBecomeActiveHandler(const Handler &handler) {
    return lifecycle().didBecomeActive.add(handler);
}
KTApplicationUtils::Token KTApplicationUtils::addApplicationDidEnterBackgroundHandler(
    const Handler &handler) {
    return lifecycle().didEnterBackground.add(handler);
}
KTApplicationUtils::Token KTApplicationUtils::addApplicationWillEnterForegroundHandler(
    const Handler &handler) {
    return lifecycle().willEnterForeground.add(handler);
}
void KTApplicationUtils::removeApplicationWillResignActiveHandler(Token token) {
    lifecycle().willResignActive.remove(token);
}
void KTApplicationUtils::removeApplicationDidBecomeActiveHandler(Token token) {
    lifecycle().didBecomeActive.remove(token);
}
void KTApplicationUtils::removeApplicationDidEnterBackgroundHandler(Token token) {
    lifecycle().didEnterBackground.remove(token);
}
void KTApplicationUtils::removeApplicationWillEnterForegroundHandler(Token token) {
    lifecycle().willEnterForeground.remove(token);
}
bool KTApplicationUtils::isApplicationForeground() {
    return lifecycle().isForeground;
}

void KTApplicationUtils::throttleCPUBegin() {
    // Only the outermost begin sets the mark; a nested one leaves the running measurement alone.
    if (throttle.depth++ == 0)
        throttle.mark = MainLoop::shared().uptime();
}

void KTApplicationUtils::throttleCPUIfNeeded() {
    auto &loop = MainLoop::shared();
    if (!isApplicationForeground() && throttle.mark > 0) {
        const double worked = loop.uptime() - throttle.mark;
        // The mark stays where it is, so short steps add up over several calls until they are
        // worth a rest.
        if (worked < shortestWork)
            return;
        loop.sleep(std::min(worked, longestWork) * restForWork);
    }
    // Taken after the sleep, so that rest doesn't count as work. In the foreground each call moves
    // it, so work done there isn't paid for later in the background.
    throttle.mark = loop.uptime();
}

void KTApplicationUtils::throttleCPUEnd() {
    // The outermost end forgets the mark too. An end without a begin leaves the depth at 0, never
    // below.
    if (throttle.depth > 1)
        --throttle.depth;
    else
        throttle = {};
}

quint64 KTApplicationUtils::freeMemoryBytesCount() {
    // What can be had without swapping; most of what isn't free is only cache.
    QFile file(u"/proc/meminfo"_s);
    if (file.open(QIODevice::ReadOnly)) {
        for (const QByteArray &line : file.readAll().split('\n')) {
            // The label is 13 characters long and the number after it is in units of 1024 bytes:
            // "MemAvailable:   2048 kB" gives 2097152.
            if (line.startsWith("MemAvailable:"))
                return line.mid(13).trimmed().split(' ').first().toULongLong() * 1024;
        }
    }
    qWarning("KTLibrary: Failed to fetch free memory count");
    return 0;
}
