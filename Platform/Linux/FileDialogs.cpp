/*
 * Decides whether Qt's file dialogs go through the desktop's portal, and tidies up those that do.
 * The choice is made in two steps: an environment variable set before the application exists picks
 * the theme, and a later answer from the portal can still switch to Qt's own dialogs. The variable
 * is also how the later steps tell whether the portal's theme is in use at all.
 */
#include "Platform/Linux/FileDialogs.h"

#include "Platform/Linux/DBusSignal.h"

#include <QCoreApplication>
#include <QDialog>
#include <QRegularExpression>

#include <gio/gio.h>

namespace {
constexpr const char *themeVariable = "QT_QPA_PLATFORMTHEME", *portalTheme = "xdgdesktopportal";
const QString portal = u"org.freedesktop.portal.Desktop"_s;
const QString portalPath = u"/org/freedesktop/portal/desktop"_s;

/// Qt's theme asks the portal while the application is made, and waits for as long as the bus lets it: half a
/// minute.
bool isPortalSilent() {
    constexpr int longestWaitMilliseconds = 2000;
    // Opens a connection of its own instead of GLib's shared one; it goes when the function
    // returns. The flags make it log in and register as a client of a message bus.
    constexpr auto flags = GDBusConnectionFlags(
        G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT | G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
    g_autofree char *address = g_dbus_address_get_for_bus_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
    g_autoptr(GDBusConnection) bus =
        address ? g_dbus_connection_new_for_address_sync(address, flags, nullptr, nullptr, nullptr) : nullptr;
    // Without a bus nothing can keep Qt waiting, so this doesn't count as silence.
    if (!bus)
        return false;
    g_autoptr(GError) error = nullptr;
    GVariant *answer = g_dbus_connection_call_sync(bus, portal.toUtf8().constData(),
        portalPath.toUtf8().constData(), "org.freedesktop.DBus.Properties", "Get",
        g_variant_new("(ss)", "org.freedesktop.portal.FileChooser", "version"), nullptr,
        G_DBUS_CALL_FLAGS_NONE, longestWaitMilliseconds, nullptr, &error);
    if (answer)
        g_variant_unref(answer);
    // Only a timeout counts. Any other error came in time and so costs no long wait; askPortal()
    // then finds no version and turns the native dialogs off.
    return g_error_matches(error, G_IO_ERROR, G_IO_ERROR_TIMED_OUT);
}
} // namespace

void FileDialogs::chooseTheme() {
    // The variable is looked at first, so users with a theme of their own don't pay for the wait.
    if (qEnvironmentVariableIsEmpty(themeVariable) && !isPortalSilent())
        qputenv(themeVariable, portalTheme);
}

void FileDialogs::askPortal() {
    if (qgetenv(themeVariable) != portalTheme)
        return;
    callDBus(QDBusConnection::sessionBus(), portal, portalPath, u"org.freedesktop.DBus.Properties"_s,
        u"Get"_s, {u"org.freedesktop.portal.FileChooser"_s, u"version"_s}, [](const QVariant &version) {
            // Qt's theme would take the missing answer for a dialog that was closed.
            QCoreApplication::setAttribute(Qt::AA_DontUseNativeDialogs, !version.isValid());
        });
}

void FileDialogs::show(QDialog *dialog) {
    // The dialog deletes itself, so it has to come from `new`, and callers can't rely on the
    // pointer once it's closed.
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    dialog->show();
}

void FileDialogs::closePortalDialogs() {
    if (qgetenv(themeVariable) != portalTheme || QCoreApplication::testAttribute(Qt::AA_DontUseNativeDialogs))
        return;
    const auto bus = QDBusConnection::sessionBus();
    // The portal files requests under the caller's bus name without its colon and with underscores
    // for dots: ":1.42" becomes "1_42".
    const QString requests = portalPath + u"/request/"_s + bus.baseService().mid(1).replace(u'.', u'_');
    callDBus(bus, portal, requests, u"org.freedesktop.DBus.Introspectable"_s, u"Introspect"_s, {},
        [bus, requests](const QVariant &description) {
            // Qt names its requests so, and keeps the names to itself. Others are no dialogs.
            static const QRegularExpression name(u"<node name=\"(qt\\d+)\""_s);
            // Each child node that matches is an open request, so several dialogs are closed one
            // by one.
            for (auto found = name.globalMatch(description.toString()); found.hasNext();)
                callDBus(bus, portal, requests + u'/' + found.next().captured(1),
                    u"org.freedesktop.portal.Request"_s, u"Close"_s, {});
        });
}
