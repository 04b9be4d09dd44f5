/*
 * Each queue keeps its waiting jobs in a list and counts the places in use; `running` never goes
 * above `width`. async() adds a job and, where a place is free, starts a runner on the thread
 * pool, which takes jobs from the front until none are left. sync() takes a place for the calling
 * thread, or waits in the same list until a runner hands over its own. The mutex guards the list,
 * the numbers and the counts, and is released while a job runs. The main queue uses no list and
 * passes its work to the main loop.
 */
#include "Platform/Kernel/DispatchQueue.h"

#include "Platform/Kernel/Exception.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/ThreadPool.h"

#include <deque>
#include <limits>
#include <set>

namespace {

/// The queues whose jobs the running code is part of, innermost first. A job that another thread waits for
/// goes on with that thread's chain, so that no queue ever waits for itself.
struct RunningIn {
    const void *queue;
    const RunningIn *outer;
};
// Points to objects on the stack, so a RunningIn must be declared before the ChainScope that
// publishes it and thereby outlive it.
thread_local const RunningIn *runningIn = nullptr;

class ChainScope {
public:
    explicit ChainScope(const RunningIn *chain)
        : m_previous(std::exchange(runningIn, chain)) {}
    ~ChainScope() { runningIn = m_previous; }
    ChainScope(const ChainScope &) = delete;
    ChainScope &operator=(const ChainScope &) = delete;

private:
    const RunningIn *m_previous;
};

constexpr int unlimited = std::numeric_limits<int>::max();

} // namespace

struct DispatchQueue::Private {
    struct Job {
        quint64 number;
        std::function<void()> run;
        // For sync(): the place of the runner goes to the waiting thread.
        Semaphore *turn = nullptr;
    };

    QString label;
    int width = 1; // 0 stands for the main thread.
    std::mutex mutex;
    std::condition_variable finished;
    std::deque<Job> jobs;
    // The numbers of jobs that wait or run. The lowest comes first, which is what drain() looks
    // at.
    std::set<quint64> unfinished;
    quint64 nextNumber = 0;
    int running = 0;
    bool isSuspended = false;

    // The mutex is held. Answers whether a runner must be started for what waits.
    bool claimPlace() {
        if (isSuspended || jobs.empty() || running >= width)
            return false;
        ++running;
        return true;
    }

    // Called without the mutex, after the place has been claimed. The runner holds the queue,
    // which so lives at least until the runner ends.
    void startRunner(std::shared_ptr<DispatchQueue> queue) {
        auto runner = [queue = std::move(queue)] { queue->d->runJobs(queue); };
        if (width == unlimited)
            ThreadPool::shared().runShared(std::move(runner));
        else
            ThreadPool::shared().run(std::move(runner));
    }

    void runJobs(const std::shared_ptr<DispatchQueue> &queue) {
        const RunningIn scope{queue.get(), nullptr};
        ChainScope chain(&scope);
        std::unique_lock lock(mutex);
        while (!jobs.empty() && !isSuspended) {
            Job job = std::move(jobs.front());
            jobs.pop_front();
            if (job.turn) {
                // The place stays counted in `running` and now belongs to the thread in sync(),
                // which gives it back in Leave. Lowering the count here would let another job in
                // beside that one.
                job.turn->signal();
                return;
            }
            lock.unlock();
            try {
                job.run();
            } catch (const Exception &exception) {
                noteCaughtException(exception, "A job of queue \"" + label + '"');
            }
            // Destroys what the job captured before it counts as finished, as drain() promises,
            // and without the mutex, so that a destructor may use this queue.
            job.run = nullptr;
            lock.lock();
            finish(job.number);
        }
        --running;
    }

    // The mutex is held.
    void finish(quint64 number) {
        unfinished.erase(number);
        finished.notify_all();
    }
};

DispatchQueue::DispatchQueue(std::unique_ptr<Private> d)
    : d(std::move(d)) {}
DispatchQueue::~DispatchQueue() = default;

const std::shared_ptr<DispatchQueue> &DispatchQueue::main() {
    // Like the main loop, the shared queues are never destroyed.
    static const auto &queue = *new std::shared_ptr<DispatchQueue>([] {
        auto main = concurrent(u"main"_s);
        // Set afterwards, because concurrent() turns a width of 0 into unlimited.
        main->d->width = 0;
        return main;
    }());
    return queue;
}

const std::shared_ptr<DispatchQueue> &DispatchQueue::global() {
    static const auto &queue = *new std::shared_ptr<DispatchQueue>(concurrent(u"global"_s));
    return queue;
}

std::shared_ptr<DispatchQueue> DispatchQueue::serial(const QString &label) {
    return concurrent(label, 1);
}

std::shared_ptr<DispatchQueue> DispatchQueue::concurrent(const QString &label, int width) {
    auto d = std::make_unique<Private>();
    d->label = label;
    d->width = width > 0 ? width : unlimited;
    return std::shared_ptr<DispatchQueue>(new DispatchQueue(std::move(d)));
}

