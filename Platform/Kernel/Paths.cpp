#include "Platform/Kernel/Paths.h"

#include "Platform/Kernel/SystemPath.h"

#include <QDir>
#include <QFileInfo>

namespace {
QString withoutEndSlash(QString path) {
    while (path.size() > 1 && path.endsWith(u'/'))
        path.chop(1);
    return path;
}
} // namespace

QString Paths::lastPathComponent(const QString &path) {
    const QString trimmed = withoutEndSlash(path);
    return trimmed == u"/" ? trimmed : trimmed.mid(trimmed.lastIndexOf(u'/') + 1);
}

QString Paths::pathExtension(const QString &path) {
    const QString name = lastPathComponent(path);
    const qsizetype dot = name.lastIndexOf(u'.');
    return dot > 0 ? name.mid(dot + 1) : QString();
}

QString Paths::deletingLastPathComponent(const QString &path) {
    const QString trimmed = withoutEndSlash(path);
    return withoutEndSlash(trimmed.left(trimmed.lastIndexOf(u'/') + 1));
}

QString Paths::deletingPathExtension(const QString &path) {
    const QString trimmed = withoutEndSlash(path);
    const QString extension = pathExtension(trimmed);
    return extension.isEmpty() ? trimmed : trimmed.chopped(extension.size() + 1);
}

QString Paths::appendingPathComponent(const QString &path, const QString &component) {
    qsizetype start = 0;
    while (start < component.size() && component[start] == u'/')
        ++start;
    const QString name = withoutEndSlash(component.mid(start));
    if (path.isEmpty())
        return start ? u'/' + name : name;
    const QString folder = withoutEndSlash(path);
    return name.isEmpty() ? folder : folder.endsWith(u'/') ? folder + name : folder + u'/' + name;
}

QString Paths::appendingPathExtension(const QString &path, const QString &extension) {
    return withoutEndSlash(path) + u'.' + extension;
}

QStringList Paths::pathComponents(const QString &path) {
    QStringList components = path.split(u'/', Qt::SkipEmptyParts);
    if (path.startsWith(u'/'))
        components.prepend(u"/"_s);
    return components;
}

QString Paths::standardized(const QString &path) {
    return path.isEmpty() ? path : QDir::cleanPath(path);
}

QString Paths::resolvingSymlinks(const QString &path) {
    QString existing = standardized(path);
    QString rest;
    for (;;) {
        const QString found = textOf(systemPath(existing));
        if (const QString resolved = QFileInfo(found).canonicalFilePath(); !resolved.isEmpty())
            return standardized(resolved + rest);
        const qsizetype slash = existing.lastIndexOf(u'/');
        if (slash <= 0)
            return standardized(path);
        rest.prepend(existing.mid(slash));
        existing.truncate(slash);
    }
}

bool Paths::isInside(const QString &path, const QString &folder, QString *rest) {
    const QString place = standardized(path), base = standardized(folder);
    if (base.isEmpty() || !place.startsWith(base))
        return false;
    const QString remaining = base == u"/" ? place : place.mid(base.size());
    if (!remaining.isEmpty() && !remaining.startsWith(u'/'))
        return false;
    if (rest)
        *rest = remaining;
    return true;
}

bool Paths::leadsInside(const QString &path, const QString &folder, QString *rest) {
    return isInside(path, folder, rest) || isInside(resolvingSymlinks(path), resolvingSymlinks(folder), rest);
}
