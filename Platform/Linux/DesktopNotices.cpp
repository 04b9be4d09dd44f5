/*
 * Shows notices through the session's notification service and brings its signals back to the
 * callbacks of each notice. A notice is entered in a table under the number that the service
 * answers, and signals about numbers that aren't in the table have no effect. Taking the entry out
 * is what ends a notice, so whichever comes first, opening, closing or the loss of the service,
 * settles it for the others.
 */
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

/// By their numbers. The service tells everybody of everybody's.
QHash<quint32, DesktopNotices::Notice> &ownNotices() {
    static QHash<quint32, DesktopNotices::Notice> notices;
    return notices;
}

// The entry is removed before its callback runs, so a notice ends once at most, and the callback
// may show or close others. An unknown number yields an empty function and does nothing.
void end(quint32 number, DesktopNotices::End end) {
    if (const auto ended = ownNotices().take(number).ended)
        ended(number, end);
}

void call(const QString &method, const QVariantList &arguments,
    const std::function<void(const QVariant &)> &block = {}) {
    // Answers need an event loop.
    if (!QCoreApplication::instance()) {
        // The invalid answer reads as a failure: show() reports 0 and askForService() reports
        // false.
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
        const auto opened = ownNotices().value(number).opened;
        if (!opened)
            return;
        // This is a copy, so it outlives the entry if the callback closes the notice. The table is
        // emptied before the service is told to close, so the NotificationClosed that follows
        // finds nothing and doesn't end the notice again.
        opened();
        end(number, DesktopNotices::End::Done);
        // Not every service does that by itself.
        DesktopNotices::close(number);
    };
    actions.activated = [](quint32 number, const QString &token) {
        if (ownNotices().contains(number))
            takeActivationToken(token.toUtf8());
    };
    // The service gives the numbers again to others.
    actions.closed = [](quint32 number) { end(number, DesktopNotices::End::Done); };
    static QDBusServiceWatcher service(
        serviceName, QDBusConnection::sessionBus(), QDBusServiceWatcher::WatchForOwnerChange);
    QObject::connect(
        &service, &QDBusServiceWatcher::serviceOwnerChanged, [](const QString &, const QString &former) {
            // Without a former owner the service has only just started, and no notice was lost.
            if (former.isEmpty())
                return;
            // keys() is a list of its own, so end() can remove entries during the loop.
            for (const quint32 number : ownNotices().keys())
                end(number, DesktopNotices::End::ServiceLost);
        });
    auto bus = QDBusConnection::sessionBus();
    bus.connect(serviceName, path, serviceName, u"NotificationClosed"_s, &actions,
        SLOT(notificationClosed(uint, uint)));
    bus.connect(
        serviceName, path, serviceName, u"ActivationToken"_s, &actions, SLOT(activationToken(uint, QString)));
    // The list filters by argument: the null string lets every number through, while the second
    // argument has to be the action "default".
    bus.connect(serviceName, path, serviceName, u"ActionInvoked"_s, {{}, openAction}, QString(), &actions,
        SLOT(actionInvoked(uint)));
}

} // namespace

void DesktopNotices::show(const Notice &notice, const std::function<void(quint32)> &shown) {
    if (QCoreApplication::instance())
        listen();
    // The time until the notice expires: 0 keeps it until it is closed, -1 leaves the choice to
    // the service.
    constexpr int never = 0, asUsual = -1;
    const QVariantMap hints{
        {u"desktop-entry"_s, Identity::bundleIdentifier}, {u"sound-name"_s, u"message-new-instant"_s}};
    // The summary is plain text everywhere; the body may be read as markup.
    call(u"Notify"_s,
        {u"Sonvera"_s, notice.replaced, u"audio-input-microphone"_s, notice.summary,
            notice.body.toHtmlEscaped(),
            notice.openTitle.isNull() ? QStringList() : QStringList{openAction, notice.openTitle}, hints,
            notice.staysUntilClosed ? never : asUsual},
        [shown, notice](const QVariant &answer) {
            // A failed call gives an invalid value, which reads as 0. If a replaced notice keeps
            // its number, the new entry takes the place of the old one, whose `ended` isn't
            // called.
            const quint32 number = answer.toUInt();
            if (number != 0)
                ownNotices().insert(number, notice);
            if (shown)
                shown(number);
        });
}

void DesktopNotices::close(quint32 number) {
    // Has to come before the service's signal, which would otherwise call `ended`.
    ownNotices().remove(number);
    call(u"CloseNotification"_s, {number});
}

void DesktopNotices::askForService(const std::function<void(bool)> &answer) {
    call(
        u"GetCapabilities"_s, {}, [answer](const QVariant &capabilities) { answer(capabilities.isValid()); });
}
