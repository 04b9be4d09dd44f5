#pragma once

#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/SystemPath.h"

#include <sys/stat.h>

// What the file manager is made of: whole trees.

/// Copies an item with all below it, its dates, permissions and attributes; `to` must not exist. What a
/// failed or cancelled copy has written stays. `sync` brings everything to the disk before the answer.
bool copyTree(
    const QByteArray &from, const QByteArray &to, bool sync, const CopyProgress &progress, Error *error);
bool removeTree(const QByteArray &path, Error *error);
/// Removes what a copy has left, whatever its permissions.
void discardTree(const QByteArray &path);

/// The names of the attributes that programs have given to an item.
QList<QByteArray> userAttributesOf(const QByteArray &path);
/// Gives an item those of another that it doesn't have itself.
void addUserAttributes(const QByteArray &from, const QByteArray &to);
double secondsOf(const struct statx_timestamp &time);
/// When the item came to be: the date that was given to it, else the file system's own. 0 when unknown.
double creationDateOf(const QByteArray &path);
bool setCreationDate(const QByteArray &path, double secondsSince1970);
