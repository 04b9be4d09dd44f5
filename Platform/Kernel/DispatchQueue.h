#pragma once

#include <QString>

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>

/// Runs jobs off the calling thread. A serial queue runs one at a time, in order.
///
/// A job may block for as long as a recording lasts: the pool of threads behind the queues grows as needed.
/// An Exception that leaves a job is logged and ends that job only.
class DispatchQueue : public std::enable_shared_from_this<DispatchQueue> {
public:
    /// The main thread, through the main loop.
    static const std::shared_ptr<DispatchQueue> &main();
    /// Jobs run side by side, in no order.
    static const std::shared_ptr<DispatchQueue> &global();
    static std::shared_ptr<DispatchQueue> serial(const QString &label);
    /// At most `width` jobs at a time; 0 for no limit.
    static std::shared_ptr<DispatchQueue> concurrent(const QString &label, int width = 0);
    ~DispatchQueue();

    const QString &label() const;
    void async(std::function<void()> job);
    /// Runs the job in its turn, on the calling thread where the queue isn't main, and returns after it. From
    /// a job of the same queue it runs at once. What the job throws reaches the caller.
    void sync(const std::function<void()> &job);
    /// The delay counts on the main loop's clock and ends when the main loop runs.
    void after(double seconds, std::function<void()> job);
    /// Whether the caller is a job of this queue, or runs inside a sync() of one.
    bool isCurrent() const;
    /// Jobs that have not begun wait while suspended.
    void suspend();
    void resume();
    /// Waits until all jobs given so far have run and are destroyed. Not for a job of this queue.
    void drain();

private:
    struct Private;
    explicit DispatchQueue(std::unique_ptr<Private> d);
    std::unique_ptr<Private> d;
};

/// Counts up and down; wait() blocks at zero. May be signalled from any thread.
class Semaphore {
public:
    explicit Semaphore(int count = 0)
        : m_count(count) {}
    void signal();
    void wait();
    /// In real time. Answers false when it gave up.
    bool wait(double seconds);

private:
    std::mutex m_mutex;
    std::condition_variable m_signalled;
    int m_count;
};
