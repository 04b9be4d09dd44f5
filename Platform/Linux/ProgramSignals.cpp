/*
 * Passes bare signals between programs over the session bus: the name travels in the object path,
 * and a relay on the main thread runs the block.
 */
#include "Platform/Linux/ProgramSignals.h"

#include "Platform/Kernel/MainLoop.h"
#include "Platform/Linux/DBusSignal.h"

#include <QDBusMessage>

namespace {
const QString interface = u"com.vexmora.Sonvera2.Notifications"_s;
const QString signal = u"Posted"_s;

/// The bus compares paths, and knows only letters and digits in them.
QString pathFor(const QString &name) {
    // Hex digits fit into a path and keep different names apart: "ab" becomes n6162.
    return u"/com/vexmora/Sonvera2/notifications/n"_s + QString::fromLatin1(name.toUtf8().toHex());
}
} // namespace

Observation observeProgramSignal(const QString &name, std::function<void()> block) {
    const auto isOver = std::make_shared<std::atomic<bool>>(false);
    // It belongs to the main thread.
    const auto relay = std::make_shared<std::shared_ptr<QObject>>();
    MainLoop::shared().post([=] {
        *relay = listenToDBusSignal(QDBusConnection::sessionBus(), {}, pathFor(name), interface, signal,
            false, [isOver, block](bool) {
                if (!*isOver)
                    block();
            });
    });
    // The flag stops further calls at once, from any thread, while the relay itself is let go
    // later on the main thread.
    return Observation([isOver, relay] {
        *isOver = true;
        MainLoop::shared().post([relay] { relay->reset(); });
    });
}

void postProgramSignal(const QString &name) {
    QDBusConnection::sessionBus().send(QDBusMessage::createSignal(pathFor(name), interface, signal));
}
