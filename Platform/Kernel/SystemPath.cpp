#include "Platform/Kernel/SystemPath.h"

#include <QDir>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <memory>

#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

namespace {
bool isAscii(const QByteArray &text) {
    return std::all_of(text.begin(), text.end(), [](char c) { return static_cast<signed char>(c) >= 0; });
}

/// Null when there is none, or several.
QByteArray nameThatReads(const QString &text, const QByteArray &folder) {
    QList<QByteArray> names;
    if (!text.contains(QChar::ReplacementCharacter) || !readNames(folder, names))
        return {};
    names.removeIf([&](const QByteArray &name) { return textOf(name) != text; });
    return names.size() == 1 ? names.first() : QByteArray();
}
} // namespace

QByteArray parentOf(const QByteArray &path) {
    const qsizetype slash = path.lastIndexOf('/');
    return slash < 0 ? QByteArray(".") : path.left(std::max<qsizetype>(slash, 1));
}

QString textOf(const QByteArray &path) {
    return QString::fromUtf8(path);
}

bool isThere(const QByteArray &path, struct stat *status) {
    struct stat unused;
    return ::lstat(path.constData(), status ? status : &unused) == 0;
}

QByteArray systemPath(const QString &path) {
    // A zero character would cut the path short and so name another item.
    if (path.contains(QChar(0)))
        return {};
    QByteArray exact = path.toUtf8();
    while (exact.size() > 1 && exact.endsWith('/'))
        exact.chop(1);
    if (isAscii(exact) || isThere(exact) || errno != ENOENT)
        return exact;
    // From the end, since in deep folders mostly the last part alone is new.
    qsizetype end = exact.lastIndexOf('/');
    while (end > 0 && !isThere(exact.left(end)))
        end = exact.lastIndexOf('/', end - 1);
    QByteArray found = exact.left(std::max<qsizetype>(end, 0));
    const QList<QByteArray> parts = exact.mid(end + 1).split('/');
    for (qsizetype index = 0; index < parts.size(); ++index) {
        const QByteArray before = index == 0 && end < 0 ? QByteArray() : found + '/';
        const QByteArray &part = parts.at(index);
        found = before + part;
        if (part.isEmpty() || isAscii(part) || isThere(found))
            continue;
        const QString text = QString::fromUtf8(part);
        const QByteArray composed = before + text.normalized(QString::NormalizationForm_C).toUtf8();
        const QByteArray decomposed = before + text.normalized(QString::NormalizationForm_D).toUtf8();
        if (isThere(composed))
            found = composed;
        else if (isThere(decomposed))
            found = decomposed;
        else if (const QByteArray name = nameThatReads(text, parentOf(found)); !name.isNull())
            found = before + name;
        else
            return parts.size() == index + 1 ? found : found + '/' + parts.mid(index + 1).join('/');
    }
    return found;
}

QByteArray systemPathOfNew(const QString &path) {
    const QByteArray found = systemPath(path);
    QString given = path;
    while (given.size() > 1 && given.endsWith(u'/'))
        given.chop(1);
    const QByteArray name = given.mid(given.lastIndexOf(u'/') + 1).toUtf8();
    return found.isEmpty() ? found : found.left(found.lastIndexOf('/') + 1) + name;
}

bool liesIn(const QByteArray &path, const QByteArray &folder) {
    std::error_code ignored;
    const auto inner = std::filesystem::canonical(path.toStdString(), ignored);
    const auto outer = std::filesystem::canonical(folder.toStdString(), ignored);
    return !inner.empty() && !outer.empty() &&
           std::mismatch(outer.begin(), outer.end(), inner.begin(), inner.end()).first == outer.end();
}

bool isBelow(const QByteArray &path, const QByteArray &folder) {
    if (folder == "/")
        return path.size() > 1;
    return path.size() > folder.size() && path.startsWith(folder) && path.at(folder.size()) == '/';
}

/// Without its last part, which may be a link, and as far as there is anything.
static QByteArray withoutLinks(const QByteArray &item) {
    if (item.size() <= 1)
        return item;
    char parent[PATH_MAX];
    const QByteArray folder = ::realpath(parentOf(item).constData(), parent) ? QByteArray(parent)
                              : errno == ENOENT                              ? withoutLinks(parentOf(item))
                                                                             : parentOf(item);
    return (folder == "/" ? QByteArray() : folder) + item.mid(item.lastIndexOf('/'));
}

QByteArray canonicalPath(const QString &path) {
    return withoutLinks(systemPath(QDir::cleanPath(QDir().absoluteFilePath(path))));
}

bool readNames(const QByteArray &folder, QList<QByteArray> &names, QList<QByteArray> *folders) {
    DIR *stream = ::opendir(folder.constData());
    if (!stream)
        return false;
    errno = 0;
    while (const dirent *entry = ::readdir(stream)) {
        const QByteArray name(entry->d_name);
        if (name != "." && name != "..") {
            names.append(name);
            struct stat status;
            if (folders && (entry->d_type == DT_DIR ||
                               (entry->d_type == DT_UNKNOWN && isThere(folder + '/' + name, &status) &&
                                   S_ISDIR(status.st_mode))))
                folders->append(name);
        }
        errno = 0;
    }
    const int error = errno;
    ::closedir(stream);
    errno = error;
    return error == 0;
}
