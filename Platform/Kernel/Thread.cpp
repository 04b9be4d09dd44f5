#include "Platform/Kernel/Thread.h"

#include <csignal>

namespace {
constexpr size_t StackSize = 64 * 1024;
}

SignalStack::SignalStack() {
    stack_t present;
    if (::sigaltstack(nullptr, &present) != 0 || !(present.ss_flags & SS_DISABLE))
        return;
    // Its pages take no memory until they are used.
    m_memory = std::make_unique_for_overwrite<char[]>(StackSize);
    const stack_t stack{m_memory.get(), 0, StackSize};
    if (::sigaltstack(&stack, nullptr) != 0)
        m_memory.reset();
}

SignalStack::~SignalStack() {
    const stack_t none{nullptr, SS_DISABLE, 0};
    if (m_memory)
        ::sigaltstack(&none, nullptr);
}
