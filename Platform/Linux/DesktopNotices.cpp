#include "Platform/Linux/DesktopNotices.h"

#include "Platform/Kernel/Identity.h"
#include "Platform/Linux/DBusSignal.h"

#include <QCoreApplication>

namespace {

void call(const QString &method, const QVariantList &arguments,
    const std::function<void(const QVariant &)> &block = {}) {
    // Answers need an event loop.
    if (!QCoreApplication::instance()) {
        if (block)
            block({});
        return;
    }
    callDBus(QDBusConnection::sessionBus(), QStringLiteral("org.freedesktop.Notifications"),
        QStringLiteral("/org/freedesktop/Notifications"), QStringLiteral("org.freedesktop.Notifications"),
        method, arguments, block);
}

} // namespace

void DesktopNotices::show(const Notice &notice, const std::function<void(quint32)> &shown) {
    constexpr int never = 0, asUsual = -1;
    const QVariantMap hints{{QStringLiteral("desktop-entry"), Identity::bundleIdentifier},
        {QStringLiteral("sound-name"), QStringLiteral("message-new-instant")}};
    // The summary is plain text everywhere; the body may be read as markup.
    call(QStringLiteral("Notify"),
        {QStringLiteral("Sonvera"), notice.replaced, QStringLiteral("audio-input-microphone"), notice.text,
            QString(), QStringList(), hints, notice.staysUntilClosed ? never : asUsual},
        [shown](const QVariant &answer) {
            if (shown)
                shown(answer.toUInt());
        });
}

void DesktopNotices::close(quint32 number) {
    call(QStringLiteral("CloseNotification"), {number});
}

void DesktopNotices::askForService(const std::function<void(bool)> &answer) {
    call(QStringLiteral("GetCapabilities"), {},
        [answer](const QVariant &capabilities) { answer(capabilities.isValid()); });
}
