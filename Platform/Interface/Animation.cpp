/*
 * Moves something by a timer that measures the time gone, so late ticks mean fewer steps and not a
 * longer movement. The handle owns the state and the timer's closure has only a weak pointer to
 * it, so letting go of the handle ends the movement. A state without a step is over.
 */
#include "Platform/Interface/Animation.h"

#include "Platform/Interface/Theme.h"
#include "Platform/Kernel/MainLoop.h"

#include <algorithm>

struct Animation::State {
    std::function<void(double)> step;
    std::function<void()> end;
    double start = 0, seconds = 0;
    Timer timer;

    // Both functions are taken out before either is called, so one that finishes the animation
    // again finds nothing left and the end comes once.
    void finish() {
        timer.invalidate();
        const auto lastStep = std::exchange(step, nullptr);
        const auto ended = std::exchange(end, nullptr);
        if (lastStep)
            lastStep(1);
        if (ended)
            ended();
    }
};

Animation &Animation::operator=(Animation &&other) noexcept {
    if (this != &other) {
        stop();
        m_state = std::move(other.m_state);
    }
    return *this;
}

Animation Animation::start(double seconds, std::function<void(double)> step, std::function<void()> end) {
    auto state = std::make_shared<State>();
    state->step = std::move(step);
    state->end = std::move(end);
    state->seconds = seconds;
    Animation animation;
    if (seconds <= 0 || !Theme::appearance().animates) {
        state->finish();
        return animation;
    }
    auto &loop = MainLoop::shared();
    state->start = loop.uptime();
    state->timer = loop.repeat(1 / 60.0, [weak = std::weak_ptr(state)] {
        // The lock keeps the state alive through this tick, even if the step destroys the handle.
        const auto running = weak.lock();
        if (!running || !running->step)
            return;
        const double way = (MainLoop::shared().uptime() - running->start) / running->seconds;
        if (way >= 1) {
            running->finish();
            return;
        }
        // The step may stop this very animation.
        const auto call = running->step;
        // Slow at both ends: 0.25 becomes 0.156, 0.5 stays 0.5 and 0.75 becomes 0.844.
        call(way * way * (3 - 2 * way));
    });
    if (state->step)
        std::function(state->step)(0);
    animation.m_state = std::move(state);
    return animation;
}

bool Animation::isRunning() const {
    return m_state && m_state->step;
}

void Animation::stop() {
    if (const auto state = std::exchange(m_state, nullptr)) {
        state->timer.invalidate();
        state->step = nullptr;
        state->end = nullptr;
    }
}

void Animation::finish() {
    if (const auto state = std::exchange(m_state, nullptr))
        state->finish();
}
