#include "InHouseLibrary/Storage/LocalCopy.h"

#include "InHouseLibrary/Foundation/Files/KTNSDataMappingFile.h"
#include "Platform/Files/FileManager.h"

#include <QUuid>

#include <cstdio>

MappedFile contentsOfLocalCopy(const QString &path,
    const std::function<bool(const QString &newPath, Error *error)> &write, Error *error,
    QString *cacheAbsolutePath) {
    const QString newPath = path + '.' + QUuid::createUuid().toString(QUuid::WithoutBraces);
    MappedFile contents;
    if (write(newPath, error))
        contents = KTNSDataMappingFile::dataWithContentsOfMappedFile(newPath, error);
    if (!contents.isNull() && std::rename(newPath.toUtf8().constData(), path.toUtf8().constData()) != 0) {
        fail(error, Error::fromErrno(errno, path));
        contents = {};
    }
    if (contents.isNull())
        FileManager::defaultManager().removeItem(newPath);
    else if (cacheAbsolutePath)
        *cacheAbsolutePath = path;
    return contents;
}
