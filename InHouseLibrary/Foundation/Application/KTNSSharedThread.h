#pragma once

#include "Platform/Kernel/Object.h"

#include <QString>

/// A named thread that lives on, for what must always be used from one thread. Whoever asks for the same tag
/// gets the same thread.
class KTNSSharedThread : public Object {
public:
    static std::shared_ptr<KTNSSharedThread> sharedThreadFor(const QString &tag);
    /// When the application ends.
    static void cancelAllSharedThreads();

    QString sharedThreadTag() const;
    /// Blocks run one at a time, in order. Answers false, and runs nothing, when the thread was cancelled.
    /// From the thread itself, one that is waited for runs at once.
    bool performBlock(std::function<void()> block, bool waitUntilDone = false);
    bool isCurrentThread() const;
    /// Ends the thread after the blocks that it has; its tag is free at once.
    void cancel();

    KTNSSharedThread();
    ~KTNSSharedThread() override;

private:
    struct Loop;
    std::shared_ptr<Loop> m_loop;
};

/// Calls the block unless the flag was set before, and sets it. Who comes second doesn't wait for the first.
template <typename Block>
void kt_dispatch_once(std::atomic<bool> *flag, const Block &block) {
    if (!flag->exchange(true))
        block();
}
