/*
 * Finds a name for the device by trying the firmware's entries in order and taking the first that
 * says something real.
 */
#include "Platform/Linux/DeviceModel.h"

#include <QFile>
#include <QStringList>

QString deviceModel() {
    static const QStringList placeholders{
        u"System Product Name"_s, u"Default string"_s, u"To Be Filled By O.E.M."_s};
    for (const auto &path : {u"/sys/class/dmi/id/product_name"_s, u"/sys/class/dmi/id/board_name"_s,
             u"/proc/device-tree/model"_s}) {
        QFile file(path);
        if (!file.open(QFile::ReadOnly))
            continue;
        // The device tree ends its texts with a zero.
        const QString name = QString::fromUtf8(file.readAll().constData()).trimmed();
        // Boards whose maker left the product name at a filler text fall through to the board
        // name, then to the device tree.
        if (!name.isEmpty() && !placeholders.contains(name, Qt::CaseInsensitive))
            return name;
    }
    return {};
}
