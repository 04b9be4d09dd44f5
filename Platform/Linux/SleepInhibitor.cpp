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
    const QString portal = QStringLiteral("org.freedesktop.portal.Desktop");
    static constexpr uint whileIdle = 4;

    bool isHeld() const { return !request.isEmpty() || descriptor.isValid(); }

    void ask() {
        isAsking = true;
        callDBus(QDBusConnection::sessionBus(), portal, QStringLiteral("/org/freedesktop/portal/desktop"),
            QStringLiteral("org.freedesktop.portal.Inhibit"), QStringLiteral("Inhibit"),
            {QString(), whileIdle, QVariantMap{{QStringLiteral("reason"), reason}}},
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
        callDBus(QDBusConnection::systemBus(), QStringLiteral("org.freedesktop.login1"),
            QStringLiteral("/org/freedesktop/login1"), QStringLiteral("org.freedesktop.login1.Manager"),
            QStringLiteral("Inhibit"),
            {QStringLiteral("idle"), Identity::name, reason, QStringLiteral("block")},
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
                QStringLiteral("org.freedesktop.portal.Request"), QStringLiteral("Close"), {});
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
