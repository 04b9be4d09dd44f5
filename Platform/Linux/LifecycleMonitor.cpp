#include "Platform/Linux/LifecycleMonitor.h"

#include "Platform/Kernel/Identity.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Linux/DBusSignal.h"

#include <QDBusArgument>
#include <QDBusObjectPath>
#include <QDBusUnixFileDescriptor>
#include <QDBusVariant>
#include <QEvent>
#include <QGuiApplication>
#include <QWindow>

#include <fcntl.h>
#include <unistd.h>

namespace {

const QString logind = u"org.freedesktop.login1"_s;
const QString logindPath = u"/org/freedesktop/login1"_s;
const QString logindManager = u"org.freedesktop.login1.Manager"_s;
const QString properties = u"org.freedesktop.DBus.Properties"_s;
const QString screenSaver = u"org.freedesktop.ScreenSaver"_s;
const QString screenSaverPath = u"/org/freedesktop/ScreenSaver"_s;
const QString gnomeScreenSaver = u"org.gnome.ScreenSaver"_s;
const QString memoryMonitor = u"org.freedesktop.LowMemoryMonitor"_s;

constexpr double secondsForTasksOnQuitting = 5;

bool isAnyWindowVisible() {
    const auto windows = QGuiApplication::topLevelWindows();
    return std::any_of(windows.begin(), windows.end(), [](const QWindow *window) {
        return window->isVisible() && !(window->windowStates() & Qt::WindowMinimized);
    });
}

QVariant propertyValue(const QVariant &answer) {
    return answer.value<QDBusVariant>().variant();
}

} // namespace

LifecycleMonitor::LifecycleMonitor()
    : m_self(std::make_shared<LifecycleMonitor *>(this)) {
    qApp->installEventFilter(this);
    connect(qApp, &QCoreApplication::aboutToQuit, this, [this] {
        m_isQuitting = true;
        const auto &lifecycle = AppLifecycle::shared();
        NotificationCenter::defaultCenter().post(AppLifecycle::willQuit, lifecycle);
        lifecycle->setState(AppLifecycle::State::Background);
        lifecycle->finishBackgroundTasks(secondsForTasksOnQuitting);
        lifecycle->setState(AppLifecycle::State::Terminating);
    });
    m_idleTimer = AppLifecycle::shared()->observe(
        u"idleTimerDisabled"_s, [this](const Change &change) { keepScreenOn(change.newValue.toBool()); },
        ObserveNew | ObserveInitial);

    // Some desktops, and phones, tell only their own session that it's locked, and not the login manager.
    m_signals.push_back(listenToDBusSignal(QDBusConnection::sessionBus(), gnomeScreenSaver,
        u"/org/gnome/ScreenSaver"_s, gnomeScreenSaver, u"ActiveChanged"_s, true,
        [this](bool isActive) { followScreenSaver(isActive); }));
    const auto bus = QDBusConnection::systemBus();
    if (!bus.isConnected())
        return;
    m_signals.push_back(listenToDBusSignal(bus, logind, logindPath, logindManager, u"PrepareForSleep"_s, true,
        [this](bool isAboutToSleep) { prepareForSleep(isAboutToSleep); }));
    m_signals.push_back(listenToDBusSignal(bus, memoryMonitor, u"/org/freedesktop/LowMemoryMonitor"_s,
        memoryMonitor, u"LowMemoryWarning"_s, false, [](bool) {
            NotificationCenter::defaultCenter().post(
                AppLifecycle::didReceiveMemoryWarning, AppLifecycle::shared());
        }));
    delaySleep();
    // The session that the user looks at; this process itself may belong to none.
    callDBus(bus, logind, u"/org/freedesktop/login1/user/self"_s, properties, u"Get"_s,
        {u"org.freedesktop.login1.User"_s, u"Display"_s},
        [self = std::weak_ptr(m_self)](const QVariant &answer) {
            const auto display = propertyValue(answer);
            if (self.expired() || !display.canConvert<QDBusArgument>())
                return;
            QString name;
            QDBusObjectPath path;
            const auto argument = display.value<QDBusArgument>();
            argument.beginStructure();
            argument >> name >> path;
            argument.endStructure();
            if (!name.isEmpty())
                (*self.lock())->followSession(path.path());
        });
}

LifecycleMonitor::~LifecycleMonitor() {
    if (m_sleepDelay >= 0)
        close(m_sleepDelay);
}

// Windows

bool LifecycleMonitor::eventFilter(QObject *object, QEvent *event) {
    const auto type = event->type();
    if ((type == QEvent::Show || type == QEvent::Hide || type == QEvent::WindowStateChange) &&
        object->isWindowType() && !m_isUpdateScheduled) {
        // One window may take another's place, so look when both have had their turn.
        m_isUpdateScheduled = true;
        MainLoop::shared().post([self = std::weak_ptr(m_self)] {
            if (auto monitor = self.lock()) {
                (*monitor)->m_isUpdateScheduled = false;
                (*monitor)->update();
            }
        });
    }
    return QObject::eventFilter(object, event);
}

