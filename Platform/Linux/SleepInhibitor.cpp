#include "Platform/Linux/SleepInhibitor.h"

#include "Platform/Kernel/Identity.h"
#include "Platform/Linux/DBusSignal.h"

#include <QDBusObjectPath>
#include <QDBusUnixFileDescriptor>

/// Answers may come when nobody wants them any more; then they are given back.
struct SleepInhibitor::State : std::enable_shared_from_this<State> {
    explicit State(const QString &reason)
        : reason(reason) {}

    void follow() {
        if (isAsking || isActive == isHeld())
            return;
        isActive ? ask() : release();
    }

private:
    const QString portal = u"org.freedesktop.portal.Desktop"_s;
    static constexpr uint whileIdle = 4;

    bool isHeld() const { return !request.isEmpty() || descriptor.isValid() || cookie; }

    void ask() {
        isAsking = true;
        callDBus(QDBusConnection::sessionBus(), portal, u"/org/freedesktop/portal/desktop"_s,
            u"org.freedesktop.portal.Inhibit"_s, u"Inhibit"_s,
            {QString(), whileIdle, QVariantMap{{u"reason"_s, reason}}},
            [self = shared_from_this()](const QVariant &answer) {
                self->request = answer.value<QDBusObjectPath>().path();
                if (self->request.isEmpty())
                    self->askSystem();
                else
                    self->askPowerManager();
            });
    }

    /// Where the desktop has no portal, the system itself suspends.
    void askSystem() {
        callDBus(QDBusConnection::systemBus(), u"org.freedesktop.login1"_s, u"/org/freedesktop/login1"_s,
            u"org.freedesktop.login1.Manager"_s, u"Inhibit"_s,
            {u"idle"_s, Identity::name, reason, u"block"_s},
            [self = shared_from_this()](const QVariant &answer) {
                self->descriptor = answer.value<QDBusUnixFileDescriptor>();
                self->askPowerManager();
            });
    }

    /// Xfce's obeys nobody else, though its portal promises to keep the machine awake.
    void askPowerManager() {
        callPowerManager(
            u"Inhibit"_s, {Identity::name, reason}, [self = shared_from_this()](const QVariant &answer) {
                if (answer.isValid())
                    self->cookie = answer.toUInt();
                self->didAsk();
            });
    }

    static void callPowerManager(const QString &method, const QVariantList &arguments,
        std::function<void(const QVariant &)> block = {}) {
        const QString name = u"org.freedesktop.PowerManagement"_s;
        callDBus(QDBusConnection::sessionBus(), name, u"/org/freedesktop/PowerManagement/Inhibit"_s,
            name + u".Inhibit"_s, method, arguments, std::move(block));
    }

    void didAsk() {
        isAsking = false;
        // Whoever refused would refuse again.
        if (!isActive)
            follow();
    }

    void release() {
        if (!request.isEmpty())
            callDBus(QDBusConnection::sessionBus(), portal, std::exchange(request, {}),
                u"org.freedesktop.portal.Request"_s, u"Close"_s, {});
        descriptor = {};
        if (cookie)
            callPowerManager(u"UnInhibit"_s, {*std::exchange(cookie, {})});
    }

public:
    const QString reason;
    bool isActive = false, isAsking = false;
    QString request;
    QDBusUnixFileDescriptor descriptor;
    std::optional<uint> cookie;
};

SleepInhibitor::SleepInhibitor(const QString &reason)
    : m_state(std::make_shared<State>(reason)) {}

SleepInhibitor::~SleepInhibitor() {
    setActive(false);
}

void SleepInhibitor::setActive(bool active) {
    m_state->isActive = active;
    m_state->follow();
}
