#pragma once

#include "Platform/Kernel/MainLoop.h"

#include <QApplication>
#include <QElapsedTimer>

#include <cstdio>
#include <ctime>

/// Knows how long events hold up the main thread, in milliseconds. Where other programs are at work, too,
/// what it had of a processor says more.
class MainThreadTimes : public QApplication {
public:
    using QApplication::QApplication;

    /// Prints the longest of the events that an act leads to, and that of the act itself.
    void measure(
        const char *name, const std::function<void()> &act,
        const std::function<bool()> &isDone = [] { return true; }) {
        m_longest = m_busiest = m_all = 0;
        QElapsedTimer timer;
        timer.start();
        time(act);
        auto &loop = MainLoop::shared();
        const bool isComplete = loop.runUntil(isDone, 60);
        const qint64 elapsed = timer.elapsed();
        loop.runUntil([] { return false; }, 0.5);
        std::printf("%-24s at most %6.1f ms (%6.1f at work), %7.1f ms in all, done after %lld ms%s\n", name,
            m_longest, m_busiest, m_all, elapsed, isComplete ? "" : ", NOT COMPLETE");
    }

    bool notify(QObject *receiver, QEvent *event) override {
        bool result = false;
        const auto deliver = [&] { result = QApplication::notify(receiver, event); };
        if (m_depth++ > 0)
            deliver();
        else
            time(deliver);
        --m_depth;
        return result;
    }

private:
    static double busyMilliseconds() {
        timespec time;
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        return double(time.tv_sec) * 1e3 + double(time.tv_nsec) / 1e6;
    }
    void time(const std::function<void()> &call) {
        const double before = busyMilliseconds();
        QElapsedTimer timer;
        timer.start();
        call();
        const double milliseconds = double(timer.nsecsElapsed()) / 1e6;
        m_longest = std::max(m_longest, milliseconds);
        m_busiest = std::max(m_busiest, busyMilliseconds() - before);
        m_all += milliseconds;
    }

    double m_longest = 0, m_busiest = 0, m_all = 0;
    int m_depth = 0;
};
