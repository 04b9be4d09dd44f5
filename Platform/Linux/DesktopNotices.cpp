#include "Platform/Linux/DesktopNotices.h"

#include "Platform/Kernel/Identity.h"
#include "Platform/Linux/DBusSignal.h"
#include "Platform/Linux/NoticeActions.h"

#include <QCoreApplication>

namespace {

const QString serviceName = QStringLiteral("org.freedesktop.Notifications");
const QString path = QStringLiteral("/org/freedesktop/Notifications");
/// What a click on the notice itself means.
const QString openAction = QStringLiteral("default");

void call(const QString &method, const QVariantList &arguments,
    const std::function<void(const QVariant &)> &block = {}) {
    // Answers need an event loop.
    if (!QCoreApplication::instance()) {
        if (block)
            block({});
        return;
    }
    callDBus(QDBusConnection::sessionBus(), serviceName, path, serviceName, method, arguments, block);
}

} // namespace

void DesktopNotices::show(const Notice &notice, const std::function<void(quint32)> &shown) {
    constexpr int never = 0, asUsual = -1;
    const QVariantMap hints{{QStringLiteral("desktop-entry"), Identity::bundleIdentifier},
        {QStringLiteral("sound-name"), QStringLiteral("message-new-instant")}};
    // The summary is plain text everywhere; the body may be read as markup.
    call(QStringLiteral("Notify"),
        {QStringLiteral("Sonvera"), notice.replaced, QStringLiteral("audio-input-microphone"), notice.text,
            QString(), notice.openTitle.isNull() ? QStringList() : QStringList{openAction, notice.openTitle},
            hints, notice.staysUntilClosed ? never : asUsual},
        [shown](const QVariant &answer) {
            if (shown)
                shown(answer.toUInt());
        });
}

void DesktopNotices::close(quint32 number) {
    call(QStringLiteral("CloseNotification"), {number});
}

void DesktopNotices::setOpenHandler(std::function<void(quint32)> handler) {
    static NoticeActions actions;
    actions.opened = std::move(handler);
    // Once only: a second registration of the same slot is refused.
    QDBusConnection::sessionBus().connect(serviceName, path, serviceName, QStringLiteral("ActionInvoked"),
        {{}, openAction}, QString(), &actions, SLOT(actionInvoked(uint)));
}

void DesktopNotices::askForService(const std::function<void(bool)> &answer) {
    call(QStringLiteral("GetCapabilities"), {},
        [answer](const QVariant &capabilities) { answer(capabilities.isValid()); });
}
