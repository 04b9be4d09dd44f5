#pragma once

#include <curl/curl.h>

#include <functional>
#include <map>
#include <mutex>
#include <thread>
#include <vector>

/// The thread on which libcurl does all transfers. It stops when the program ends. Nobody hears then how the
/// transfers end: what would be told is being taken down too.
class TransferThread {
public:
    static TransferThread &shared();

    /// Runs the call on the thread.
    void post(std::function<void()> call);

    // For calls on the thread itself. `finished` comes once, unless the handle is removed first.
    void add(CURL *handle, std::function<void(CURLcode)> finished);
    void remove(CURL *handle);
    /// Has libcurl look after its transfers every few milliseconds, until as many calls have taken that back:
    /// there are moments at which it doesn't say what it waits for.
    void hurry(bool begin) { m_hurries += begin ? 1 : -1; }

private:
    TransferThread();
    void run();
    void stop();

    CURLM *m_multi;
    std::mutex m_mutex;
    std::vector<std::function<void()>> m_calls;
    bool m_stopped = false;
    int m_hurries = 0;
    std::map<CURL *, std::function<void(CURLcode)>> m_running;
    std::thread m_thread;
};
