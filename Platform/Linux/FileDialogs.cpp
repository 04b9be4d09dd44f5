#include "Platform/Linux/FileDialogs.h"

#include "Platform/Linux/DBusSignal.h"

#include <QCoreApplication>
#include <QRegularExpression>

namespace {
constexpr const char *themeVariable = "QT_QPA_PLATFORMTHEME", *portalTheme = "xdgdesktopportal";
const QString portal = QStringLiteral("org.freedesktop.portal.Desktop");
const QString portalPath = QStringLiteral("/org/freedesktop/portal/desktop");
} // namespace

void FileDialogs::chooseTheme() {
    if (qEnvironmentVariableIsEmpty(themeVariable))
        qputenv(themeVariable, portalTheme);
}

void FileDialogs::askPortal() {
    if (qgetenv(themeVariable) != portalTheme)
        return;
    callDBus(QDBusConnection::sessionBus(), portal, portalPath,
        QStringLiteral("org.freedesktop.DBus.Properties"), QStringLiteral("Get"),
        {QStringLiteral("org.freedesktop.portal.FileChooser"), QStringLiteral("version")},
        [](const QVariant &version) {
            // Qt's theme would take the missing answer for a dialog that was closed.
            QCoreApplication::setAttribute(Qt::AA_DontUseNativeDialogs, !version.isValid());
        });
}

void FileDialogs::closePortalDialogs() {
    if (qgetenv(themeVariable) != portalTheme || QCoreApplication::testAttribute(Qt::AA_DontUseNativeDialogs))
        return;
    const auto bus = QDBusConnection::sessionBus();
    const QString requests =
        portalPath + QStringLiteral("/request/") + bus.baseService().mid(1).replace(u'.', u'_');
    callDBus(bus, portal, requests, QStringLiteral("org.freedesktop.DBus.Introspectable"),
        QStringLiteral("Introspect"), {}, [bus, requests](const QVariant &description) {
            // Qt names its requests so, and keeps the names to itself. Others are no dialogs.
            static const QRegularExpression name(QStringLiteral("<node name=\"(qt\\d+)\""));
            for (auto found = name.globalMatch(description.toString()); found.hasNext();)
                callDBus(bus, portal, requests + u'/' + found.next().captured(1),
                    QStringLiteral("org.freedesktop.portal.Request"), QStringLiteral("Close"), {});
        });
}
