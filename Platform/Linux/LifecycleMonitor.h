#pragma once

#include "Platform/Kernel/AppLifecycle.h"

#include <QObject>

/// Moves the application through its life cycle by what the desktop tells, and tells the desktop when the
/// screen must stay on. The program makes one after its QApplication.
///
/// Active: a window is to be seen and the session isn't locked. Background: the machine is about to sleep,
/// which waits for background tasks as long as the system allows. When Qt's loop ends, the application
/// terminates.
class LifecycleMonitor : public QObject {
public:
    LifecycleMonitor();
    ~LifecycleMonitor() override;

protected:
    bool eventFilter(QObject *object, QEvent *event) override;

private:
    void update();
    void followSession(const QString &path);
    void readLockedHint(const QString &path);
    void followScreenSaver(bool isActive);
    void delaySleep();
    void prepareForSleep(bool isAboutToSleep);
    void keepScreenOn(bool on);

    bool m_isUpdateScheduled = false;
    bool m_isLocked = false;
    bool m_isScreenLocked = false;
    bool m_isSleeping = false;
    bool m_isQuitting = false;
    int m_sleepDelay = -1; // The descriptor whose end lets the machine sleep.
    bool m_wantsScreenOn = false;
    bool m_isAskingForScreen = false;
    uint m_screenCookie = 0;
    std::vector<std::shared_ptr<QObject>> m_signals;
    Observation m_idleTimer;
    std::shared_ptr<LifecycleMonitor *> m_self; // Late answers find out whether it still lives.
};
