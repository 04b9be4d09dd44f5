/*
 * Turns progress events from any thread into spaced calls on the main thread. The first change
 * posts a check, and later ones are dropped while it waits; the check calls at once or sets a
 * timer for the rest of the pause. Queued tasks can keep a listener alive after its follower has
 * let go, so detach empties the callback.
 */
#include "InHouseLibrary/Interface/Controls/Progress/ProgressFollower.h"

#include "Platform/Kernel/MainLoop.h"

namespace {
constexpr double ShortestPause = 1.0 / 30;
}

class ProgressFollower::Listener : public KTNSProgressListeningDelegate,
                                   public std::enable_shared_from_this<Listener> {
public:
    explicit Listener(std::function<void()> changed)
        : m_changed(std::move(changed)) {}

    void progressDidFinish(const KTNSProgress::Pointer &) override { change(); }
    void progressDidIncreaseBy(const KTNSProgress::Pointer &, float) override { change(); }
    void progressDidUpdateMaxProgress(const KTNSProgress::Pointer &, float) override { change(); }
    void progressDidChangeCanceled(const KTNSProgress::Pointer &) override { change(); }

    /// Main thread.
    void detach() {
        m_changed = nullptr;
        m_pause.invalidate();
    }

private:
    void change() {
        if (m_isWaiting.exchange(true))
            return;
        MainLoop::shared().post([self = shared_from_this()] {
            // With the last call at 10.00 and now 10.01, about 0.023 seconds remain.
            const double pause = self->m_last + ShortestPause - MainLoop::shared().uptime();
            if (!self->m_changed || pause <= 0)
                self->tell();
            else
                self->m_pause = MainLoop::shared().after(pause, [self] { self->tell(); });
        });
    }
    void tell() {
        // Cleared before the callback, so a change that comes during it leads to another call.
        m_isWaiting = false;
        m_last = MainLoop::shared().uptime();
        // The callback may call follow, which empties m_changed; the copy lets it finish.
        if (const auto changed = m_changed)
            changed();
    }

    std::atomic<bool> m_isWaiting = false;
    // Main thread.
    std::function<void()> m_changed;
    double m_last = -ShortestPause;
    Timer m_pause;
};

void ProgressFollower::follow(const KTNSProgress::Pointer &progress, std::function<void()> changed) {
    if (m_listener) {
        m_listener->detach();
        if (const auto old = this->progress())
            old->removeProgressListeningDelegate(m_listener);
        m_listener = nullptr;
    }
    m_progress = progress;
    if (!progress)
        return;
    m_listener = std::make_shared<Listener>(std::move(changed));
    progress->addProgressListeningDelegate(m_listener);
}