const QString &DispatchQueue::label() const {
    return d->label;
}

void DispatchQueue::async(std::function<void()> job) {
    if (d->width == 0) {
        MainLoop::shared().post(std::move(job));
        return;
    }
    bool needsRunner;
    {
        std::lock_guard lock(d->mutex);
        const quint64 number = d->nextNumber++;
        d->unfinished.insert(d->unfinished.end(), number);
        d->jobs.push_back({number, std::move(job)});
        needsRunner = d->claimPlace();
    }
    if (needsRunner)
        d->startRunner(shared_from_this());
}

void DispatchQueue::sync(const std::function<void()> &job) {
    if (isCurrent()) {
        job();
        return;
    }
    const RunningIn *outer = runningIn;
    if (d->width == 0) {
        MainLoop::shared().runNow([&] {
            // The main thread takes over the caller's chain. If the job calls sync() on a queue
            // the caller is in, it runs at once instead of waiting for the blocked caller.
            ChainScope chain(outer);
            job();
        });
        return;
    }
    const auto self = shared_from_this();
    Semaphore turn;
    quint64 number;
    {
        std::unique_lock lock(d->mutex);
        number = d->nextNumber++;
        d->unfinished.insert(d->unfinished.end(), number);
        if (d->jobs.empty() && !d->isSuspended && d->running < d->width) {
            ++d->running;
        } else {
            d->jobs.push_back({number, nullptr, &turn});
            // The runner needs the mutex to reach this entry, so it must be free before the wait.
            // Afterwards the place is already counted.
            lock.unlock();
            turn.wait();
        }
    }
    // Runs also when the job throws. Made before the chain, it is destroyed after it, when this
    // thread no longer counts as being in the queue. One lock covers freeing the place and
    // claiming it for a waiting job.
    struct Leave {
        const std::shared_ptr<DispatchQueue> &queue;
        quint64 number;
        ~Leave() {
            auto &d = *queue->d;
            bool needsRunner;
            {
                std::lock_guard lock(d.mutex);
                --d.running;
                d.finish(number);
                needsRunner = d.claimPlace();
            }
            if (needsRunner)
                d.startRunner(queue);
        }
    } leave{self, number};
    const RunningIn scope{this, outer};
    ChainScope chain(&scope);
    job();
}

void DispatchQueue::after(double seconds, std::function<void()> job) {
    MainLoop::shared()
        .after(seconds,
            [queue = shared_from_this(), job = std::move(job)]() mutable {
                if (queue->d->width == 0)
                    job();
                else
                    queue->async(std::move(job));
            })
        .release();
}

bool DispatchQueue::isCurrent() const {
    if (d->width == 0)
        return MainLoop::shared().isMainThread();
    for (const RunningIn *scope = runningIn; scope; scope = scope->outer) {
        if (scope->queue == this)
            return true;
    }
    return false;
}

void DispatchQueue::suspend() {
    std::lock_guard lock(d->mutex);
    d->isSuspended = true;
}

void DispatchQueue::resume() {
    int runners = 0;
    {
        std::lock_guard lock(d->mutex);
        d->isSuspended = false;
        // claimPlace() takes no job from the list, so `waiting` bounds the loop, which could
        // otherwise claim places up to an unlimited width. Three waiting jobs, width 2 and none
        // running give two runners.
        for (size_t waiting = d->jobs.size(); waiting > 0 && d->claimPlace(); --waiting)
            ++runners;
    }
    for (; runners > 0; --runners)
        d->startRunner(shared_from_this());
}

void DispatchQueue::drain() {
    if (d->width == 0) {
        MainLoop::shared().runNow([] { MainLoop::shared().runPending(); });
        return;
    }
    if (isCurrent())
        assertionFailure(u"A job can't drain its own queue"_s);
    std::unique_lock lock(d->mutex);
    // Jobs added later don't hold the caller. If the next number is 5, jobs 0 to 4 are awaited;
    // once the lowest unfinished one is 6, the wait ends.
    const quint64 end = d->nextNumber;
    d->finished.wait(lock, [&] { return d->unfinished.empty() || *d->unfinished.begin() >= end; });
}

void Semaphore::signal() {
    // Notified while locked: the waiting side may destroy the semaphore as soon as it has the lock.
    std::lock_guard lock(m_mutex);
    ++m_count;
    m_signalled.notify_one();
}

void Semaphore::wait() {
    std::unique_lock lock(m_mutex);
    m_signalled.wait(lock, [this] { return m_count > 0; });
    --m_count;
}

bool Semaphore::wait(double seconds) {
    std::unique_lock lock(m_mutex);
    // Negative times don't wait. The upper bound, about three years, keeps the conversion to clock
    // ticks from overflowing.
    const auto time = std::chrono::duration<double>(std::clamp(seconds, 0.0, 1e8));
    if (!m_signalled.wait_for(lock, time, [this] { return m_count > 0; }))
        return false;
    --m_count;
    return true;
}
