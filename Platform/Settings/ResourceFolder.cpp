#include "Platform/Settings/ResourceFolder.h"

#include <QDir>
#include <QFile>

QString resourceFolder() {
    if (qEnvironmentVariableIsSet("SONVERA_RESOURCES"))
        return qEnvironmentVariable("SONVERA_RESOURCES");
    // /proc/self/exe, since no application object may exist yet.
    const QDir program(QFileInfo(QFile::symLinkTarget(QStringLiteral("/proc/self/exe"))).absolutePath());
    const QString installed = program.absoluteFilePath(QStringLiteral("../share/Sonvera"));
    if (QFileInfo(installed).isDir())
        return QDir::cleanPath(installed);
    return QStringLiteral(SONVERA_RESOURCES);
}
