#pragma once

#include <memory>
#include <thread>

/// A place where the calling thread handles signals, so that it can still do so when its own stack is full.
/// Until the end of the scope.
class SignalStack {
public:
    SignalStack();
    ~SignalStack();
    SignalStack(const SignalStack &) = delete;
    SignalStack &operator=(const SignalStack &) = delete;

private:
    std::unique_ptr<char[]> m_memory;
};

/// Every thread of ours begins here: a crash in it can be recorded.
template <typename Run>
[[nodiscard]] std::thread newThread(Run run) {
    return std::thread([run = std::move(run)]() mutable {
        const SignalStack stack;
        run();
    });
}
