#include "Platform/Linux/SleepInhibitor.h"

#include "Platform/Kernel/Identity.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Linux/DBusSignal.h"

#include <QDBusObjectPath>
#include <QDBusUnixFileDescriptor>

#include <atomic>

namespace {
/// Answers may come when nobody wants them any more; then they are given back. Of the main thread.
class Inhibition {
public:
    /// Any thread. Who lets go for a moment only isn't noticed: when nobody has touched it for long, the
    /// machine would suspend at once.
    void changeWishes(int by) {
        wishes += by;
        MainLoop::shared().post([this] {
            constexpr double moment = 10;
            if (isWanted())
                follow();
            else
                end = MainLoop::shared().after(moment, [this] { follow(); });
        });
    }

private:
    const QString portal = u"org.freedesktop.portal.Desktop"_s;
    // What the desktop shows the user.
    const QString reason = u"Recording, playing or transcribing a memo"_s;
    static constexpr uint whileIdle = 4;

    bool isWanted() const { return wishes > 0; }
    bool isHeld() const { return !request.isEmpty() || descriptor.isValid() || cookie; }

    void follow() {
        if (isAsking || isWanted() == isHeld())
            return;
        isWanted() ? ask() : release();
    }

    void ask() {
        isAsking = true;
        callDBus(QDBusConnection::sessionBus(), portal, u"/org/freedesktop/portal/desktop"_s,
            u"org.freedesktop.portal.Inhibit"_s, u"Inhibit"_s,
            {QString(), whileIdle, QVariantMap{{u"reason"_s, reason}}}, [this](const QVariant &answer) {
                request = answer.value<QDBusObjectPath>().path();
                if (request.isEmpty())
                    askSystem();
                else
                    askPowerManager();
            });
    }

    /// Where the desktop has no portal, the system itself suspends.
    void askSystem() {
        callDBus(QDBusConnection::systemBus(), u"org.freedesktop.login1"_s, u"/org/freedesktop/login1"_s,
            u"org.freedesktop.login1.Manager"_s, u"Inhibit"_s,
            {u"idle"_s, Identity::name, reason, u"block"_s}, [this](const QVariant &answer) {
                descriptor = answer.value<QDBusUnixFileDescriptor>();
                askPowerManager();
            });
    }

    /// Xfce's obeys nobody else, though its portal promises to keep the machine awake.
    void askPowerManager() {
        callPowerManager(u"Inhibit"_s, {Identity::name, reason}, [this](const QVariant &answer) {
            if (answer.isValid())
                cookie = answer.toUInt();
            isAsking = false;
            // Whoever refused would refuse again.
            if (!isWanted())
                follow();
        });
    }

    static void callPowerManager(const QString &method, const QVariantList &arguments,
        std::function<void(const QVariant &)> block = {}) {
        const QString name = u"org.freedesktop.PowerManagement"_s;
        callDBus(QDBusConnection::sessionBus(), name, u"/org/freedesktop/PowerManagement/Inhibit"_s,
            name + u".Inhibit"_s, method, arguments, std::move(block));
    }

    void release() {
        if (!request.isEmpty())
            callDBus(QDBusConnection::sessionBus(), portal, std::exchange(request, {}),
                u"org.freedesktop.portal.Request"_s, u"Close"_s, {});
        descriptor = {};
        if (cookie)
            callPowerManager(u"UnInhibit"_s, {*std::exchange(cookie, {})});
    }

    std::atomic<int> wishes = 0;
    Timer end;
    bool isAsking = false;
    QString request;
    QDBusUnixFileDescriptor descriptor;
    std::optional<uint> cookie;
};
} // namespace

std::shared_ptr<const void> inhibitSleep() {
    static auto &inhibition = *new Inhibition;
    inhibition.changeWishes(1);
    return {&inhibition, [](const void *) { inhibition.changeWishes(-1); }};
}
