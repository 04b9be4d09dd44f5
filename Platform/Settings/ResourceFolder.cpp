#include "Platform/Settings/ResourceFolder.h"

#include <QDir>
#include <QFile>

using namespace Qt::StringLiterals;

QString resourceFolder() {
    if (qEnvironmentVariableIsSet("SONVERA_RESOURCES"))
        return qEnvironmentVariable("SONVERA_RESOURCES");
    // /proc/self/exe, since no application object may exist yet.
    const QDir program(QFileInfo(QFile::symLinkTarget(u"/proc/self/exe"_s)).absolutePath());
    const QString installed = program.absoluteFilePath(u"../share/Sonvera"_s);
    if (QFileInfo(installed).isDir())
        return QDir::cleanPath(installed);
    return QStringLiteral(SONVERA_RESOURCES);
}
