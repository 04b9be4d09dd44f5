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

    bool isHeld() const { return !request.isEmpty() || descriptor.isValid(); }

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
                    self->didAsk();
            });
    }

    /// Where the desktop has no portal, the system itself suspends.
    void askSystem() {
        callDBus(QDBusConnection::systemBus(), u"org.freedesktop.login1"_s, u"/org/freedesktop/login1"_s,
            u"org.freedesktop.login1.Manager"_s, u"Inhibit"_s,
            {u"idle"_s, Identity::name, reason, u"block"_s},
            [self = shared_from_this()](const QVariant &answer) {
                self->descriptor = answer.value<QDBusUnixFileDescriptor>();
                self->didAsk();
            });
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
    }

public:
    const QString reason;
    bool isActive = false, isAsking = false;
    QString request;
    QDBusUnixFileDescriptor descriptor;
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
