#include "Platform/Network/NetworkRoute.h"

#include <QFile>
#include <QStringList>

#include <limits>

namespace {
struct Route {
    QString interface;
    quint32 metric = std::numeric_limits<quint32>::max();
};

// The best route of one of the system's tables, given the columns that matter.
Route bestRoute(const QString &table, const QList<int> &zeroColumns, int metricColumn, int metricBase,
    int interfaceColumn) {
    Route best;
    QFile file(table);
    if (!file.open(QFile::ReadOnly))
        return best;
    for (const QString &line : QString::fromLatin1(file.readAll()).split(u'\n')) {
        const QStringList columns = line.simplified().split(u' ');
        if (columns.size() <= std::max(metricColumn, interfaceColumn))
            continue;
        const bool isDefault = std::all_of(zeroColumns.begin(), zeroColumns.end(),
            [&](int column) { return columns[column].count(u'0') == columns[column].size(); });
        bool isNumber = false;
        const quint32 metric = columns[metricColumn].toUInt(&isNumber, metricBase);
        if (isDefault && isNumber && metric < best.metric && columns[interfaceColumn] != u"lo")
            best = {columns[interfaceColumn], metric};
    }
    return best;
}
} // namespace

QString defaultRouteInterface() {
    const Route route = bestRoute(QStringLiteral("/proc/net/route"), {1, 7}, 6, 10, 0);
    return route.interface.isNull() ? bestRoute(QStringLiteral("/proc/net/ipv6_route"), {0, 1}, 5, 16, 9).interface
                                    : route.interface;
}
