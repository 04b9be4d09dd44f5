#include "Platform/Kernel/ThreadPool.h"

#include "Platform/Kernel/Thread.h"

#include <chrono>
#include <system_error>
#include <thread>

using namespace std::chrono_literals;

namespace {
constexpr auto idleTime = 10s;
constexpr auto patience = 10ms;
constexpr auto timeToFinish = 1s;
} // namespace

ThreadPool::ThreadPool()
    : m_places(std::max(16u, 2 * std::thread::hardware_concurrency())) {
    newThread([this] { watch(); }).detach();
    // Jobs that run while the program ends would use what is being taken down.
    std::atexit([] { shared().finish(); });
}

ThreadPool &ThreadPool::shared() {
    // Never destroyed: its threads may still run while the program ends.
    static ThreadPool &pool = *new ThreadPool;
    return pool;
}

void ThreadPool::run(std::function<void()> job) {
    std::lock_guard lock(m_mutex);
    m_jobs.push_back(std::move(job));
    startThread();
}

void ThreadPool::runShared(std::function<void()> job) {
    std::lock_guard lock(m_mutex);
    m_sharedJobs.push_back(std::move(job));
    startThread();
}

void ThreadPool::exitWith(int code) {
    static int exitCode = EXIT_SUCCESS;
    exitCode = code;
    std::atexit([] {
        if (!shared().finish())
            std::quick_exit(exitCode);
    });
}

int ThreadPool::runnableJobs() const {
    if (m_isFinishing)
        return 0;
    return int(m_jobs.size()) +
           std::clamp(int(m_sharedJobs.size()), 0, std::max(0, m_places - m_placesTaken));
}

// The mutex is held. Wakes a thread, or makes one when more work waits than threads.
void ThreadPool::startThread() {
    const int runnable = runnableJobs();
    bool isBacklogged = size_t(runnable) < m_jobs.size() + m_sharedJobs.size();
    if (m_idle >= runnable) {
        m_added.notify_one();
    } else {
        try {
            newThread([this] { work(); }).detach();
            ++m_idle; // Counts from now on, so that the next job sees it.
        } catch (const std::system_error &) {
            isBacklogged = true; // Out of threads: the watcher tries again.
        }
    }
    if (isBacklogged && !m_isWatching)
        m_backlogged.notify_one();
}

void ThreadPool::work() {
    std::unique_lock lock(m_mutex);
    for (;;) {
        if (!m_added.wait_for(lock, idleTime, [this] { return runnableJobs() > 0; })) {
            --m_idle;
            return;
        }
        --m_idle;
        const bool isShared = m_jobs.empty();
        auto &jobs = isShared ? m_sharedJobs : m_jobs;
        auto job = std::move(jobs.front());
        jobs.pop_front();
        const unsigned round = m_round;
        ++m_begun;
        ++m_running;
        m_placesTaken += isShared;
        lock.unlock();
        job();
        job = nullptr;
        lock.lock();
        --m_running;
        m_ended.notify_all();
        if (isShared && round == m_round)
            --m_placesTaken;
        ++m_idle;
    }
}

// Looks after jobs that wait: when none has begun for a moment, all places are free again.
void ThreadPool::watch() {
    std::unique_lock lock(m_mutex);
    for (;;) {
        m_isWatching = false;
        m_backlogged.wait(lock, [this] { return !m_jobs.empty() || !m_sharedJobs.empty(); });
        m_isWatching = true;
        const unsigned begun = m_begun;
        m_backlogged.wait_for(lock, patience, [] { return false; });
        if (begun != m_begun)
            continue;
        if (m_placesTaken >= m_places) {
            ++m_round;
            m_placesTaken = 0;
        }
        for (int count = runnableJobs(); count > 0; --count)
            startThread();
    }
}

// Begins no more jobs, and gives those that run a moment to end. One that still blocks then does no harm.
bool ThreadPool::finish() {
    std::unique_lock lock(m_mutex);
    return std::exchange(m_isFinishing, true) ||
           m_ended.wait_for(lock, timeToFinish, [this] { return m_running == 0; });
}
