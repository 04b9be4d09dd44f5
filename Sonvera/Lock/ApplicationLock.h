#pragma once

#include "Platform/Kernel/Object.h"

#include <functional>

class ViewController;

/// Keeps whoever passes by from the memos, once the user has set a code. Main thread only.
///
/// The lock comes when the window or the session is left, and goes when the code is entered, or when the
/// window comes back while it still holds. What comes meanwhile waits beneath it.
class ApplicationLock : public Object {
public:
    /// Covers the window at once if there is a code. Whether that still holds, or is to be removed, is known
    /// a little later: the user's keyring may take its time.
    ///
    /// The call gets whether the lock is there, whenever it has come or gone.
    void init(const std::shared_ptr<ViewController> &root, std::function<void(bool)> didChange);
    ~ApplicationLock() override;

    bool isLocked() const;
    /// Now, or as soon as it is unlocked.
    void whenUnlocked(const std::function<void()> &call) const;

private:
    void show();
    void hideIfCodeIsStillValid();
    void removeCodeWithoutSecret();

    std::shared_ptr<ViewController> m_root;
    std::function<void(bool)> m_didChange;
    std::weak_ptr<ViewController> m_lock;
    quint64 m_deactivation = 0, m_activation = 0;
};
