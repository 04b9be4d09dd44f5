#include "Platform/Linux/DesktopNotices.h"

#include "Platform/Kernel/Identity.h"
#include "Platform/Linux/ActivationToken.h"
#include "Platform/Linux/DBusSignal.h"
#include "Platform/Linux/NoticeActions.h"

#include <QCoreApplication>
#include <QSet>

namespace {

const QString serviceName = QStringLiteral("org.freedesktop.Notifications");
const QString path = QStringLiteral("/org/freedesktop/Notifications");
/// What a click on the notice itself means.
const QString openAction = QStringLiteral("default");

/// The service tells everybody of everybody's notices.
QSet<quint32> &ownNotices() {
    static QSet<quint32> numbers;
    return numbers;
}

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
            ownNotices().insert(answer.toUInt());
            if (shown)
                shown(answer.toUInt());
        });
}

void DesktopNotices::close(quint32 number) {
    ownNotices().remove(number);
    call(QStringLiteral("CloseNotification"), {number});
}

void DesktopNotices::setOpenHandler(std::function<void(quint32)> handler) {
    static NoticeActions actions;
    actions.opened = std::move(handler);
    actions.activated = [](quint32 number, const QString &token) {
        if (ownNotices().contains(number))
            takeActivationToken(token.toUtf8());
    };
    auto bus = QDBusConnection::sessionBus();
    // Once only: a second registration of the same slot is refused.
    bus.connect(serviceName, path, serviceName, QStringLiteral("ActivationToken"), &actions,
        SLOT(activationToken(uint, QString)));
    bus.connect(serviceName, path, serviceName, QStringLiteral("ActionInvoked"), {{}, openAction}, QString(),
        &actions, SLOT(actionInvoked(uint)));
}

void DesktopNotices::askForService(const std::function<void(bool)> &answer) {
    call(QStringLiteral("GetCapabilities"), {},
        [answer](const QVariant &capabilities) { answer(capabilities.isValid()); });
}