void LifecycleMonitor::update() {
    if (m_isQuitting)
        return;
    using State = AppLifecycle::State;
    const bool isSeen = isAnyWindowVisible() && !m_isLocked && !m_isScreenLocked;
    AppLifecycle::shared()->setState(m_isSleeping ? State::Background
                                     : isSeen     ? State::Active
                                                  : State::Inactive);
}

// Session

void LifecycleMonitor::followSession(const QString &path) {
    m_signals.push_back(listenToDBusSignal(QDBusConnection::systemBus(), logind, path, properties,
        u"PropertiesChanged"_s, false, [this, path](bool) { readLockedHint(path); }));
    readLockedHint(path);
}

void LifecycleMonitor::readLockedHint(const QString &path) {
    callDBus(QDBusConnection::systemBus(), logind, path, properties, u"Get"_s,
        {u"org.freedesktop.login1.Session"_s, u"LockedHint"_s},
        [self = std::weak_ptr(m_self)](const QVariant &answer) {
            const auto monitor = self.lock();
            if (!monitor || !answer.isValid())
                return;
            (*monitor)->m_isLocked = propertyValue(answer).toBool();
            (*monitor)->update();
        });
}

void LifecycleMonitor::followScreenSaver(bool isActive) {
    // GNOME itself says so also where the screen only went dark; it tells the login manager of its lock.
    const QString bus = u"org.freedesktop.DBus"_s;
    callDBus(QDBusConnection::sessionBus(), bus, u"/org/freedesktop/DBus"_s, bus, u"NameHasOwner"_s,
        {u"org.gnome.Shell.ScreenShield"_s},
        [self = std::weak_ptr(m_self), isActive](const QVariant &isGnome) {
            const auto monitor = self.lock();
            if (!monitor)
                return;
            (*monitor)->m_isScreenLocked = isActive && !isGnome.toBool();
            (*monitor)->update();
        });
}

// Sleep

void LifecycleMonitor::delaySleep() {
    const auto bus = QDBusConnection::systemBus();
    callDBus(bus, logind, logindPath, logindManager, u"Inhibit"_s,
        {u"sleep"_s, Identity::name, u"Saving memos"_s, u"delay"_s},
        [self = std::weak_ptr(m_self)](const QVariant &answer) {
            const auto monitor = self.lock();
            const auto descriptor = answer.value<QDBusUnixFileDescriptor>();
            if (monitor && descriptor.isValid() && (*monitor)->m_sleepDelay < 0)
                (*monitor)->m_sleepDelay = fcntl(descriptor.fileDescriptor(), F_DUPFD_CLOEXEC, 0);
        });
    callDBus(bus, logind, logindPath, properties, u"Get"_s, {logindManager, u"InhibitDelayMaxUSec"_s},
        [](const QVariant &answer) {
            // Part of it is left for what happens after the tasks have ended.
            if (const double limit = propertyValue(answer).toDouble() / 1e6; limit > 0)
                AppLifecycle::shared()->setBackgroundTime(limit * 0.8);
        });
}

void LifecycleMonitor::prepareForSleep(bool isAboutToSleep) {
    m_isSleeping = isAboutToSleep;
    update();
    if (!isAboutToSleep) {
        delaySleep();
        return;
    }
    AppLifecycle::shared()->whenBackgroundTasksEnd([self = std::weak_ptr(m_self)] {
        const auto monitor = self.lock();
        if (monitor && (*monitor)->m_isSleeping && (*monitor)->m_sleepDelay >= 0)
            close(std::exchange((*monitor)->m_sleepDelay, -1));
    });
}

// Screen

void LifecycleMonitor::keepScreenOn(bool on) {
    m_wantsScreenOn = on;
    if (m_isAskingForScreen || on == (m_screenCookie != 0))
        return;
    const auto bus = QDBusConnection::sessionBus();
    if (!on) {
        callDBus(bus, screenSaver, screenSaverPath, screenSaver, u"UnInhibit"_s,
            {std::exchange(m_screenCookie, 0)});
        return;
    }
    m_isAskingForScreen = true;
    callDBus(bus, screenSaver, screenSaverPath, screenSaver, u"Inhibit"_s,
        {Identity::name, u"Recording or playing a memo"_s},
        [self = std::weak_ptr(m_self)](const QVariant &answer) {
            const auto monitor = self.lock();
            if (!monitor)
                return;
            (*monitor)->m_isAskingForScreen = false;
            (*monitor)->m_screenCookie = answer.toUInt();
            if (answer.isValid())
                (*monitor)->keepScreenOn((*monitor)->m_wantsScreenOn);
        });
}
