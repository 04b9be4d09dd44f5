#include "Platform/Linux/LifecycleMonitor.h"

#include "Platform/Kernel/MainLoop.h"
#include "Tests/Support/SessionBus.h"

#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusObjectPath>
#include <QDBusUnixFileDescriptor>
#include <QDBusVariant>
#include <QDBusVirtualObject>
#include <QGuiApplication>
#include <QTemporaryDir>
#include <QWindow>

#include <poll.h>
#include <unistd.h>

namespace {

const QString logindPath = u"/org/freedesktop/login1"_s;
const QString sessionPath = u"/org/freedesktop/login1/session/_31"_s;

/// The desktop's side: login manager and screen saver, on a bus of the test's own.
class Desktop : public QDBusVirtualObject {
public:
    bool isLocked = false;
    int sleepLock = -1; // Our end of the pipe whose other end delays sleep.
    QStringList screenCalls;

    Desktop()
        : m_bus(QDBusConnection::connectToBus(qEnvironmentVariable("DBUS_SYSTEM_BUS_ADDRESS"), "desktop")) {
        m_bus.registerVirtualObject(u"/"_s, this, QDBusConnection::SubPath);
        m_bus.registerService(u"org.freedesktop.login1"_s);
        m_bus.registerService(u"org.freedesktop.ScreenSaver"_s);
        m_bus.registerService(u"org.gnome.ScreenSaver"_s);
    }
    void beGnome() { m_bus.registerService(u"org.gnome.Shell.ScreenShield"_s); }
    void send(
        const QString &path, const QString &interface, const QString &name, const QVariantList &arguments) {
        auto signal = QDBusMessage::createSignal(path, interface, name);
        signal.setArguments(arguments);
        m_bus.send(signal);
    }
    bool handleMessage(const QDBusMessage &message, const QDBusConnection &connection) override {
        const QString member = message.member();
        QVariant answer;
        if (member == u"Inhibit" && message.interface() == u"org.freedesktop.login1.Manager") {
            int ends[2];
            if (pipe(ends) != 0)
                return false;
            sleepLock = ends[0];
            answer = QVariant::fromValue(QDBusUnixFileDescriptor(ends[1]));
            close(ends[1]);
        } else if (member == u"Get") {
            const QString property = message.arguments().value(1).toString();
            if (property == u"LockedHint") {
                answer = QVariant::fromValue(QDBusVariant(isLocked));
            } else if (property == u"InhibitDelayMaxUSec") {
                answer = QVariant::fromValue(QDBusVariant(qulonglong(5'000'000)));
            } else if (property == u"Display") {
                QDBusArgument display;
                display.beginStructure();
                display << u"1"_s << QDBusObjectPath(sessionPath);
                display.endStructure();
                answer = QVariant::fromValue(QDBusVariant(QVariant::fromValue(display)));
            }
        } else {
            screenCalls << member;
            answer = 7u;
        }
        return connection.send(message.createReply(answer));
    }
    QString introspect(const QString &) const override { return {}; }
    /// Whether the machine may sleep now.
    bool maySleep() const {
        pollfd end{sleepLock, POLLIN, 0};
        return sleepLock >= 0 && poll(&end, 1, 0) == 1;
    }

private:
    QDBusConnection m_bus;
};

} // namespace

TEST(LifecycleMonitor, FollowsWindowsLockAndSleep) {
    using State = AppLifecycle::State;
    const SessionBus bus;
    ASSERT_FALSE(bus.address().isEmpty()) << "dbus-daemon is missing";
    qputenv("DBUS_SYSTEM_BUS_ADDRESS", bus.address());
    int count = 1;
    char name[] = "test", *arguments[] = {name, nullptr};
    QGuiApplication application(count, arguments);
    auto &loop = MainLoop::shared();
    const auto &lifecycle = AppLifecycle::shared();
    const auto reaches = [&](State state) {
        return loop.runUntil([&] { return lifecycle->state() == state; }, 60);
    };

    Desktop desktop;
    LifecycleMonitor monitor;
    EXPECT_TRUE(loop.runUntil([&] { return desktop.sleepLock >= 0; }, 60));
    EXPECT_EQ(lifecycle->state(), State::Inactive);
    QWindow window;
    window.show();
    EXPECT_TRUE(reaches(State::Active));
    window.showMinimized();
    EXPECT_TRUE(reaches(State::Inactive));
    window.showNormal();
    EXPECT_TRUE(reaches(State::Active));

    const auto lock = [&](bool isLocked) {
        desktop.isLocked = isLocked;
        desktop.send(sessionPath, "org.freedesktop.DBus.Properties", "PropertiesChanged",
            {"org.freedesktop.login1.Session", QVariantMap{{"LockedHint", isLocked}}, QStringList()});
    };
    // Phones tell only their own session.
    const auto lockPhone = [&](bool isLocked) {
        desktop.send("/org/gnome/ScreenSaver", "org.gnome.ScreenSaver", "ActiveChanged", {isLocked});
    };
    for (const auto &change : {std::function<void(bool)>(lock), std::function<void(bool)>(lockPhone)}) {
        change(true);
        EXPECT_TRUE(reaches(State::Inactive));
        change(false);
        EXPECT_TRUE(reaches(State::Active));
    }
    // GNOME says so of a screen that is only dark.
    desktop.beGnome();
    lockPhone(true);
    for (const bool isLocked : {true, false}) {
        lock(isLocked);
        EXPECT_TRUE(reaches(isLocked ? State::Inactive : State::Active));
    }
    lockPhone(false);

    // Sleep waits for the task that runs.
    const qint64 task = lifecycle->beginBackgroundTask(u"save"_s);
    desktop.send(logindPath, "org.freedesktop.login1.Manager", "PrepareForSleep", {true});
    EXPECT_TRUE(reaches(State::Background));
    loop.runPending();
    EXPECT_FALSE(desktop.maySleep());
    EXPECT_LE(lifecycle->backgroundTimeRemaining(), 4);
    lifecycle->endBackgroundTask(task);
    EXPECT_TRUE(loop.runUntil([&] { return desktop.maySleep(); }, 60));
    const int previous = std::exchange(desktop.sleepLock, -1);
    desktop.send(logindPath, "org.freedesktop.login1.Manager", "PrepareForSleep", {false});
    EXPECT_TRUE(reaches(State::Active));
    EXPECT_TRUE(loop.runUntil([&] { return desktop.sleepLock >= 0; }, 60));
    close(previous);

    lifecycle->setIdleTimerDisabled(true);
    lifecycle->setIdleTimerDisabled(false); // Before the answer has come.
    EXPECT_TRUE(loop.runUntil([&] { return desktop.screenCalls.size() == 2; }, 60));
    EXPECT_EQ(desktop.screenCalls, (QStringList{"Inhibit", "UnInhibit"}));

    loop.quit();
    loop.run();
    EXPECT_EQ(lifecycle->state(), State::Terminating);
}
