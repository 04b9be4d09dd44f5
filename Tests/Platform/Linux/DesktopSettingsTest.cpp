#include "Platform/Linux/DesktopSettings.h"

#include "Platform/Kernel/MainLoop.h"
#include "Tests/Support/SessionBus.h"

#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusMetaType>
#include <QDBusVirtualObject>
#include <QGuiApplication>

namespace {

struct Rgb {
    double red, green, blue;
};
QDBusArgument &operator<<(QDBusArgument &argument, const Rgb &color) {
    argument.beginStructure();
    argument << color.red << color.green << color.blue;
    argument.endStructure();
    return argument;
}
const QDBusArgument &operator>>(const QDBusArgument &argument, Rgb &) {
    return argument;
}

using Groups = QMultiMap<QString, QVariantMap>;

/// The desktop's side.
class Portal : public QDBusVirtualObject {
public:
    Groups groups;

    Portal()
        : m_bus(QDBusConnection::connectToBus(qEnvironmentVariable("DBUS_SESSION_BUS_ADDRESS"), "portal")) {
        m_bus.registerVirtualObject("/org/freedesktop/portal/desktop", this);
        m_bus.registerService("org.freedesktop.portal.Desktop");
    }
    void tellChange() {
        auto signal = QDBusMessage::createSignal(
            "/org/freedesktop/portal/desktop", "org.freedesktop.portal.Settings", "SettingChanged");
        signal << QString() << QString() << QVariant::fromValue(QDBusVariant(0));
        m_bus.send(signal);
    }
    bool handleMessage(const QDBusMessage &message, const QDBusConnection &connection) override {
        return message.member() == u"ReadAll" &&
               connection.send(message.createReply(QVariant::fromValue(groups)));
    }
    QString introspect(const QString &) const override { return {}; }

private:
    QDBusConnection m_bus;
};

TEST(DesktopSettings, AreReadAndFollowed) {
    const SessionBus bus;
    ASSERT_FALSE(bus.address().isEmpty()) << "dbus-daemon is missing";
    int argc = 1;
    char name[] = "test", *argv[] = {name, nullptr};
    QGuiApplication application(argc, argv);
    qDBusRegisterMetaType<Groups>();
    qDBusRegisterMetaType<Rgb>();
    const QString appearance = "org.freedesktop.appearance", gnome = "org.gnome.desktop.interface";
    const QString kde = "org.kde.kdeglobals.General";

    struct Case {
        Groups groups;
        DesktopSettings expected;
    };
    const Case cases[] = {
        {{}, {}},
        {{{appearance, {{"color-scheme", 1u}, {"accent-color", QVariant::fromValue(Rgb{0, 0.5, 1})}}},
             {gnome, {{"font-name", "Fira Sans 11"}, {"enable-animations", false},
                         {"text-scaling-factor", 1.25}}}},
            {true, QColor::fromRgbF(0, 0.5, 1), "Fira Sans", false, false, 1, 1.25}},
        {{{appearance, {{"color-scheme", 2u}, {"accent-color", QVariant::fromValue(Rgb{-1, -1, -1})}}},
             {kde, {{"AccentColor", "61,174,233"}, {"font", "Noto Sans,12,-1,5,50,0"}}}},
            {false, QColor(61, 174, 233), "Noto Sans", {}, false, 1.2}},
        // Another desktop is installed, too. Of equal keys, the last one comes first here.
        {{{appearance, {{"color-scheme", 2u}, {"contrast", 1u}}}, {appearance, {{"color-scheme", 1u}}}},
            {.prefersDark = true, .hasHighContrast = true}},
        {{{appearance, {{"contrast", 1u}}}}, {.hasHighContrast = true}},
        {{{"org.gnome.desktop.a11y.interface", {{"high-contrast", true}}}}, {.hasHighContrast = true}},
    };
    Portal portal;
    QList<DesktopSettings> heard;
    const auto following = followDesktopSettings([&](const DesktopSettings &settings) { heard << settings; });
    auto &loop = MainLoop::shared();
    for (const Case &sample : cases) {
        portal.groups = sample.groups;
        heard.clear();
        portal.tellChange();
        ASSERT_TRUE(loop.runUntil([&] { return !heard.isEmpty() && heard.last() == sample.expected; }, 60));
    }
}

} // namespace
