#pragma once

#include "Platform/Kernel/Error.h"

#include <QByteArray>
#include <QHash>
#include <QString>

#include <functional>
#include <optional>

/// Bookmarks' pictures that only the memo's file has: other programs write it without. Each lies here a
/// second time, as the row keeps the bookmarks, but outside the database, which would grow too large. By the
/// memos' uids.
namespace KeptPictures {
/// The same for the same picture of a bookmark. Unlike the names of pictures that have a file of their own.
QString nameFor(const QString &bookmarkUid, const QByteArray &picture);
/// Writes those that aren't there yet, and removes the others.
void keep(const QString &uid, const QHash<QString, QByteArray> &pictures);
/// Nothing for a name of another kind. Null, without an error, when there is none any more.
std::optional<QByteArray> find(const QString &uid, const QString &name, Error *error);
/// Of memos that earlier versions have deleted.
void dropUnknown(const std::function<bool(const QString &uid)> &isGone);
} // namespace KeptPictures
