#pragma once

#include <QFile>

/// What this process keeps in memory now, or another figure of its status: "VmHWM:" is the most so far.
inline qint64 memoryInKilobytes(const QByteArray &name = "VmRSS:") {
    QFile status(u"/proc/self/status"_s);
    status.open(QIODevice::ReadOnly);
    for (const QByteArray &line : status.readAll().split('\n'))
        if (line.startsWith(name))
            return line.mid(name.size()).trimmed().split(' ').first().toLongLong();
    return 0;
}
