#pragma once

#include <QString>

#include <memory>

/// Keeps an idle machine from suspending. The screen may still go dark, and the user can still suspend it.
class SleepInhibitor {
public:
    /// The reason is what the desktop shows the user.
    explicit SleepInhibitor(const QString &reason);
    ~SleepInhibitor();
    void setActive(bool active);

private:
    struct State;
    const std::shared_ptr<State> m_state;
};
