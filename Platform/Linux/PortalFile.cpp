/*
 * Opens files read-only and wraps their descriptors so that they can be sent as D-Bus arguments.
 */
#include "Platform/Linux/PortalFile.h"

#include <QDBusMetaType>
#include <QFile>

QDBusUnixFileDescriptor portalFile(const QString &path) {
    QFile file(path);
    // What is answered has a copy of the descriptor.
    return file.open(QFile::ReadOnly) ? QDBusUnixFileDescriptor(file.handle()) : QDBusUnixFileDescriptor();
}

QList<QDBusUnixFileDescriptor> portalFiles(const QStringList &paths) {
    // QtDBus can send a list of descriptors only once its type is registered; the static does this
    // at the first call.
    static const auto type = qDBusRegisterMetaType<QList<QDBusUnixFileDescriptor>>();
    Q_UNUSED(type)
    QList<QDBusUnixFileDescriptor> files;
    for (const QString &path : paths)
        if (const auto file = portalFile(path); file.isValid())
            files << file;
    return files;
}
