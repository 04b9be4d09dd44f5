/*
 * Runs blocks one after another on named threads that are shared by tag. A registry maps each tag
 * to its object, while the thread itself holds only the Loop: performBlock queues into it and
 * run() takes from it, both under the Loop's mutex. Cancelling refuses new blocks, but run() ends
 * only when the queue is empty, so a block that was queued before still gets its turn.
 */
#include "InHouseLibrary/Foundation/Application/KTNSSharedThread.h"

#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Exception.h"
#include "Platform/Kernel/Thread.h"

#include <condition_variable>
#include <cstdio>
#include <deque>
#include <thread>

#include <pthread.h>

/// What the thread works on. It may outlive the KTNSSharedThread for the blocks that are left.
struct KTNSSharedThread::Loop {
    QString tag;
    QByteArray logTag;
    std::mutex mutex;
    std::condition_variable added;
    std::deque<std::function<void()>> blocks;
    bool isCancelled = false;
    std::thread::id thread;

    void run() {
        std::unique_lock lock(mutex);
        thread = std::this_thread::get_id();
        for (;;) {
            added.wait(lock, [this] { return isCancelled || !blocks.empty(); });
            if (blocks.empty())
                break;
            auto block = std::move(blocks.front());
            blocks.pop_front();
            // Unlocked while the block runs, so that it can call performBlock or isCurrentThread,
            // which take the same mutex.
            lock.unlock();
            try {
                block();
            } catch (const Exception &exception) {
                noteCaughtException(exception, "KTLibrary: a block of thread " + tag);
            }
            // Frees what the block captured before the mutex is taken again, since a destructor
            // among it may call back into this thread's object.
            block = nullptr;
            lock.lock();
        }
        // The program may be ending, when Qt's own log is gone.
        std::fprintf(stderr, "KT: sharedThread with tag %s stopped.\n", logTag.constData());
    }
};

namespace {

struct Registry {
    std::mutex mutex;
    QHash<QString, std::shared_ptr<KTNSSharedThread>> threads;
};
Registry &registry() {
    // Never deleted, so that threads can still be cancelled while static objects are destroyed at
    // exit.
    static auto &registry = *new Registry;
    return registry;
}

} // namespace

KTNSSharedThread::KTNSSharedThread()
    : m_loop(std::make_shared<Loop>()) {}

KTNSSharedThread::~KTNSSharedThread() {
    std::lock_guard lock(m_loop->mutex);
    m_loop->isCancelled = true;
    m_loop->added.notify_all();
}

std::shared_ptr<KTNSSharedThread> KTNSSharedThread::sharedThreadFor(const QString &tag) {
    std::lock_guard lock(registry().mutex);
    auto &shared = registry().threads[tag];
    if (!shared) {
        shared = ::make<KTNSSharedThread>();
        shared->m_loop->tag = tag;
        shared->m_loop->logTag = tag.toUtf8();
        std::thread thread = newThread([loop = shared->m_loop] { loop->run(); });
        // Linux takes at most 15 bytes and a terminator for a name. It must be set before
        // detach(), after which the handle no longer names the thread.
        pthread_setname_np(thread.native_handle(), shared->m_loop->logTag.left(15).constData());
        thread.detach();
    }
    return shared;
}

void KTNSSharedThread::cancelAllSharedThreads() {
    QHash<QString, std::shared_ptr<KTNSSharedThread>> threads;
    {
        std::lock_guard lock(registry().mutex);
        // Swapped out first because cancel() takes the registry's mutex itself. The local hash
        // keeps the objects alive meanwhile.
        threads.swap(registry().threads);
    }
    for (const auto &thread : std::as_const(threads))
        thread->cancel();
}

QString KTNSSharedThread::sharedThreadTag() const {
    return m_loop->tag;
}

bool KTNSSharedThread::performBlock(std::function<void()> block, bool waitUntilDone) {
    // Queued, the block would wait for itself forever. This way it runs even after cancel().
    if (waitUntilDone && isCurrentThread()) {
        block();
        return true;
    }
    Semaphore done;
    std::exception_ptr failure;
    {
        std::lock_guard lock(m_loop->mutex);
        if (m_loop->isCancelled)
            return false;
        if (!waitUntilDone) {
            m_loop->blocks.push_back(std::move(block));
        } else {
            // May capture by reference because the caller stays in done.wait() until the block has
            // run. An exception is carried over and thrown again there, so run() doesn't see it.
            m_loop->blocks.push_back([&] {
                try {
                    block();
                } catch (...) {
                    failure = std::current_exception();
                }
                done.signal();
            });
        }
        m_loop->added.notify_all();
    }
    if (waitUntilDone)
        done.wait();
    if (failure)
        std::rethrow_exception(failure);
    return true;
}

bool KTNSSharedThread::isCurrentThread() const {
    std::lock_guard lock(m_loop->mutex);
    // Until run() has stored its id this compares with an empty id, which no running thread has.
    return m_loop->thread == std::this_thread::get_id();
}

void KTNSSharedThread::cancel() {
    {
        std::lock_guard lock(m_loop->mutex);
        m_loop->isCancelled = true;
        m_loop->added.notify_all();
    }
    std::shared_ptr<KTNSSharedThread> self; // The registry may hold the last pointer.
    std::lock_guard lock(registry().mutex);
    const auto found = registry().threads.find(sharedThreadTag());
    // After an earlier cancel the tag may belong to a newer thread, which must stay.
    if (found != registry().threads.end() && found->get() == this) {
        self = *found;
        registry().threads.erase(found);
    }
}
