#include "Platform/Network/TransferThread.h"

#include "Platform/Kernel/Thread.h"

#include <csignal>

TransferThread &TransferThread::shared() {
    // Never destroyed, since late callers may still ask; only the thread ends.
    static TransferThread *const thread = new TransferThread;
    static const struct End {
        ~End() { thread->stop(); }
    } end;
    return *thread;
}

TransferThread::TransferThread() {
    curl_global_init(CURL_GLOBAL_DEFAULT);
    m_multi = curl_multi_init();
    m_thread = newThread([this] { run(); });
}

void TransferThread::post(std::function<void()> call) {
    const std::lock_guard lock(m_mutex);
    m_calls.push_back(std::move(call));
    curl_multi_wakeup(m_multi);
}

void TransferThread::add(CURL *handle, std::function<void(CURLcode)> finished) {
    m_running[handle] = std::move(finished);
    curl_multi_add_handle(m_multi, handle);
}

void TransferThread::remove(CURL *handle) {
    if (m_running.erase(handle) > 0)
        curl_multi_remove_handle(m_multi, handle);
}

void TransferThread::run() {
    // A server that hangs up is no reason to end the program.
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);

    while (true) {
        std::vector<std::function<void()>> calls;
        {
            const std::lock_guard lock(m_mutex);
            if (m_stopped)
                return;
            calls.swap(m_calls);
        }
        for (const auto &call : calls)
            call();
        int running = 0, left = 0;
        curl_multi_perform(m_multi, &running);
        bool anyFinished = false;
        while (const CURLMsg *message = curl_multi_info_read(m_multi, &left)) {
            CURL *const handle = message->easy_handle;
            const CURLcode result = message->data.result;
            const auto finished = std::move(m_running[handle]);
            remove(handle);
            finished(result);
            anyFinished = true;
        }
        // Running transfers look every second whether they still live.
        if (!anyFinished)
            curl_multi_poll(m_multi, nullptr, 0,
                m_hurries > 0       ? 5
                : m_running.empty() ? 60000
                                    : 1000,
                nullptr);
    }
}

void TransferThread::stop() {
    {
        const std::lock_guard lock(m_mutex);
        m_stopped = true;
        curl_multi_wakeup(m_multi);
    }
    m_thread.join();
}
