#include "InHouseLibrary/Foundation/Files/KTNSDataMappingFile.h"

#include "Platform/Files/FileManager.h"

bool KTNSDataMappingFile::writeToFile(const QString &path, Error *error) const {
    return FileManager::defaultManager().writeFile(view(), path, error);
}
