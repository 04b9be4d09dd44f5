#pragma once

#include "Platform/Kernel/Object.h"

/// Services of the running application that the whole library uses.
class KTApplicationUtils : public Object {
public:
    static const std::shared_ptr<KTApplicationUtils> &sharedApplicationUtils();

    // Handlers of the application's life cycle, called on the main thread in the order in which they were
    // added. One may add and remove others while it runs. Each add… answers the token that removes the
    // handler.
    using Handler = std::function<void()>;
    using Token = quint64;
    static Token addApplicationWillResignActiveHandler(const Handler &handler);
    static Token addApplicationDidBecomeActiveHandler(const Handler &handler);
    static Token addApplicationDidEnterBackgroundHandler(const Handler &handler);
    static Token addApplicationWillEnterForegroundHandler(const Handler &handler);
    static void removeApplicationWillResignActiveHandler(Token token);
    static void removeApplicationDidBecomeActiveHandler(Token token);
    static void removeApplicationDidEnterBackgroundHandler(Token token);
    static void removeApplicationWillEnterForegroundHandler(Token token);
    /// False from entering the background until entering the foreground again.
    static bool isApplicationForeground();

    // Long loops call these on their own thread: begin before, ifNeeded at each step, end after. In the
    // background the thread then rests a little longer than it works. Spans nest.
    static void throttleCPUBegin();
    static void throttleCPUIfNeeded();
    static void throttleCPUEnd();

    /// What the device has left; 0 when that can't be read.
    static quint64 freeMemoryBytesCount();

    /// Whether crash reports name functions readably. Else each line is as the system writes it.
    bool sendStackTraceWithExceptionDescription() const { return m_sendsReadableStack; }
    void setSendStackTraceWithExceptionDescription(bool sends) { m_sendsReadableStack = sends; }

private:
    std::atomic<bool> m_sendsReadableStack = true;
};

/// Brackets a throttled span.
class KTThrottledSpan {
public:
    KTThrottledSpan() { KTApplicationUtils::throttleCPUBegin(); }
    ~KTThrottledSpan() { KTApplicationUtils::throttleCPUEnd(); }
    KTThrottledSpan(const KTThrottledSpan &) = delete;
    KTThrottledSpan &operator=(const KTThrottledSpan &) = delete;
};
