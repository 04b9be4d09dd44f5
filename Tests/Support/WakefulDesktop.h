/*
 * Answers on a session bus in place of the services that keep a machine awake, and counts the
 * requests held. Portal takes both service names on a connection of its own, and handleMessage()
 * serves them together. It connects when constructed, so the bus must be there by then.
 */
#pragma once

#include "Tests/Support/SessionBus.h"

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusObjectPath>
#include <QDBusVirtualObject>

#include <gtest/gtest.h>

/// The desktop's portal and its power manager, which keep the machine awake.
class Portal : public QDBusVirtualObject {
public:
    Portal()
        : m_bus(QDBusConnection::connectToBus(QDBusConnection::SessionBus, u"portal"_s)) {
        m_bus.registerVirtualObject(u"/"_s, this, QDBusConnection::SubPath);
        m_bus.registerService(u"org.freedesktop.portal.Desktop"_s);
        m_bus.registerService(u"org.freedesktop.PowerManagement"_s);
    }
    bool handleMessage(const QDBusMessage &message, const QDBusConnection &connection) override {
        // Any member but Inhibit counts as a release: two Inhibits and one other call leave held
        // at 1 and mostHeld at 2.
        held += message.member() == u"Inhibit" ? 1 : -1;
        mostHeld = std::max(mostHeld, held);
        if (message.interface() == u"org.freedesktop.PowerManagement.Inhibit")
            return connection.send(message.createReply(7U));
        if (message.member() == u"Inhibit")
            EXPECT_EQ(message.arguments().value(1), 4U);
        return connection.send(message.createReply(QVariant::fromValue(QDBusObjectPath(u"/request/1"_s))));
    }
    QString introspect(const QString &) const override { return {}; }
    int held = 0, mostHeld = 0;

private:
    QDBusConnection m_bus;
};

/// A session bus of the test's own, and what Qt needs to use it.
struct Bus {
    Bus() {
        EXPECT_FALSE(daemon.address().isEmpty());
        // QCoreApplication keeps referring to these, so they must outlive it.
        static int count = 1;
        static char name[] = "test", *arguments[] = {name, nullptr};
        application = std::make_unique<QCoreApplication>(count, arguments);
    }
    // Declared before the application, so it is destroyed after it.
    SessionBus daemon;
    std::unique_ptr<QCoreApplication> application;
};
