#pragma once

#include <QDBusUnixFileDescriptor>
#include <QList>

/// Opened for the portal, which learns from it where the file is. Invalid for one that can't be read.
QDBusUnixFileDescriptor portalFile(const QString &path);
/// Leaves out files that can't be read.
QList<QDBusUnixFileDescriptor> portalFiles(const QStringList &paths);
