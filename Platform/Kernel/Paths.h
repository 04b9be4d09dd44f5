#pragma once

#include <QString>
#include <QStringList>

/// Plain paths and file names as text; only resolvingSymlinks() and leadsInside() ask the disk.
namespace Paths {
/// "/" for the root; a "/" at the end doesn't count.
QString lastPathComponent(const QString &path);
/// Without its dot. Empty for names like ".hidden" and "name.".
QString pathExtension(const QString &path);
QString deletingLastPathComponent(const QString &path);
QString deletingPathExtension(const QString &path);
/// With just one "/" between the two.
QString appendingPathComponent(const QString &path, const QString &component);
QString appendingPathExtension(const QString &path, const QString &extension);
/// "/" first for an absolute path.
QStringList pathComponents(const QString &path);
/// Without ".", "..", repeated "/" and one at the end.
QString standardized(const QString &path);
/// Links resolved as far as the path exists; the rest stays.
QString resolvingSymlinks(const QString &path);
/// Whether `path` is `folder` or lies inside it, by whole components. Both are standardized first. `rest`
/// gets what follows the folder, with its leading "/".
bool isInside(const QString &path, const QString &folder, QString *rest = nullptr);
/// The same, also where a link in the one or the other hides it.
bool leadsInside(const QString &path, const QString &folder, QString *rest = nullptr);
} // namespace Paths
