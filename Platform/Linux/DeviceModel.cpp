#include "Platform/Linux/DeviceModel.h"

#include <QFile>
#include <QStringList>

QString deviceModel() {
    static const QStringList placeholders{QStringLiteral("System Product Name"),
        QStringLiteral("Default string"), QStringLiteral("To Be Filled By O.E.M.")};
    for (const auto &path : {QStringLiteral("/sys/class/dmi/id/product_name"),
             QStringLiteral("/sys/class/dmi/id/board_name"), QStringLiteral("/proc/device-tree/model")}) {
        QFile file(path);
        if (!file.open(QFile::ReadOnly))
            continue;
        // The device tree ends its texts with a zero.
        const QString name = QString::fromUtf8(file.readAll().constData()).trimmed();
        if (!name.isEmpty() && !placeholders.contains(name, Qt::CaseInsensitive))
            return name;
    }
    return {};
}
