/*
 * Has the caller's block write into a temporary folder, maps the result and renames it onto the
 * final path, so that a failed write never touches an older copy.
 */
#include "InHouseLibrary/Storage/LocalCopy.h"

#include "Platform/Files/FileManager.h"

#include <cstdio>

MappedFile contentsOfLocalCopy(const QString &path,
    const std::function<bool(const QString &newPath, Error *error)> &write, Error *error,
    QString *cacheAbsolutePath) {
    FileManager &files = FileManager::defaultManager();
    const QString folder = files.createTemporaryFolder(path, error);
    if (folder.isNull())
        return {};
    const QString newPath = folder + u"/copy"_s;
    MappedFile contents;
    if (write(newPath, error))
        contents = MappedFile::openOwn(newPath, error);
    // Mapped before the rename: the mapping belongs to the file, not to its name.
    if (!contents.isNull() && std::rename(newPath.toUtf8().constData(), path.toUtf8().constData()) != 0) {
        fail(error, Error::fromErrno(errno, path));
        contents = {};
    }
    files.removeItem(folder);
    if (!contents.isNull() && cacheAbsolutePath)
        *cacheAbsolutePath = path;
    return contents;
}
