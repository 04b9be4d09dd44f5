#pragma once

#include <QByteArray>
#include <QList>
#include <QString>

#include <sys/stat.h>

// Paths as the file system knows them.

/// The bytes of a path: the form in which each existing part of it is found, exact bytes first; the rest as
/// given. Where the text has replacement characters, the only name that reads so, which isn't UTF-8 then.
/// Empty for a text that is no path.
QByteArray systemPath(const QString &path);
/// The same for what shall be made at `path`: its last part stays as given.
QByteArray systemPathOfNew(const QString &path);
QByteArray parentOf(const QByteArray &path);
QString textOf(const QByteArray &path);

/// Whether an item, be it a dangling link, stands there.
bool isThere(const QByteArray &path, struct stat *status = nullptr);
/// Whether `path` names `folder` or something below it, links resolved. Both must exist.
bool liesIn(const QByteArray &path, const QByteArray &folder);

/// Whether `path` lies below `folder`, by the text alone.
bool isBelow(const QByteArray &path, const QByteArray &folder);
/// The one name under which everybody knows an item: absolute, links in its parents resolved. It need not
/// exist.
QByteArray canonicalPath(const QString &path);

/// Names in the folder, without "." and "..". False, with errno set, on failure. Those of folders among them
/// are told without another question to the disk where the file system can.
bool readNames(const QByteArray &folder, QList<QByteArray> &names, QList<QByteArray> *folders = nullptr);
