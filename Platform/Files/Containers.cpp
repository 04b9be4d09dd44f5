#include "Platform/Files/Containers.h"

#include <QDir>
#include <QStandardPaths>

#include <mutex>

#include <sys/stat.h>

namespace {

std::mutex homeMutex;
QString homePath;

/// Makes the folder and its missing parents, for this user only.
bool makePrivateFolder(const QString &path) {
    const QByteArray name = QFile::encodeName(path);
    struct stat info;
    if (::mkdir(name.constData(), 0700) == 0)
        return true;
    if (errno == ENOENT && makePrivateFolder(QFileInfo(path).path()) && ::mkdir(name.constData(), 0700) == 0)
        return true;
    return ::stat(name.constData(), &info) == 0 && S_ISDIR(info.st_mode);
}

QString folder(const QString &name) {
    const QString path = Containers::home() + name;
    makePrivateFolder(path);
    return path;
}

} // namespace

QString Containers::home() {
    const std::lock_guard lock(homeMutex);
    if (homePath.isEmpty()) {
        const QString given = qEnvironmentVariable("SONVERA_HOME");
        homePath = !given.isEmpty() ? QDir::cleanPath(QDir::current().absoluteFilePath(given))
                                    : QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) +
                                          QStringLiteral("/Sonvera");
        const QByteArray name = QFile::encodeName(homePath);
        struct stat info;
        if (::stat(name.constData(), &info) == 0 && (info.st_mode & 077))
            ::chmod(name.constData(), 0700);
    }
    makePrivateFolder(homePath);
    return homePath;
}

QString Containers::documents() {
    return folder(QStringLiteral("/Documents"));
}
QString Containers::library() {
    return folder(QStringLiteral("/Library"));
}
QString Containers::caches() {
    return folder(QStringLiteral("/Library/Caches"));
}
QString Containers::temporary() {
    return folder(QStringLiteral("/tmp"));
}

QString Containers::group(const QString &identifier) {
    if (identifier.isEmpty() || identifier.startsWith(u'.') || identifier.contains(u'/'))
        return {};
    const QString path = home() + QStringLiteral("/Groups/") + identifier;
    return makePrivateFolder(path) ? path : QString();
}

void Containers::reset() {
    const std::lock_guard lock(homeMutex);
    homePath.clear();
}
