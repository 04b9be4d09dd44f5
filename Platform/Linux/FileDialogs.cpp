#include "Platform/Linux/FileDialogs.h"

#include "Platform/Linux/DBusSignal.h"

#include <QCoreApplication>
#include <QRegularExpression>

namespace {
constexpr const char *themeVariable = "QT_QPA_PLATFORMTHEME", *portalTheme = "xdgdesktopportal";
const QString portal = u"org.freedesktop.portal.Desktop"_s;
const QString portalPath = u"/org/freedesktop/portal/desktop"_s;
} // namespace

void FileDialogs::chooseTheme() {
    if (qEnvironmentVariableIsEmpty(themeVariable))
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

void FileDialogs::closePortalDialogs() {
    if (qgetenv(themeVariable) != portalTheme || QCoreApplication::testAttribute(Qt::AA_DontUseNativeDialogs))
        return;
    const auto bus = QDBusConnection::sessionBus();
    const QString requests = portalPath + u"/request/"_s + bus.baseService().mid(1).replace(u'.', u'_');
    callDBus(bus, portal, requests, u"org.freedesktop.DBus.Introspectable"_s, u"Introspect"_s, {},
        [bus, requests](const QVariant &description) {
            // Qt names its requests so, and keeps the names to itself. Others are no dialogs.
            static const QRegularExpression name(u"<node name=\"(qt\\d+)\""_s);
            for (auto found = name.globalMatch(description.toString()); found.hasNext();)
                callDBus(bus, portal, requests + u'/' + found.next().captured(1),
                    u"org.freedesktop.portal.Request"_s, u"Close"_s, {});
        });
}
