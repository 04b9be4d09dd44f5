#pragma once

#include "Platform/Kernel/FileManager.h"

#include <sys/stat.h>

// What the file manager is made of: paths as the file system knows them, and whole trees.

/// The bytes of a path: the form in which each existing part of it is found, exact bytes first; the rest as
/// given. Empty for a text that is no path.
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

/// Names in the folder, without "." and "..". False, with errno set, on failure.
bool readNames(const QByteArray &folder, QList<QByteArray> &names);

/// Copies an item with all below it, its dates, permissions and attributes; `to` must not exist. What a
/// failed or cancelled copy has written stays. `sync` brings everything to the disk before the answer.
bool copyTree(
    const QByteArray &from, const QByteArray &to, bool sync, const CopyProgress &progress, Error *error);
bool removeTree(const QByteArray &path, Error *error);
/// Removes what a copy has left, whatever its permissions.
void discardTree(const QByteArray &path);

/// The names of the attributes that programs have given to an item.
QList<QByteArray> userAttributesOf(const QByteArray &path);
double secondsOf(const struct statx_timestamp &time);
/// When the item came to be: the date that was given to it, else the file system's own. 0 when unknown.
double creationDateOf(const QByteArray &path);
bool setCreationDate(const QByteArray &path, double secondsSince1970);
