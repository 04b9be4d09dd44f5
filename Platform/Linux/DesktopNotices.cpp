#include "Platform/Linux/DesktopNotices.h"

#include "Platform/Kernel/Identity.h"
#include "Platform/Linux/ActivationToken.h"
#include "Platform/Linux/DBusSignal.h"
#include "Platform/Linux/NoticeActions.h"

#include <QCoreApplication>
#include <QDBusServiceWatcher>
#include <QHash>

namespace {

const QString serviceName = u"org.freedesktop.Notifications"_s;
const QString path = u"/org/freedesktop/Notifications"_s;
/// What a click on the notice itself means.
const QString openAction = u"default"_s;

/// What opening each notice does. The service tells everybody of everybody's.
QHash<quint32, std::function<void()>> &ownNotices() {
    static QHash<quint32, std::function<void()>> notices;
    return notices;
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

void listen() {
    static NoticeActions actions;
    // Once only: a second registration of the same slot is refused.
    if (actions.opened)
        return;
    actions.opened = [](quint32 number) {
        if (const auto opened = ownNotices().value(number))
            opened();
    };
    actions.activated = [](quint32 number, const QString &token) {
        if (ownNotices().contains(number))
            takeActivationToken(token.toUtf8());
    };
    // The service gives the numbers again to others.
    actions.closed = [](quint32 number) { ownNotices().remove(number); };
    static QDBusServiceWatcher service(
        serviceName, QDBusConnection::sessionBus(), QDBusServiceWatcher::WatchForOwnerChange);
    QObject::connect(&service, &QDBusServiceWatcher::serviceOwnerChanged, [] { ownNotices().clear(); });
    auto bus = QDBusConnection::sessionBus();
    bus.connect(serviceName, path, serviceName, u"NotificationClosed"_s, &actions,
        SLOT(notificationClosed(uint, uint)));
    bus.connect(
        serviceName, path, serviceName, u"ActivationToken"_s, &actions, SLOT(activationToken(uint, QString)));
    bus.connect(serviceName, path, serviceName, u"ActionInvoked"_s, {{}, openAction}, QString(), &actions,
        SLOT(actionInvoked(uint)));
}

} // namespace

void DesktopNotices::show(const Notice &notice, const std::function<void(quint32)> &shown) {
    if (QCoreApplication::instance())
        listen();
    constexpr int never = 0, asUsual = -1;
    const QVariantMap hints{
        {u"desktop-entry"_s, Identity::bundleIdentifier}, {u"sound-name"_s, u"message-new-instant"_s}};
    // The summary is plain text everywhere; the body may be read as markup.
    call(u"Notify"_s,
        {u"Sonvera"_s, notice.replaced, u"audio-input-microphone"_s, notice.summary,
            notice.body.toHtmlEscaped(),
            notice.openTitle.isNull() ? QStringList() : QStringList{openAction, notice.openTitle}, hints,
            notice.staysUntilClosed ? never : asUsual},
        [shown, opened = notice.opened](const QVariant &answer) {
            const quint32 number = answer.toUInt();
            if (number != 0)
                ownNotices().insert(number, opened);
            if (shown)
                shown(number);
        });
}

void DesktopNotices::close(quint32 number) {
    ownNotices().remove(number);
    call(u"CloseNotification"_s, {number});
}

bool DesktopNotices::isShown(quint32 number) {
    return ownNotices().contains(number);
}

void DesktopNotices::askForService(const std::function<void(bool)> &answer) {
    call(
        u"GetCapabilities"_s, {}, [answer](const QVariant &capabilities) { answer(capabilities.isValid()); });
}
