#include "Platform/Linux/LauncherBadge.h"

#include "Platform/Kernel/Identity.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QVariantMap>

void showLauncherBadge(qint64 number) {
    auto update = QDBusMessage::createSignal(
        u"/com/vexmora/Sonvera2"_s, u"com.canonical.Unity.LauncherEntry"_s, u"Update"_s);
    update << u"application://%1.desktop"_s.arg(Identity::bundleIdentifier)
           << QVariantMap{{u"count"_s, number}, {u"count-visible"_s, number > 0}};
    QDBusConnection::sessionBus().send(update);
}
