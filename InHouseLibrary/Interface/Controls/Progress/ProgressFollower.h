#pragma once

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"

/// Tells whoever shows a progress when to look at it again: on the main thread, after every change and after
/// the end, but thirty times a second at most. Doesn't keep the progress alive. Main thread only.
class ProgressFollower {
public:
    ProgressFollower() = default;
    ~ProgressFollower() { follow(nullptr, {}); }
    ProgressFollower(const ProgressFollower &) = delete;
    ProgressFollower &operator=(const ProgressFollower &) = delete;

    /// In place of the one before; null for none. The first call comes with the next change, soon for a
    /// progress that has ended.
    void follow(const KTNSProgress::Pointer &progress, std::function<void()> changed);
    /// Null once it has gone.
    KTNSProgress::Pointer progress() const { return m_progress.lock(); }

private:
    class Listener;
    std::weak_ptr<KTNSProgress> m_progress;
    std::shared_ptr<Listener> m_listener;
};
