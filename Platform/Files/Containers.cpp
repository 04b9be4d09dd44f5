#include "Platform/Files/Containers.h"

#include "Platform/Kernel/MainLoop.h"

#include <QDir>
#include <QHash>
#include <QStandardPaths>

#include <mutex>

#include <sys/stat.h>

namespace {

/// In seconds. So long a folder that was there counts as being there.
constexpr double TimeBetweenLooks = 10;

struct Known {
    std::mutex mutex;
    QString home;
    /// When somebody saw them last.
    QHash<QString, double> folders;
};

Known &known() {
    static Known &known = *new Known; // Threads may still ask while the program ends.
    return known;
}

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

/// The main thread doesn't wait for the disk to hear it again. Others do from time to time, and bring back
/// what has gone.
bool hasPrivateFolder(const QString &path) {
    auto &loop = MainLoop::shared();
    const double now = loop.uptime();
    {
        const std::lock_guard lock(known().mutex);
        const auto seen = known().folders.constFind(path);
        if (seen != known().folders.cend() && (loop.isMainThread() || now - *seen < TimeBetweenLooks))
            return true;
    }
    const bool isThere = makePrivateFolder(path);
    const std::lock_guard lock(known().mutex);
    if (isThere)
        known().folders.insert(path, now);
    else
        known().folders.remove(path);
    return isThere;
}

QString folder(const QString &name) {
    const QString path = Containers::home() + name;
    hasPrivateFolder(path);
    return path;
}

} // namespace

QString Containers::home() {
    QString path;
    {
        const std::lock_guard lock(known().mutex);
        path = known().home;
        if (path.isEmpty()) {
            const QString given = qEnvironmentVariable("SONVERA_HOME");
            path = !given.isEmpty() ? QDir::cleanPath(QDir::current().absoluteFilePath(given))
                                    : QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) +
                                          u"/Sonvera"_s;
            const QByteArray name = QFile::encodeName(path);
            struct stat info;
            if (::stat(name.constData(), &info) == 0 && (info.st_mode & 077))
                ::chmod(name.constData(), 0700);
        }
        known().home = path;
    }
    hasPrivateFolder(path);
    return path;
}

QString Containers::documents() {
    return folder(u"/Documents"_s);
}
QString Containers::library() {
    return folder(u"/Library"_s);
}
QString Containers::caches() {
    return folder(u"/Library/Caches"_s);
}
QString Containers::temporary() {
    return folder(u"/tmp"_s);
}

QString Containers::group(const QString &identifier) {
    if (identifier.isEmpty() || identifier.startsWith(u'.') || identifier.contains(u'/'))
        return {};
    const QString path = home() + u"/Groups/"_s + identifier;
    return hasPrivateFolder(path) ? path : QString();
}

void Containers::reset() {
    const std::lock_guard lock(known().mutex);
    known().home.clear();
    known().folders.clear();
}
