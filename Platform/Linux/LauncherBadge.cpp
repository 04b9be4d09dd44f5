#include "Platform/Linux/LauncherBadge.h"

#include "Platform/Kernel/Identity.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QVariantMap>

void showLauncherBadge(qint64 number) {
    auto update = QDBusMessage::createSignal(QStringLiteral("/com/vexmora/Sonvera2"),
        QStringLiteral("com.canonical.Unity.LauncherEntry"), QStringLiteral("Update"));
    update << QStringLiteral("application://%1.desktop").arg(Identity::bundleIdentifier)
           << QVariantMap{{QStringLiteral("count"), number}, {QStringLiteral("count-visible"), number > 0}};
    QDBusConnection::sessionBus().send(update);
}
