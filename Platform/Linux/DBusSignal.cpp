/*
 * Turns D-Bus traffic into calls of plain function blocks. A subscription lives in a relay object
 * that the caller owns, while a method call lives in a watcher that deletes itself. The short form
 * of a call is built on the full one and only reduces the reply to its first value, so both handle
 * a missing bus in the same way.
 */
#include "Platform/Linux/DBusSignal.h"

#include "Platform/Kernel/MainLoop.h"

#include <QAction>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>

std::shared_ptr<QObject> listenToDBusSignal(const QDBusConnection &bus, const QString &service,
    const QString &path, const QString &interface, const QString &signal, bool hasBoolean,
    std::function<void(bool)> block) {
    // The bus can only call named slots; those of an action pass the call on.
    auto relay = std::make_shared<QAction>();
    // connect() isn't const, so it needs a copy of the handle; both stand for the same bus
    // connection.
    auto connection = bus;
    if (hasBoolean) {
        // A new action is unchecked and toggled() comes only on a change: the values false, true,
        // true, false call the block twice, with true and then false.
        QObject::connect(relay.get(), &QAction::toggled, relay.get(), [block](bool value) { block(value); });
        relay->setCheckable(true);
        connection.connect(service, path, interface, signal, relay.get(), SLOT(setChecked(bool)));
    } else {
        QObject::connect(relay.get(), &QAction::triggered, relay.get(), [block] { block(true); });
        connection.connect(service, path, interface, signal, relay.get(), SLOT(trigger()));
    }
    // Dropping the last reference destroys the action, and both connections go with it.
    return relay;
}

void callDBus(const QDBusConnection &bus, const QString &service, const QString &path,
    const QString &interface, const QString &method, const QVariantList &arguments,
    std::function<void(const QVariant &)> block) {
    sendDBus(bus, service, path, interface, method, arguments, [block](const QDBusMessage &reply) {
        if (block)
            block(reply.type() == QDBusMessage::ReplyMessage ? reply.arguments().value(0) : QVariant());
    });
}

void sendDBus(const QDBusConnection &bus, const QString &service, const QString &path,
    const QString &interface, const QString &method, const QVariantList &arguments,
    std::function<void(const QDBusMessage &)> block) {
    // Qt's watcher never ends for a call on no bus at all.
    if (!bus.isConnected()) {
        // Posted, so that the block doesn't run inside this call, just as with a real reply. The
        // empty message isn't a ReplyMessage, so callDBus() hands on an invalid value.
        if (block)
            MainLoop::shared().post([block] { block({}); });
        return;
    }
    auto message = QDBusMessage::createMethodCall(service, path, interface, method);
    message.setArguments(arguments);
    auto *watcher = new QDBusPendingCallWatcher(bus.asyncCall(message));
    QObject::connect(watcher, &QDBusPendingCallWatcher::finished, watcher, [watcher, block] {
        watcher->deleteLater();
        if (block)
            block(watcher->reply());
    });
}
