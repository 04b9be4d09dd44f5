#pragma once

#include <functional>
#include <memory>

/// A movement on the main loop's clock. Stops where it is when the object goes. Main thread only.
///
/// `step` gets the way gone, from 0 to 1, eased in and out; always 1 at the end. Then `end` is called, once.
/// Where the desktop has animations off, and for no duration, both are called before start() returns.
class Animation {
public:
    Animation() = default;
    Animation(Animation &&) noexcept = default;
    Animation &operator=(Animation &&) noexcept;
    ~Animation() { stop(); }

    [[nodiscard]] static Animation start(
        double seconds, std::function<void(double)> step, std::function<void()> end = {});
    bool isRunning() const;
    /// Goes no further; the end isn't called.
    void stop();
    /// Jumps to the end, which is called.
    void finish();

private:
    struct State;
    std::shared_ptr<State> m_state;
};
