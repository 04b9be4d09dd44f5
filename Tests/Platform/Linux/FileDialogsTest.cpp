#include "Platform/Linux/FileDialogs.h"

#include "Platform/Kernel/MainLoop.h"
#include "Tests/Support/SessionBus.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVariant>
#include <QDBusVirtualObject>
#include <QGuiApplication>

namespace {
const QString portalName = u"org.freedesktop.portal.Desktop"_s;

class Portal : public QDBusVirtualObject {
public:
    bool handleMessage(const QDBusMessage &message, const QDBusConnection &connection) override {
        if (message.member() == u"Introspect")
            return false;
        if (message.member() == u"Close")
            closed << message.path().section(u'/', -1);
        return connection.send(message.createReply(QVariant::fromValue(QDBusVariant(3u))));
    }
    /// Two dialogs, and a wish to keep the machine awake.
    QString introspect(const QString &) const override {
        return u"<node name=\"qt12\"/><node name=\"t34\"/><node name=\"qt56\"/>"_s;
    }
    QStringList closed;
};
} // namespace

TEST(FileDialogs, AreTheDesktopsWhereItsPortalHasThem) {
    const SessionBus daemon;
    ASSERT_FALSE(daemon.address().isEmpty()) << "dbus-daemon is missing";
    qputenv("QT_QPA_PLATFORMTHEME", "chosen");
    FileDialogs::chooseTheme();
    EXPECT_EQ(qgetenv("QT_QPA_PLATFORMTHEME"), "chosen");
    qunsetenv("QT_QPA_PLATFORMTHEME");
    Portal portal;
    auto bus = QDBusConnection::connectToBus(qEnvironmentVariable("DBUS_SESSION_BUS_ADDRESS"), u"portal"_s);
    bus.registerVirtualObject(u"/org/freedesktop/portal/desktop"_s, &portal, QDBusConnection::SubPath);
    // It answers on this thread, which is busy.
    bus.registerService(portalName);
    FileDialogs::chooseTheme();
    EXPECT_FALSE(qEnvironmentVariableIsSet("QT_QPA_PLATFORMTHEME"));
    bus.unregisterService(portalName);
    FileDialogs::chooseTheme();
    EXPECT_TRUE(qEnvironmentVariableIsSet("QT_QPA_PLATFORMTHEME"));
    int argc = 1;
    char name[] = "test", *argv[] = {name, nullptr};
    QGuiApplication application(argc, argv);
    const auto areQts = [] { return QCoreApplication::testAttribute(Qt::AA_DontUseNativeDialogs); };

    FileDialogs::askPortal();
    EXPECT_TRUE(MainLoop::shared().runUntil(areQts, 60));
    bus.registerService(portalName);
    FileDialogs::askPortal();
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return !areQts(); }, 60));
    FileDialogs::closePortalDialogs();
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return portal.closed.size() == 2; }, 60));
    EXPECT_EQ(portal.closed, (QStringList{u"qt12"_s, u"qt56"_s}));
}
