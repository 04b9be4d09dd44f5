#include "InHouseLibrary/Foundation/KTNSDataMappingFile.h"

#include "Platform/Kernel/FileManager.h"

bool KTNSDataMappingFile::writeToFile(const QString &path, Error *error) const {
    return FileManager::defaultManager().writeFile(view(), path, error);
}
