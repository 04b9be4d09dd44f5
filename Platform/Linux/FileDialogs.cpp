#include "Platform/Linux/FileDialogs.h"

#include "Platform/Linux/DBusSignal.h"

#include <QCoreApplication>

namespace {
constexpr const char *themeVariable = "QT_QPA_PLATFORMTHEME", *portalTheme = "xdgdesktopportal";
}

void FileDialogs::chooseTheme() {
    if (qEnvironmentVariableIsEmpty(themeVariable))
        qputenv(themeVariable, portalTheme);
}

void FileDialogs::askPortal() {
    if (qgetenv(themeVariable) != portalTheme)
        return;
    callDBus(QDBusConnection::sessionBus(), QStringLiteral("org.freedesktop.portal.Desktop"),
        QStringLiteral("/org/freedesktop/portal/desktop"), QStringLiteral("org.freedesktop.DBus.Properties"),
        QStringLiteral("Get"),
        {QStringLiteral("org.freedesktop.portal.FileChooser"), QStringLiteral("version")},
        [](const QVariant &version) {
            // Qt's theme would take the missing answer for a dialog that was closed.
            QCoreApplication::setAttribute(Qt::AA_DontUseNativeDialogs, !version.isValid());
        });
}
