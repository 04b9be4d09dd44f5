#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>

/// The threads behind the dispatch queues. Threads are made when needed and end after a while without work.
class ThreadPool {
public:
    static ThreadPool &shared();

    /// Runs the job on a thread of its own, at once.
    void run(std::function<void()> job);
    /// Runs the job as soon as one of a limited number of places is free. When all places are taken by jobs
    /// that don't come to an end, more are made, so a job that blocks for long never keeps others from
    /// running.
    void runShared(std::function<void()> job);
    /// When the program ends, jobs end before all that has been made until this call is taken down. Where
    /// some don't in time, nothing is: the process ends with that code.
    void exitWith(int code);

private:
    ThreadPool();
    int runnableJobs() const;
    void startThread();
    void work();
    void watch();
    /// False when some still run.
    bool finish();

    const int m_places;
    std::mutex m_mutex;
    std::condition_variable m_added;
    std::condition_variable m_backlogged;
    std::condition_variable m_ended;
    std::deque<std::function<void()>> m_jobs;
    std::deque<std::function<void()>> m_sharedJobs;
    int m_idle = 0;
    int m_running = 0;
    bool m_isFinishing = false;
    int m_placesTaken = 0;
    // Jobs of an earlier round take no place any more: nothing moved while they ran.
    unsigned m_round = 0;
    unsigned m_begun = 0;
    bool m_isWatching = false;
};
